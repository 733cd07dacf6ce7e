// Picks the skills that fit a request, when more are enabled than a prompt can list.
import { clampCount } from '../../foundation/base/clamp.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { createRecallIndex, type RecallDocument } from '../recall/recall-index.ts'
import type { ScannedSkill, SkillEntry } from './scanner.ts'

/**
 * Used twice: documentOf cuts the body to it, and the index gets it as `embedMaxChars`. The joined
 * text can still be longer than 6000 characters, since the lines before the body come on top.
 */
const SKILL_EMBED_TEXT_MAX = 6000
const DEFAULT_LIMIT = 8
const LIMIT_MAX = 12

type Indexed = Pick<SkillEntry, 'id' | 'name' | 'description' | 'category' | 'dir' | 'skillPath'>

export interface SkillRecallRequest {
  query: string
  enabledIds: readonly string[]
  limit: number
}

const recall = createRecallIndex<Indexed>({
  fileName: 'skill-vector-index.json',
  batchSize: 8,
  embedMaxChars: SKILL_EMBED_TEXT_MAX,
  keepOthersUpTo: 0,
})
/**
 * Keyed by the scanned object itself, which the scanner hands out again while the skill's files
 * are unchanged. So a document is built once per state of a skill, and an edited skill comes as a
 * new object and gets a new one.
 */
const documents = new WeakMap<ScannedSkill, RecallDocument<Indexed>>()

function documentOf({ entry, content }: ScannedSkill): RecallDocument<Indexed> {
  const { id, name, description, category, dir, skillPath } = entry
  const lines = [
    `技能ID: ${id}`,
    `技能名称: ${name}`,
    `分类: ${category}`,
    `中文简介: ${content.descriptionZh}`,
    `英文简介: ${content.descriptionEn}`,
    `简介: ${content.description}`,
    content.meta.triggers && `触发词: ${content.meta.triggers}`,
    content.meta.tags && `标签: ${content.meta.tags}`,
    content.content && `说明正文: ${content.content.slice(0, SKILL_EMBED_TEXT_MAX)}`,
  ]
  // Drops the lines for triggers, tags and body when these are empty. The six lines before them
  // begin with a label and therefore stay, even with nothing after it.
  return { fields: { id, name, description, category, dir, skillPath }, text: lines.filter(Boolean).join('\n') }
}

/** `mode` is what really ranked them. Fails when the index can't be refreshed. */
export async function recallSkills(userData: string, scanned: readonly ScannedSkill[], request: SkillRecallRequest) {
  const { skillRecallSemanticMin, skillRecallKeywordMin } = getAgentLimits(userData)
  // All scanned skills go in as documents, switched-off ones included; `enabledIds` is passed
  // separately as the allowed set.
  const { embeddingModel, keywordRows, semanticRows } = await recall({
    userData,
    documents: scanned.map((skill) => documents.getOrInsertComputed(skill, documentOf)),
    query: request.query,
    limit: clampCount(request.limit, 1, LIMIT_MAX, DEFAULT_LIMIT),
    minSemantic: skillRecallSemanticMin,
    minKeyword: skillRecallKeywordMin,
    allowedSet: new Set(request.enabledIds),
  })
  // Only null or undefined semantic rows give way to the keyword rows. An empty semantic list
  // stands, and gives mode `semantic` with no skills.
  const skills = (semanticRows ?? keywordRows).map(({ entry: { id }, ...scores }) => ({ id, ...scores }))
  return { mode: semanticRows ? 'semantic' : 'keyword', embeddingModel, skills }
}
