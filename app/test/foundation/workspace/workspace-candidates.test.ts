/*
 * Checks how stored sessions become a list of workspaces to pick from, how typed text picks one,
 * and how a session is bound to a workspace or released. Candidates are built once and then
 * matched by path, name or part of a name. The binding test records calls on a fake gateway.
 */
import { expect, test } from 'vitest'
import {
  candidatesFromSessionRows,
  candidateText,
  matchCandidate,
} from '../../../src/foundation/workspace/workspace-candidates.ts'
import { bindSessionWorkspace, isReusableSessionRow } from '../../../src/gateway/session-workspace-bind.ts'
import { fakeGateway } from '../../fixtures/agent/fake-gateway.ts'

test('sessions offer their projects once, and an input names one of them or several', () => {
  const project = 'ssh://ann@box/home/dev/shop'
  const candidates = candidatesFromSessionRows(
    [
      { workspacePath: `${project}/.zolvar/worktrees/1/main`, workspaceProjectPath: project },
      { workspacePath: `${project}/.zolvar/worktrees/2/main`, workspaceProjectPath: project },
      { workspacePath: 'c:/work/API/' },
      { workspacePath: 'D:\\app' },
      { workspacePath: null },
    ],
    ['C:\\work\\api', ' '],
  )
  // The extra path comes first and absorbs "c:/work/API/", which differs in case and slashes
  // alone. Both worktrees count as their one project, and blank or null paths are dropped.
  expect(candidates.map(({ name }) => name)).toEqual(['api', 'shop', 'app'])
  const [api, shop, app] = candidates
  // "pi" occurs in "api" alone, but "ap" occurs in both "api" and "app", so both are returned for
  // the user to choose from.
  for (const [input, match] of [
    ['C:/Work/Api/', api],
    ['SHOP', shop],
    ['pi', api],
    ['ap', { ambiguous: [api, app] }],
    ['none', null],
    [' ', null],
  ] as const)
    expect(matchCandidate(input, candidates), input).toEqual(match)
  expect(candidateText([api!, app!])).toBe('api（C:\\work\\api）、app（D:\\app）')
  expect(candidateText([])).toBe('（本机还没有可用的工作空间）')
})

test('a blank path unbinds a session; archived sessions are not written to', async () => {
  const sent: object[] = []
  const gateway = fakeGateway(async (...call: [string, object]) => void sent.push(call))
  await bindSessionWorkspace(gateway, 's', ' ')
  expect(sent).toEqual([['memory.session_workspace_set', { sessionId: 's', workspacePath: null }]])
  // A row without an archived field counts as usable; a missing row does not.
  expect([null, { id: 's', archived: 1 }, { id: 's', archived: 0 }, { id: 's' }].map(isReusableSessionRow)).toEqual([
    false,
    false,
    true,
    true,
  ])
})
