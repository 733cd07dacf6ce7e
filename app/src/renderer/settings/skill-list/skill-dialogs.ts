// The dialog that shows a skill's text, and the one that makes a new skill.
import type { ListedSkill } from '../../../bridge/channels/skills.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { SkillContent } from '../../../services/skills/scanner.ts'
import { bridge } from '../../core/bridge.ts'
import { alertDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtml } from '../../ui/markup.ts'
import { bindDetailDialog, closeDetailDialog, showDetailDialog, whileDisabled } from '../skills/detail-dialog.ts'

/** None without a text. A skill's text is others' and is shown as it is written, never as Markdown. */
export const sectionHtml = (heading: string, text: HtmlValue) =>
  text ? html`<section><h3>${heading}</h3><p>${text}</p></section>` : ''

/**
 * An empty text is returned as it is and adds no section. The pre element keeps the line breaks
 * and indentation of the source.
 */
export const sourceSectionHtml = (heading: string, text: string) =>
  text && html`<section><h3>${heading}</h3><pre>${text}</pre></section>`

/**
 * The general description appears only when there is neither a Chinese nor an English one; a skill
 * with just one of these shows that one alone.
 */
const detailHtml = (skillPath: string, { descriptionZh, descriptionEn, description, content }: SkillContent) => [
  html`<p class="settings-note">${t('skill_path')} <code>${skillPath}</code></p>`,
  sectionHtml(t('skill_description_zh'), descriptionZh),
  sectionHtml(t('skill_description_en'), descriptionEn),
  !descriptionZh && !descriptionEn && sectionHtml(t('skill_description'), description),
  sourceSectionHtml(t('skill_whole_text'), content),
]

export async function openSkillDetail({ name, skillPath }: ListedSkill) {
  const body = $('skill-detail-body')
  $('skill-detail-title').textContent = name
  body.textContent = t('grid_loading')
  // Shown before the text is read, so the dialog opens at once with the loading note, which either
  // outcome below replaces.
  showDetailDialog('skill-detail-overlay')
  await bridge.readSkill?.(skillPath).then(
    (skill) => setHtml(body, detailHtml(skillPath, skill)),
    (error) => setHtml(body, t('grid_load_failed', messageOf(error))),
  )
}

/** The list hears of the new skill from the main process. */
async function submitSkillCreate() {
  // Trimmed, so a name of blanks alone counts as missing.
  const [name, description, content] = ['name', 'description', 'content'].map((field) =>
    $<HTMLInputElement>(`skill-create-${field}`).value.trim(),
  )
  // Only the content may be empty. The return comes before the dialog is closed, so what was typed
  // can be completed.
  if (!name || !description) return alertDialog(t('skill_create_incomplete'))
  try {
    const submit = $<HTMLButtonElement>('skill-create-submit')
    // The async arrow hands over a promise even where the bridge has no createSkill.
    const created = await whileDisabled(submit, async () => bridge.createSkill?.({ name, description, content }))
    // Reached only without an error. A failure goes to the catch instead, and the dialog stays
    // open with its text for another try.
    closeDetailDialog('skill-create-overlay')
    if (created) await alertDialog(t('skill_created_at', created.skillPath))
  } catch (error) {
    await alertDialog(t('skill_create_failed', messageOf(error)))
  }
}

export function initSkillDialogs() {
  const form = $<HTMLFormElement>('skill-create-form')
  bindDetailDialog('skill-detail-overlay')
  bindDetailDialog('skill-create-overlay')
  $('skill-create-btn').addEventListener('click', () => {
    // Clears what an earlier opening left in the fields, whether it was submitted or abandoned.
    form.reset()
    showDetailDialog('skill-create-overlay')
  })
  form.addEventListener('submit', (event) => {
    // Without this the browser would submit the form itself and navigate away from the page.
    event.preventDefault()
    void submitSkillCreate()
  })
}
