// Diagnoses files of an SSH workspace, with the checkers that its project is set up for. It remembers that set-up, and
// which checkers fail on the host, so that neither costs a command for every file.
import { createKeyedQueue } from '../../../foundation/base/keyed-queue.ts'
import { workspaceStoreKey } from '../../../foundation/workspace/target.ts'
import {
  CHECKED_FILES,
  type CheckerFailure,
  type CheckerRun,
  checkerFailure,
  NOT_JUDGED,
  type RemoteEngine,
} from '../checkers/findings.ts'
import {
  isMissingCommand,
  probeRemoteProjectEngines,
  REMOTE_ENGINES,
  type RemoteProbe,
  type RemoteProject,
  runRemoteChecker,
} from '../checkers/remote-checkers.ts'
import { type DiagnosticLimits, limitDiags } from '../diagnostic.ts'
import type { DiagnosticsStore } from './diagnostics-store.ts'

/**
 * Holds for failed probes too: for five minutes file checks get the same failure without another
 * command to the host.
 */
const REMOTE_PROJECT_CAPS_TTL_MS = 300_000
/** `structural`: the tool is not on the host. `transient`: it ran and failed. `slow`: it was given up. */
const REMOTE_ENGINE_BLOCK_MS = { structural: 600_000, transient: 60_000, slow: 300_000 }
/**
 * Tested against the error and the detail together, for missing tools that `isMissingCommand`
 * doesn't recognise.
 */
const REMOTE_ENGINE_MISSING_RE =
  /command not found|not recognized as an internal|could not determine executable|cannot find module|no such file or directory|ENOENT/i

const LANGUAGES: Record<RemoteEngine, string> = {
  tsc: 'typescript',
  eslint: 'javascript',
  ruff: 'python',
  prettier: '',
}

export interface EngineFailure extends Omit<CheckerFailure, 'ok'> {
  engine: string
  /** It was not tried, since it failed a moment ago. */
  blocked?: true
}

/**
 * A pause for one checker in one workspace. `skipped` counts the runs that were refused during it,
 * for the status.
 */
interface RemoteEngineVerdict {
  until: number
  kind: keyof typeof REMOTE_ENGINE_BLOCK_MS
  reason: string
  skipped: number
}

export interface RemoteDiagnosisDeps {
  store: DiagnosticsStore
  log(line: string): void
}
export type RemoteDiagnosis = ReturnType<typeof createRemoteDiagnosis>

export const engineFailure = (engine: string, { ok: _, ...failure }: CheckerFailure): EngineFailure => ({
  engine,
  ...failure,
})

/**
 * The probe lists tsc under the name `ts`; the other checkers go by their own names.
 */
export const enginesSetUp = ({ engines }: RemoteProbe & { ok: true }) =>
  REMOTE_ENGINES.filter((engine) => engines[engine === 'tsc' ? 'ts' : engine])

/** On a host eslint gets only what tsc gets. */
export const takesRemoteFile = (engine: RemoteEngine, file: string) =>
  CHECKED_FILES[engine === 'eslint' ? 'tsc' : engine].test(file)

const detailOf = ({ detail }: CheckerFailure) => (detail ? ` detail=${detail}` : '')

export function createRemoteDiagnosis({ store, log }: RemoteDiagnosisDeps) {
  const verdicts = new Map<string, RemoteEngineVerdict>()
  const probes = new Map<string, RemoteProbe & { at: number }>()
  const inOrder = createKeyedQueue()
  /** For each project the check that waits for its turn. */
  const waiting = new Map<string, { files: Set<string>; outcome: ReturnType<typeof checkNow> }>()
  const verdictKey = (root: string, engine: RemoteEngine) => `${workspaceStoreKey(root)}|${engine}`

  async function getRemoteProjectEngines(project: RemoteProject, { fresh = false } = {}): Promise<RemoteProbe> {
    const { root } = project
    const known = probes.get(workspaceStoreKey(root))
    // `fresh` passes over the remembered probe, yet its result replaces that probe below.
    if (known && !fresh && Date.now() - known.at < REMOTE_PROJECT_CAPS_TTL_MS) return known
    const probe = await probeRemoteProjectEngines(project)
    probes.set(workspaceStoreKey(root), { ...probe, at: Date.now() })
    if (!probe.ok) log(`[diagnostics] 远程项目探测失败 root=${root} error=${probe.error}${detailOf(probe)}`)
    return probe
  }

  /** A lost connection says nothing about the checker. */
  function blockAfter(failure: CheckerFailure, engine: RemoteEngine, root: string) {
    const { error, detail, exitCode, timedOut } = failure
    const isMissing = isMissingCommand(failure) || REMOTE_ENGINE_MISSING_RE.test(`${error} ${detail}`)
    // No exit code, no timeout and no sign of a missing tool: nothing was learned about the
    // checker, so no pause is set and the next check tries it again.
    if (!isMissing && !timedOut && exitCode === null) return
    // A missing tool outranks a timeout. "command not found" pauses for 600000 / 60000 = 10
    // minutes, a timeout for 5, and any other exit for 1.
    const kind = isMissing ? 'structural' : timedOut ? 'slow' : 'transient'
    const pauseMs = REMOTE_ENGINE_BLOCK_MS[kind]
    verdicts.set(verdictKey(root, engine), { until: Date.now() + pauseMs, kind, reason: error, skipped: 0 })
    log(
      `[diagnostics] 远程引擎未运行 engine=${engine} exitCode=${exitCode ?? '-'} root=${root} error=${error}` +
        `${detailOf(failure)}（本轮起暂停该引擎 ${pauseMs / 60_000} 分钟后再探测）`,
    )
  }

  async function runRemoteEngine(
    engine: RemoteEngine,
    targets: string[],
    project: RemoteProject,
  ): Promise<CheckerRun & { blocked?: true }> {
    const verdict = verdicts.get(verdictKey(project.root, engine))
    // During a pause the answer is made here without a command to the host. It returns before
    // `blockAfter`, so being refused doesn't lengthen the pause.
    if (verdict && Date.now() < verdict.until) {
      verdict.skipped++
      return { ...checkerFailure(`引擎近期不可用，本轮跳过（${verdict.reason}）`), blocked: true }
    }
    // The pause is over, or there was none. Clearing it before the run means that a checker that
    // works again leaves no entry behind.
    verdicts.delete(verdictKey(project.root, engine))
    const run = await runRemoteChecker(engine, targets, project)
    if (!run.ok) blockAfter(run, engine, project.root)
    return run
  }

  /** A checker loads the whole project, whatever it is asked about. */
  const inTurn = <T>(root: string, check: () => Promise<T>) => inOrder(workspaceStoreKey(root), check)

  /** Whoever asks while a check is running shares the next one. */
  async function checkFiles(files: string[], project: RemoteProject, limits: DiagnosticLimits, source: string) {
    const key = workspaceStoreKey(project.root)
    // The first caller opens a batch, and its project, limits and source hold for the whole batch.
    // Those who come before its turn just add their files.
    const next = waiting.getOrInsertComputed(key, () => {
      const files = new Set<string>()
      const outcome = inTurn(project.root, async () => {
        // The batch has to leave the map before its files are copied in the next line. A file
        // added after the copy would not be checked, though its caller would be told that it was;
        // now that caller opens a new batch.
        waiting.delete(key)
        return checkNow([...files], project, limits, source)
      })
      return { files, outcome }
    })
    for (const file of files) next.files.add(file)
    const { failures, skippedEngines, error } = await next.outcome
    // The outcome is shared, so each caller gets just the failures of checkers that take one of
    // its own files. If a.py and b.ts were checked together and ruff, which takes just a.py,
    // failed, the caller with b.ts doesn't hear of it. A failed probe is reported to everyone.
    const concerns = (engine: string) =>
      files.some((file) => REMOTE_ENGINES.some((it) => it === engine && takesRemoteFile(it, file)))
    return {
      error,
      failures: failures.filter(({ engine }) => engine === 'probe' || concerns(engine)),
      skippedEngines: skippedEngines.filter(concerns),
    }
  }

  /** Only a checker that ran writes to the store: one that failed never turns earlier findings into a clean file. */
  async function checkNow(files: string[], project: RemoteProject, limits: DiagnosticLimits, source: string) {
    const { root } = project
    const probe = await getRemoteProjectEngines(project)
    if (!probe.ok) {
      const error = `远程项目探测失败：${probe.error}`
      // Without a probe no checker is chosen. Each file gets the failure noted, and its earlier
      // findings stay.
      for (const file of files) store.noteCheckFailure(root, file, error)
      return { error, failures: [engineFailure('probe', probe)], skippedEngines: [] }
    }
    const needed = REMOTE_ENGINES.filter((engine) => files.some((file) => takesRemoteFile(engine, file)))
    const setUp = enginesSetUp(probe)
    const failures: EngineFailure[] = []
    // At most one error for each file. The first failed checker's message stands against later
    // failures, but a checker that ran without judging the file overwrites it.
    const errors = new Map<string, string>()
    for (const engine of needed.filter((engine) => setUp.includes(engine))) {
      const targets = files.filter((file) => takesRemoteFile(engine, file))
      const run = await runRemoteEngine(engine, targets, project)
      if (!run.ok) failures.push(engineFailure(engine, run))
      const layer = { language: LANGUAGES[engine], server: `${engine}-cli-remote`, source }
      for (const file of targets)
        if (run.ok && !run.hasJudged(file)) errors.set(file, NOT_JUDGED)
        else if (run.ok)
          store.upsertEngineLayer(root, engine, {
            ...layer,
            file,
            diagnostics: limitDiags(run.findingsOf(file), limits),
          })
        else if (!errors.has(file)) errors.set(file, run.error)
    }
    // Runs for each file after all checkers are done: null says that no checker failed on it, so a
    // failure noted earlier doesn't outlast a good check.
    for (const file of files) store.noteCheckFailure(root, file, errors.get(file) ?? null)
    // Checkers that would take one of the files but aren't set up in the project. A paused one is
    // not among these: it is in `failures`, marked as blocked.
    return { error: null, failures, skippedEngines: needed.filter((engine) => !setUp.includes(engine)) }
  }

  // Drops the remembered probe along with the pauses, so the next check asks the host afresh and
  // may try each checker that is set up.
  function clearRemoteEngineVerdicts(root: string) {
    probes.delete(workspaceStoreKey(root))
    for (const engine of REMOTE_ENGINES) verdicts.delete(verdictKey(root, engine))
  }

  function getStatus() {
    // A pause that has run out stays listed, with `retryInMs` at 0, until its checker is next
    // asked to run or the verdicts are cleared.
    return {
      remoteEngines: [...verdicts].map(([key, { until, ...verdict }]) => ({
        key,
        ...verdict,
        retryInMs: Math.max(0, until - Date.now()),
      })),
      remoteProjects: [...probes].map(([root, probe]) =>
        probe.ok ? { root, ok: true, engines: probe.engines } : { root, ok: false, engines: null, error: probe.error },
      ),
    }
  }

  return { getRemoteProjectEngines, inTurn, checkFiles, clearRemoteEngineVerdicts, getStatus }
}
