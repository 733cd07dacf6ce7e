// The language of the window's own labels: looking one up, and the switch that relabels the page.

import { replyInEnglish, reportInEnglish, stepInEnglish } from '../../foundation/english/in-english.ts'
import { withPlurals } from '../../foundation/english/translate.ts'
import { bridge } from '../core/bridge.ts'
import { emitPageEvent } from '../core/page-events.ts'
import { readStored, writeStored } from '../core/stored-keys.ts'
import { I18N_MESSAGES } from './labels.ts'

export type Language = 'zh-CN' | 'en'

/** "%s" and "%d" stand in the same order in both texts, so that one list of values serves both. */
export type Labels = Record<string, [chinese: string, english: string]>
export type LabelKey = keyof typeof I18N_MESSAGES

const LABELLED_ATTRIBUTES = {
  'data-i18n-placeholder': 'placeholder',
  'data-i18n-title': 'title',
  'data-i18n-aria': 'aria-label',
}

const normalizeLanguage = (language: unknown): Language => (language === 'en' ? 'en' : 'zh-CN')

export const getLanguage = () => normalizeLanguage(readStored('language'))

/** For keys that the compiler can't check, those of markup. An unknown key is its own text. */
export function i18nText(key: string, language = getLanguage()) {
  const table: Labels = I18N_MESSAGES
  return table[key]?.[language === 'en' ? 1 : 0] ?? key
}

/** For a failure, question or notice that was worded in Chinese elsewhere. Only for showing: nothing stores the result. */
export const shownReport = (text: string) => (getLanguage() === 'en' ? reportInEnglish(text) : text)

/** The same for what a thinking area says of a step. */
export const shownStep = (text: string) => (getLanguage() === 'en' ? stepInEnglish(text) : text)

/** The same for the program's own words in a reply. */
export const shownReply = (text: string) => (getLanguage() === 'en' ? replyInEnglish(text) : text)

/** The label in the window's language; each value, often a failure's reason, takes the place of the next "%s" or "%d". */
export function t(key: LabelKey, ...values: (string | number)[]) {
  return withPlurals(i18nText(key).replace(/%[sd]/g, (mark) => shownReport(String(values.shift() ?? mark))))
}

/** A tooltip that is also the accessible name, and that follows later switches of the language. */
export function labelButton(button: HTMLElement, key: LabelKey, tooltipKey = key) {
  Object.assign(button.dataset, { i18nAria: key, i18nTitle: tooltipKey })
  button.ariaLabel = t(key)
  button.title = t(tooltipKey)
}

const languageChoices = () => document.querySelectorAll<HTMLElement>('.language-choice')

export function applyLanguage(wanted: string | undefined) {
  const language = normalizeLanguage(wanted)
  writeStored('language', language)
  document.documentElement.lang = language
  for (const element of document.querySelectorAll<HTMLElement>('[data-i18n]'))
    element.textContent = i18nText(element.dataset.i18n!, language)
  for (const [source, attribute] of Object.entries(LABELLED_ATTRIBUTES))
    for (const element of document.querySelectorAll(`[${source}]`))
      element.setAttribute(attribute, i18nText(element.getAttribute(source)!, language))
  for (const choice of languageChoices())
    choice.classList.toggle('active', normalizeLanguage(choice.dataset.language) === language)
  bridge.setWindowLanguage?.(language)
  emitPageEvent('zolvar:language-change', { language })
}

export function initLanguage() {
  for (const choice of languageChoices()) choice.addEventListener('click', () => applyLanguage(choice.dataset.language))
  applyLanguage(getLanguage())
}

/** The first block of the system prompt. */
export function agentLanguagePrompt() {
  const language = getLanguage() === 'en' ? '英文（English）' : '简体中文'
  return `【语言】界面语言为${language}。除非用户改用或要求其他语言，思考与回复都使用${language}；代码、命令、路径与专有名词保持原样。`
}
