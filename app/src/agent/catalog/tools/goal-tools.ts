// Schemas of the tools that set up, follow and conclude a goal.
import { array, boolean, object, string, tool } from './params.ts'

const COMMAND = string('可执行命令，退出码 0 = 通过')

export const GOAL_START_TOOL = tool(
  'goal_start',
  { offered: 'goals', changes: 'agent' },
  [
    '给**当前会话**立一个目标：一句话说清什么状态算达成。之后每一轮都会自动带着目标和检查事实再来一轮，直到 goal_finish 收口或预算用完；中间不需要用户按「继续」。',
    '默认倾向：需要好几步的事（改代码、验证、修一串失败、搭环境、现场排查）就立一个。判断标准不是听起来大不大，而是要么一轮做不完，要么得靠命令证明做完了。',
    '不需要立：一问一答、纯解释、一条命令就能回答的事。',
    '**可以中途立**：不必等开工那一刻。跑了好几步还没收拢，或者验收命令变红、还得接着修时，就是时候；同一轮里接着就能 goal_check、goal_finish，不用多走一步，也不用从头再来。',
    '没有能自动判定的验收命令也可以立（checks 留空 = 未验证模式）：完成申请不会被代码核对，但目标、清单和续跑照常生效；这时在 goal_check 里自己给一条可能失败的命令。',
    '目标 = 验收面：objective（一句话写明达成状态）、checks（可执行命令，退出码 0 = 通过）、todos（**开工前写好的计划清单**，做的过程中逐项打勾给人看，不参与自动判定）。',
  ].join('\n'),
  {
    objective: string('一句话说清「什么状态算达成」，人和你都能据此判断下一步'),
    checks: array(
      object(undefined, {
        properties: { id: string('短 id（缺省取命令前 40 字符）'), command: COMMAND },
        required: ['command'],
      }),
      '可机器验收的命令（可空 = 未验证模式：能跑，但完成申请不会被代码核对）',
    ),
    todos: array(
      object(undefined, {
        properties: { text: string('一项具体要做的事'), done: boolean('做完了就置 true') },
        required: ['text'],
      }),
      '推进清单：**开工前**就把每一项写全，全部未完成；之后每做完一项立刻把它置为完成。它显示在侧栏「目标」页，并注入每一轮的背景；不参与自动判定。',
    ),
  },
  { required: ['objective'] },
)

export const GOAL_UPDATE_TOOL = tool(
  'goal_update',
  { offered: 'goalUpdate', changes: 'agent' },
  [
    '更新当前会话目标的 objective、checks、todos：**给了哪个字段就整体替换哪个字段**，没给的保持不变。',
    '用法：**每做完一项就立刻调用一次**，把那一项 todo 置为完成；不要攒到全部做完再一次写完，否则用户在侧栏看到的是 0，然后突然跳满（清单是给人跟进计划用的，不是完工报告）。',
    '新发现的验收命令也用它加进 checks。',
    '不要用它改 outcome：收口只走 goal_finish。',
  ].join('\n'),
  {
    objective: string('修订目标（含义变了才改；只改措辞就别动）'),
    checks: array(
      object(undefined, { properties: { id: string(), command: COMMAND }, required: ['command'] }),
      '整体替换检查清单',
    ),
    todos: array(
      object(undefined, { properties: { text: string(), done: boolean() }, required: ['text'] }),
      '整体替换推进清单（**把已完成项一起带上并置 done=true**，给的就是最新的全量清单）',
    ),
  },
  { required: [], anyOf: [{ required: ['objective'] }, { required: ['todos'] }, { required: ['checks'] }] },
)

/** The two tools that a turn needs while it pursues a goal. */
export const GOAL_TOOLS = [
  tool(
    'goal_check',
    { offered: 'goals', changes: 'agent', runsCommand: true },
    [
      '运行一次检查命令，把结果作为事实记到目标上（退出码、是否超时、是否被沙箱或审批拒绝、输出尾部）。',
      '什么时候跑哪条检查由你决定：目标声明了 checks 就按声明跑（用 check_id）；没有声明就自己给一条可能失败的命令。',
      '事实是 goal_finish 的唯一依据：没有通过的事实，完成申请会被打回。',
    ].join('\n'),
    {
      check_id: string('已声明检查的 id（与 command 二选一；给了 id 就用它的命令，命令由目标持有）'),
      command: string('要执行的检查命令（退出码 0 = 通过）；check_id 缺省时必填'),
    },
    // The executor takes `checkId` for `check_id` as well.
    { required: [], anyOf: [{ required: ['command'] }, { required: ['check_id'] }, { required: ['checkId'] }] },
  ),
  tool(
    'goal_finish',
    { offered: 'goals', changes: 'agent' },
    [
      '申请给本轮目标收口。complete = 目标达成：代码会拿事实核对（最近一次检查必须通过；声明了 checks 时，每一条的最新结果都必须通过），对不上就打回，并把失败的事实反馈给你。blocked = 有具体的障碍，没有人介入就做不下去。',
      '拿不准就先用 goal_check 取一条新事实，不要提前宣布完成。',
    ].join('\n'),
    {
      outcome: string('complete = 目标达成；blocked = 卡住需要人处理', { enum: ['complete', 'blocked'] }),
      note: string('一句话：完成时指向哪条检查/证据；阻塞时写确切卡点（人据此接手）'),
    },
    { required: ['outcome'] },
  ),
]
