// Schema of the tool that sees and operates a screen. Its bounds are those that the argument check applies.

import { AGENT_LIMITS_DEFAULTS as limits } from '../../../foundation/settings/agent-limits-schema.ts'
import { COMPUTER_ACTIONS_TEXT } from '../../../services/computer/actions.ts'
import { array, number, string, tool } from './params.ts'

const numbers = (description: string) => array({ type: 'number' }, description)

export const COMPUTER_TOOL = tool(
  'computer',
  { offered: 'computer', changes: 'computer', permission: 'osControl' },
  [
    `看屏幕并操作鼠标、键盘和窗口。action 取值：${COMPUTER_ACTIONS_TEXT}。`,
    '每个动作执行后都会自动附上新的截图（作为视觉输入），不用再单独截一次。先 screenshot 看画面，再按截图里的像素位置传 coordinate。',
    'click / double_click / right_click / middle_click：coordinate 可省（省略 = 点当前光标处），可配 modifiers。move：需要 coordinate。drag：需要 coordinate（起点）和 to（终点）。',
    'type：需要 text。key：需要 key，如 ctrl+c。scroll：direction + amount。wait：需要 ms。wait_until：等画面变化或稳定。list_windows 列出窗口，activate_window 用其中的 handle 激活。',
    '看局部细节用 screenshot + region；之后的坐标都按这张局部图算，再截一次全屏就恢复。',
  ].join('\n'),
  {
    action: string('要执行的动作'),
    coordinate: numbers('[x, y]，最近一张截图里的像素坐标；move、drag 必填，点击和 scroll 可选'),
    to: numbers('drag 的终点 [x, y]'),
    button: string('left（默认）| right | middle，用于点击和 drag；right_click、middle_click 的按键是固定的'),
    clickCount: number('点击次数（点击类动作）'),
    modifiers: array(
      { type: 'string' },
      '点击或拖拽时按住的修饰键：win、ctrl、alt、shift；组合键用 action=key，不要用它',
    ),
    text: string(`type 要输入的文字，最多 ${limits.computerTextMaxLen} 字符`),
    key: string(`key 要按的组合键，如 ctrl+c：只含字母、数字和 +，最多 ${limits.computerKeyMaxLen} 字符`),
    direction: string('scroll：down（默认）| up'),
    amount: number(`scroll 的滚轮格数，1～${limits.computerScrollMaxNotches}`),
    ms: number(
      `wait：等多少毫秒（${limits.computerWaitMinMs}～${limits.computerWaitMaxMs}）；wait_until：等不到就放弃的上限（1～${limits.computerWaitUntilMaxMs}）`,
    ),
    condition: string('wait_until：changed（默认，等画面变化）| stable（等画面不再变化）'),
    handle: number('activate_window：list_windows 返回的窗口句柄'),
    region: numbers('只用于 screenshot：[x, y, 宽, 高]，宽高大于 0；截出的局部图会成为后续动作的坐标空间'),
    display: number('显示器序号（0 = 主屏）；省略 = 本会话上次用的那块，没有则主屏'),
    target: string('local（默认，本机屏幕）| remote（会话所在 SSH 主机的屏幕）'),
  },
  { required: ['action'] },
)
