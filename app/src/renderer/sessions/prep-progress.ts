// The thin bar on the composer's top edge that start-up and session switches share.

import { $ } from '../ui/dom.ts'
import { t } from '../ui/i18n.ts'

/**
 * Moves a bar towards a target percentage at a steady speed, one animation frame after another.
 * Begin, finish and reset all pass through `restAt`, which stops the pending frame and timer of
 * the run before, so at most one run drives the shared state. Finishing jumps to 100 and resets
 * after a short delay.
 */
const COMPOSER_PREP_PCT_PER_MS = 0.085
const LONGEST_FRAME_MS = 48
const SNAP_PCT = 0.2
const SMALLEST_FILL = 0.04
const DONE_SHOWN_MS = 320

const composerPrepProgress = { hideTimer: 0, raf: 0, displayPct: 0, targetPct: 0, lastTs: 0, active: false }

const bar = () => $('boot-chat-progress')

function showPhase(phase: 'idle' | 'busy' | 'done') {
  bar().classList.toggle('is-idle', phase === 'idle')
  bar().classList.toggle('is-done', phase === 'done')
  bar().ariaBusy = String(phase === 'busy')
}

/**
 * Above zero the fill never gets narrower than 4 %: a pct of 2 is drawn as scaleX(0.04).
 */
function draw(pct: number) {
  composerPrepProgress.displayPct = pct
  const { style } = $('boot-chat-progress-fill')
  style.opacity = pct > 0 ? '1' : '0'
  style.transform = `scaleX(${pct > 0 ? Math.max(SMALLEST_FILL, pct / 100) : 0})`
}

function restAt(pct: number, active: boolean) {
  // Without this, a run begun within 320 ms of a finish would be wiped by the old timer.
  clearTimeout(composerPrepProgress.hideTimer)
  cancelAnimationFrame(composerPrepProgress.raf)
  Object.assign(composerPrepProgress, { hideTimer: 0, raf: 0, targetPct: pct, lastTs: 0, active })
  draw(pct)
}

function advance(now: number) {
  const { displayPct, targetPct, lastTs } = composerPrepProgress
  // The first frame has no predecessor and moves nothing. The cap limits one late frame to 48 ×
  // 0.085, about 4 points, instead of a leap.
  const elapsed = lastTs ? Math.min(LONGEST_FRAME_MS, Math.max(0, now - lastTs)) : 0
  const arrived = targetPct - displayPct < SNAP_PCT
  composerPrepProgress.lastTs = now
  draw(arrived ? targetPct : Math.min(targetPct, displayPct + COMPOSER_PREP_PCT_PER_MS * elapsed))
  composerPrepProgress.raf = arrived ? 0 : requestAnimationFrame(advance)
}

export function beginComposerPrepProgress(label?: string) {
  restAt(0, true)
  showPhase('busy')
  if (label) bar().ariaLabel = label
}

/** The bar never moves back. */
export function setComposerPrepProgress(pct: number) {
  if (!composerPrepProgress.active) beginComposerPrepProgress()
  // Steps may report out of order: 52 after 68 leaves the target at 68.
  composerPrepProgress.targetPct = Math.max(composerPrepProgress.targetPct, Math.min(100, pct))
  // A running loop reads the new target by itself. A second one would overwrite the frame id,
  // leaving the first impossible to cancel.
  if (composerPrepProgress.raf) return
  composerPrepProgress.lastTs = 0
  composerPrepProgress.raf = requestAnimationFrame(advance)
}

export function finishComposerPrepProgress() {
  restAt(100, false)
  showPhase('done')
  composerPrepProgress.hideTimer = window.setTimeout(resetComposerPrepProgress, DONE_SHOWN_MS)
}

export function resetComposerPrepProgress() {
  restAt(0, false)
  showPhase('idle')
  bar().ariaLabel = t('boot_loading_chat')
}
