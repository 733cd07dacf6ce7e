// Runs the sub-agents of a chat turn and reports their cards. They travel apart from the turn's own phases, which would
// take a child's run id for the parent's.
import type { IsolatedCard } from '../../foundation/messages/run-events.ts'
import { type AgentLoopOptions, runAgentLoop } from '../run/loop-runner.ts'
import type { MainToolBridge } from '../tool-calls/tool-bridge-main.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'
import { runWithLiveCard } from './live-loop-trace.ts'
import type { SubagentRunnerDeps } from './subagent-runner.ts'

export interface SubagentReport {
  subagentId: string
  label: string
  index: number
  parallel: boolean
  /** Of exactly one report of each sub-agent, its last. */
  done: boolean
  entries: IsolatedCard[]
  streamContent: string
}

export interface SubagentRelayDeps {
  /** Those of the parent. */
  loopOptions: AgentLoopOptions
  getCallContext(): ToolCallContext
  toolBridge: Pick<MainToolBridge, 'executeAgentTool'>
  onReport(report: SubagentReport): void
}

export function createSubagentRelay({
  loopOptions,
  getCallContext,
  toolBridge,
  onReport,
}: SubagentRelayDeps): SubagentRunnerDeps['runChildLoop'] {
  const running = new Map<string, { card: IsolatedCard; streamContent: string }>()

  function report(given: IsolatedCard, streamContent: string) {
    const card = { ...given, parallel: running.size > 1 }
    const { subagentId, label, subagentIndex: index, parallel, runDone: done = false } = card
    running.set(subagentId, { card, streamContent })
    onReport({ subagentId, label, index, parallel, done, entries: [card], streamContent })
  }

  /** The first sub-agent can't know that others will follow, so the cards are marked anew as they come and go. */
  function onUpdate(card: IsolatedCard, streamContent: string) {
    running.set(card.subagentId, { card, streamContent })
    report(card, streamContent)
    if (card.runDone) running.delete(card.subagentId)
    for (const other of running.values())
      if (other.card.parallel !== running.size > 1) report(other.card, other.streamContent)
  }

  const { coreBridge, llm, sessionId, settings, userData, contextTierId, signal, startParams } = loopOptions
  return ({ allowedToolNames, ...request }, meta) => {
    const own = { subagentDepth: 1, allowedToolNames, harnessRunKey: `sub-${meta.subagentId}`, browserVision: false }
    return runWithLiveCard(meta, onUpdate, (onPhase) =>
      runAgentLoop({
        ...{ coreBridge, llm, sessionId, settings, userData, contextTierId, signal, onPhase },
        runSource: 'subagent',
        startParams: { ...startParams, ...request },
        delegateTool: (name, args) => toolBridge.executeAgentTool(name, args, { ...getCallContext(), ...own }),
      }),
    )
  }
}
