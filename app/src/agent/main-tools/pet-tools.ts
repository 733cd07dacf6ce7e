// The agent's hold on its body, the desktop pet, in chat turns and in wake turns. It can't show, hide, size or move it.

import { clampNumber } from '../../foundation/base/clamp.ts'
import type { PetBridge } from '../../services/pet/pet-bridge.ts'
import { isShapeId, SHAPE_IDS } from '../../services/pet/pet-looks.ts'
import type { PetPatch } from '../../services/pet/pet-settings.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { PET_ACT_EFFECTS } from '../catalog/tools/pet-tools.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'
import { refusal } from './refusal.ts'

const DEFAULT_STRENGTH = 0.8

const UNAVAILABLE = refusal('PET_UNAVAILABLE', '这台机器没有桌面宠物（无界面运行 / 网页版），Moku这具身体不存在。')
const DISABLED = refusal(
  'PET_DISABLED',
  'Moku现在没有显示：用户关着「设置 → 宠物 → Moku」里的开关。要它出现请让用户自己打开那个开关；不要改源码来实现这个效果。',
)

const numberOf = (value: unknown) => (value instanceof Object ? Number.NaN : Number(value))

export function runPetSet(pet: PetBridge | undefined, args: ToolArgs) {
  if (!pet?.available()) return pet ? DISABLED : UNAVAILABLE
  const patch: PetPatch = {}
  for (const field of ['count', 'dotScale', 'motion'] as const)
    if (Number.isFinite(numberOf(args[field]))) patch[field] = numberOf(args[field])
  if (typeof args.color === 'string') patch.color = args.color
  return Object.keys(patch).length ? pet.setParams(patch) : { ok: false, error: '没有可设置的字段' }
}

export function runPetAct(pet: PetBridge | undefined, { shape, ...args }: ToolArgs) {
  if (!pet?.available()) return pet ? DISABLED : UNAVAILABLE
  const effect = PET_ACT_EFFECTS.find((name) => name === args.effect)
  if (!effect) return { ok: false, error: `effect 必须是 ${PET_ACT_EFFECTS.join('/')}` }
  if (effect === 'shape') {
    if (!isShapeId(shape)) return { ok: false, error: `effect=shape 时必须给 shape：${SHAPE_IDS.join('/')}` }
    pet.act({ kind: 'shape', shape })
    return { ok: true, effect, shape }
  }
  const strength = clampNumber(numberOf(args.strength), 0, 1, DEFAULT_STRENGTH)
  pet.act({ kind: 'act', effect, strength })
  return { ok: true, effect, strength }
}

export function createPetHandlers({ getPetBridge }: MainToolDeps): MainToolHandlers {
  return {
    pet_set: async (args) => runPetSet(getPetBridge?.(), args),
    pet_act: async (args) => runPetAct(getPetBridge?.(), args),
  }
}
