// The handles by which the user sizes the window's regions. Widths are remembered; the input's height is not.
import { clamp } from '../../foundation/base/clamp.ts'
import { readStored, type StoredName, writeStored } from '../core/stored-keys.ts'
import { $ } from '../ui/dom.ts'

const COMPOSER_INPUT_HEIGHT_MIN = 44
const COMPOSER_INPUT_SHARE_MAX = 0.72
const KEY_STEPS_PX: Record<string, number> = { ArrowLeft: -24, ArrowRight: 24 }

/** A handle between two columns, one of which has its width in a style variable, in percent of their common area. */
export interface Splitter {
  handle: HTMLElement
  stored: StoredName
  variable: string
  /** The width with the handle at `x`; undefined while it can't move. */
  percentAt(x: number): number | undefined
}

const setVariable = (name: string, value: string) => document.documentElement.style.setProperty(name, value)

function bindPaneDrag(
  handle: HTMLElement,
  onMove: (event: PointerEvent) => void,
  onDone?: () => void,
  { bodyClass = 'pane-resizing' } = {},
) {
  handle.addEventListener('pointerdown', (down) => {
    if (down.button !== 0) return
    down.preventDefault()
    down.stopPropagation()
    document.body.classList.add(bodyClass)
    handle.setPointerCapture(down.pointerId)
    const drag = new AbortController()

    function finish() {
      drag.abort()
      document.body.classList.remove(bodyClass)
      onDone?.()
    }

    document.addEventListener('pointermove', onMove, { signal: drag.signal })
    document.addEventListener('pointerup', finish, { signal: drag.signal })
    document.addEventListener('pointercancel', finish, { signal: drag.signal })
  })
}

export function bindSplitter({ handle, stored, variable, percentAt }: Splitter) {
  let percent = 0

  function apply(next: number | undefined) {
    if (!next || !Number.isFinite(next) || next < 0) return
    percent = next
    setVariable(variable, `${percent}%`)
    handle.ariaValueNow = String(Math.round(percent))
  }

  function save() {
    if (percent) writeStored(stored, String(Math.round(percent * 10) / 10))
  }

  apply(Number(readStored(stored)))
  bindPaneDrag(handle, (event) => apply(percentAt(event.clientX)), save)
  handle.addEventListener('keydown', ({ key }) => {
    const step = KEY_STEPS_PX[key]
    if (!step) return
    const { left, width } = handle.getBoundingClientRect()
    apply(percentAt(left + width / 2 + step))
    save()
  })
}

function panelPercentAt(x: number) {
  const area = $('agent-main')
  if (!area.classList.contains('side-panel-open')) return undefined
  const { width, right } = area.getBoundingClientRect()
  const leastPanel = Math.min(300, width * 0.25)
  const leastChat = Math.min(420, width * 0.35)
  return clamp((clamp(right - x, leastPanel, width - leastChat) / width) * 100, 20, 75)
}

function applyComposerInputHeight(wanted: number) {
  const column = $('composer-box').closest('.agent-chat-column')!
  const largest = Math.max(COMPOSER_INPUT_HEIGHT_MIN + 40, Math.floor(column.clientHeight * COMPOSER_INPUT_SHARE_MAX))
  setVariable('--composer-input-height', `${Math.round(clamp(wanted, COMPOSER_INPUT_HEIGHT_MIN, largest))}px`)
  $('composer-box').classList.add('is-composer-resized')
}

/** The progress strip on the composer's top edge doubles as the handle. */
function initComposerInputResizer() {
  const strip = $('boot-chat-progress')
  let start = { y: 0, height: 0 }
  strip.addEventListener('pointerdown', ({ clientY }) => {
    start = { y: clientY, height: $('chat-input').offsetHeight }
  })
  const resize = ({ clientY }: PointerEvent) =>
    applyComposerInputHeight(start.height + (start.y - clientY) / strip.currentCSSZoom)
  bindPaneDrag(strip, resize, undefined, { bodyClass: 'composer-resizing' })
}

export function initPaneResizers() {
  bindSplitter({
    handle: $('artifacts-pane-resizer'),
    stored: 'artifactsPanelWidth',
    variable: '--artifacts-panel-width',
    percentAt: panelPercentAt,
  })
  initComposerInputResizer()
}
