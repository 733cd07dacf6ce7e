// Does one thing to a run, and says when it begins, so that a test can kill it in the middle.
import { applyRunWorktreeChanges } from '../../../../src/services/worktree/local/apply-back.ts'
import { cleanupRunWorktrees } from '../../../../src/services/worktree/local/run-cleanup.ts'
import { createAgentWorktree } from '../../../../src/services/worktree/local/run-worktrees.ts'

const [step, root = '', runId] = process.argv.slice(2)
console.log('begun')
if (step === 'apply') await applyRunWorktreeChanges(root, runId, { forceConflict: true, allowOverwriteMainDirty: true })
else await cleanupRunWorktrees(root, runId)
for (const roleId of ['A', 'B']) await createAgentWorktree(root, { runId, roleId })
