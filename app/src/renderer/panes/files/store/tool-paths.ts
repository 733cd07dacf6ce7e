// The file that a tool row writes or deletes.

import { withSlashes } from '../../../../foundation/base/slashes.ts'
import type { TraceTool } from '../../../../foundation/messages/run-events.ts'
import { AGENT_METADATA_DIR } from '../../../../foundation/workspace/own-folder.ts'
import { canonicalArtifactPathFromTool } from '../../../trace/tools/file-changes.ts'
import { isEditToolName } from '../../../trace/tools/tool-args.ts'

export const isDeleteToolName = (name: string) => name.toLowerCase().includes('delete_file')

/** '' for every other row. */
export const artifactPathFromTool = (tool: TraceTool) =>
  isEditToolName(tool.name) || isDeleteToolName(tool.name) ? canonicalArtifactPathFromTool(tool) : ''

/** A file that is itself named like the folder does not count. */
export const isAgentMetadataArtifactPath = (path: string) =>
  withSlashes(path.trim()).split('/').filter(Boolean).slice(0, -1).includes(AGENT_METADATA_DIR)
