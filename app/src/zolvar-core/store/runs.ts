// Run records, their traces and their plans.

import type {
  CoreParams,
  CoreResult,
  PlanInReview,
  PlanStepInput,
  RunState,
  TraceRow,
} from '../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import type { Database } from './database.ts'

/**
 * Keeps three things for a run: its record, a trace with one row for each entry, and versioned
 * plans with their steps. saveTrace writes the trace, the changed tail of its entries and the
 * run's record in one transaction, while saveRun writes the record alone. Runs and traces keep
 * their old value where a write leaves one out, whereas saving a plan overwrites its columns even
 * with null. Reading goes the other way: state joins a session's latest run with that run's newest
 * plan, and the trace readers put the entries back into an array.
 */
export const RUNS_SCHEMA = `
  CREATE TABLE runs (
    id TEXT PRIMARY KEY,
    sessionId TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    userMessageId INTEGER,
    assistantMessageId INTEGER,
    status TEXT NOT NULL,
    updatedAt INTEGER NOT NULL,
    summary TEXT,
    stateSnapshot TEXT
  ) STRICT;
  CREATE INDEX runsBySession ON runs (sessionId, updatedAt);

  CREATE TABLE traces (
    id INTEGER PRIMARY KEY,
    runId TEXT NOT NULL UNIQUE,
    sessionId TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    messageId INTEGER,
    userMessageId INTEGER,
    phase TEXT,
    status TEXT NOT NULL,
    updatedAt INTEGER NOT NULL,
    summary TEXT,
    stateSnapshot TEXT
  ) STRICT;
  CREATE INDEX tracesBySession ON traces (sessionId);
  CREATE INDEX tracesByMessage ON traces (messageId) WHERE messageId IS NOT NULL;
  -- one row an entry, so that a checkpoint writes only the entries that changed
  CREATE TABLE traceEntries (
    traceId INTEGER NOT NULL REFERENCES traces ON DELETE CASCADE,
    position INTEGER NOT NULL,
    entry TEXT NOT NULL,
    PRIMARY KEY (traceId, position)
  ) STRICT;

  CREATE TABLE plans (
    id TEXT PRIMARY KEY,
    runId TEXT NOT NULL,
    sessionId TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    version INTEGER NOT NULL,
    status TEXT,
    parentPlanId TEXT,
    updatedAt INTEGER NOT NULL,
    summary TEXT,
    "plan" TEXT,
    stateSnapshot TEXT
  ) STRICT;
  CREATE INDEX plansByRun ON plans (runId, version);
  CREATE INDEX plansBySession ON plans (sessionId);
  CREATE TABLE planSteps (
    planId TEXT NOT NULL REFERENCES plans ON DELETE CASCADE,
    position INTEGER NOT NULL,
    id TEXT NOT NULL,
    stepNumber INTEGER NOT NULL,
    title TEXT NOT NULL,
    status TEXT NOT NULL,
    result TEXT,
    PRIMARY KEY (planId, position)
  ) STRICT;
`

/**
 * Written into the SQL below as well, where it decides which records a checkpoint may still
 * change.
 */
const RUNNING = 'running'

/**
 * A missing value becomes SQL null and not the text "null", for the coalesce calls below take null
 * as "left out". A stored snapshot can therefore be replaced, but not cleared, by saving a run or
 * a trace.
 */
const toJson = (value: unknown): string | null => (value === undefined || value === null ? null : JSON.stringify(value))
const fromJson = (text: string | null) => (text === null ? null : JSON.parse(text))

export function createRuns({ prepare, prepareWrite, transaction }: Database) {
  // The session is looked up for a known run because NOT NULL is checked even when the insert
  // turns into an update. A new run without a session fails. In the update, a bare column name
  // means the stored value. The last condition looks at the stored status: with overFinished
  // false, a row that is no longer running stays untouched, while a run without a row is still
  // inserted.
  const putRun = prepareWrite(`
    INSERT INTO runs (id, sessionId, userMessageId, assistantMessageId, status, updatedAt, summary, stateSnapshot)
    VALUES (:id, coalesce(:sessionId, (SELECT sessionId FROM runs WHERE id = :id)), :userMessageId, :assistantMessageId,
      coalesce(:status, 'completed'), :now, :summary, :stateSnapshot)
    ON CONFLICT (id) DO UPDATE SET
      sessionId = excluded.sessionId,
      userMessageId = coalesce(:userMessageId, userMessageId),
      assistantMessageId = coalesce(:assistantMessageId, assistantMessageId),
      status = coalesce(:status, status),
      updatedAt = :now,
      summary = coalesce(:summary, summary),
      stateSnapshot = coalesce(:stateSnapshot, stateSnapshot)
    WHERE :overFinished OR status = '${RUNNING}'`)
  type StoredState = Omit<RunState, 'plan' | 'steps' | 'stateSnapshot'> & { stateSnapshot: string | null }
  // Runs updated in the same millisecond are told apart by rowid, so the one inserted later wins.
  const latestRun = prepare<StoredState>(`
    SELECT id AS runId, sessionId, status, summary, stateSnapshot, userMessageId, assistantMessageId, updatedAt
    FROM runs WHERE sessionId = ? ORDER BY updatedAt DESC, rowid DESC LIMIT 1`)
  // The status outlives the user's decision, but not the turn.
  const inReview = prepare<{ runId: string; answer: string | null }>(`
    SELECT coalesce(runs.stateSnapshot ->> 'planRunId', runs.id) AS runId, answers.content AS answer
    FROM runs LEFT JOIN messages answers ON answers.id = runs.assistantMessageId
    WHERE (runs.status = 'pending_apply' OR (runs.status = 'blocked' AND runs.stateSnapshot ->> 'planRunId' IS NOT NULL))
      AND (:sessionId IS NULL OR runs.sessionId = :sessionId)
      AND (runs.userMessageId IS NULL OR runs.userMessageId IN (SELECT id FROM messages))
    ORDER BY runs.updatedAt DESC, runs.rowid DESC`)

  // An incoming 'running' never replaces the stored status, so a late checkpoint can't reopen a
  // finished trace; other statuses do replace it. RETURNING gives the id for an insert and an
  // update alike, and since an update keeps the id, the entries already stored remain attached.
  const putTrace = prepare<{ id: number }>(`
    INSERT INTO traces (runId, sessionId, messageId, userMessageId, phase, status, updatedAt, summary, stateSnapshot)
    VALUES (:runId, :sessionId, :messageId, :userMessageId, :phase, coalesce(:status, 'completed'), :now, :summary,
      :stateSnapshot)
    ON CONFLICT (runId) DO UPDATE SET
      messageId = coalesce(:messageId, messageId),
      userMessageId = coalesce(:userMessageId, userMessageId),
      phase = coalesce(:phase, phase),
      status = CASE WHEN :status IS NULL OR :status = '${RUNNING}' THEN status ELSE :status END,
      updatedAt = :now,
      summary = coalesce(:summary, summary),
      stateSnapshot = coalesce(:stateSnapshot, stateSnapshot)
    RETURNING id`)
  // Positions run from 0 without gaps, so the count is also the next free position. An unknown run
  // gives 0.
  const storedLength = prepare<{ length: number }>(`
    SELECT count(*) AS length FROM traceEntries WHERE traceId = (SELECT id FROM traces WHERE runId = ?)`)
  const dropEntries = prepareWrite('DELETE FROM traceEntries WHERE traceId = ? AND position >= ?')
  const addEntry = prepareWrite('INSERT INTO traceEntries (traceId, position, entry) VALUES (?, ?, ?)')
  type StoredTrace = Omit<TraceRow, 'trace' | 'stateSnapshot'> & { id: number; stateSnapshot: string | null }
  const traceColumns = `
    SELECT id, runId, sessionId, messageId, userMessageId, phase, status, summary, stateSnapshot, updatedAt FROM traces`
  // The ids come as one JSON array, so a single prepared statement serves any number of them.
  const tracesOfRuns = prepare<StoredTrace>(`${traceColumns} WHERE runId IN (SELECT value FROM json_each(?))`)
  const traceOfMessage = prepare<StoredTrace>(`${traceColumns} WHERE messageId = ? ORDER BY updatedAt DESC LIMIT 1`)
  const entriesOf = prepare<{ entry: string }>('SELECT entry FROM traceEntries WHERE traceId = ? ORDER BY position')

  const planOfVersion = prepare<{ id: string }>(`
    SELECT id FROM plans WHERE runId = ? AND version = ? ORDER BY updatedAt DESC LIMIT 1`)
  // Other than for runs, a summary or status left out here is overwritten with null. The session
  // of an existing plan is not changed.
  const putPlan = prepareWrite(`
    INSERT INTO plans (id, runId, sessionId, version, status, parentPlanId, updatedAt, summary, "plan", stateSnapshot)
    VALUES (:id, :runId, coalesce(:sessionId, (SELECT sessionId FROM runs WHERE id = :runId)), :version, :status,
      :parentPlanId, :now, :summary, :plan, :stateSnapshot)
    ON CONFLICT (id) DO UPDATE SET runId = :runId, version = :version, status = :status, parentPlanId = :parentPlanId,
      updatedAt = :now, summary = :summary, "plan" = :plan, stateSnapshot = :stateSnapshot`)
  // A null status keeps the stored one, but the time moves on in either case.
  const setPlanStatus = prepareWrite('UPDATE plans SET status = coalesce(?, status), updatedAt = ? WHERE id = ?')
  const newestPlan = prepare<{ id: string; summary: string | null }>(`
    SELECT id, summary FROM plans WHERE runId = ? ORDER BY version DESC, updatedAt DESC LIMIT 1`)
  const dropSteps = prepareWrite('DELETE FROM planSteps WHERE planId = ?')
  const addStep = prepareWrite(`
    INSERT INTO planSteps (planId, position, id, stepNumber, title, status, result) VALUES (?, ?, ?, ?, ?, ?, ?)`)
  const stepsOf = prepare<RunState['steps'][number]>(`
    SELECT id AS step_key, stepNumber AS step_number, title, status FROM planSteps WHERE planId = ? ORDER BY position`)

  // The numeric id only serves to find the entries and is kept out of the result.
  function withEntries({ id, ...row }: StoredTrace): TraceRow {
    const trace = entriesOf.all(id).map(({ entry }) => JSON.parse(entry))
    return { ...row, trace, stateSnapshot: fromJson(row.stateSnapshot) }
  }

  // The order of the array becomes the position. A second step without id and number gets position
  // 1, step number 2 and the id "2". Old steps are deleted first, since the new ones reuse their
  // positions; both callers wrap this in a transaction, so that a plan isn't left with half its
  // steps.
  function replaceSteps(planId: string, steps: readonly PlanStepInput[]): void {
    dropSteps.run(planId)
    for (const [position, { id, stepNumber = position + 1, title = '', status = 'pending', result }] of steps.entries())
      addStep.run(planId, position, String(id ?? stepNumber), stepNumber, title, status, toJson(result))
  }

  return {
    /** The last write wins; what it leaves out stays as it was. */
    saveRun(run: CoreParams<'agent.run_upsert'>): void {
      putRun.run({ ...run, stateSnapshot: toJson(run.stateSnapshot), now: Date.now(), overFinished: true })
    },

    /**
     * Replaces the entries from `traceFrom` on. It also keeps the run's record while that is running, since the
     * checkpoints of a run come only this way; a finished record is left alone.
     */
    saveTrace({ trace, traceFrom = 0, ...row }: CoreParams<'agent.trace_save'>): CoreResult<'agent.trace_save'> {
      const values = { ...row, stateSnapshot: toJson(row.stateSnapshot), now: Date.now() }
      // An undefined entry is stored as JSON null, because JSON.stringify would give no text for
      // it and the column refuses null.
      const entries = trace.map((entry) => JSON.stringify(entry ?? null))
      return transaction(() => {
        // With 3 entries stored, a write from 5 would leave 3 and 4 empty, so nothing is written
        // and the caller learns that its view is stale. A write from 3 appends, and one from 0
        // replaces everything and needs no check.
        if (traceFrom > 0 && storedLength.get(row.runId)!.length < traceFrom) return { ok: false, stale: true }
        const { id } = putTrace.get(values)!
        // With 5 entries stored and traceFrom 3, positions 3 and 4 go and the new entries start at
        // 3. Without this the inserts would meet taken keys.
        dropEntries.run(id, traceFrom)
        for (const [i, entry] of entries.entries()) addEntry.run(id, traceFrom + i, entry)
        // The trace's message is the run's assistant message. This also creates the record if the
        // run has none yet.
        putRun.run({ ...values, id: row.runId, assistantMessageId: row.messageId, overFinished: false })
        return { ok: true }
      })
    },

    trace({ runId, messageId }: CoreParams<'agent.trace_get'>): TraceRow | null {
      // The run id goes first; the message id counts only when that is missing or empty.
      const row = runId ? tracesOfRuns.get(JSON.stringify([runId])) : traceOfMessage.get(messageId)
      return row ? withEntries(row) : null
    },
    // Ids without a trace are simply absent from the result.
    traces: (runIds: readonly string[]): Record<string, TraceRow> =>
      Object.fromEntries(tracesOfRuns.all(JSON.stringify(runIds)).map((row) => [row.runId, withEntries(row)])),

    /** The session's latest run with its newest plan. */
    state(sessionId: string): RunState | null {
      const run = latestRun.get(sessionId)
      if (!run) return null
      // Newest by version, and by time only among equal versions.
      const plan = newestPlan.get(run.runId) ?? null
      return { ...run, stateSnapshot: fromJson(run.stateSnapshot), plan, steps: plan ? stepsOf.all(plan.id) : [] }
    },

    plansInReview: (sessionId?: string): PlanInReview[] =>
      inReview
        .all({ sessionId: sessionId ?? null })
        .map(({ runId, answer }) => ({ runId, undoTurnId: unpackMessageMeta(answer).meta?.undoTurnId ?? null })),

    /** Without an id it replaces the run's plan of the same version. */
    savePlan({ steps, version = 1, ...row }: CoreParams<'agent.plan_save'>): string {
      return transaction(() => {
        // Saving version 1 of a run twice without an id keeps one row; version 2 then adds
        // another. An empty id counts as none.
        const id = row.id || planOfVersion.get(row.runId, version)?.id || crypto.randomUUID()
        const { plan, stateSnapshot } = row
        putPlan.run({ ...row, id, version, plan: toJson(plan), stateSnapshot: toJson(stateSnapshot), now: Date.now() })
        // Leaving the steps out keeps the stored ones, while an empty array removes them.
        if (steps) replaceSteps(id, steps)
        return id
      })
    },
    saveSteps({ planId, steps, status }: CoreParams<'agent.steps_save'>): boolean {
      return transaction(() => {
        // The update doubles as the check that the plan exists, before any step is touched.
        if (!setPlanStatus.run(status, Date.now(), planId).changes) return false
        replaceSteps(planId, steps)
        return true
      })
    },
  }
}
