// The one message of a wake turn. It states facts and the rules of the decision, and gives the agent no task.
import { ALIVE_STATE_PREFIX } from '../../../foundation/messages/message-text.ts'
import type { WakeShot } from '../senses/eyes.ts'
import type { AliveSettings } from '../settings.ts'
import type { AliveConfig } from '../vitals/config.ts'
import { loopTension } from '../vitals/loops.ts'
import type { AliveState } from '../vitals/state.ts'
import type { WakeFacts } from './facts.ts'
import type { RecalledMemory, WakeRecap } from './recap.ts'

export interface StateBlockOptions
  extends Omit<WakeFacts, 'imageParts'>,
    Pick<AliveSettings, 'setup' | 'senses' | 'wakePower'> {
  nowMs: number
  load: number
  wakeRoot: string
}

const DECISION_RULES = [
  '你现在醒着，是因为内部张力越过了阈值——没有人叫你，也不是定时任务。',
  '先调用一次 alive_decide 说出你的决定，再按决定行事（ACT 才动手；DEFER/REFUSE 直接结束本轮）。',
  '清单里已经收口的，用 `done: [id]` 关掉（做完 = done；不值得做 = REFUSE）——关掉的条目不再占你的张力，这是唯一能"松一口气"的动作。',
  '清单空着也可以自己开一条：`loops: [{text: "…"}]`，写你**下次醒来还想接着看的**（比如"抽屉里那句还没验证""那间屋子我想再看一眼"）。这不是给自己派活，是把你在意的记下来。',
]
const WITH_SETUP = [
  '设定写的是方向（目标、想做的事、遇到人怎么反应），不是这一轮要交的活：每次醒来问自己一句「这一小步能是什么」，把那一小步写成一条未闭合事项（`loops`），做完用 `done` 关掉。',
  '设定里说了要开口的事（遇到人就打招呼、偶尔聊两句），就按它办 —— 你还没说话，只说明你还没决定说。DEFER 要说得出口：为什么现在不合适、什么时候合适。说不出理由就别 DEFER；一直 DEFER 等于这份设定不存在。',
]
const WITHOUT_SETUP = [
  '用户还没给你写设定。没有方向时最容易一直 DEFER：清单本来就可以永远空着。如果你愿意，就从抽屉里记的、最近看到的里面给自己定一句，写进 `loops` —— 一句就够。',
]
const HONESTY_RULE =
  '说"做完了"要对得上事实：文件确实在、命令确实成功、画面确实变了 —— 只有一句"我做完了"不算。这一轮什么都没做，就照实 DEFER，别补一句好看的话。'
const CLOSING_LINE =
  '画面里有没有人在、有没有该做的事，你自己看、自己判断。真有话说就出声（alive_speak）：说给在场的人听，不是汇报，也不是进度条。'

function formatAge(ms: number) {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (!minutes) return `${seconds} 秒`
  return minutes < 60 ? `${minutes} 分钟` : `${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分`
}

/** Nothing for an empty list. */
const section = (heading: string, items: readonly string[], mark = '- ') =>
  items.length ? [`· ${heading}：`, ...items.map((item) => `  ${mark}${item}`)] : []

function loopLines({ loops }: AliveState, cfg: AliveConfig, nowMs: number) {
  if (!loops.length) return ['· 你记着的未闭合事项：0 条']
  const items = loops.map((loop) => `[${loop.id}] ${loop.text}（张力 ${Math.round(loopTension(loop, nowMs, cfg))}）`)
  return section(`你记着的未闭合事项 ${loops.length} 条`, items)
}

function sessionLines({ sessions, lastHuman }: WakeRecap, maxChars: number) {
  if (!sessions.length) return ['· 最近这台机器上没有别的会话动静。']
  const lines = ['· 最近这台机器上（时间窗内有过动静的会话）：']
  let budget = maxChars
  for (const { title, agoText, tail } of sessions) {
    const line = `  - 「${title}」（${agoText}）${tail ? `最后一句：${tail}` : '（没有可引用的内容）'}`
    if (line.length > budget) {
      lines.push('  - （还有会话没列出：已到字数上限）')
      budget = 0
      break
    }
    lines.push(line)
    budget -= line.length
  }
  if (!lastHuman) return lines
  const heard = `· 你最后一次听到人说话：${lastHuman.agoText}「${lastHuman.tail}」`
  return [...lines, budget && heard.length > budget ? '· 你最后一次听到人说话：刚才（内容太长，已略）' : heard]
}

function planItem({ name, attempt, objective, check, lastOk }: WakeRecap['plans'][number]) {
  const verdict = lastOk !== null && (lastOk ? '上次检查过了' : '上次检查没过')
  return [
    `「${name}」`,
    attempt && `已跑 ${attempt} 轮`,
    objective && `目标：${objective}`,
    check && `检查：${check}`,
    verdict,
  ]
    .filter(Boolean)
    .join(' · ')
}

function lookItem({ tool, ok, width, height, error }: WakeShot) {
  const what = tool === 'wake_screen' ? '屏幕' : '摄像头'
  return ok ? `${what} ${width}×${height}（画面已随本轮给出）` : `${what} 没看成（${error || '原因未知'}）`
}

const memoryItem = ({ id, kind, text }: RecalledMemory) => `#${id}${kind === 'normal' ? '' : ` · ${kind}`} ${text}`

function powerLines({ wakePower, wakeRoot }: StateBlockOptions, cfg: AliveConfig) {
  if (wakePower === 'read') return ['这一轮是只读的：能读文件、找东西、读记忆；不能写盘、不能执行命令、不能出网。']
  const beyondFiles = {
    write: ['· 不能执行命令、不能出网（要跑东西得用户在「设置 → 拟态 → 生命」里把权力放到「可跑命令」）'],
    exec: [
      `· 也可以**跑命令**（同样只能在这个目录里；每轮最多 ${cfg.wakeExecMaxPerWake} 条，高危命令与需要人当场同意的操作会被直接拒）`,
      '· 也可以**联网**看一眼（`web_search` 找、`web_fetch` 读一页）：要核对外面的事实才用，别拿它当默认动作，也别对着同一个 query 反复搜。',
      '· 也可以**开浏览器**（`browser_*`，会在你的界面上弹出浏览器面板）或**动本机键鼠**（`computer`）。这两样会占你的屏幕：**只要有别的任务正在跑，它们就会被拒（`WAKE_YIELD`）** —— 那是让路，不是故障；别重试，等下一轮或把这件事记进未闭合事项。',
    ],
  }
  return [
    `· 这一轮你可以**改文件**（只能动「${wakeRoot}」之内的；每轮最多 ${cfg.wakeWriteMaxPerWake} 次，越界与超次会被拒）`,
    ...beyondFiles[wakePower],
    '动手之前把改动说清楚（改了哪个文件、为什么）；做完的条目记得用 `done` 收口。',
  ]
}

/** The block stays in the session, where a later chat turn has none of these tools: so it says whose they are. */
function sensesLine({ drawer, eyes, voice }: AliveSettings['senses']) {
  const tools = [
    drawer && 'alive_note（往自己的抽屉里写一行）/ alive_read_note（读回以前写的）',
    eyes && 'camera_look / desktop_camera_look（看一眼现实）',
    voice && 'alive_speak（说一句）/ alive_listen（听几秒）',
  ].filter(Boolean)
  return tools.length
    ? `你现在还有（**只在唤醒轮里注入**，普通对话轮没有这些工具）：${tools.join('、')}。`
    : '你现在没有抽屉、眼睛和嘴：只能看和记。'
}

const loadLine = (load: number) =>
  load > 0
    ? `· 最近 5 分钟这台机器上有对话活动（load ${load.toFixed(2)}）：可能有人就在旁边。`
    : '· 最近 5 分钟这台机器上没有对话活动（load 0）：没有人正在跟模型说话。'

export function renderStateBlock(state: AliveState, cfg: AliveConfig, options: StateBlockOptions): string {
  const { nowMs, body, note, recap, look, memory } = options
  const { plans } = recap
  const setup = options.setup.split('\n').flatMap((line) => line.trim() || [])
  const phaseAge = formatAge(nowMs - state.phaseEnteredAt)
  return [
    ALIVE_STATE_PREFIX,
    `· 相位 ${state.phase}（已 ${phaseAge}） · 第 ${state.tickCount} 次心跳 · 间隔 ${Math.round(cfg.tickIntervalMs / 1000)}s`,
    `· 张力 ${state.tension.toFixed(1)} / 阈值 ${state.wakeThreshold.toFixed(1)} · 疲劳 ${state.fatigue.toFixed(1)}`,
    ...(body ? [`· ${body}`] : []),
    ...section('用户给你写的设定', setup, ''),
    ...loopLines(state, cfg, nowMs),
    ...section('你抽屉里最近写的（这是你自己上次留下的话）', note),
    ...sessionLines(recap, cfg.recapMaxChars),
    ...section(`未收尾的目标型计划 ${plans.length} 个（可以记进未闭合事项；跑计划不在心跳轮里）`, plans.map(planItem)),
    ...(look.length ? [`· 你醒来时先看了一眼：${look.map(lookItem).join('；')}。`] : []),
    ...section('你记得的、跟眼下这些事有关的（长期记忆，按当前处境召回）', memory.map(memoryItem)),
    `· 今日唤醒 ${state.wakeCountToday}/${cfg.wakeMaxPerDay} · 决策累计 ACT ${state.actCount} / DEFER ${state.deferCount} / REFUSE ${state.refuseCount}`,
    '',
    ...DECISION_RULES,
    ...(setup.length ? WITH_SETUP : WITHOUT_SETUP),
    HONESTY_RULE,
    ...powerLines(options, cfg),
    sensesLine(options.senses),
    loadLine(options.load),
    CLOSING_LINE,
  ].join('\n')
}
