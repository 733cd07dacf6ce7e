// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { isAgentMetadataArtifactPath } from '../../../../src/renderer/panes/files/store/tool-paths.ts'

// Files below a `.zolvar` folder count, with either slash, but not a path that ends in that name.
test.each([
  ['.zolvar/tmp/a.py', true],
  ['src/.zolvar', false],
  ['C:\\work\\.zolvar\\tmp\\a.py', true],
])('%s is the program’s own: %s', (path, expected) => {
  expect(isAgentMetadataArtifactPath(path)).toBe(expected)
})
