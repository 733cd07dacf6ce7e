// What the page keeps in its local storage. A storage that fails is ignored: the value then lasts as long as the page.
import { parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'
import { readPageItem, writePageItem } from '../../foundation/settings/tier-storage.ts'

const STORED_KEYS = {
  activeSession: 'zolvia.active.session.v1',
  agentsMdMode: 'zolvar.agentsMd.mode',
  agentsMdPreview: 'zolvar.agentsMd.preview',
  aliveSetupUnsaved: 'zolvar.alive.setup.unsaved',
  artifactsListWidth: 'zolvia.ui.artifactsListWidth.v1',
  artifactsPanelWidth: 'zolvia.ui.artifactsPanelWidth.v1',
  colorTemperature: 'zolvia.ui.colorTemp.v1',
  composerBuiltinCache: 'zolvia.composer.builtin.cache.v2',
  composerBuiltinEnabled: 'zolvia.composer.builtin.enabled.v1',
  composerDrafts: 'zolvar.composer-drafts.v1',
  composerModel: 'zolvia.composer.model.v1',
  composerModelBySession: 'zolvar.composer.modelBySession.v1',
  composerQueue: 'zolvar.composer-queue.v1',
  composerQueuePause: 'zolvar.composer-queue-pause.v1',
  fontSize: 'zolvia.ui.fontSize.v1',
  historyFolders: 'zolvar.historyFolders.v1',
  language: 'zolvia.ui.language.v1',
  sessionHandoffs: 'zolvar.session.handoffs.v1',
  sessionHandoffsAnswered: 'zolvar.session.handoffs.answered.v1',
  sessionViewState: 'zolvar.session.viewState.v1',
  sidePanelTab: 'zolvia.ui.sidePanelTab.v1',
  skillsEnabled: 'zolvia.skills.enabled.v1',
  skillsHidden: 'zolvia.skills.hidden.v1',
  speechLanguage: 'zolvar.speech.language',
  theme: 'zolvia.theme.v1',
  tracePrefs: 'zolvia.trace.prefs.v1',
  windowOpacity: 'zolvia.window.opacity.v1',
  worktreeCleanup: 'zolvar.worktrees.cleanup.v1',
  zolvarMdInjectMode: 'zolvar.zolvarMd.injectMode',
}

export type StoredName = keyof typeof STORED_KEYS

/** '' when nothing is stored. */
export const readStored = (name: StoredName) => readPageItem(STORED_KEYS[name])

export const writeStored = (name: StoredName, text: string) => writePageItem(STORED_KEYS[name], text)

export function removeStored(name: StoredName) {
  if (readStored(name)) localStorage.removeItem(STORED_KEYS[name])
}

/** Another tab of the browser shares the storage. */
export function onStoredByOtherTab(name: StoredName, listener: () => void) {
  window.addEventListener('storage', ({ key }) => {
    if (key === STORED_KEYS[name]) listener()
  })
}

/** Undefined when nothing is stored or the text is damaged. */
export const readStoredJson = (name: StoredName) => parseJsonOrUndefined(readStored(name))
