// The labels of the pet's settings page.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Holds the texts of the pet's settings as pairs, Chinese first and English second. The page table
 * uses `settings_pets` and `settings_pet_moku` as the names of the group and the page.
 * `pet_enabled_hint` and `pet_cannot_float` share one line on the page: `canFloat` decides which
 * is shown, so each must make sense without the other. `satisfies Labels` checks the shape but
 * keeps the exact keys in the type, and a key renamed here must be renamed wherever it is looked
 * up.
 */
export const PET_LABELS = {
  settings_pets: ['宠物', 'Pets'],
  settings_pet_moku: ['Moku', 'Moku'],
  pet_enabled: ['显示Moku（桌面悬浮）', 'Show Moku (floating on desktop)'],
  pet_enabled_hint: [
    '默认不显示，勾上才出现在桌面上；关掉即收起悬浮窗，位置和设置都会记住。',
    'Off by default — tick this to put it on your desktop. Turning it off dismisses the floating window; position and settings are remembered.',
  ],
  pet_cannot_float: [
    '这个桌面无法显示悬浮窗：Moku 目前需要 Linux 的 X11 或 XWayland。',
    'This desktop can’t show a floating window: for now Moku needs X11 or XWayland on Linux.',
  ],
  pet_alive_bind: [
    '绑定生命感（体征驱动 + 心跳轮的它可调身体）',
    'Bind to Life (vitals-driven + wake-round model controls the body)',
  ],
  pet_alive_bind_hint: [
    '绑定后：疲劳会让它下垂迟缓、负载让它活跃、心跳事件起涟漪；每次心跳醒来的它还能用 pet_set / pet_act 调自己的身体参数和动效。需要「拟态 → 生命」总开关开着。',
    'When bound: fatigue sags and slows it, load excites it, heartbeat events ripple through it; and the model that wakes each heartbeat can tune its body and motion via pet_set / pet_act. Requires the Life master switch.',
  ],
  pet_count_label: ['点数量', 'Point count'],
  pet_dot_label: ['点大小', 'Dot size'],
  pet_size_label: ['整体大小', 'Overall size'],
  pet_motion_label: ['动效强度', 'Motion'],
  pet_color_label: ['点色', 'Dot color'],
  pet_interaction_hint: [
    '换形象是它自己的动作：会自己在球/猫/鱼之间变来变去。拖它换位置；点一下它会起涟漪。只有指针压在它身上时才挡鼠标，其余区域点击直接穿透到桌面。',
    'Shapeshifting is its own action: it wanders between sphere, cat and fish on its own. Drag to move; click for a ripple. It only captures the mouse when the cursor is over its body — clicks elsewhere pass through to the desktop.',
  ],
  pet_saved: ['已保存', 'Saved'],
} satisfies Labels
