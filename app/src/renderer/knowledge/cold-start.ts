// Asks a model what a new project map should say, from the project's manifests and its top folder.

import { AGENTS_MD_PATH, isPlaceholderBody, parseSections } from '../../agent/knowledge/map/agents-md.ts'
import type { AgentsMdSectionUpdate } from '../../agent/knowledge/map/section-updates.ts'
import type { WorkspaceFiles } from '../../agent/knowledge/workspace-files.ts'
import { resolveComposerModelForSend } from '../composer/model-pick/resolve-model.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall } from '../core/gateway.ts'
import { fetchChatCompletion } from '../turn/loop/chat-completion.ts'

/**
 * Collects the start of some manifests and the names in the root folder, sends them to the model
 * in one request, and has the bridge parse the answer into section updates. The map is read twice,
 * before the request and after it, and only sections that are empty at the second reading are
 * kept. An empty result means that there was nothing to fill or nothing to ask with; a failed
 * request rejects.
 */
const MANIFESTS = ['package.json', 'README.md', 'pyproject.toml', 'Cargo.toml', 'go.mod']
const MANIFEST_MAX_BYTES = 12_000
/**
 * Characters, whereas the limit above counts bytes: 12,000 bytes of Chinese text at three bytes
 * each are just 4000 characters.
 */
const MANIFEST_MAX_CHARS = 4000
const MAX_ROOT_NAMES = 24
const HINTS_MAX_CHARS = 14_000
const TIMEOUT_MS = 45_000
const FILLED_SECTIONS = ['overview', 'structure', 'commands']
const SYSTEM_TEXT =
  '初始化 .zolvar/AGENTS.md。只输出 JSON：' +
  '{"updates":[{"section":"overview","action":"replace","content":"...","confidence":0.85}]}' +
  `section 可用 ${FILLED_SECTIONS.join(', ')}。不要编造 scripts。`

async function collectHints(files: WorkspaceFiles, workspacePath: string): Promise<string> {
  const manifests = MANIFESTS.map(async (name) => {
    const text = await files.readStart(name, MANIFEST_MAX_BYTES)
    return text && `【${name}】\n${text.slice(0, MANIFEST_MAX_CHARS)}`
  })
  // A folder that can't be listed only costs its part of the hints.
  const entries = await gatewayCall('fs.list_dir', { dirPath: '.', runWorkspaceRoot: workspacePath }).catch(() => [])
  const names = entries
    .filter(({ name }) => !name.startsWith('.'))
    .slice(0, MAX_ROOT_NAMES)
    .map(({ name, isDirectory }) => (isDirectory ? `${name}/` : name))
  const hints = [...(await Promise.all(manifests)), names.length > 0 && `【根目录】\n${names.join('\n')}`]
  // The folder's names come last and are cut first: four manifests of 4000 characters already
  // exceed 14,000. A cut may also split a surrogate pair, and `toWellFormed` replaces the half
  // that is left.
  return hints.filter(Boolean).join('\n\n').slice(0, HINTS_MAX_CHARS).toWellFormed()
}

/** Only empty sections are filled: a map that came with the repository is somebody's work. */
export async function askForColdStartUpdates(
  files: WorkspaceFiles,
  workspacePath: string,
): Promise<AgentsMdSectionUpdate[]> {
  const emptySections = async () =>
    parseSections(await files.readWhole(AGENTS_MD_PATH))
      .filter(({ body }) => isPlaceholderBody(body))
      .map(({ id }) => id)
  // Tested before anything else is read, so that a map whose sections are filled costs no request.
  if (!(await emptySections()).some((id) => FILLED_SECTIONS.includes(id))) return []
  const hints = await collectHints(files, workspacePath)
  const { model, apiConfig } = resolveComposerModelForSend('', { hasImages: false })
  if (!hints || !model || !apiConfig.baseUrl) return []

  const text = await fetchChatCompletion({
    model,
    apiConfig,
    temperature: 0.2,
    max_tokens: 1600,
    messages: [
      { role: 'system', content: SYSTEM_TEXT },
      { role: 'user', content: hints },
    ],
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  const { updates = [] } = (await bridge.parseAgentsMdMaintainer?.({ text })) ?? {}
  // The request may take up to 45 seconds, in which somebody may have written into a section, so
  // the first answer is not reused.
  const empty = await emptySections()
  // Appended, so that each section keeps its heading.
  return updates
    .filter(({ section, action }) => empty.includes(section) && action.toLowerCase() !== 'noop')
    .map((update) => ({ ...update, action: 'append', content: update.content.replace(/^#+ .*\n\s*/, '') }))
}
