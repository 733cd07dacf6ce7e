// The makers that keep the indexes of a workspace fresh. Apart, since a command that answers once does without them.
import {
  createCodebaseIncrementalScheduler,
  createGraphIncrementalScheduler,
} from '../services/index/incremental-policies.ts'
import { createWorkspaceIndexWatcher } from '../services/index/index-watcher.ts'

export const INDEX_UPKEEP = {
  createGraphIncrementalScheduler,
  createCodebaseIncrementalScheduler,
  createWorkspaceIndexWatcher,
}
