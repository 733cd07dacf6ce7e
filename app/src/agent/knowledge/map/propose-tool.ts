// The tool `agents_md_propose`, through which the upkeep of knowledge changes the project map too.

import { codeOf, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { type ChangeReceipt, changeReceipt, fingerprintText } from '../../../foundation/home/change-receipt.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { projectWorkspacePath } from '../../../foundation/workspace/target.ts'
import type { GatewayCaller } from '../../../gateway/methods.ts'
import { inFileOrder } from '../../../services/files/file-order.ts'
import type { ToolArgs } from '../../catalog/tool-names.ts'
import type { MainToolDeps, MainToolHandlers } from '../../main-tools/main-tool.ts'
import { type ToolCallContext, workspaceOf } from '../../tool-calls/tool-call.ts'
import { workspaceFiles } from '../workspace-files.ts'
import { AGENTS_MD_PATH, withThousands } from './agents-md.ts'
import { readAgentsMdPrefs } from './prefs.ts'
import {
  AGENTS_DRAFT_PATH,
  type AgentsMdSizeMeta,
  createProjectMap,
  type NoProposal,
  type ProposeOutcome,
} from './project-map.ts'
import { EDITABLE_SECTION_IDS } from './section-ids.ts'
import { applySectionUpdates, asBullet } from './section-updates.ts'
import { loadBundledTemplate } from './template.ts'

/** The model has decided by calling the tool. */
const CONFIDENCE = 0.92

/**
 * A skip counts as a success too: `ok` is true, `applied` is 0, and `message` gives the reason.
 * Otherwise `draft` marks a proposal kept as a draft, `pending` one that waits for the user, and
 * neither flag means that the map itself was written.
 */
export interface ProposeSuccess extends Partial<NoProposal> {
  ok: true
  applied: number
  draft?: true
  pending?: true
  ui?: 'agents_md_preview'
  workspacePath?: string
  sizeMeta?: AgentsMdSizeMeta
  change?: ChangeReceipt | null
}

export type ProposeResult = ProposeSuccess | { ok: false; error: string; errorCode: string; retryable: boolean }

/**
 * A refusal reports a call that changed nothing in the map for a reason the model can read. It is
 * final unless the caller passes `retryable`, as the failed backup does.
 */
const refusal = (errorCode: string, error: string, retryable = false): ProposeResult => ({
  ok: false,
  error,
  errorCode,
  retryable,
})

export async function executeAgentsMdProposeMain(
  gateway: GatewayCaller,
  args: ToolArgs,
  ctx: Pick<ToolCallContext, 'workspacePath' | 'worktreePath' | 'sessionId'>,
  userDataPath: string,
): Promise<ProposeResult> {
  const [section, content, reason] = [trimmed(args.section), trimmed(args.content), trimmed(args.reason)]
  const workspacePath = workspaceOf(ctx)
  const prefs = readAgentsMdPrefs(userDataPath)
  if (!section || !content) return refusal('MISSING_ARG', 'section 与 content 必填')
  // The changelog is not among these ids, so a call can't write its rows directly; they come from
  // `applySectionUpdates`.
  if (!EDITABLE_SECTION_IDS.includes(section))
    return refusal('MISSING_ARG', `section 无效，可用：${EDITABLE_SECTION_IDS.join(', ')}`)
  if (!workspacePath) return refusal('MISSING_WORKSPACE', '请先选择工作空间')
  // This has to be settled here: `propose` has no branch for `off` and would go on to a pending
  // change or a write.
  if (prefs.mode === 'off') return refusal('DISABLED', '项目地图维护已关闭（设置 → 知识）')

  // Files are reached through the project's path, while the proposal keeps the path that came with
  // the session.
  const project = projectWorkspacePath(workspacePath)
  const map = createProjectMap({
    files: workspaceFiles(gateway.invokeRpc, { runWorkspaceRoot: project, sessionId: ctx.sessionId }),
    workspacePath,
    injectBudget: getAgentLimits(userDataPath).agentsMdMaxChars,
    loadTemplate: loadBundledTemplate,
    applyUpdates: applySectionUpdates,
  })
  // An empty reason adds nothing. Content `用 pnpm` with reason `锁文件` becomes `- 用 pnpm（锁文件）`.
  const entry = asBullet(content) + (reason && `（${reason}）`)
  // Action and anchor go in unchecked, since `applySectionUpdates` normalizes every update before
  // it uses one.
  const update = { section, action: args.action, anchor: args.anchor, content: entry, confidence: CONFIDENCE }
  try {
    // `propose` reads the map and the pending file and writes them later, so two interleaved runs
    // could each build on the same old state. The key is the project, which sessions with
    // different workspace paths may share.
    const proposing = () => map.propose([update], 'agents_md_propose', prefs)
    return resultOf(await inFileOrder(`project-map:${project}`, proposing), section, userDataPath)
  } catch (error) {
    // The backup is written before the map, so at this point the map still has its old text and
    // the same call can be repeated.
    if (codeOf(error) === 'AGENTS_MD_BACKUP_FAILED') return refusal('BACKUP_FAILED', messageOf(error), true)
    if (codeOf(error) === 'AGENTS_MD_WRITE_FAILED') return refusal('WRITE_FAILED', messageOf(error))
    // Other errors, such as a map that can't be read, are left to the caller.
    throw error
  }
}

function resultOf(outcome: ProposeOutcome, section: string, userDataPath: string): ProposeSuccess {
  // This outcome carries no proposal, so it must be answered before the destructuring below.
  if (outcome.kind === 'skipped') return { ok: true, applied: 0, skipped: outcome.skipped, message: outcome.message }
  const { kind, proposal } = outcome
  const { sizeMeta, workspacePath } = proposal
  // The fingerprints cover the whole map, although the target names one section. Drafts and
  // pending changes both take effect only once the user accepts.
  const change = changeReceipt(userDataPath, {
    target: `${AGENTS_MD_PATH}#${section}`,
    before: fingerprintText(proposal.before),
    after: fingerprintText(proposal.after),
    effectiveFrom: kind === 'written' ? 'next-round' : 'user-accept',
    verifyWith: `fs_read_file(${kind === 'draft' ? AGENTS_DRAFT_PATH : AGENTS_MD_PATH})`,
  })
  // Without `as const`, `ok` would widen to boolean and no longer fit `ProposeSuccess`.
  const done = { ok: true, applied: proposal.updates.length, sizeMeta, change } as const
  if (kind === 'draft') return { ...done, draft: true, message: `已写入草稿 ${AGENTS_DRAFT_PATH}，未修改 AGENTS.md` }
  if (kind === 'written') return { ...done, message: buildAgentsMdReceipt(done.applied, sizeMeta) }
  return { ...done, pending: true, ui: 'agents_md_preview', workspacePath, message: '已打开 Diff 预览，请采纳或放弃' }
}

function buildAgentsMdReceipt(applied: number, sizeMeta: AgentsMdSizeMeta): string {
  const { contentLength, injectBudget, removed, removedLines, backupPath } = sizeMeta
  // A budget of 0 means no limit. The empty string then also switches off the warning below, which
  // tests `budget` first. With a budget of 12,000 and a map of 13,500 characters, both the figure
  // and the warning appear.
  const budget = injectBudget > 0 ? `，注入预算 ${withThousands(injectBudget)} 字` : ''
  const losses = removed.map(({ section, droppedLines }) => `${section} ${droppedLines} 行`).join('、')
  return [
    `已更新 AGENTS.md（${applied} 条；当前 ${withThousands(contentLength)} 字${budget}）`,
    removedLines > 0 && `本次覆盖/删除了 ${withThousands(removedLines)} 行（${losses}），原文已备份 ${backupPath}`,
    budget &&
      contentLength > injectBudget &&
      '已超出注入预算：超出部分后续轮次进不了上下文，下次请先合并同主题条目（merge + anchor）或整段重写',
  ]
    .filter(Boolean)
    .join('；')
}

export const createAgentsMdHandlers = ({ gateway, userDataPath }: MainToolDeps): MainToolHandlers => ({
  agents_md_propose: (args, ctx) => executeAgentsMdProposeMain(gateway, args, ctx, userDataPath),
})
