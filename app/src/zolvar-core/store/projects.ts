// Projects, known by their folders and by the remote of their repository, and the records of memory consolidation.
import type { CoreParams, CoreResult, ProjectRow } from '../../foundation/core-client/core-protocol.ts'
import { projectKey } from '../../foundation/workspace/project-key.ts'
import type { Database } from './database.ts'

/**
 * Finds the project a folder belongs to, and keeps a record of jobs from their start to their end.
 * A folder is looked up by its key, then by its remote, and only when both fail does it become a
 * new project. Whichever way it was found, its key then leads to that project directly the next
 * time. One project can have many paths, but a path has one project. Jobs stand apart from this
 * and are tied to it by no foreign key.
 */
export const PROJECTS_SCHEMA = `
  CREATE TABLE projects (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    rootPath TEXT NOT NULL,
    gitOrigin TEXT,
    createdAt INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX projectsByOrigin ON projects (gitOrigin) WHERE gitOrigin IS NOT NULL;
  CREATE TABLE projectPaths (path TEXT PRIMARY KEY, projectId INTEGER NOT NULL REFERENCES projects) STRICT;
  CREATE INDEX projectPathsByProject ON projectPaths (projectId);

  CREATE TABLE jobs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    scope TEXT,
    reason TEXT,
    status TEXT NOT NULL DEFAULT 'running',
    error TEXT,
    createdAt INTEGER NOT NULL,
    finishedAt INTEGER
  ) STRICT;
`

/**
 * Project 7 gives "project:7". The list query spells the same prefix in SQL, so the two must
 * change together.
 */
const scopeOf = (projectId: number) => `project:${projectId}`

export function createProjects({ prepare, prepareWrite, transaction }: Database) {
  type StoredProject = { id: number; rootPath: string; gitOrigin: string | null }
  const byPath = prepare<StoredProject>(`
    SELECT p.id, p.rootPath, p.gitOrigin FROM projectPaths a JOIN projects p ON p.id = a.projectId WHERE a.path = ?`)
  // When several projects share a remote, the one with the lowest id is taken, so the answer
  // doesn't vary.
  const byOrigin = prepare<StoredProject>(`
    SELECT id, rootPath, gitOrigin FROM projects WHERE gitOrigin = ? ORDER BY id LIMIT 1`)
  const insert = prepare<StoredProject>(`
    INSERT INTO projects (rootPath, gitOrigin, createdAt) VALUES (?, ?, ?) RETURNING id, rootPath, gitOrigin`)
  // The path is the primary key, so adding a known one moves it to the given project.
  const addPath = prepareWrite('INSERT OR REPLACE INTO projectPaths (path, projectId) VALUES (?, ?)')
  const setOrigin = prepareWrite('UPDATE projects SET gitOrigin = ? WHERE id = ?')
  // One path is the project's own folder: three paths make two aliases.
  const list = prepare<ProjectRow>(`
    SELECT id, rootPath, gitOrigin,
      (SELECT count(*) FROM projectPaths WHERE projectId = projects.id) - 1 AS aliases,
      (SELECT count(*) FROM memories WHERE scope = 'project:' || projects.id AND status = 'active') AS memories
    FROM projects ORDER BY id DESC LIMIT ?`)

  const startJob = prepareWrite('INSERT INTO jobs (scope, reason, createdAt) VALUES (?, ?, ?)')
  const finishJob = prepareWrite('UPDATE jobs SET status = ?, error = ?, finishedAt = ? WHERE id = ?')

  function findOrCreate(path: string, gitOrigin: string | null): StoredProject {
    const known = byPath.get(projectKey(path))
    if (known) {
      // A repository gets or changes its remote: it must be found by the new one after its next move.
      if (gitOrigin && gitOrigin !== known.gitOrigin && projectKey(known.rootPath) === projectKey(path))
        setOrigin.run(gitOrigin, known.id)
      // This row was read before the update and may still carry the old remote; resolve uses only
      // its id and folder.
      return known
    }
    // Without a remote the second lookup is skipped, so folders that have none are not taken for
    // each other.
    const project = (gitOrigin && byOrigin.get(gitOrigin)) || insert.get(path, gitOrigin, Date.now())!
    addPath.run(projectKey(path), project.id)
    return project
  }

  return {
    resolve({ path, gitOrigin }: CoreParams<'memory.project_resolve'>): CoreResult<'memory.project_resolve'> {
      // An empty remote becomes null. The project and its path are written in one transaction.
      const { id, rootPath } = transaction(() => findOrCreate(path, gitOrigin || null))
      // The root is stored as it was given, so both sides go through projectKey before they are
      // compared.
      return { scope: scopeOf(id), projectId: id, rootPath, aliased: projectKey(rootPath) !== projectKey(path) }
    },
    list: (limit: number): ProjectRow[] => list.all(limit),
    addAlias({ projectId, path }: CoreParams<'memory.project_alias_add'>): void {
      addPath.run(projectKey(path), projectId)
    },

    startJob: ({ scope, reason }: CoreParams<'memory.consolidation_job_create'>): number =>
      startJob.run(scope, reason, Date.now()).lastInsertRowid,
    // False when there is no job with this id.
    finishJob: ({ jobId, status, error }: CoreParams<'memory.consolidation_job_finish'>): boolean =>
      finishJob.run(status, error, Date.now(), jobId).changes > 0,
  }
}
