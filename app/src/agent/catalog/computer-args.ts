// The shape of one `computer` call. Which arguments an action takes follows from its traits, not from a list here.

import { isGiven, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { AGENT_LIMITS_DEFAULTS as limits } from '../../foundation/settings/agent-limits-schema.ts'
import {
  actionMeta,
  COMPUTER_ACTIONS_TEXT,
  MODIFIER_ACTIONS,
  MODIFIER_NAMES,
  REGION_ACTIONS,
} from '../../services/computer/actions.ts'
import { refuse, type ToolArgsVerdict } from './schema-rules.ts'
import type { ToolArgs } from './tool-names.ts'

/** The number that a value stands for, NaN for none: the way the executing side reads it. */
export function numericReading(value: unknown): number {
  // NaN and Infinity come through unchanged, so a caller that needs a usable number has to test
  // for finiteness or a range itself.
  if (typeof value === 'number') return value
  // The kinds are listed because Number() also converts arrays: Number([5]) is 5. Here arrays,
  // objects and undefined give NaN, while null, false and blank text read as 0 and "12" reads as
  // 12.
  return typeof value === 'string' || typeof value === 'boolean' || value === null ? Number(value) : Number.NaN
}

/**
 * A true result narrows the value to an array but converts nothing: ["100", 80] passes as a point
 * and still holds the text "100". Entries must go through numericReading before any arithmetic or
 * comparison, as the region check does.
 */
function isNumberList(value: unknown, length: number): value is unknown[] {
  return Array.isArray(value) && value.length === length && value.every((v) => Number.isFinite(numericReading(v)))
}
const isPoint = (value: unknown) => isNumberList(value, 2)

/**
 * Both ends are included. NaN fails both comparisons, so a value with no numeric reading counts as
 * outside and callers need no separate check for it.
 */
const within = (value: unknown, min: number, max: number) => {
  const number = numericReading(value)
  return number >= min && number <= max
}

/** Modifiers and regions, which other actions must not carry along. */
function validateComputerExtras(action: string, { modifiers, region }: ToolArgs): ToolArgsVerdict | null {
  if (isGiven(modifiers)) {
    const names = MODIFIER_NAMES.join(' / ')
    // The action is tested before the form of the list, so a call that may not carry modifiers at
    // all is told that first, even when the list is malformed too.
    if (!MODIFIER_ACTIONS.has(action)) {
      return refuse(
        'INVALID_ARG',
        `modifiers 只用于点击与拖拽（收到 ${action}）`,
        '需要按住修饰键的组合操作用 action=key（如 "ctrl+v"）；区间选择/多选用 click + modifiers',
      )
    }
    if (!Array.isArray(modifiers)) {
      return refuse('INVALID_ARG', 'modifiers 必须是字符串数组', `例：modifiers=["shift"]（可选 ${names}）`)
    }
    // Dropping a misspelt one in silence would turn a shift-click into a plain click.
    const unknown = modifiers
      .map((entry) => trimmed(entry).toLowerCase())
      .filter((entry) => entry && !MODIFIER_NAMES.includes(entry))
    // Entries were trimmed and lowercased for this comparison, and blank ones dropped, so [" Shift
    // ", ""] passes like ["shift"]. The arguments themselves keep their original spelling.
    if (unknown.length) {
      return refuse('INVALID_ARG', `不支持的修饰键「${unknown.join('、')}」`, `modifiers 只支持：${names}`)
    }
  }
  if (isGiven(region)) {
    if (!REGION_ACTIONS.has(action)) {
      return refuse(
        'INVALID_ARG',
        `region 只用于 action=screenshot（收到 ${action}）`,
        '要看局部细节：先 screenshot + region 裁出来，再按该区域的坐标操作',
      )
    }
    // This has to precede the destructuring below, which relies on four entries that read as
    // finite numbers.
    if (!isNumberList(region, 4)) {
      return refuse('INVALID_ARG', 'region 必须是 [x, y, 宽, 高] 四个数字', '例：region=[100, 80, 600, 400]')
    }
    // x and y are skipped since their sign is not restricted here: [-10, 0, 600, 400] passes,
    // whereas [0, 0, 600, "0"] is refused for its height.
    const [, , width, height] = region
    if (!(numericReading(width) > 0 && numericReading(height) > 0)) {
      const size = `${textOf(width)}×${textOf(height)}`
      return refuse('INVALID_ARG', `region 的宽高必须大于 0（收到 ${size}）`, 'region=[x, y, 宽, 高]')
    }
  }
  return null
}

/**
 * Length and characters are judged on the trimmed text, so outer spaces do no harm but inner ones
 * do: " ctrl+c " passes and "ctrl + c" is refused. Whether each part names an existing key is not
 * decided here.
 */
function validateKey(value: unknown): ToolArgsVerdict | null {
  const key = trimmed(value)
  if (!key) return refuse('MISSING_ARG', 'computer key 需要 key（如 "ctrl+c"）')
  if (key.length > limits.computerKeyMaxLen) return refuse('INVALID_ARG', `key 超长（> ${limits.computerKeyMaxLen}）`)
  if (/^[A-Za-z0-9+]+$/.test(key)) return null
  return refuse(
    'INVALID_ARG',
    'key 含非法字符（只支持字母/数字 + 「+」分隔）',
    '修饰键 win/ctrl/alt/shift，主键如 enter/tab/f1/a/1',
  )
}

function validateAction(action: string, args: ToolArgs): ToolArgsVerdict | null {
  switch (action) {
    case 'type': {
      // Length counts UTF-16 units, so many emoji count as two. The text is not trimmed here,
      // unlike the key above.
      const { length } = textOf(args.text)
      const max = limits.computerTextMaxLen
      if (!length) return refuse('MISSING_ARG', 'computer type 需要 text')
      if (length <= max) return null
      return refuse('INVALID_ARG', `text 超长（${length} > ${max}）`, '分段输入：先 type 前半段，再 type 后半段')
    }
    case 'key':
      return validateKey(args.key)
    case 'scroll': {
      const max = limits.computerScrollMaxNotches
      // The comparison is exact: "Up" is refused. Leaving the direction out is accepted.
      if (isGiven(args.direction) && args.direction !== 'up' && args.direction !== 'down') {
        return refuse('INVALID_ARG', `direction 取值 up|down，收到「${textOf(args.direction)}」`)
      }
      // Amount may be left out. When given, it may be any reading from 1 to the limit, numeric
      // text included.
      if (!isGiven(args.amount) || within(args.amount, 1, max)) return null
      return refuse('INVALID_ARG', `amount 需在 1–${max}`, '大距离滚动分多次调用，中间看截图调整')
    }
    case 'wait': {
      const { computerWaitMinMs: min, computerWaitMaxMs: max } = limits
      // Unlike the timeout of wait_until, ms is needed here: an absent value reads as NaN, falls
      // outside the range and is refused.
      return within(args.ms, min, max) ? null : refuse('INVALID_ARG', `wait 的 ms 需在 ${min}–${max}`)
    }
    case 'wait_until': {
      const max = limits.computerWaitUntilMaxMs
      // Null and undefined become "changed" before the check. Other values, blank text among them,
      // get no default.
      const condition = textOf(args.condition ?? 'changed')
      if (condition !== 'changed' && condition !== 'stable') {
        return refuse(
          'INVALID_ARG',
          `wait_until 的 condition 取值 changed|stable，收到「${condition}」`,
          'condition=changed 等画面发生变化；condition=stable 等界面不再变化',
        )
      }
      // Zero is shut out by the first comparison, because the range beginning at 0 would let it
      // in. The limit itself is still allowed.
      if (!isGiven(args.ms) || (numericReading(args.ms) > 0 && within(args.ms, 0, max))) return null
      return refuse('INVALID_ARG', `wait_until 的 ms 需在 1–${max}`, 'ms 是等不到就放弃的超时上限，不传则用默认值')
    }
    case 'activate_window': {
      // Numeric text such as "1234" is accepted. Null reads as 0 and an absent handle as NaN, so
      // both end in the refusal below.
      const handle = numericReading(args.handle)
      if (Number.isFinite(handle) && handle > 0) return null
      return refuse(
        'MISSING_ARG',
        'computer activate_window 需要 handle（list_windows 返回的窗口句柄）',
        '先 action=list_windows 看有哪些窗口，再用它返回的 handle 激活',
      )
    }
    // Actions without a case here have nothing left to check once validateComputerArgs has dealt
    // with extras, coordinates and buttons.
    default:
      return null
  }
}

/**
 * The first refusal wins, in this order: unknown action, modifiers and region, coordinate, drag
 * target and button, then the action's own arguments. Later steps rely on the action being known.
 */
export function validateComputerArgs(args: ToolArgs): ToolArgsVerdict {
  const action = textOf(args.action)
  const meta = actionMeta(action)
  if (!meta) return refuse('INVALID_ACTION', `computer 未知动作「${action}」`, `action 取值：${COMPUTER_ACTIONS_TEXT}`)
  const extras = validateComputerExtras(action, args)
  if (extras) return extras

  // An absent point and a malformed one get the same answer here, since either way the action has
  // no position to work on.
  if (meta.coordinate === 'required' && !isPoint(args.coordinate)) {
    return refuse(
      'MISSING_ARG',
      `computer ${action} 需要 coordinate（[x, y] 截图像素坐标）`,
      '先 action=screenshot 看画面，再按截图里的像素位置传 coordinate',
    )
  }
  // For these actions a missing coordinate is fine, but a given one must be a real pair: [10] is
  // refused instead of being ignored.
  if (meta.coordinate === 'optional' && isGiven(args.coordinate) && !isPoint(args.coordinate)) {
    return refuse('INVALID_ARG', 'coordinate 必须是 [x, y] 两个数字')
  }
  // Drag is named beside the click trait so that its button is checked whether or not its traits
  // mark it as a click.
  if (meta.click || action === 'drag') {
    if (action === 'drag' && !isPoint(args.to)) return refuse('MISSING_ARG', 'computer drag 需要 to（终点 [x, y]）')
    const button = textOf(args.button)
    if (isGiven(args.button) && !['left', 'right', 'middle'].includes(button)) {
      return refuse('INVALID_ARG', `button 取值 left|right|middle，收到「${button}」`)
    }
  }
  return validateAction(action, args) ?? { ok: true }
}
