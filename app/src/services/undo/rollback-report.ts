// What the user is told of a rollback: all that it left, and where it put what it could not prove to be the turn's.
import type { CommittedTurnReport } from '../git/committed-turn-undo.ts'
import type { BranchTip } from '../git/turn-refs.ts'
import type { RollbackOutcome } from './rollback-run.ts'
import type { BatchRollbackPlan, TurnRollbackPlan } from './turn-rollback.ts'
import type { AsideFolders } from './undo-capture.ts'

export const SHELL_UNCOVERED_WARNING =
  '本轮有 shell 命令（host_exec）改过文件，撤回快照逐文件记不到它们，只能靠回合开始时的 git 树撤回。这次工作区不是 git 仓库（或拿不到回合开始树），这些改动没有还原。'
export const OUTSIDE_WARNING = '本轮的命令可能改过工作区之外的内容，那里没有还原。'
export const HEAD_MOVED_WARNING =
  '本轮 HEAD 变过且退不回去（回合开始提交已不在当前历史里）：工作区已回到回合开始的样子，但提交里的改动没有被撤回，要彻底退回请在仓库里自行处理。'
export const LATER_COMMITS_WARNING =
  '本轮之后 HEAD 又变过（有新的提交或换了分支），所有提交都保持不动：本轮改动只在工作区里撤回，请检查后自行提交。'
const SNAPSHOT_DROPPED_WARNING =
  '该回合的部分「改前内容」已按体积预算丢弃：已跟踪文件按回合开始树还原了，但未跟踪文件的原文无法还原（已被修改的会保持现状）。'
const HEAD_STAYS_WARNING = '本轮开始后 HEAD 变过，为了不丢掉别的提交，分支和提交都保持不动，请在仓库里自行处理。'
const FACTS_MISSING_WARNING = '命令执行前没能记下文件的权限和换行符：它们以及子模块里的改动可能没有还原。'
const CUT_ROLLBACK = (folders: string) => `有一次撤回没有做完（程序退出或断线），中途移走的内容（如有）在 ${folders}。`
const STASH_WARNING = '本轮改过 stash 列表，它没有被还原。'

const SHA_SHOWN = 8
/** The answer has the whole lists. */
const PATHS_SHOWN = 20

const shortSha = (sha: string) => sha.slice(0, SHA_SHOWN)

/** `cut` are the rollbacks of the same turn that the end of the program has cut before. */
export function describeRollback(
  plan: TurnRollbackPlan | BatchRollbackPlan,
  outcome: RollbackOutcome,
  cut: readonly AsideFolders[] = [],
) {
  const { files, git } = outcome
  const whole = 'git' in plan && plan.git ? plan : null
  const lost = [...new Set(outcome.lost)]
  const gone = new Set(lost).intersection(new Set(outcome.gone))
  const unsure = [...new Set([...outcome.unsure, ...files.leftAlone]).difference(new Set(lost))]
  const foreign = outcome.foreign.filter((path) => !lost.includes(path))
  const uncovered = git?.uncovered ?? []
  const commits = describeCommittedTurn(git?.committed)
  const setAside = files.setAside.map(({ folder, paths }) =>
    list(`这些内容无法确认只是本轮的改动，没有删除，已移到 ${folder}`, paths),
  )
  const remarks = [
    cut.length > 0 && CUT_ROLLBACK(cut.flatMap(({ here, onHost }) => [here, onHost].filter(Boolean)).join('、')),
    !whole && plan.shellMutated && SHELL_UNCOVERED_WARNING,
    plan.wroteOutside && OUTSIDE_WARNING,
    whole?.snapshotDropped && SNAPSHOT_DROPPED_WARNING,
    // A command of the turn may have moved them itself, or a way back to an earlier checkpoint.
    'git' in plan &&
      !plan.shellMutated &&
      list('这些文件在本轮之后被移动、改名或删除，已在原处恢复；移走的那份没有改动', files.missed),
    list('这些文件已被删除或移走，没有可用的改前内容，无法恢复', [...gone]),
    list('这些文件没有可用的改前内容，保持现状', [...new Set(lost).difference(gone)]),
    list('这些路径无法安全撤回，保持现状', unsure),
    list('这些文件不是本轮写的（由你、别的对话或后台程序改动），保持现状', foreign),
    list('这些文件在工作空间之外（同一仓库），本轮开始后变过，没有撤回，请自行检查', outcome.outside ?? []),
    list(
      '撤回只在会话的副本里生效。这些文件的改动已应用到项目目录，仍在那里，再点一次「应用改动」才会一并撤回（请先看差异，之后提交到这些文件里的改动可能会一起退回）',
      outcome.stillInProject ?? [],
    ),
    list('这些文件已按 git 里的内容还原，换行符或由 git 过滤器改写的内容可能与原来不同', git?.inexact ?? []),
    git && whole?.shellMutated && !whole.git?.gitTracked && FACTS_MISSING_WARNING,
    describeHead(outcome),
    list('本轮新建、移动或删除的分支保持现状', git?.branchesLeft.map(describeBranch) ?? []),
    whole?.gitEnd?.stashChanged && STASH_WARNING,
    commits.warning,
  ]
  return {
    restored: files.restored.length,
    errors: [
      ...(git?.errors ?? []),
      ...files.errors,
      ...uncovered.map((path) => ({ path, error: '撤回后仍与回合开始不一致（未能还原）' })),
    ],
    uncovered,
    setAside: files.setAside.flatMap(({ paths }) => paths),
    leftAlone: [...lost, ...unsure, ...foreign],
    places: files.setAside,
    warning: [...setAside, ...remarks].filter(Boolean).join(' '),
    /** The warning without what has been set aside, which `places` tells. */
    remarks: remarks.filter(Boolean).join(' '),
    notice: commits.notice,
    committedTurn: git?.committed ?? null,
  }
}

function list(heading: string, names: readonly string[]): string {
  const more = names.length > PATHS_SHOWN ? ` 等 ${names.length} 个` : ''
  return names.length ? `${heading}：${names.slice(0, PATHS_SHOWN).join('、')}${more}。` : ''
}

const describeBranch = ({ name, commit }: BranchTip) => (commit ? `${name}（原在 ${shortSha(commit)}）` : name)

function describeHead({ git, headMoved = git?.headMoved, stillInProject }: RollbackOutcome): string {
  if (!headMoved) return ''
  if (git?.hasForeignCommits) return HEAD_STAYS_WARNING
  // The commit was the apply's, and the next one takes the work back.
  if (git?.hasLaterWork) return stillInProject?.length ? '' : LATER_COMMITS_WARNING
  return git?.committed?.skipped === 'not-ancestor' ? HEAD_MOVED_WARNING : HEAD_STAYS_WARNING
}

/** What the user is told of commits that the turn made. */
function describeCommittedTurn(report: CommittedTurnReport | null | undefined) {
  if (!report) return { notice: '', warning: '' }
  const { skipped, reset, commits, branch, headAtStart, headNow, integrations, pushedTo } = report
  const notices: string[] = []
  if (reset && commits.length) {
    const where = branch ? `「${branch}」分支` : '当前分支'
    notices.push(
      `本轮提交过 ${commits.length} 个提交，已从${where}退回到 ${shortSha(headAtStart)}（原在 ${shortSha(headNow)}）`,
    )
  }
  const reverts = integrations.filter(({ ok, noop }) => ok && !noop)
  for (const { branch, path, commit } of reverts)
    notices.push(`已在「${branch}」${path ? `（${path}）` : ''}上用 ${shortSha(commit)} revert 掉本轮提交`)
  // Without it the user sees a rollback that seems to have done nothing.
  if (reverts.length) notices.push('已构建/部署出去的产物不会一起回退：要让页面跟着变，需要重新构建并重启对应服务')
  const warnings = [
    skipped === 'merge-only' &&
      '本轮只有合并提交（没有可反做的普通提交）：分支已退回，但被合进别处的改动没法自动撤销，请自行确认。',
    reset && list('本轮的提交已经推送出去，那里没有撤回，请自行处理', pushedTo),
  ]
  return { notice: notices.join('；'), warning: warnings.filter(Boolean).join(' ') }
}
