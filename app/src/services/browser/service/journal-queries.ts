// The journals of a session as the model asks for them.
import { actionOf, type CallArgs, joinNotes } from '../call-args.ts'
import { applyTarget, type BrowserTarget, ENGINE_BROWSERVIEW, ENGINE_PLAYWRIGHT } from '../engine-target.ts'
import { type ConsoleFilter, summarizeConsoleEntries } from '../journals/console-journal.ts'
import type { JournalName, JournalScope } from '../journals/journal-scope.ts'
import { type NetworkFilter, summarizeHarEntries, toHar } from '../journals/network-journal.ts'
import { summarizeTimeline, type TimelineFilter } from '../journals/timeline.ts'
import type { Dispatch } from './dispatch.ts'

const HAR_ENTRIES = 200
const NOTES: Record<JournalName, string> = {
  network: 'HAR-lite：记录最近 HTTP(S) 请求（按会话保存，engine 为条目属性）；action=clear 可清空本会话缓冲',
  console: 'console-lite：记录页面 console 调用与未捕获异常/未处理拒绝（按会话保存）；action=clear 可清空本会话缓冲',
  timeline:
    '时间线 = 页面侧真实事件（capture 阶段，含 iframe 内）+ Agent 侧动作；"点了没反应"先看这里有没有 click，再看 browser_console / browser_network',
}

type QueryArgs<Filter> = CallArgs<'action'> & Filter

/** Only a call that names an engine sees that engine's entries alone. */
const engineFilter = ({ explicit, engine }: BrowserTarget) => ({ engine: explicit ? engine : undefined })

export function createJournalQueries(journals: JournalScope, { targetFor }: Dispatch) {
  /** An empty answer after a clear must not read as a request that was never sent. */
  function withClearedNote(name: JournalName, sessionKey: string) {
    const clearedAt = journals.clearedAt(sessionKey)
    const time = new Date(clearedAt).toISOString()
    return joinNotes(
      NOTES[name],
      clearedAt > 0 && `注意：本会话缓冲已于 ${time} 清空（Agent 轮次开始 reset_logs），更早的记录不再保留`,
    )
  }

  function journalQuery<Args extends CallArgs<'action'>, Summary extends object>(
    name: JournalName,
    args: Args,
    summarize: (sessionKey: string, filter: Args) => Summary,
  ) {
    const target = targetFor(args)
    const sessionKey = journals.keyOf(target.sessionId)
    if (actionOf(args) === 'clear') return applyTarget({ ...journals.clear(sessionKey, [name]), cleared: true }, target)
    const journal = journals[name](sessionKey)
    const stats = {
      [ENGINE_BROWSERVIEW]: journal.status({ engine: ENGINE_BROWSERVIEW }),
      [ENGINE_PLAYWRIGHT]: journal.status({ engine: ENGINE_PLAYWRIGHT }),
    }
    const summary = summarize(sessionKey, { ...args, ...engineFilter(target) })
    return applyTarget({ ok: true, ...summary, stats, sessionKey, note: withClearedNote(name, sessionKey) }, target)
  }

  function exportHar(args: CallArgs) {
    const target = targetFor(args)
    const entries = journals.network(target.sessionId).list({ ...engineFilter(target), limit: HAR_ENTRIES })
    return applyTarget({ ok: true, text: JSON.stringify(toHar(entries), null, 2), count: entries.length }, target)
  }

  return {
    network: (args: QueryArgs<NetworkFilter>) =>
      journalQuery('network', args, (key, filter) => summarizeHarEntries(journals.network(key).list(filter))),
    consoleMessages: (args: QueryArgs<ConsoleFilter>) =>
      journalQuery('console', args, (key, filter) => summarizeConsoleEntries(journals.console(key).list(filter))),
    timeline: (args: QueryArgs<TimelineFilter & { includeInput?: unknown }>) =>
      journalQuery('timeline', args, (key, filter) =>
        summarizeTimeline(journals.timeline(key).list(filter), { includeInput: args.includeInput === true }),
      ),
    exportHar,
    /** At the start of a turn, so that the errors of the last one don't count against it. The timeline stays. */
    resetLogs: ({ sessionId }: CallArgs) => journals.clear(sessionId, ['console', 'network']),
  }
}
