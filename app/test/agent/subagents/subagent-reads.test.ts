/*
 * Runs the real agent loop against a scripted model service and a real tool bridge, to see whose
 * reads count when a file is written. Main agent and sub-agent share session and workspace and
 * differ in their depth. The order of the runs matters: each write relies on what the runs before
 * it have read and on what the test has changed on disk since.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { runAgentLoop } from '../../../src/agent/run/loop-runner.ts'
import { createMainToolBridge } from '../../../src/agent/tool-calls/tool-bridge-main.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { toolServices } from '../../fixtures/agent/turn-services.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'

test('what a sub-agent has read, the agent that sent it out has not seen', async () => {
  tempHome()
  const core = await startCoreGateway()
  onTestFinished(core.stop)
  onTestFinished(() => core.gateway.stop())
  const workspacePath = tempDir()
  const put = (name: string, text: string) => writeFileSync(join(workspacePath, name), text)
  const bridge = createMainToolBridge(toolServices(core.gateway))
  const scope = { sessionId: 's', workspacePath }

  /** Answers the codes of the calls that were refused. */
  async function run(calls: [name: string, args: object][], subagentDepth = 0) {
    // Each call becomes a model reply of its own, so the calls run one after another, and a last
    // reply of plain text ends the loop.
    const toolCalls = calls.map(([name, args]) => ({ toolCalls: [{ name, args }] }))
    await using service = await startModelService([...toolCalls, { text: 'done' }])
    const codes: unknown[] = []
    await runAgentLoop({
      coreBridge: core.bridge,
      llm: { baseUrl: service.baseUrl, apiKey: 'key' },
      sessionId: 's',
      ...(subagentDepth && { runSource: 'subagent' }),
      startParams: { model: 'm', messages: [{ role: 'user', content: 'go' }], maxToolCalls: 50, maxRounds: 20 },
      log: () => {},
      async delegateTool(name, args) {
        const result = await bridge.executeAgentTool(name, args, { ...scope, subagentDepth })
        // A call that went through has no errorCode and leaves undefined here, which the filter at
        // the end drops.
        codes.push((result as { errorCode?: string }).errorCode)
        return result
      },
    })
    return codes.filter(Boolean)
  }
  const read = (filePath: string): [string, object] => ['fs_read_file', { filePath }]
  const write = (filePath: string): [string, object] => ['fs_write_file', { filePath, content: 'from memory' }]

  put('letter.md', 'Monday')
  // 9000 lines of 17 characters make 153,000, more than one plain read hands over. The main agent
  // has therefore seen only a part, and its write is refused for that reason.
  put('chapter.md', 'The sea is grey.\n'.repeat(9000))
  expect(await run([read('letter.md'), read('chapter.md')])).toEqual([])
  // The text changes after the main agent has read it. Only the sub-agent, at depth 1, reads the
  // new text, so a write by the main agent would wipe out words it does not know.
  put('letter.md', 'Tuesday, mended by hand')
  expect(await run([read('letter.md')], 1)).toEqual([])
  expect(await run([write('letter.md')])).toEqual(['FILE_NOT_SEEN'])
  expect(await run([write('chapter.md')])).toEqual(['FILE_SEEN_IN_PART'])
})
