/*
 * Checks how host permissions are normalized, saved and loaded. Every raw value passes through
 * normalization, which keeps sandboxMode and unrestrictedPaths in step, and the file test then
 * follows one set of permissions from disk and back.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  DEFAULTS,
  loadPermissions,
  normalizePermissions,
  savePermissions,
  withSandboxMode,
} from '../../../src/gateway/sandbox/host-permissions.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test.each([
  [{ unrestrictedPaths: true, sandboxMode: 'read-only' }, 'danger-full-access'],
  [{ unrestrictedPaths: false, sandboxMode: 'danger-full-access' }, 'danger-full-access'],
  [{ sandboxMode: ' Read-Only ' }, 'read-only'],
  [{ sandboxMode: 'full' }, 'workspace-write'],
  [null, 'workspace-write'],
])('the sandbox mode of %j is %s', (raw, sandboxMode) => {
  // An old flag set to true beats the named mode, but false does not lower it; an unknown name
  // falls back to workspace-write.
  expect(normalizePermissions(raw)).toEqual({
    ...DEFAULTS,
    sandboxMode,
    unrestrictedPaths: sandboxMode === 'danger-full-access',
  })
})

test('the file keeps fields it does not know, a missing one gives the defaults, and a damaged one allows nothing', () => {
  const file = join(tempDir(), 'host-permissions.json')
  expect(loadPermissions(file)).toEqual(DEFAULTS)
  const saved = savePermissions(file, { unrestrictedPaths: true, shellExec: 0, later: 'x' })
  expect(loadPermissions(file)).toEqual(saved)
  expect(saved).toMatchObject({ later: 'x', shellExec: 0, sandboxMode: 'danger-full-access' })
  // The flag has to be cleared with the mode, or the next normalization would restore full access.
  expect(withSandboxMode(saved, 'workspace-write')).toMatchObject({
    sandboxMode: 'workspace-write',
    unrestrictedPaths: false,
  })
  // A file that is present but unreadable must not count as missing, since DEFAULTS allow more
  // than read-only.
  for (const text of ['[1', '']) {
    writeFileSync(file, text)
    expect(loadPermissions(file)).toMatchObject({ hostControl: false, osControl: false, sandboxMode: 'read-only' })
  }
})
