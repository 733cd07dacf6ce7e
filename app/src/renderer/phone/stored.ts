// All that the page keeps on the phone.

const KEYS = {
  language: 'zolvar.mobile.language',
  theme: 'zolvar.mobile.theme',
  token: 'zolvar.mobile.token',
  traceRoundTitles: 'zolvar.mobile.traceRoundTitles',
  whisperModel: 'zolvar.speech.whisperModel',
  speechLanguage: 'zolvar.speech.language',
  ttsReady: 'zolvar.speech.ttsReady',
  ttsAutoRead: 'zolvar.speech.ttsAutoRead',
}

export type StoredName = keyof typeof KEYS

export const stored = (name: StoredName) => localStorage.getItem(KEYS[name]) ?? ''
export const forget = (name: StoredName) => localStorage.removeItem(KEYS[name])

export function store(name: StoredName, value: string | boolean) {
  localStorage.setItem(KEYS[name], typeof value === 'string' ? value : String(Number(value)))
}
