/*
 * Checks how a requested index root is reconciled with the root of the current scope: roots that
 * are equal once normalised are accepted together with the side that supplied them, and a
 * different root is refused with an error.
 */
import { expect, test } from 'vitest'
import { resolveIndexRoot } from '../../../src/services/remote/index-root.ts'

// A request for a parent of the scope, /srv against /srv/app/, yields the narrower scope.
test.each([
  ['ssh://ann@box:2222/srv/app/', '/srv/app', '/srv/app', 'explicit'],
  ['.', '/srv/app', '/srv/app', 'explicit'],
  ['/srv/app/../app/', '/srv/app', '/srv/app', 'explicit'],
  ['ssh://ann@box:/srv', '/srv/app/', '/srv/app', 'scope'],
  ['ssh://ann@box', '', '/', 'explicit'],
  ['', '', '', 'scope'],
])('%s in the scope %s', (explicitRoot, scopeRoot, root, source) => {
  expect(resolveIndexRoot({ explicitRoot, scopeRoot })).toEqual({ root, source })
})

// A relative path is resolved against the scope first, so src is refused although it lies inside.
test.each([
  ['src', '/srv/app/src'],
  ['E:\\work\\app', 'E:/work/app'],
])('%s is another root, and the refusal names both', (explicitRoot, named) => {
  const message = expect.stringContaining(
    `graph.status：索引根不一致——本次作用域根是「/srv/app」，请求的根是「${named}」`,
  )
  expect(() => resolveIndexRoot({ explicitRoot, scopeRoot: '/srv/app', label: 'graph.status' })).toThrow(
    expect.objectContaining({ code: 'WORKSPACE_SCOPE_MISMATCH', retryable: false, message }),
  )
})
