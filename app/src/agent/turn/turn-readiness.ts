// Whether a finished turn is really finished, judged by evidence alone: page errors, failed expectations, diagnostics of
// written files, failed checks. The verdict is a hint for the user and never holds a reply back.

import { fieldsOf, listOf, oneLine, trimmedString } from '../../foundation/base/unknown-value.ts'
import type { TraceTool } from '../../foundation/messages/run-events.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { isError } from '../../services/lsp/diagnostic.ts'
import { loadLspSettings } from '../../services/lsp/lsp-settings.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { hostExecLooksValidation } from '../catalog/tool-names.ts'
import { type Trace, traceToolsOf } from './turn-delivery.ts'

// The built-in values: whether a note shows must not hang on a setting that was made for something else.
const MAX_DIAG_FILES = AGENT_LIMITS_DEFAULTS.readinessMaxDiagFiles
const RPC_TIMEOUT_MS = AGENT_LIMITS_DEFAULTS.readinessRpcTimeoutMs
const BROWSER_EVIDENCE_LIMIT = AGENT_LIMITS_DEFAULTS.readinessBrowserQueryLimit
const BROWSER_EVIDENCE_TIMEOUT_MS = AGENT_LIMITS_DEFAULTS.readinessBrowserQueryTimeoutMs
const MAX_ERROR_SAMPLES = AGENT_LIMITS_DEFAULTS.readinessMaxErrorSamples
const MAX_ERROR_SAMPLE_CHARS = AGENT_LIMITS_DEFAULTS.readinessErrorSampleChars

const VALIDATION_TOOL_NAMES = new Set(['goal_check'])
const PATH_ARGS = ['filePath', 'file_path', 'path', 'file', 'dirPath']
const LABEL_MAX_CHARS = 120
const SUMMARY_MAX_CHARS = 160
const URL_MAX_CHARS = 100
const JOURNAL_SAMPLES = 5

export interface BrowserExpectation {
  used: boolean
  lastFailed: boolean
  lastSummary: string
}

export interface ReadinessEvidence {
  /** Tools that changed something on the user's computer. */
  writeTools: string[]
  filePaths: string[]
  hasWriteSignal: boolean
  failedValidations: { label: string; exitCode: number | null }[]
  passedValidation: number
  browserToolUsed: boolean
  expectation: BrowserExpectation
}

export interface DiagnosticsEvidence {
  hasErrors: boolean
  errorCount: number
  samples: string[]
}

export interface BrowserEvidence {
  used: true
  sinceMs: number | null
  consoleErrorCount: number
  networkErrorCount: number
  errorCount: number
  errors: string[]
  lastAssertion: 'failed' | 'passed' | null
  assertionSummary: string
}

export type ReadinessReason =
  'browser_runtime_errors' | 'browser_expect_failed' | 'diagnostic_errors' | 'validation_failed'

interface CollectedEvidence {
  diagnostics: DiagnosticsEvidence | null
  browser: BrowserEvidence | null
}

export interface ReadinessVerdict {
  ok: boolean
  /** The turn changed nothing, so there was nothing more to judge. */
  skipped: boolean
  reason: ReadinessReason | null
  note: string
  shouldRetry: false
  surfaceToUser: boolean
  evidence: CollectedEvidence & Partial<Omit<ReadinessEvidence, 'browserToolUsed' | 'expectation'>>
}

export interface TurnReadinessOptions {
  gateway: GatewayCaller
  trace?: Trace
  sessionId?: string | null
  workspacePath?: string | null
  userDataPath?: string | null
  startedAt?: number | null
}

type Fields = Record<string, unknown>

const sampleText = (value: unknown) => oneLine(value).slice(0, MAX_ERROR_SAMPLE_CHARS)

// ---- What the trace says -----------------------------------------------------------------------------------------

const commandOf = ({ toolArgs }: TraceTool) => oneLine(toolArgs?.command)

const isValidationTool = (tool: TraceTool) =>
  tool.name === 'host_exec' ? hostExecLooksValidation(tool.toolArgs) : VALIDATION_TOOL_NAMES.has(tool.name)

const toolFilePath = ({ path, toolArgs = {} }: TraceTool) =>
  [path, ...PATH_ARGS.map((key) => toolArgs[key])].map(trimmedString).find(Boolean) ?? ''

export function collectEvidence(trace?: Trace): ReadinessEvidence {
  const writeTools = new Set<string>()
  const filePaths = new Set<string>()
  // One entry for each command, with its last result: what failed and then passed was fixed.
  const validations = new Map<string, { label: string; failed: boolean; exitCode: number | null }>()
  let browserToolUsed = false
  let expectation: BrowserExpectation = { used: false, lastFailed: false, lastSummary: '' }

  for (const tool of traceToolsOf(trace)) {
    const { name, failed = false, unmet = '', exitCode = null } = tool
    const { changes, writes } = factsOf(name)
    if (changes === 'computer') writeTools.add(name)
    // What a failed call left unchanged has old errors, not this turn's.
    if (writes && !failed) filePaths.add(toolFilePath(tool))
    if (name.startsWith('browser_')) browserToolUsed = true
    if (name === 'browser_expect')
      expectation = { used: true, lastFailed: !!unmet, lastSummary: unmet.slice(0, SUMMARY_MAX_CHARS) }
    if (isValidationTool(tool)) {
      const command = name === 'host_exec' ? commandOf(tool) : ''
      const label = command.slice(0, LABEL_MAX_CHARS) || name
      validations.set(command ? `${name}:${command}` : name, { label, failed, exitCode })
    }
  }
  filePaths.delete('')

  const lastResults = [...validations.values()]
  const failures = lastResults.filter(({ failed }) => failed)
  return {
    writeTools: [...writeTools],
    filePaths: [...filePaths],
    hasWriteSignal: writeTools.size > 0,
    failedValidations: failures.map(({ label, exitCode }) => ({ label, exitCode })),
    passedValidation: lastResults.length - failures.length,
    browserToolUsed,
    expectation,
  }
}

// ---- What the services say ---------------------------------------------------------------------------------------

async function collectDiagnostics(
  evidence: ReadinessEvidence,
  { gateway, sessionId, workspacePath, userDataPath }: TurnReadinessOptions,
): Promise<DiagnosticsEvidence | null> {
  const files = evidence.filePaths.slice(0, MAX_DIAG_FILES)
  if (!files.length || !userDataPath) return null
  const settings = loadLspSettings(userDataPath)
  if (!settings.enabled) return null
  const workspaceRoot = trimmedString(workspacePath)
  const answer = await gateway.invokeRpc(
    'workspace.diagnostics',
    {
      files,
      listedOnly: true, // errors elsewhere in the workspace are not this turn's, and would push its own out
      includeGitDirty: false,
      maxFiles: files.length,
      maxPerFile: settings.maxPerFile,
      minSeverity: 'error', // warnings would use up the number per file, which is cut after this filter
      timeoutMs: settings.timeoutMs > 0 ? settings.timeoutMs : RPC_TIMEOUT_MS,
      waitMs: RPC_TIMEOUT_MS * 0.9, // one slow file must not hide the errors of the others
      ...(workspaceRoot && { workspaceRoot }),
      ...(sessionId && { sessionId }),
    },
    { timeoutMs: RPC_TIMEOUT_MS },
  )
  if (!answer.ok || answer.enabled === false) return null
  const errors = answer.items.flatMap(({ file, diagnostics }) =>
    diagnostics.filter(isError).map(({ line, message }) => ({ place: `${file}:${line}`, message })),
  )
  // A check that failed is no evidence of a clean file.
  if (!errors.length && answer.skipped.some(({ error }) => error)) return null
  return {
    hasErrors: errors.length > 0,
    errorCount: errors.length,
    samples: errors.slice(0, MAX_ERROR_SAMPLES).map(({ place, message }) => `${place} ${sampleText(message)}`.trim()),
  }
}

/** A refused request (4xx) is mostly a favicon or a tracker. The console has a line about it too. */
const isRefusal = ({ status }: Fields) => typeof status === 'number' && status > 0 && status < 500
const REFUSAL_LINE = /^Failed to load resource: .* status of 4\d\d/

async function collectBrowser(
  { browserToolUsed, expectation }: ReadinessEvidence,
  { gateway, sessionId, startedAt }: TurnReadinessOptions,
): Promise<BrowserEvidence | null> {
  if (!browserToolUsed) return null
  // The journals outlive a turn: only the time window keeps the errors of earlier pages out.
  const hasStart = typeof startedAt === 'number' && Number.isFinite(startedAt) && startedAt > 0
  const sinceMs = hasStart ? Math.max(0, Date.now() - startedAt) : null
  const query = {
    action: 'list',
    errorsOnly: true,
    limit: BROWSER_EVIDENCE_LIMIT,
    ...(sessionId && { sessionId }),
    ...(sinceMs !== null && { sinceMs }),
  }
  async function readJournal(method: 'browser.console' | 'browser.network'): Promise<Fields[]> {
    try {
      const { entries } = fieldsOf(await gateway!.invokeRpc(method, query, { timeoutMs: BROWSER_EVIDENCE_TIMEOUT_MS }))
      return listOf(entries).map(fieldsOf)
    } catch {
      return [] // the other journal still counts
    }
  }
  const consoleErrors = (await readJournal('browser.console')).filter(({ text }) => !REFUSAL_LINE.test(String(text)))
  const networkErrors = (await readJournal('browser.network')).filter((entry) => !isRefusal(entry))
  return {
    used: true,
    sinceMs,
    consoleErrorCount: consoleErrors.length,
    networkErrorCount: networkErrors.length,
    errorCount: consoleErrors.length + networkErrors.length,
    errors: [
      ...consoleErrors
        .slice(-JOURNAL_SAMPLES)
        .map(({ source, text }) => `[${String(source || 'console')}] ${sampleText(text)}`),
      ...networkErrors
        .slice(-JOURNAL_SAMPLES)
        .map(({ method, url, status, error }) =>
          `${String(method || 'GET')} ${String(url ?? '').slice(0, URL_MAX_CHARS)} → ${String(status || error || 'failed')}`.slice(
            0,
            SUMMARY_MAX_CHARS,
          ),
        ),
    ],
    lastAssertion: expectation.used ? (expectation.lastFailed ? 'failed' : 'passed') : null,
    assertionSummary: expectation.lastSummary,
  }
}

// ---- The verdict -------------------------------------------------------------------------------------------------

function findProblem(
  { hasWriteSignal, failedValidations, expectation }: ReadinessEvidence,
  { diagnostics, browser }: CollectedEvidence,
): { reason: ReadinessReason; note: string } | null {
  // Before the write signal: a turn that only drove a browser has none.
  if (browser && browser.errorCount > 0) {
    const samples = browser.errors.map(sampleText).filter(Boolean).slice(0, MAX_ERROR_SAMPLES)
    const detail = samples.length ? `：${samples.join('；')}` : ''
    return {
      reason: 'browser_runtime_errors',
      note: `浏览器操作后检测到页面运行时错误（console error / 未捕获异常 / 失败请求）${detail}。请用 browser_console / browser_network 确认并修复后再交付；若与本任务无关，请明确说明。`,
    }
  }
  if (expectation.lastFailed) {
    const detail = expectation.lastSummary && `：${expectation.lastSummary}`
    return {
      reason: 'browser_expect_failed',
      note: `最后一次 browser_expect 断言未通过${detail}。请修复页面状态或修正断言，确认通过后再交付。`,
    }
  }
  if (!hasWriteSignal) return null
  if (diagnostics?.hasErrors) {
    const { errorCount, samples } = diagnostics
    const pieces = [errorCount > 0 && `共 ${errorCount} 处`, samples[0] && `首条：${samples[0]}`].filter(Boolean)
    const brief = pieces.length ? `（${pieces.join('，')}）` : ''
    return {
      reason: 'diagnostic_errors',
      note: `写入后这些文件仍有 error 级静态诊断${brief}（可能是既有问题，不一定是本轮引入的）。请确认是否与本次改动相关：相关就继续修，无关也在答复里点明，别让它混进「已完成」。`,
    }
  }
  // Clean diagnostics and other passing commands outweigh nothing: they did not look at what failed here.
  const [failure] = failedValidations
  if (!failure) return null
  const { label, exitCode } = failure
  return {
    reason: 'validation_failed',
    note: `检测到验证命令失败（${label}${exitCode === null ? '' : ` exit ${exitCode}`}）。请先修复失败项；如果失败与本任务无关，请明确说明。`,
  }
}

export function evaluateReadiness(
  evidence: ReadinessEvidence | null | undefined,
  { diagnostics = null, browser = null }: Partial<CollectedEvidence> = {},
): ReadinessVerdict {
  const judged = evidence ?? collectEvidence([])
  const collected = { diagnostics, browser }
  const problem = findProblem(judged, collected)
  return {
    ok: !problem,
    skipped: !problem && !judged.hasWriteSignal,
    reason: problem?.reason ?? null,
    note: problem?.note ?? '',
    shouldRetry: false,
    surfaceToUser: !!problem,
    evidence: collected,
  }
}

/** Never rejects: evidence that can't be had is missing evidence. */
export async function evaluateTurnReadiness(options: TurnReadinessOptions): Promise<ReadinessVerdict> {
  let evidence: ReadinessEvidence
  try {
    evidence = collectEvidence(options.trace)
  } catch {
    evidence = collectEvidence([])
  }
  // At once, or the reply would wait for both.
  const [diagnostics, browser] = await Promise.all([
    collectDiagnostics(evidence, options).catch(() => null),
    collectBrowser(evidence, options).catch(() => null),
  ])
  const { browserToolUsed: _used, expectation: _expectation, ...found } = evidence
  return { ...evaluateReadiness(evidence, { diagnostics, browser }), evidence: { ...found, diagnostics, browser } }
}
