/*
 * Checks which file terminal text goes to and when it gets there. An append returns the path of
 * its log at once but holds the text back; a change of target or a reset writes it out. Each check
 * of a log's content therefore follows one of these.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { appendTerminalLog, resetTerminalLogTarget } from '../../../src/services/terminal/terminal-log.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('the text of each workspace is in its own log before the next one is written to', () => {
  const [a, b, userDataPath] = [tempDir(), tempDir(), tempDir()]
  const logOf = (workspace: string) => join(workspace, '.zolvar/terminals/integrated.log')
  expect(appendTerminalLog('', { workspacePath: a })).toBeNull()
  expect(appendTerminalLog('在 A\n', { workspacePath: a, userDataPath })).toBe(logOf(a))
  expect(existsSync(logOf(a))).toBe(false)
  expect(appendTerminalLog('in B\n', { workspacePath: b, userDataPath })).toBe(logOf(b))
  expect(readFileSync(logOf(a), 'utf8')).toBe('在 A\n')
  const shared = join(userDataPath, 'terminals/integrated.log')
  // A remote workspace has no folder here, so its text goes to the log in the user data folder;
  // the scheme counts in upper case too.
  expect(appendTerminalLog('remote', { workspacePath: 'SSH://u@box/srv', userDataPath })).toBe(shared)
  expect(readFileSync(logOf(b), 'utf8')).toBe('in B\n')
  expect(resetTerminalLogTarget(null, userDataPath)).toBe(shared)
  expect(readFileSync(shared, 'utf8')).toBe('remote')
})

test('a link that came with the project leads the log nowhere', () => {
  const [workspacePath, userDataPath] = [tempDir(), tempDir()]
  mkdirSync(join(workspacePath, '.zolvar/terminals'), { recursive: true })
  // The link resolves to `victim` in the workspace. Writing through it would create that file, so
  // the text has to go to the shared log instead.
  symlinkSync('../../victim', join(workspacePath, '.zolvar/terminals/integrated.log'))
  const shared = join(userDataPath, 'terminals/integrated.log')
  expect(appendTerminalLog('text', { workspacePath, userDataPath })).toBe(shared)
  resetTerminalLogTarget()
  expect(readFileSync(shared, 'utf8')).toBe('text')
  expect(existsSync(join(workspacePath, 'victim'))).toBe(false)
})
