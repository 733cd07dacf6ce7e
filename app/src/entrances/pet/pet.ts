// The desktop pet as the program holds it: its settings and, loaded once it is switched on, its window.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { PetBridge, PetSaveReply } from '../../services/pet/pet-bridge.ts'
import { DEFAULT_SHAPE } from '../../services/pet/pet-looks.ts'
import { loadPetSettings, type PetPatch, patchPetSettings } from '../../services/pet/pet-settings.ts'
import type { OpenFloating } from '../../services/shell/floating/floating.ts'
import type { PetWindowDeps, PetWindowManager } from './pet-window.ts'

export interface PetDeps extends Pick<PetWindowDeps, 'getAliveSnapshot' | 'log'> {
  userData: string
  /** Absent on a desktop that can't show it. */
  openFloating?: OpenFloating
}

export type Pet = ReturnType<typeof createPet>

/**
 * Rounded to a whole number: 0.856 becomes 86%.
 */
const percent = (share: number) => `${Math.round(share * 100)}%`

export function createPet({ userData, openFloating, ...deps }: PetDeps) {
  let settings = loadPetSettings(userData)
  let manager: PetWindowManager | undefined
  let stopped = false

  const getSettings = () => settings

  // The copy in memory changes only after the patch has gone through; if that throws, the earlier
  // settings stay. The window saves its place through this too, which starts no sync.
  function patchSettings(patch: PetPatch) {
    settings = patchPetSettings(userData, patch)
  }

  async function syncWindow() {
    if (openFloating && settings.enabled && !manager) {
      const { createPetWindowManager } = await import('./pet-window.ts')
      // Both checks are for what may happen during the import: a stop, after which no manager may
      // be made, or a second call that has made one already.
      if (!stopped) manager ??= createPetWindowManager({ ...deps, openFloating, getSettings, patchSettings })
    }
    // Also runs when the pet is switched off: the manager stays, and closes its window itself.
    manager?.syncFromSettings()
  }

  function setParams(patch: PetPatch): PetSaveReply {
    try {
      patchSettings(patch)
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
    // The reply does not wait for the window, so `ok` speaks only of the settings.
    void syncWindow()
    return { ok: true, settings }
  }

  const bridge: PetBridge = {
    available: () => settings.enabled,
    enabled: () => settings.enabled && settings.aliveBind,
    setParams,
    // Dropped while no manager exists.
    act: (payload) => manager?.forwardAlive(payload),
    bodyLine: () =>
      `身体（Moku）：形态 ${manager?.getLiveShape() ?? DEFAULT_SHAPE} · ${settings.count} 点 · ` +
      `点大小 ${percent(settings.dotScale)} · 动效 ${percent(settings.motion)}`,
  }

  function stop() {
    // Keeps an import that is still loading from making a manager after the stop.
    stopped = true
    manager?.dispose()
  }

  // Opens the window at launch if the stored settings have the pet switched on.
  void syncWindow()
  return { bridge, canFloat: Boolean(openFloating), getSettings, stop }
}
