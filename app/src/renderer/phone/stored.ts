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

/** Of this tab, and as long as it is open. Phones drop pages that are out of sight, and reconnecting loads the page anew. */
export const DRAFT_KEY = 'zolvar.mobile.draft'

export type StoredName = keyof typeof KEYS

export const stored = (name: StoredName) => localStorage.getItem(KEYS[name]) ?? ''
export const forget = (name: StoredName) => localStorage.removeItem(KEYS[name])

export function store(name: StoredName, value: string | boolean) {
  localStorage.setItem(KEYS[name], typeof value === 'string' ? value : String(Number(value)))
}

/** Browsers offer an address again that was opened once, and by then the draft has been sent. */
const DRAFT_LASTS_MS = 60 * 60 * 1000

/** All of it, for the address of the same page on another site. */
export function packed() {
  const kept = Object.entries(KEYS).map(([name, key]) => [name, localStorage.getItem(key) ?? ''])
  const draft = sessionStorage.getItem(DRAFT_KEY) ?? ''
  return new URLSearchParams([...kept, ['draft', draft], ['draftUntil', String(Date.now() + DRAFT_LASTS_MS)]])
}

/** Only what comes with a login: no other link may change what is kept here. */
export function unpack() {
  const kept = new URLSearchParams(location.hash.slice(1))
  const token = kept.get('token')
  if (!token || !kept.has('draft')) return
  for (const [name, key] of Object.entries(KEYS)) localStorage.setItem(key, kept.get(name) ?? '')
  if (Date.now() < Number(kept.get('draftUntil'))) sessionStorage.setItem(DRAFT_KEY, kept.get('draft')!)
  history.replaceState(null, '', `#token=${token}`)
}
