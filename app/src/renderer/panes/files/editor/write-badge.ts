// The badge in the editor's head that tells of the agent's write to the shown file.
import { t } from '../../../ui/i18n.ts'
import { editorShell } from './editor-shell.ts'

/**
 * Shows one badge whose state lives in the DOM: painting writes the state to its dataset, and the
 * shown check reads it back together with the hidden flag. A module-wide timer hides the badge two
 * seconds after `done`; `writing` and `paused` stay until the next paint or clear.
 */
const ARTIFACT_FOLLOW_DONE_BADGE_MS = 2000
const LABELS = { writing: 'editor_writing', done: 'editor_updated', paused: 'editor_follow_paused' } as const

let artifactFollowBadgeTimer: number | undefined

export function isWriteBadgeShown(state: keyof typeof LABELS) {
  const { hidden, dataset } = editorShell().badge
  // Clearing leaves `dataset.state` in place, so the state alone would still match on a hidden
  // badge.
  return !hidden && dataset.state === state
}

export function clearArtifactWriteBadge() {
  clearTimeout(artifactFollowBadgeTimer)
  editorShell().badge.hidden = true
}

export function paintArtifactWriteBadge(state: keyof typeof LABELS) {
  const { badge } = editorShell()
  // A timer left from an earlier `done` would otherwise hide the state that is painted now.
  clearTimeout(artifactFollowBadgeTimer)
  Object.assign(badge.dataset, { state, i18n: LABELS[state] })
  badge.textContent = t(LABELS[state])
  badge.hidden = false
  if (state === 'done') artifactFollowBadgeTimer = setTimeout(clearArtifactWriteBadge, ARTIFACT_FOLLOW_DONE_BADGE_MS)
}
