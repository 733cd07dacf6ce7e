// What a call may do by the kind of loop that made it: turns of the background heartbeat, and sub-agents that only look.

import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { zolvarUserHome } from '../../foundation/home/agent-home.ts'
import { expandTilde, isLocalPathRef, splitHostLocalRef } from '../../foundation/workspace/host-local.ts'
import { resolveRealPath } from '../../foundation/workspace/path-policy.ts'
import { withRealRoots } from '../../gateway/sandbox/call-write-check.ts'
import { decideLocalCommand } from '../../gateway/sandbox/command-check.ts'
import { settingsFilesIn } from '../../gateway/sandbox/gateway-roots.ts'
import {
  decideFsWrite,
  decideOsControlAction,
  normalizeSandboxMode,
  type SandboxContext,
  type SandboxDecision,
} from '../../gateway/sandbox/sandbox-policy.ts'
import { isUnder } from '../../gateway/sandbox/shell/places.ts'
import { ALIVE_SENSE_TOOLS, isAliveWakeToolAllowed, isAliveYieldTool } from '../catalog/alive-tool-tiers.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { writtenFileOf } from '../catalog/tool-names.ts'
import { getActiveAgentLoopCount } from '../run/loop-runner.ts'
import {
  callContext,
  permissionSnapshot,
  refuseCall,
  type ToolCall,
  type ToolGateHook,
  type WakeBudget,
} from './tool-call.ts'

type Refuse = (errorCode: string, error: string) => void

/** Nobody is there to approve anything, so every refusal is final. */
export const readOnlyScope: ToolGateHook = {
  id: 'read-only-scope',
  stage: 'before',
  async run(call) {
    const { readOnly, wakePower, wakeRoot, workspacePath, senses, wakeBudget } = callContext(call)
    if (!readOnly && !wakePower) return // no turn of the heartbeat
    const tier = wakePower || 'read'
    const tool = call.name
    const refuse: Refuse = (errorCode, error) => refuseCall(call, { errorCode, error })

    if (!isAliveWakeToolAllowed(tier, tool)) return refuse('READ_ONLY_SCOPE', outsideTierText(tool, tier))
    const sense = ALIVE_SENSE_TOOLS.get(tool)
    if (sense && senses?.[sense] !== true)
      return refuse(
        'SENSE_DISABLED',
        `工具 ${tool} 没有执行：这个感官是关着的（${sense}）。` +
          '这不是故障，重试也不会成功——要看得等用户在「设置 → 拟态 → 生命」里打开。',
      )
    const loops = isAliveYieldTool(tool) ? getActiveAgentLoopCount() : 0 // this turn's own loop is one of them
    if (loops > 1)
      return refuse(
        'WAKE_YIELD',
        `工具 ${tool} 没有执行：这台机器上还有别的任务在跑（${loops} 个轮次），` +
          '现在动浏览器或键鼠会跟它抢同一块屏幕、同一套鼠标键盘。' +
          '不是你做错了，也不是故障 —— 等那件事做完，下一轮醒来再试；着急就把这件事记进未闭合事项。',
      )
    if (tier === 'read') return

    const rootText = (wakeRoot || workspacePath).trim()
    if (!rootText)
      return refuse(
        'WAKE_NO_ROOT',
        `${tool} 没有执行：这一轮没有声明可动的根目录（wakeRoot / 工作空间都为空）。` +
          '后台轮不会替你猜一个目录 —— 需要动手时等用户在场的一轮，或先把工作空间绑好。',
      )
    const root = resolve(rootText)
    if (tool === 'computer') return checkWakeHands(call, refuse)
    const isWrite = Boolean(factsOf(tool).writes ?? savedPictureOf(call))
    if (!isWrite && tool !== 'host_exec') return
    // The first write would make the folder, wherever a slip of the pen has put it.
    if (!existsSync(root))
      return refuse('WAKE_NO_ROOT', `${tool} 没有执行：根目录「${root}」不存在。这不是故障，重试也不会成功。`)
    await (isWrite ? checkWakeWrite : checkWakeCommand)(call, root, wakeBudget, refuse)
  },
}

function outsideTierText(tool: string, tier: string): string {
  const allowed =
    tier === 'read'
      ? '只读轮只允许读文件 / 找东西 / 读记忆。写盘、执行命令、出网、跨机发消息、起子任务、跑计划都属于清单外，重试也不会成功。'
      : `「${tier}」档也没有这个工具：改文件只放开 fs_write_file / fs_edit，跑命令只放开 host_exec，出网只放开 web_search / web_fetch，占屏/键鼠只放开 browser_* 与 computer（且要没人正在跑任务）。跨机发消息、起子任务、跑计划一律不放。`
  return (
    `工具 ${tool} 没有执行：这一轮是后台心跳唤起的（当前权力：${tier}）。${allowed}` +
    '需要动手时等用户在场的一轮再做，或者把那件事记进未闭合事项（alive_decide.loops）。'
  )
}

const ignoresCase = process.platform === 'win32'

/** Where the gateway will take a path to: with the `local:` marker it never joins it onto the root. Null: nowhere. */
function targetOf(root: string, path: string): string | null {
  if (!isLocalPathRef(path)) return resolve(root, expandTilde(path))
  try {
    return resolve(splitHostLocalRef(path).path)
  } catch {
    return null // the gateway refuses it too
  }
}

const userSandboxMode = (call: ToolCall) => normalizeSandboxMode(permissionSnapshot(call)?.sandboxMode)

/** Never wider than the root, whatever the user's own turns may do; and never wider than they. */
function wakeSandbox(call: ToolCall, root: string): SandboxContext {
  const { userDataPath } = callContext(call)
  return {
    mode: userSandboxMode(call) === 'read-only' ? 'read-only' : 'workspace-write',
    workspaceRoots: [root],
    settingsFiles: userDataPath ? settingsFilesIn(userDataPath) : [],
    homeDir: zolvarUserHome(),
  }
}

/** Where a path really leads, when that is within the root: a link may lead out of it. */
async function placeWithin(root: string, path: string) {
  const target = targetOf(root, path)
  const [realRoot, place] = await Promise.all(
    [root, target].map((one) => one && resolveRealPath(one).catch(() => null)),
  )
  return realRoot && place && isUnder(place, realRoot, ignoresCase) ? { place, isRoot: place === realRoot } : null
}

function checkWakeHands(call: ToolCall, refuse: Refuse) {
  const decision = decideOsControlAction(call.args.action, { mode: userSandboxMode(call) })
  if (decision.action !== 'allow') refuseDecision(decision, 'computer', '这一步', refuse)
}

/** Of the browser tools in reach, only this one writes where the model says. */
const savedPictureOf = ({ name, args }: ToolCall) => (name === 'browser_screenshot' ? trimmed(args.filePath) : '')

async function checkWakeWrite(call: ToolCall, root: string, budget: WakeBudget | null, refuse: Refuse) {
  const given = writtenFileOf(call.name, call.args) || savedPictureOf(call)
  const target = await placeWithin(root, given)
  if (!target || target.isRoot)
    return refuse(
      'WAKE_PATH_OUTSIDE',
      `${call.name} 没有执行：这一轮它只被允许在「${root}」里动文件，目标是「${given || '(空)'}」。` +
        '越界不是故障，重试也不会成功——要改别处请让用户在对话里那一轮做。',
    )
  const decision = decideFsWrite(target.place, await withRealRoots(wakeSandbox(call, root)))
  if (decision.action !== 'allow') return refuseDecision(decision, call.name, '这一步', refuse)
  if (!budget) return
  if (budget.writes >= budget.maxWrites)
    return refuse(
      'WAKE_BUDGET',
      `这一轮的改文件次数用完了（上限 ${budget.maxWrites} 次）。剩下的留到下次醒来，或者先收口再继续。`,
    )
  budget.writes++
}

async function checkWakeCommand(call: ToolCall, root: string, budget: WakeBudget | null, refuse: Refuse) {
  const { args } = call
  // Anything true-like starts a detached process.
  if (args.detached)
    return refuse(
      'WAKE_POLICY_DENIED',
      'host_exec 没有执行：心跳轮不允许 detached=true（会在你不在时留下一个没人收尾的常驻进程）。',
    )
  const cwd = (await placeWithin(root, trimmed(args.cwd)))?.place
  if (!cwd) return refuse('WAKE_PATH_OUTSIDE', `host_exec 没有执行：cwd 必须在「${root}」之下。`)
  const decision = await decideLocalCommand(textOf(args.command), { ...wakeSandbox(call, root), cwd })
  if (decision.action !== 'allow') return refuseDecision(decision, 'host_exec', '这条命令', refuse)
  // Each of them would let the command run on when its time is up, and after the turn.
  delete args.waitMs
  delete args.keepOnTimeout
  if (!budget) return
  if (budget.execs >= budget.maxExecs)
    return refuse('WAKE_BUDGET', `这一轮的命令次数用完了（上限 ${budget.maxExecs} 条）。剩下的留到下次醒来。`)
  const timeoutMs = Number(args.timeoutMs)
  if (budget.timeoutMs > 0 && !(timeoutMs > 0 && timeoutMs <= budget.timeoutMs)) args.timeoutMs = budget.timeoutMs
  budget.execs++
}

function refuseDecision({ action, reason }: SandboxDecision, tool: string, what: string, refuse: Refuse) {
  if (action === 'deny') return refuse('WAKE_POLICY_DENIED', `${tool} 没有执行：${reason}`)
  refuse(
    'WAKE_NEEDS_APPROVAL',
    `${tool} 没有执行：${what}需要用户当场同意（${reason}）。后台不排队等审批，重试也不会成功。`,
  )
}

const SHOWN_TOOL_NAMES = 10

/** An empty list refuses everything: a sub-agent whose list was lost is never free. */
export const subagentScope: ToolGateHook = {
  id: 'subagent-scope',
  stage: 'before',
  run(call) {
    const { allowedToolNames: names } = callContext(call)
    if (!names || names.includes(call.name)) return
    const sample = names.slice(0, SHOWN_TOOL_NAMES).join(' / ')
    const table = names.length
      ? `可用的只有：${sample}${names.length > SHOWN_TOOL_NAMES ? ' 等' : ''}。`
      : '这一轮的工具表是空的。'
    refuseCall(call, {
      errorCode: 'SUBAGENT_TOOL_SCOPE',
      error:
        `工具 ${call.name} 没有执行：这一轮是**只读研究子 Agent**，它的工具表里没有这个工具。${table}` +
        '写文件 / 改文件 / 执行命令 / 再派子 Agent 都在表外，重试也不会成功；' +
        '要动手就把「改什么、为什么」写进结论，交给协调者去做。',
    })
  },
}
