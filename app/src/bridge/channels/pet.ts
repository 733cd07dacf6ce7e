// The desktop pet: its settings for the window's page, and the few channels that its own page has.
import type { PetAlivePayload, PetSaveReply, PetVitals } from '../../services/pet/pet-bridge.ts'
import type { ShapeId } from '../../services/pet/pet-looks.ts'
import type { PetPatch, PetSettings } from '../../services/pet/pet-settings.ts'
import { type MethodOf, push, request, send, shaped } from '../channel.ts'

export const PET_CHANNELS = {
  /** `canFloat` is false on a desktop that can't show it. */
  petGetSettings: request<void, { ok: true; settings: PetSettings; canFloat: boolean }>()('pet:get-settings'),
  petSetSettings: request<PetPatch, PetSaveReply>()('pet:set-settings'),
  petSetEnabled: shaped(request<{ enabled: boolean }, PetSaveReply>()('pet:set-enabled'), (enabled?: boolean) => ({
    enabled: enabled !== false,
  })),
}

/** The pointer on the screen. */
type ScreenPoint = { sx: number; sy: number }
const screenPoint = (sx: number, sy: number) => ({ sx, sy })

export const PET_HOST_CHANNELS = {
  ready: request<void, { ok: true; settings: PetSettings; alive: PetVitals | null }>()('pet:ready'),
  dragStart: shaped(send<ScreenPoint>()('pet:drag-start'), screenPoint),
  dragMoveTo: shaped(send<ScreenPoint>()('pet:drag-move-to'), screenPoint),
  dragEnd: shaped(send<{ moved: boolean }>()('pet:drag-end'), (moved: boolean) => ({ moved })),
  setMousePass: shaped(send<{ pass: boolean }>()('pet:mouse-mode'), (pass: boolean) => ({ pass })),
  reportState: send<{ shape: ShapeId }>()('pet:state'),
  onApply: push<PetSettings>()('pet:apply'),
  onAlive: push<PetAlivePayload>()('pet:alive'),
}

export type PetHost = { readonly [Name in keyof typeof PET_HOST_CHANNELS]: MethodOf<(typeof PET_HOST_CHANNELS)[Name]> }
