// Puts the pieces of a model's response together: a stream of events or one JSON body, whichever the service sends.

import { StringDecoder } from 'node:string_decoder'
import { createLineSplitter } from '../../foundation/base/line-splitter.ts'
import { fieldsOf, isRecord } from '../../foundation/base/unknown-value.ts'
import type { LlmCompleteResult, LlmUsage, Signatures } from '../../foundation/core-client/core-protocol.ts'
import { addReasoningDetails, answerTextOf, stringOf, thinkingOf } from './delta.ts'
import { responseFailure, serviceMessage, serviceText, transportFailure } from './failure.ts'
import { createThinkingSplitter, splitAtLoneEnd } from './marked-thinking.ts'

export interface ModelAnswer extends Omit<LlmCompleteResult, 'raw' | 'toolCalls'> {
  toolCalls: (LlmCompleteResult['toolCalls'][number] & Pick<Signatures, 'extra_content'>)[]
  signatures: Signatures
}
export type OnPiece = (content: string, reasoning: string) => void

/** Finish reasons by which a service says that it could not go on: what has come is no whole answer. */
const SERVICE_BREAKS: ReadonlySet<string | null> = new Set(['insufficient_system_resource', 'network_error', 'error'])

interface ToolCallDelta {
  index?: number
  id?: string
  function?: { name?: string; arguments?: string | object } | null
  extra_content?: unknown
}

interface Choice {
  delta?: Record<string, unknown>
  message?: Record<string, unknown>
  finish_reason?: string | null
  usage?: LlmUsage
}

interface Chunk {
  choices?: Choice[]
  usage?: LlmUsage | null
  model?: string
  error?: unknown
}

interface ToolCall {
  index: number | undefined
  id: string
  name: string
  arguments: string[]
  extra_content?: unknown
}

/** A service may report it under a key of its own, which begins with `x_`. */
function usageOf(chunk: Chunk): LlmUsage | undefined {
  const own = Object.entries(chunk).find(([key, value]) => key.startsWith('x_') && isRecord(fieldsOf(value).usage))
  return chunk.usage ?? chunk.choices?.[0]?.usage ?? (fieldsOf(own?.[1]).usage as LlmUsage | undefined)
}

export function createAnswerReader(onPiece: OnPiece) {
  const decoder = new StringDecoder('utf8')
  // A JSON body where events were asked for, or the other way round, is told by its first character.
  let form: 'unknown' | 'events' | 'json' = 'unknown'
  const jsonText: string[] = []
  let eventData: string[] = []

  const content: string[] = []
  const reasoning: string[] = []
  const markedThinking = createThinkingSplitter()
  const toolCalls: ToolCall[] = []
  const reasoningDetails: Record<string, unknown>[] = []
  let extraContent: unknown
  let finishReason: string | null = null
  let usage: LlmUsage | null = null
  let model: string | null = null
  let ended = false
  // What one network chunk brought, sent on as one piece.
  let newContent = ''
  let newReasoning = ''
  let hasGrown = false

  function addToolCall(delta: ToolCallDelta, isWhole: boolean): void {
    const { index, function: called } = delta
    const id = stringOf(delta.id)
    const name = stringOf(called?.name)
    let call = index === undefined ? toolCalls.at(-1) : toolCalls.findLast((known) => known.index === index)
    // Some services number all calls alike or not at all; a further call then shows by its name and perhaps a new id.
    const isNext = name && (id && call?.id ? id !== call.id : index === undefined && call?.name)
    if (!call || isWhole || isNext) {
      call = { index, id: '', name: '', arguments: [] }
      toolCalls.push(call)
    }
    call.id ||= id
    call.name ||= name
    if (delta.extra_content) call.extra_content = delta.extra_content
    const piece = called?.arguments
    if (piece) call.arguments.push(typeof piece === 'string' ? piece : JSON.stringify(piece))
  }

  function addWords(text: string, thought: string): void {
    if (text) content.push(text)
    if (thought) reasoning.push(thought)
    newContent += text
    newReasoning += thought
  }

  function addDelta(delta: Record<string, unknown>, isWhole: boolean): void {
    const words = answerTextOf(delta)
    const thought = thinkingOf(delta)
    const [text, marked] = markedThinking.split(words)
    addWords(text, thought + marked)
    hasGrown ||= !!words || !!thought || Array.isArray(delta.tool_calls)
    addReasoningDetails(reasoningDetails, delta.reasoning_details)
    extraContent = delta.extra_content ?? extraContent
    if (Array.isArray(delta.tool_calls))
      for (const call of delta.tool_calls) addToolCall(call as ToolCallDelta, isWhole)
  }

  function addChunk(chunk: Chunk): void {
    if (chunk.error) throw responseFailure(serviceMessage(chunk) || '模型接口返回了没有说明的错误')
    const choice = chunk.choices?.[0]
    if (!choice && !chunk.choices && !chunk.usage) {
      const message = serviceMessage(chunk)
      if (message) throw responseFailure(message)
    }
    model ||= stringOf(chunk.model) || null
    usage = usageOf(chunk) ?? usage
    if (choice?.delta) addDelta(choice.delta, false)
    else if (choice?.message) addDelta(choice.message, true)
    finishReason = choice?.finish_reason || finishReason
    if (SERVICE_BREAKS.has(finishReason)) throw transportFailure('模型服务中断了回答')
  }

  function dispatchEvent(): void {
    const data = eventData.join('\n').trim()
    eventData = []
    if (data === '[DONE]') ended = true
    // Anything but an object is a sign of life or a remark.
    if (!data.startsWith('{')) return
    let chunk: Chunk
    try {
      chunk = JSON.parse(data)
    } catch {
      throw transportFailure('回答里有残缺的数据')
    }
    addChunk(chunk)
  }

  const splitLines = createLineSplitter((rawLine) => {
    const line = rawLine.endsWith('\r') ? rawLine.slice(0, -1) : rawLine
    if (!line) dispatchEvent()
    else if (line.startsWith('data:')) eventData.push(line.slice(5))
    else if (line.startsWith('error:')) throw responseFailure(serviceText(line.slice(6)))
  })

  function pushText(piece: string): void {
    let text = piece
    if (form === 'unknown') {
      text = piece.trimStart() // a byte order mark counts as white space here
      if (!text) return
      // A wrong address often leads to a site that greets everybody with a page.
      if (text.startsWith('<')) throw responseFailure('模型接口返回的是网页，不是模型的回答：请检查接口地址')
      form = /^[{[]/.test(text) ? 'json' : 'events'
    }
    if (form === 'json') jsonText.push(text)
    else splitLines(text)
  }

  function flushPieces(): void {
    if (!newContent && !newReasoning) return
    onPiece(newContent, newReasoning)
    newContent = ''
    newReasoning = ''
  }

  return {
    /** True from the service's own end mark on. */
    push(bytes: Buffer): boolean {
      try {
        if (!ended) pushText(decoder.write(bytes))
      } finally {
        flushPieces() // text that came together with an error has come
      }
      return ended
    },

    /** Whether more of the answer has come since it was last asked. Signs of life bring nothing. */
    takeGrowth() {
      const grew = hasGrown
      hasGrown = false
      return grew
    },

    /** True when the answer is complete, though its end mark is still to come. */
    isFinished: () => finishReason !== null,

    /** The whole answer; fails when the response stopped before its end. */
    finish(): ModelAnswer {
      if (form === 'json') {
        let body: Chunk
        try {
          body = [JSON.parse(jsonText.join(''))].flat()[0] ?? {} // an error may come as a list
        } catch {
          throw transportFailure('回答不完整')
        }
        addChunk(body)
        if (!body.choices?.length) throw responseFailure('模型接口的回答里没有内容')
      } else if (!ended) {
        // The last event may lack its closing blank line.
        splitLines('\n\n')
        if (!ended && !finishReason) throw transportFailure('回答中途断开')
      }
      addWords(...markedThinking.rest())
      flushPieces()
      const [text, thinking] = splitAtLoneEnd(content.join(''), reasoning.length > 0)
      return {
        content: text,
        reasoning: reasoning.join('') + thinking || null,
        toolCalls: toolCalls.map(({ index: _index, ...call }) => ({ ...call, arguments: call.arguments.join('') })),
        signatures: {
          ...(reasoningDetails.length > 0 && { reasoning_details: reasoningDetails }),
          ...(extraContent !== undefined && { extra_content: extraContent }),
        },
        finishReason,
        usage,
        model,
      }
    },
  }
}
