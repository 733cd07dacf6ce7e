// What the limits editor says beyond the schemas, whose own texts are Chinese: their English, and which have no effect.
import type { AgentLimitKey } from '../../../../foundation/settings/agent-limits-schema.ts'
import { getLanguage } from '../../../ui/i18n.ts'

/** Stored files may hold these. The two caps of diffs count with their default values only; the others not at all. */
export const LIMITS_NOT_IN_EFFECT: ReadonlySet<string> = new Set<AgentLimitKey>([
  'synthesisReconnectMaxWaitMs',
  'editorVisibleLines',
  'maxDiffChars',
  'diffFullTextCap',
])

/**
 * Keyed by the schema's `groupId` and not by its Chinese title, so a title can be reworded there
 * without losing its English. A group that is missing here appears under its Chinese title even in
 * an English window. The keys are plain strings, so the type checker reports neither a missing nor
 * a misspelt one.
 */
const GROUPS_IN_ENGLISH: Record<string, string> = {
  'model-runtime': 'Model and budget of a run',
  guardrails: 'Tool guardrails',
  peer: 'Agents on the local network',
  subagent: 'Sub-agents',
  harness: 'Tool retries',
  'plans-idle': 'Schedules and idle time',
  'goal-run': 'Plans that run to a goal',
  'ui-link': 'Window updates',
  context: 'Context sent to the model',
  llm: 'Model retries',
  editor: 'Editor and diffs',
  'workspace-gc': 'Clean-up of the default workspace',
}

/**
 * The English label and, for many, a hint, by the item's key in the schema. An entry replaces both
 * texts: where it has no hint, as for `maxOutputTokens`, an English window shows none, even if the
 * schema has a Chinese one. Some hints quote figures that other code enforces, such as the 600 s
 * of any command or the 60 s at which the wait stops doubling, so a change there has to be
 * repeated here. As with the groups, a misspelt key passes the type checker, and its item stays
 * Chinese.
 */
const ITEMS_IN_ENGLISH: Record<string, [label: string, hint?: string]> = {
  temperature: ['Temperature', 'Lower is steadier; 0.3 suits programming'],
  contextWindow: ['Context window', 'The real figure from the model’s documentation; often 32k, 128k, 200k or 1M'],
  maxOutputTokens: ['Longest answer, in tokens'],
  contextReserveTokens: ['Reserved tokens', 'For the system prompt and the tools; at most the window less the answer'],
  compactionTriggerRatio: [
    'Compaction threshold',
    'Older messages are summarized when this share of the context is used',
  ],
  agentToolCallLimit: ['Tool calls before a pause', '“Continue” grants as many again'],
  agentMaxRounds: ['Rounds before a pause', 'Rounds of model and tools; “Continue” grants as many again'],

  repeatToolStreakLimit: ['Identical calls in a row', 'Only the same tool with the same arguments counts'],
  repeatHistoryMax: ['Calls remembered for that'],
  writeSmellHintMaxItems: ['Hints after a write', 'Remarks on structure, which never block; 0 switches them off'],
  writeSmellHintMaxChars: ['Characters of those hints', 'In one tool result'],
  writeSmellScanTimeoutMs: ['Time to look at neighbouring files', 'After it, only this turn’s files are considered'],
  taskTierEnabled: [
    'Size up a task before sending',
    'Skips needless searches, judging by paths, selection and @Codebase',
  ],

  peerMaxHops: ['Hops of a message', 'At the limit it is delivered, but starts no turn'],
  peerTurnBudgetPerHour: ['Automatic turns per peer and hour', 'Further messages are only stored'],
  peerMaxMessageChars: ['Characters of a message', 'Send longer content as a file'],
  peerReplyTimeoutMs: ['Wait for a reply', 'The peer has to run a whole turn'],
  peerPresenceTtlMs: ['Silence until a peer counts as offline'],
  peerClaimTtlMs: ['Lease on a file or task', 'Advisory; released when it expires'],

  plannerMultiAgentEnabled: [
    'Several agents in parallel',
    'The model may split independent work over worktrees; needs a git workspace',
  ],
  plannerMaxParallelWorkers: ['Parallel workers', 'Each takes a git worktree and a model stream'],
  plannerBestOfN: [
    'Attempts to choose from',
    'Each worker that writes does its work so many times, one after another, and a model keeps the best. That takes as many times the tokens, and the time. Needs several workers and a git workspace; 0 and 1 are off',
  ],
  subagentMaxDepth: ['Depth of sub-agents', '1: only the coordinator starts them'],
  subagentMaxConcurrent: ['Sub-agents at a time'],
  subagentMaxPerRun: ['Sub-agents in one turn'],
  subagentMaxRounds: ['Rounds of a sub-agent', 'Not taken from its parent’s budget'],
  subagentMaxToolCalls: ['Tool calls of a sub-agent', 'Not taken from its parent’s budget'],
  subagentSummaryMaxChars: ['Characters of a sub-agent’s summary', 'Only the summary enters the main context'],
  subagentFollowupRetention: ['Sub-agents kept for follow-up questions', '0 switches follow-ups off'],

  transientMaxRetries: ['Retries after a passing error'],
  retryBaseMs: ['First wait before a retry'],

  plansIdlePollMs: ['Check for idle-time plans every', 'Only while no agent runs'],
  plansIdleQuietMs: ['Quiet time before they start'],
  goalMaxAttempts: ['Attempts', '0 takes the default'],
  goalMaxWallMs: ['Total time', 'Counted from the first attempt'],
  goalRetryBackoffMs: ['Wait after a crash'],
  goalCheckTimeoutMs: ['Time for the checking command', 'At most the 600 s of any command'],
  goalEvidenceTailChars: ['Characters kept of a failed check', 'The end of its output goes into the next attempt'],

  artifactsUiFlushMs: ['Delay of the artifact list'],
  lspSyncDebounceMs: ['Delay of the language server'],
  codeEditorMaxChars: ['Characters in the editor'],

  toolResultMaxJson: ['Characters of a tool result', 'Cut for the model; the window still shows all'],
  codebaseSnippetMax: ['Characters of a code snippet'],
  codebaseAutoLimit: ['Snippets of an automatic search'],
  openFilesMax: ['Open files'],
  filePreviewMaxChars: ['Characters of a file preview'],
  fsReadDefaultMaxBytes: ['Bytes of one file read', 'When the agent names no size'],
  completionHistoryMaxChars: ['Characters of recent history', 'Recent and folded messages together'],
  completionRecentTurns: ['Recent messages kept whole', 'The tool calls of the running turn don’t count'],
  completionFoldedMaxChars: ['Characters of older, folded messages'],
  completionMessageMaxChars: ['Characters of one earlier message'],
  completionLastUserMaxChars: ['Characters of your current message'],
  completionTurnRideMaxChars: [
    'Characters of this turn’s context',
    'Open files, code and the like; cut apart from your message',
  ],
  userSystemMaxChars: ['Characters of your own system prompt'],
  systemStableMaxChars: ['Characters of the whole system prompt', 'Without this turn’s context'],
  llmRequestMaxChars: ['Characters of one request', 'Keep it below what the service accepts'],
  lspDiagMaxChars: ['Characters of diagnostics'],
  visionShotsPerRound: ['Browser screenshots in a round', 'Multimodal models only'],
  visionReattachPerRound: ['Pictures read again in a round'],
  visionMaxBase64Chars: ['Size of one picture, in base64', 'A larger one is left out'],
  visionShotMaxEdge: ['Long edge of a screenshot', 'Smaller saves tokens; larger keeps text legible'],

  streamRoundMaxAttempts: ['Retries of a broken answer', 'Only while the time for reconnecting is 0'],
  llmReconnectMaxWaitMs: ['Time for reconnecting', 'Any number of attempts within it; 0 goes by the retries above'],
  llmRetryBaseMs: ['First wait before a retry', 'Doubles each time, up to 60 s'],
  synthesisTimeoutMs: ['Time for the closing summary', 'After it, what has arrived so far is the answer'],
  synthesisReconnectMaxWaitMs: ['Reconnecting during that summary'],

  editorSelectionMax: ['Characters of the editor’s selection'],
  editorVisibleLines: ['Visible lines sent along'],
  maxDiffChars: ['Characters of a diff in the context'],
  diffFullTextCap: ['Characters of a text to compare'],
  maxUndoSteps: ['Turns that can be taken back'],
  chatImagePreviewMaxMb: ['Largest picture to preview'],
  attachmentRetentionMaxMb: ['Room for attached pictures', 'Beyond it the oldest are scaled down, never deleted'],
  attachmentDownsampleMaxPx: ['Long edge after scaling down'],
  attachmentDownsampleMinKb: ['Smallest picture to scale down, in KB'],

  defaultWorkspaceRetentionDays: [
    'Days to keep untouched entries',
    'In ~/.zolvar/workspace. Projects (.git, package.json…) and entries of the last 24 hours are never deleted',
  ],
  defaultWorkspaceMaxMb: [
    'Size limit',
    'Beyond it the oldest entries go first; workspaces that you chose are never touched',
  ],
}

/**
 * Looked up by `inWindowLanguage` with the whole first run of Han characters in a value, so a key
 * has to match that run exactly. A run that is not listed is removed. In an English window '10 分钟'
 * becomes '10 min', while '5 次' becomes '5 ' and, once trimmed, '5'. The space before the unit
 * comes from the value itself, and units in Latin letters pass unchanged.
 */
const UNITS_IN_ENGLISH: Record<string, string> = { 分钟: 'min', 天: 'days' }

/**
 * Asked anew at each call and not kept, so texts follow a change of language as soon as they are
 * drawn again. Every language other than 'en' gets the schema's own texts.
 */
const isEnglish = () => getLanguage() === 'en'

/**
 * Outside English the bracket gives false, and for an unlisted group undefined; either way the
 * schema's title is used. The group { group: '编辑器', groupId: 'editor' } thus reads “Editor and
 * diffs” in an English window and '编辑器' in a Chinese one.
 */
export const groupTitle = ({ group, groupId }: { group: string; groupId: string }) =>
  (isEnglish() && GROUPS_IN_ENGLISH[groupId]) || group

/**
 * Label and hint come from the same source, so an English label is never paired with a Chinese
 * hint. `hint` is undefined where that source has none, and callers have to allow for it.
 */
export function itemTexts(item: { key: string; label: string; hint?: string }) {
  // The fallback turns on the entry as a whole, since an array is truthy whatever it holds. In
  // English, `temperature` gives both its texts, `retryBaseMs` gives “First wait before a retry”
  // and an undefined hint, and a key without an entry gives the item's own label and hint.
  const [label, hint] = (isEnglish() && ITEMS_IN_ENGLISH[item.key]) || [item.label, item.hint]
  return { label, hint }
}

/** A unit without an English name only counts things, which the label names already. */
export const inWindowLanguage = (value: string) =>
  isEnglish() ? value.replace(/\p{Script=Han}+/u, (unit) => UNITS_IN_ENGLISH[unit] ?? '').trim() : value
