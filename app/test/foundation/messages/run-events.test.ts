import { expect, test } from 'vitest'
import {
  type AgentRunEvent,
  agentRunEventFromServicePayload,
  agentRunEventFromTrace,
  applyAgentRunEventToLive,
  cloneTrace,
  createAgentRunEvent,
  type LiveRunState,
  normalizeAgentRunEvent,
  type TraceEntry,
} from '../../../src/foundation/messages/run-events.ts'

const thinking: TraceEntry[] = [{ round: 1, thought: '想', fullThought: '想', tools: [{ name: 'grep' }] }]
const steps = [{ id: 'tools', label: '工具', status: 'active' as const }]
const prep: TraceEntry[] = [
  { round: 0, phase: 'prep', thought: '准备中', fullThought: '准备中', tools: [], prepSteps: steps },
]

test('an event holds a default wherever its producer gave nothing usable', () => {
  const before = Date.now()
  const { at, ...event } = createAgentRunEvent('unheard of', {
    at: -1,
    meta: [],
    tool: 'x',
    streamContent: 7,
    error: 5,
  })
  expect(at).toBeGreaterThanOrEqual(before)
  expect(event).toEqual({
    ...{ type: 'trace', sessionId: null, runId: null, requestId: null, streamContent: '', hitRoundLimit: false },
    ...{ stopped: false, error: '5', summary: '', mode: '', phase: '', tool: null, meta: null },
  })
  const full = createAgentRunEvent('done', { sessionId: 's', trace: thinking, at: 5, meta: { planId: 'p' } })
  expect(normalizeAgentRunEvent(full)).toEqual(full)
  expect(normalizeAgentRunEvent(null).type).toBe('trace')
  full.trace![0]!.tools[0]!.name = 'changed'
  expect(thinking[0]!.tools[0]!.name).toBe('grep')
  expect(cloneTrace([{ round: 1 } as TraceEntry])).toEqual([{ round: 1, tools: [] }])
})

test('events come from trace progress and from the phone’s tasks', () => {
  expect(agentRunEventFromTrace('s', thinking, 'text', { hitRoundLimit: true, type: 'done' })).toMatchObject({
    ...{ type: 'round_limit', sessionId: 's', streamContent: 'text', trace: thinking, hitRoundLimit: true },
  })
  expect(agentRunEventFromTrace('s', thinking, 'text', { type: 'stream', streamContent: 'newer' })).toMatchObject({
    ...{ type: 'stream', streamContent: 'newer' },
  })
  expect(agentRunEventFromServicePayload({ type: 'task.stopping', summary: '停' })).toMatchObject({
    ...{ type: 'stopped', streamContent: '停', summary: '停', meta: { serviceType: 'task.stopping' } },
  })
  expect(agentRunEventFromServicePayload({ type: 'toString' }).type).toBe('trace')
})

const running: LiveRunState = { trace: thinking, streamContent: '已有', hitRoundLimit: true, inPrepPhase: false }

test.each<[string, LiveRunState, Partial<AgentRunEvent>, LiveRunState]>([
  [
    'late preparation changes only the steps',
    running,
    { type: 'prep', trace: prep },
    { trace: thinking, prepSteps: steps, inPrepPhase: false, streamContent: '', hitRoundLimit: false },
  ],
  ['an empty trace clears no thinking', running, { type: 'trace', trace: [] }, { trace: thinking, streamContent: '' }],
  ['preparation sent as progress does replace it', running, { type: 'trace', trace: prep }, { trace: prep }],
  [
    'preparation before any thinking is shown',
    {},
    { type: 'prep', trace: prep, meta: { prepSteps: [] } },
    { trace: prep, prepSteps: steps, inPrepPhase: true },
  ],
  [
    'thinking ends the preparation',
    { inPrepPhase: true },
    { trace: thinking },
    { trace: thinking, inPrepPhase: false },
  ],
  [
    'an end without text keeps the shown one',
    running,
    { type: 'done' },
    { streamContent: '已有', finished: true, hitRoundLimit: false },
  ],
  ['a stop keeps the round limit', running, { type: 'stopped' }, { finished: true, hitRoundLimit: true }],
  ['a failure has a text', running, { type: 'error' }, { finished: true, error: 'Agent 运行失败' }],
])('a live run: %s', (_why, before, fields, after) => {
  const live = { ...before }
  const event = createAgentRunEvent(fields.type, fields)
  expect(applyAgentRunEventToLive(live, event)).toBe(live)
  expect(live).toMatchObject({ ...after, lastEvent: event, lastEventAt: event.at })
})

test('making an event never fails for what is missing or odd', () => {
  expect(createAgentRunEvent('done', null).type).toBe('done')
  expect(agentRunEventFromTrace('s', [{ tools: {} } as TraceEntry], '', null).trace).toEqual([{ tools: [] }])
})
