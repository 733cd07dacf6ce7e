// Schema of the tool that manages git worktree copies and writes their changes back.
import { array, boolean, given, number, string, tool, when } from './params.ts'

/**
 * `{}` is a valid call and means `list`: `given` needs `action` to be present, so neither
 * condition holds without it. If it checked the value alone, a missing `action` would match both,
 * and `runId` and `path` would be demanded. `{ action: 'apply_run' }` fails for want of `runId`,
 * and `remove` needs `path`. `preview_run` comes before a partial `apply_run`, as it yields the
 * `changeIds`. The flags that overwrite or discard work default to false, but leaving out `keep`
 * means 0, so `prune` spares no merged branch.
 */
export const WORKTREE_TOOL = tool(
  'worktree',
  { offered: 'worktrees', changes: 'computer', permission: 'fsWrite' },
  [
    'Git worktree（副本）管理：在单独的分支和目录里干活，再预览改动、写回主工作区。',
    '动作：list 列出现有副本；create 为一次运行新建副本（runId 相同的副本属于同一次运行）；list_runs 看以前各次运行的副本和占用情况；preview_run 看某次运行改了什么；apply_run 把某次运行的改动写回主工作区；cleanup_run 清理某次运行（可以先存档）；prune 删除过期分支；remove 删除单个副本。',
    '只在本地 git 工作空间可用（SSH 远端工作空间用会话自己的远端副本）。',
  ].join('\n'),
  {
    action: string('要做的操作（默认 list）', {
      enum: ['list', 'create', 'remove', 'list_runs', 'preview_run', 'apply_run', 'cleanup_run', 'prune'],
      default: 'list',
    }),
    runId: string('一次运行的 id（create / preview_run / apply_run / cleanup_run 用）'),
    roleId: string('create 时用：这条副本承担的职责名（如 reviewer / fixer）'),
    baseRef: string('create 时用：基线引用，默认 HEAD'),
    path: string('remove 时用：副本目录路径（先 action=list 取）'),
    paths: array({ type: 'string' }, 'apply_run 时用：只写回这些文件；省略表示全部'),
    changeIds: array({ type: 'string' }, 'apply_run 时用：只写回这些改动 id（来自 preview_run）'),
    forceConflict: boolean('apply_run 时用：冲突也强制写回（默认 false）'),
    allowOverwriteMainDirty: boolean('apply_run 时用：主工作区有未提交改动时也覆盖（默认 false）'),
    archive: boolean('cleanup_run 时用：先存档再清理，默认 true'),
    allowDiscardUncommitted: boolean('cleanup_run 时用：允许丢弃副本里未提交的改动（默认 false，先跟用户确认）'),
    deleteBranches: boolean('cleanup_run 时用：连分支一起删（默认 false）'),
    keep: number(
      'prune 时用：保留最近 N 个 zolvar 分支不删。**不给等于 0，会删掉所有已合并的历史分支**，拿不准就传个小数字，如 5',
    ),
  },
  {
    required: [],
    allOf: [
      when(given('action', { enum: ['create', 'preview_run', 'apply_run', 'cleanup_run'] }), { required: ['runId'] }),
      when(given('action', { const: 'remove' }), { required: ['path'] }),
    ],
  },
)
