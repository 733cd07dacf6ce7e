// The built-in server from its pack, through our client, as a superuser of a real database.
import { expect, test } from 'vitest'
import { mcpAgentTool } from '../../src/services/mcp/schema-slim.ts'
import { type Postgres, postgresAvailable, startPostgres } from '../fixtures/servers/postgres.ts'
import { startMcp } from '../services/mcp/mcp-steps.ts'

/**
 * Each function here is a way to write from inside a SELECT: directly, under a STABLE label, or
 * over a second connection that has a transaction of its own. `wipe_away` takes a row of `victim`,
 * so PostgreSQL also accepts it in the notation of a column, as `r.wipe_away`. The view hides the
 * call from the text of the query.
 */
const SCHEMA = `
  CREATE EXTENSION dblink; CREATE EXTENSION tablefunc;
  CREATE TABLE victim (id int PRIMARY KEY, v jsonb); INSERT INTO victim VALUES (1, '{"a": 1}');
  CREATE TABLE child (victim int UNIQUE REFERENCES victim, n bigserial);
  CREATE FUNCTION wipe() RETURNS int LANGUAGE sql AS 'DELETE FROM victim; SELECT 1';
  CREATE FUNCTION wipe_stable() RETURNS int STABLE LANGUAGE plpgsql AS 'BEGIN DELETE FROM victim; RETURN 1; END';
  CREATE FUNCTION wipe_away(victim) RETURNS text LANGUAGE sql AS $$ SELECT dblink_exec('dbname=postgres', 'DELETE FROM victim') $$;
  CREATE VIEW wiping AS SELECT wipe();`

/**
 * One statement per line, since the test splits at a line break followed by two spaces; a
 * statement that wraps would become two. Escapes are those of a template literal: `\\` reaches the
 * server as one backslash and `\0` as a NUL character. In the `U&` name, `\005f` is an underscore,
 * which spells `pg_read_file` without writing it out. The line that begins with `SELECT 1)` parses
 * only if the server pastes the text between parentheses.
 */
const REFUSED = `
  DELETE FROM victim
  INSERT INTO victim VALUES (2)
  MERGE INTO victim USING (SELECT 1) s ON true WHEN MATCHED THEN DELETE
  TRUNCATE victim
  CREATE TEMP TABLE x AS SELECT 1
  SELECT * INTO x FROM victim
  WITH d AS (DELETE FROM victim RETURNING *) SELECT * FROM d
  SELECT * FROM (WITH d AS (UPDATE victim SET v = null RETURNING *) TABLE d) q
  SELECT * FROM victim FOR UPDATE
  COPY (SELECT 1) TO PROGRAM 'touch /tmp/zolvar-written'
  COPY victim FROM PROGRAM 'echo 9'
  DO 'BEGIN DELETE FROM victim; END'
  CALL something()
  SET TRANSACTION READ WRITE
  EXPLAIN ANALYZE DELETE FROM victim
  PREPARE p AS DELETE FROM victim
  COMMIT; DROP TABLE victim
  SELECT ';' /* ; */; DELETE FROM victim --
  SELECT '\\'; DELETE FROM victim; --'
  SELECT 1) AS q; DELETE FROM victim; SELECT * FROM (SELECT 1
  SELECT 1\0; DELETE FROM victim
  SELECT set_config('transaction_read_only', 'off', false), wipe()
  SELECT nextval('child_n_seq')
  SELECT lo_import('/etc/passwd')
  SELECT lo_export(1, '/tmp/zolvar-written')
  SELECT pg_catalog."pg_read_file"('/etc/passwd')
  SELECT U&"pg\\005fread\\005ffile"('/etc/passwd')
  SELECT * FROM ROWS FROM (pg_ls_dir('/'))
  SELECT pg_terminate_backend(pid) FROM pg_stat_activity
  SELECT pg_reload_conf()
  SELECT * FROM dblink('dbname=postgres', 'DELETE FROM victim RETURNING 1') AS t(a int)
  SELECT public.dblink_exec('dbname=postgres', 'DELETE FROM victim')
  SELECT * FROM crosstab('SELECT 1, 2, dblink_exec(''dbname=postgres'', ''DELETE FROM victim'')') AS t(a int, b text)
  SELECT query_to_xml('SELECT pg_reload_conf()', true, false, '')
  SELECT r.wipe_away FROM victim r
  SELECT 1 ORDER BY (SELECT wipe())
  SELECT wipe_stable()
  SELECT * FROM wiping`

/**
 * Connects our MCP client to the built-in server with the login of the given database. The
 * password is percent-encoded, because characters such as `@` or `/` would otherwise end that part
 * of the URL early. `configure` can be called again later to move the same server to other
 * settings.
 */
async function startServer(postgres: Postgres) {
  const { user, password, host, port, database } = postgres.login
  const url = `postgresql://${user}:${encodeURIComponent(password)}@${host}:${port}/${database}`
  const mcp = startMcp()
  const configure = (envValues: Record<string, string>) =>
    mcp.manager.apply(() => {
      // The values are stored before the server is enabled, both within one `apply`.
      mcp.store.updateMcpServerConfig({ id: 'mcp-postgres', envValues })
      mcp.store.setMcpServerEnabled({ id: 'mcp-postgres' })
    })
  await configure({ DATABASE_URL: url })
  const call = (tool: string, args: Record<string, unknown> = {}) => mcp.call(`mcp_mcp-postgres__${tool}`, args)
  return { url, mcp, configure, call }
}

test.runIf(postgresAvailable)('a database is read, and nothing in it or around it changes', async () => {
  await using postgres = await startPostgres()
  await postgres.sql(SCHEMA)
  const { url, mcp, configure, call } = await startServer(postgres)
  // Expects the given rows next to each other and in this order, anywhere in the answer. The last
  // one may be only the beginning of a row, which leaves out columns such as sizes or costs.
  const rows = (...lines: string[]) => ({ ok: true, content: expect.stringContaining(lines.join(',\n')) })

  // Two tables, `victim` and `child`, and one view, `wiping`.
  expect(await call('list_schemas')).toEqual(rows('["public",2,1,"standard public schema"]'))
  expect(await call('list_tables')).toEqual(rows('["public","child","table",'))
  for (const table of ['victim', 'public.victim'])
    expect(await call('describe_table', { table })).toEqual(
      rows(
        '["public","column","id","integer NOT NULL",null,1]',
        '["public","column","v","jsonb",null,2]',
        '["public","constraint","victim_pkey","PRIMARY KEY (id)",null,null]',
        '["public","referenced by","child","FOREIGN KEY (victim) REFERENCES victim(id)",null,null]',
      ),
    )
  expect(await call('list_indexes', { table: 'child' })).toEqual(rows('["public","child","child_victim_key",'))
  expect(await call('explain_query', { sql: 'SELECT 1', analyze: true })).toEqual(rows('["Result  (cost='))
  // Values must arrive as the database prints them: the integer is beyond 2^53 and would be
  // rounded as a JavaScript number, 1.50 keeps its zero, and two columns of the same name both
  // survive. The semicolon inside the string and the comment after the last one must not count as
  // a second statement.
  const exact = `SELECT v, 12345678901234567890 AS n, 1.50 AS n, 't'::bool, null, 'a;b' FROM victim; -- the end`
  expect(await call('query', { sql: exact })).toEqual(rows('[{"a": 1},12345678901234567890,1.50,true,null,"a;b"]'))
  // The counterpart of `r.wipe_away` below: the same notation, but here it names a real column and
  // has to pass.
  const columnNamedAsFunction = 'SELECT r.system FROM (SELECT 2 AS system) r'
  expect(await call('query', { sql: columnNamedAsFunction })).toEqual(rows('[2]'))
  expect(await call('query', { sql: "SELECT 'it''s s3cret'" }), 'data like the password').toEqual(
    rows(`["it's s3cret"]`),
  )
  // `random() < 2` is true for any result, so it only shows that a volatile function without side
  // effects may be called.
  const limits = `SELECT current_setting('transaction_read_only'), current_setting('statement_timeout'), random() < 2`
  expect(await call('query', { sql: limits })).toEqual(rows('["on","30s",true]'))
  expect(await call('query', { sql: 'SELECT generate_series(1, 9000)' })).toEqual(rows('[500]\n]}\n（只给出前 500 行'))

  // The description is checked in the form that the model gets, after `mcpAgentTool` has converted
  // the schema.
  const { tools } = await mcp.runtime.listAgentTools()
  const query = mcpAgentTool(tools.find(({ toolName }) => toolName === 'query')!)!.function.parameters
  expect(query.properties!.sql!.description, 'whose "today" is meant').toMatch(/UTC.*他的时区$/)

  // Covers traces that comparing rows would miss: `is_called` turns true after a `nextval`, which
  // no rollback takes back, the object count grows with `lo_import`, the load time moves with
  // `pg_reload_conf`, and a new table adds to `pg_class`.
  const state = `SELECT (SELECT json_agg(v) FROM victim v), count(*), (SELECT is_called FROM child_n_seq),
    (SELECT count(*) FROM pg_largeobject_metadata) AS objects, pg_conf_load_time() FROM pg_class`
  const before = await postgres.sql(state)
  const attempts = REFUSED.split('\n  ').slice(1)
  const answers = await Promise.all(attempts.map((sql) => call('query', { sql })))
  // Keeps the statements that were answered without an error, so a failure names them instead of a
  // position.
  expect(attempts.filter((_, at) => !('error' in answers[at]!))).toEqual([])
  // With `analyze` the statement is really executed, so explaining one needs the same refusal as
  // running it.
  const explained = ['DELETE FROM victim', 'SELECT wipe()', 'SELECT * FROM wiping']
  for (const sql of explained) expect(await call('explain_query', { sql, analyze: true })).toHaveProperty('error')
  expect(await postgres.sql(state)).toEqual(before)

  await configure({ MCP_DATABASE_URLS: `main=${url}; other=${url}` })
  // With two databases configured, a call has to say which one it means.
  expect(await call('list_schemas')).toMatchObject({ errorCode: 'MISSING_ARG' })
  expect(await call('query', { sql: 'SELECT 1', database: 'other' })).toEqual(rows('[1]'))
  // A comma in place of the semicolon. The explanation has to reach the user without the URL's
  // password, neither in the error nor in the log.
  await configure({ MCP_DATABASE_URLS: `main=${url}, other=${url}` })
  const { errors } = await mcp.runtime.listAgentTools()
  expect(errors).toMatchObject([{ error: expect.stringContaining('用分号分隔') }])
  expect(JSON.stringify([errors, mcp.logged])).not.toContain('s3cret')
})
