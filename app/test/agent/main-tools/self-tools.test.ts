// What the model learns of its own limits, and how it asks for more.

import { expect, test } from 'vitest'
import type { CapabilityRequestMessage } from '../../../src/agent/main-tools/main-tool.ts'
import { createSelfHandlers } from '../../../src/agent/main-tools/self-tools.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { toolServices } from '../../fixtures/agent/turn-services.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'

/**
 * Without the callback the handlers have no window to ask, which is the case that the last test
 * needs for CAPABILITY_UI_UNAVAILABLE.
 */
function openTools(notifyCapabilityRequest?: (request: CapabilityRequestMessage) => void) {
  tempHome()
  const userDataPath = tempDir()
  const gateway = createLocalGateway({ userDataPath, readableDir: tempDir(), log: () => {} })
  return { gateway, tools: createSelfHandlers({ ...toolServices(gateway), notifyCapabilityRequest }) }
}

test('agent_inspect tells the roots of the asking session, not those of the one in view', async () => {
  const { gateway, tools } = openTools()
  const [own, shown] = [tempDir(), tempDir()]
  gateway.setSessionWorkspaceContext('own', own)
  gateway.setSessionWorkspaceContext('shown', shown)
  // The other session is made the active one on purpose: a handler that read the active session
  // instead of the context of its call would list the wrong root.
  gateway.setActiveSession('shown')
  // With no calls recorded yet the success rate must come out as 0, not as the NaN that dividing 0
  // by 0 would give.
  expect(await tools.agent_inspect!({}, { sessionId: 'own', workspacePath: own })).toMatchObject({
    sandbox: { workspaceRoots: expect.toSatisfy((roots) => roots.includes(own) && !roots.includes(shown)) },
    capabilities: { off: expect.arrayContaining([{ key: 'camera', label: '手机摄像头' }]) },
    limits: { loop: { maxRounds: 500 } },
    telemetry: { window: 200, total: 0, successRate: 0 },
  })
})

test('agent_capability asks the window only for what is off, and never pretends to have asked', async () => {
  const sent: CapabilityRequestMessage[] = []
  // The default parameter is evaluated at each call, so each question gets fresh tools while they
  // all push into the one list. The reason is 300 characters long and holds a line break, to show
  // both the flattening and the cut to 200.
  const ask = (kind: string, { tools } = openTools((request) => sent.push(request))) =>
    tools.agent_capability!({ action: 'request', kind, reason: 'to\nsee'.padEnd(300, '!') }, {})
  expect(await ask('webFetch')).toMatchObject({ delivered: false, alreadyEnabled: true })
  expect(await ask('')).toMatchObject({ errorCode: 'UNKNOWN_CAPABILITY', error: expect.stringContaining('(空)') })
  expect(await ask('camera', openTools())).toMatchObject({ errorCode: 'CAPABILITY_UI_UNAVAILABLE' })
  expect(await ask('camera')).toMatchObject({ delivered: true })
  // Four questions leave one message. What is already on, what is unknown and what has no window
  // are answered without sending anything.
  expect(sent).toMatchObject([
    { kind: 'camera', page: 'perms', anchor: 'perm-camera', reason: 'to see'.padEnd(200, '!') },
  ])
})
