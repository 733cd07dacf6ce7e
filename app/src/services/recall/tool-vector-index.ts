// Picks the few optional tools that fit a request, and sees to it that no server becomes invisible as a whole.
import { clampCount } from '../../foundation/base/clamp.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { keywordScore, type RankedRow, tokenize } from '../index/vector-index.ts'
import type { ToolRecallCandidate } from '../mcp/schema-slim.ts'
import { createRecallIndex } from './recall-index.ts'

const TOOL_EMBED_TEXT_MAX = 2000
const DEFAULT_LIMIT = 10
const LIMIT_MAX = 16
const FALLBACK_SCORE = 0.01

export interface ToolRecallRequest {
  candidates: readonly ToolRecallCandidate[]
  query: string
  limit?: number
}

export interface ToolRecall {
  /** What really chose the tools. */
  mode: 'empty' | 'all' | 'fallback' | 'semantic' | 'keyword'
  tools: (Omit<ToolRecallCandidate, 'description'> & { score: number; semanticScore?: number; keywordScore?: number })[]
  total: number
  embeddingModel?: string
  indexedAt?: number
  /** How many servers were brought in although none of their tools was among the best. */
  serverFloor?: number
}

type Served = Pick<ToolRecallCandidate, 'serverId' | 'source'>

const recall = createRecallIndex<ToolRecallCandidate>({
  fileName: 'tool-vector-index.json',
  batchSize: 16,
  embedMaxChars: TOOL_EMBED_TEXT_MAX,
  keepOthersUpTo: 500,
})

const serverOf = ({ serverId, source }: Served) => serverId || source
const serversOf = (rows: readonly RankedRow<Served>[]) => new Set(rows.map(({ entry }) => serverOf(entry)))
const namesOf = ({ id, name, serverId, source }: ToolRecallCandidate) => ({ id, name, serverId, source })

function documentOf(fields: ToolRecallCandidate) {
  const origin = fields.source === 'mcp' ? `MCP服务: ${fields.serverId}` : `来源: ${fields.source}`
  return {
    fields,
    text: `${origin}\n工具名: ${fields.name}\n说明: ${fields.description}`.slice(0, TOOL_EMBED_TEXT_MAX),
  }
}

/** The first row of each server, then the others. */
function diversifyByServer<Entry extends Served>(rows: RankedRow<Entry>[], limit: number) {
  const firsts = [...Map.groupBy(rows, ({ entry }) => serverOf(entry)).values()].map(([first]) => first!)
  return [...new Set([...firsts, ...rows])].slice(0, limit)
}

/** Brings in the best tool of servers that have none, for up to half of the places. No server loses its last row. */
function applyServerFloor<Entry extends Served>(
  rows: RankedRow<Entry>[],
  entries: readonly Entry[],
  limit: number,
  scoreOf: (entry: Entry) => number,
) {
  const covered = serversOf(rows)
  const best = new Map<string, RankedRow<Entry>>()
  for (const entry of entries) {
    if (covered.has(serverOf(entry))) continue
    const score = scoreOf(entry)
    if (score > (best.get(serverOf(entry))?.score ?? -1))
      best.set(serverOf(entry), { entry, score, semanticScore: 0, keywordScore: score })
  }
  const picks = [...best.values()].sort((a, b) => b.score - a.score).slice(0, Math.ceil(limit / 2))
  const result = [...rows]
  const hasSibling = (row: RankedRow<Entry>) =>
    result.some((other) => other !== row && serverOf(other.entry) === serverOf(row.entry))
  for (const pick of picks) {
    const place = result.length < limit ? result.length : result.findLastIndex(hasSibling)
    if (place >= 0) result[place] = pick
  }
  return result
}

export async function recallAgentTools(userData: string, request: ToolRecallRequest): Promise<ToolRecall> {
  const { candidates } = request
  const query = request.query.trim()
  const limit = clampCount(request.limit, 1, LIMIT_MAX, DEFAULT_LIMIT)
  if (candidates.length <= limit) {
    const tools = candidates.map((candidate) => ({ ...namesOf(candidate), score: 1 }))
    return { mode: tools.length ? 'all' : 'empty', tools, total: tools.length }
  }

  const { toolRecallSemanticMin, toolRecallKeywordMin } = getAgentLimits(userData)
  const { entries, embeddingModel, indexedAt, hasVectors, keywordRows, semanticRows } = await recall({
    userData,
    documents: candidates.map(documentOf),
    query,
    limit,
    minSemantic: toolRecallSemanticMin,
    minKeyword: toolRecallKeywordMin,
  })
  const unranked = () =>
    diversifyByServer(
      entries.map((entry) => ({ entry, score: FALLBACK_SCORE, semanticScore: 0, keywordScore: 0 })),
      limit,
    )
  const answer = (mode: ToolRecall['mode'], rows: typeof keywordRows, serverFloor = 0) => {
    const tools = rows.map(({ entry, ...scores }) => ({ ...namesOf(entry), ...scores }))
    return { mode, tools, total: entries.length, embeddingModel, indexedAt, serverFloor }
  }
  if (!query) return answer('fallback', unranked())

  const mode = semanticRows?.length ? 'semantic' : 'keyword'
  const ranked = semanticRows?.length ? semanticRows : keywordRows
  if (!ranked.length && hasVectors) return answer(mode, [])
  const rows = ranked.length ? ranked : unranked()
  const queryTokens = tokenize(query)
  const floored = applyServerFloor(rows, entries, limit, ({ tokens }) => keywordScore(queryTokens, new Set(tokens)))
  return answer(mode, floored, serversOf(floored).size - serversOf(rows).size)
}
