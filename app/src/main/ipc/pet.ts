// Joins the desktop pet to the agent's tools and to the heartbeat, and answers the channels of its settings page.
import type { Handlers } from '../../bridge/channel.ts'
import type { PET_CHANNELS } from '../../bridge/channels/pet.ts'
import { createPet, type Pet } from '../../entrances/pet/pet.ts'
import type { Services } from '../../entrances/services.ts'
import type { PetPatch } from '../../services/pet/pet-settings.ts'
import type { Page, Shell } from '../../services/shell/shell.ts'
import type { Alive } from './alive.ts'

/**
 * Creates the pet with the heartbeat's snapshot getter, then passes the heartbeat's notices and
 * the agent's tools to the pet's one bridge. The channel handlers take the pet that this returns,
 * so it has to run before them. Both channels that change settings go through one `save`.
 */
export function startPet({ userData, log, toolServices }: Services, { openFloating }: Shell, alive: Alive): Pet {
  const pet = createPet({ userData, openFloating, log: log.info, getAliveSnapshot: alive.snapshot })
  alive.onNotice(pet.bridge.act)
  // Where the pet can't float, `getPetBridge` keeps the value it had, so the tools are not given
  // this bridge.
  if (pet.canFloat) toolServices.getPetBridge = () => pet.bridge
  return pet
}

export function createPetChannelHandlers({ pet, log }: Services & { pet: Pet }) {
  // The log line is written after the bridge has accepted the patch; a refusal goes back to the
  // page unlogged, in the bridge's own reply.
  function save(patch: PetPatch, logLine: string) {
    const reply = pet.bridge.setParams(patch)
    if (reply.ok) log.info(logLine)
    return reply
  }

  return {
    'pet:get-settings': () => ({ ok: true, settings: pet.getSettings(), canFloat: pet.canFloat }),
    'pet:set-settings': (_page, patch) =>
      save(patch, `[pet] 设置已保存：${Object.keys(patch).join('/') || '（空 patch）'}`),
    'pet:set-enabled': (_page, { enabled }) => save({ enabled }, `[pet] Moku${enabled ? '已显示' : '已关闭'}`),
  } satisfies Handlers<typeof PET_CHANNELS, Page>
}
