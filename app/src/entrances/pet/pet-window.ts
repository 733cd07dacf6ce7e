// The one owner of the pet's window: opens and closes it as the settings say, sizes it, and moves it with the pointer.
import type { Handlers } from '../../bridge/channel.ts'
import type { PET_HOST_CHANNELS } from '../../bridge/channels/pet.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import {
  clampIntoWorkArea,
  dockedPlace,
  offsetForPointer,
  type Point,
  positionForPointer,
} from '../../services/pet/drag-geometry.ts'
import type { PetAlivePayload, PetVitals } from '../../services/pet/pet-bridge.ts'
import type { ShapeId } from '../../services/pet/pet-looks.ts'
import type { PetPatch, PetSettings } from '../../services/pet/pet-settings.ts'
import type { FloatingWindow, OpenFloating } from '../../services/shell/floating/floating.ts'
import { readInjectedScript } from '../../services/shell/page-files.ts'
import type { ChannelHandler, Rect } from '../../services/shell/shell.ts'

/**
 * Edge of the square window at size 1; a size of 0.5 gives 140.
 */
const PET_WINDOW_BASE_PX = 280

export interface PetWindowDeps {
  openFloating: OpenFloating
  getSettings(): PetSettings
  patchSettings(patch: PetPatch): unknown
  getAliveSnapshot(): PetVitals | null
  log(line: string): void
}

export type PetWindowManager = ReturnType<typeof createPetWindowManager>

export function createPetWindowManager({
  openFloating,
  getSettings,
  patchSettings,
  getAliveSnapshot,
  log,
}: PetWindowDeps) {
  let window: FloatingWindow | null = null
  // Where the pointer holds the window; null when no drag is under way.
  let dragOffset: Point | null = null
  let pageShape: ShapeId | null = null
  let syncing = Promise.resolve()
  let disposed = false

  const edgeNow = () => Math.round(getSettings().size * PET_WINDOW_BASE_PX)
  const isWanted = () => getSettings().enabled && !disposed

  // One missing coordinate is enough to dock the window. A saved place is clamped, since the
  // displays may have changed after it was stored.
  function firstBounds(workAreas: Rect[]) {
    const { x, y } = getSettings()
    return x === null || y === null ? dockedPlace(workAreas, edgeNow()) : clampIntoWorkArea(workAreas, x, y, edgeNow())
  }

  // A failed save is only logged: the window stays where it is, and the settings keep the earlier
  // place.
  function savePosition({ x, y }: Rect) {
    try {
      patchSettings({ x, y })
      log('[pet] 位置已保存')
    } catch (error) {
      log(`[pet] 位置保存失败：${messageOf(error)}`)
    }
  }

  /** Else it would stay on a display that has been unplugged. */
  function onDisplaysChanged() {
    if (!window) return
    const { x, y, width } = window.bounds
    const inside = clampIntoWorkArea(window.workAreas, x, y, width)
    // Nothing is moved or saved when the window already lies inside.
    if (inside.x === x && inside.y === y) return
    window.setBounds(inside)
    savePosition(inside)
  }

  // Forgets the drag and the shape along with the window, as both belong to the page that is gone.
  // Harmless to call when there is none.
  function destroyWindow() {
    window?.close()
    window = dragOffset = pageShape = null
  }

  function onLost(what: 'page' | 'browser') {
    destroyWindow()
    // A lost browser is answered by opening again at once. After a lost page the window stays away
    // until the next sync.
    if (what === 'browser') syncFromSettings()
    else log('[pet] 悬浮窗渲染进程退出，销毁待重建')
  }

  const handlers = {
    'pet:ready': () => {
      // The window is shown only when its page reports that it is ready.
      window?.show()
      return { ok: true, settings: getSettings(), alive: getAliveSnapshot() }
    },
    'pet:drag-start': (_page, { sx, sy }) => {
      dragOffset = window && offsetForPointer(window.bounds, { x: sx, y: sy })
    },
    'pet:drag-move-to': (_page, { sx, sy }) => {
      // A move without a start, or after the window was closed, is ignored.
      if (!window || !dragOffset) return
      window.setBounds(positionForPointer(window.workAreas, window.bounds, dragOffset, { x: sx, y: sy }))
    },
    'pet:drag-end': (_page, { moved }) => {
      dragOffset = null
      // A press that did not move the pet leaves the saved place alone.
      if (window && moved) savePosition(window.bounds)
    },
    'pet:mouse-mode': (_page, { pass }) => window?.setClickThrough(pass),
    'pet:state': (_page, { shape }) => {
      pageShape = shape
    },
  } satisfies Handlers<typeof PET_HOST_CHANNELS>

  async function matchSettings() {
    if (isWanted())
      window ??= await openFloating({
        path: '/pet.html',
        bridgeScript: readInjectedScript('pet-bridge'),
        title: 'Moku',
        // The payloads come from our own page, which the same table types.
        handlers: handlers as Record<string, ChannelHandler>,
        firstBounds,
        onDisplaysChanged,
        onLost,
      })
    // Asked again because the pet may have been switched off, or this manager disposed of, while
    // the window was opening; it is then closed at once.
    if (!window || !isWanted()) return destroyWindow()
    const { x, y, width } = window.bounds
    // Half the change on each side keeps the centre in place. From 280 to 420 the shift is -70: x
    // goes from 500 to 430 and the centre stays at 640, unless clamping moves it.
    const shift = (width - edgeNow()) / 2
    if (shift) window.setBounds(clampIntoWorkArea(window.workAreas, x + shift, y + shift, edgeNow()))
    window.page?.send('pet:apply', getSettings())
  }

  /** One after another, since a window takes a moment to open. */
  function syncFromSettings() {
    // The catch keeps the chain resolved, so one failed opening does not block later syncs.
    syncing = syncing.then(matchSettings).catch((error) => log(`[pet] 悬浮窗打开失败：${messageOf(error)}`))
  }

  return {
    syncFromSettings,
    getLiveShape: () => pageShape,
    forwardAlive: (payload: PetAlivePayload) => void window?.page?.send('pet:alive', payload),
    dispose() {
      // Set first, so that an opening still under way finds the window unwanted when it returns.
      disposed = true
      destroyWindow()
    },
  }
}
