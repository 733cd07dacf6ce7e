// Schemas of the tools through which the agent moves its body, the desktop pet.
import { COLORS, SHAPE_IDS } from '../../../services/pet/pet-looks.ts'
import { number, string, tool } from './params.ts'

/**
 * Nothing is required, so a call can carry just the settings to change, such as `{ dotScale: 1.5
 * }`. `count` is written out by hand because the shared `number` helper yields type `number`,
 * whereas this needs `integer`: 64 and 256 fit, 100.5 and 257 do not. Colours are the keys of
 * `COLORS`, so one added there is offered here too.
 */
export const PET_SET_TOOL = tool(
  'pet_set',
  { offered: 'pet', changes: 'apart' },
  [
    '调整你自己身体（飘在桌面上的 Moku，一团点云）的**参数**。',
    '能改的有：点的数量、点的大小、动效强度、点的颜色。',
    '这是持久设置：用户在「设置 → 宠物 → Moku」里看到的是同一组值，改了立即生效。',
    '形态不在这里设（用 pet_act 的 shape 效果换）；显示隐藏和在屏幕上的位置不归你管。',
  ].join('\n'),
  {
    count: {
      type: 'integer',
      description:
        '点的数量（改变时身体会重新生成一次）。上限 256 是留给你的 token 和算力预算；用户在设置页可以调到 512',
      minimum: 64,
      maximum: 256,
    },
    dotScale: number('点大小倍率', { minimum: 0.5, maximum: 2 }),
    motion: number('动效强度（呼吸/摆动/自转幅度）', { minimum: 0, maximum: 2 }),
    color: string('点色', { enum: Object.keys(COLORS) }),
  },
)

/**
 * Feeds the `effect` enum below. A new entry also needs its explanation in the description of
 * `pet_act`, which is written by hand.
 */
export const PET_ACT_EFFECTS = ['ripple', 'squish', 'pulse', 'wave', 'dim', 'question', 'think', 'shape']

/**
 * Effects fade by themselves and are not stored, in contrast to `pet_set`. `shape` has a meaning
 * only with `effect: 'shape'`, a link made in the parameter's text, and `strength` runs from 0 to
 * 1 inclusive.
 */
export const PET_ACT_TOOL = tool(
  'pet_act',
  { offered: 'pet', changes: 'apart' },
  [
    '让身体做一个**瞬时**动作（不持久，几秒内自己平复）：ripple 从中心扩散的涟漪；squish 挤一下再弹回；pulse 涟漪 + 挤压一起来（兴奋）；wave 一道光扫过全身；dim 整体变暗；question 身体聚成一个「?」（犹豫或好奇）；think 收拢思考约 4 秒（内收、微光、缓慢脉动）；shape 换成 shape 指定的形态（球、猫或鱼；不写进设置，之后它会继续自己变化）。',
    'strength 0～1 决定幅度。',
    '适合表达情绪：被叫醒用 pulse，拿不准用 question，拒绝用 dim，开心用 squish。',
  ].join('\n'),
  {
    effect: string('动作', { enum: PET_ACT_EFFECTS }),
    shape: string('effect=shape 时必填：现在换成这个形态（sphere=球 / cat=猫 / fish=鱼）', { enum: SHAPE_IDS }),
    strength: number('幅度（默认 0.8）', { minimum: 0, maximum: 1 }),
  },
  { required: ['effect'] },
)

export const PET_TOOLS = [PET_SET_TOOL, PET_ACT_TOOL]
