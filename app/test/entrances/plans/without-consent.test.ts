// A plan that could not do all of its work: there was nobody to consent to it, or it says so itself.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { bootHeadless } from '../../../src/headless/boot.ts'
import { createLogger } from '../../../src/headless/log.ts'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { withoutPeers } from '../../fixtures/desktop/without-peers.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { startMcp, tiny } from '../../services/mcp/mcp-steps.ts'

test('its work is not called done, and an idle plan is run again only when it has done nothing', async () => {
  tempHome()
  const userData = tempDir()
  withoutPeers(userData)
  await startMcp({ userData }).add('mail', tiny())
  const run = (command: string) => ({ toolCalls: [{ name: 'host_exec', args: { command } }] })
  // The target lies outside the workspace, and without a window there is nobody who could consent
  // to the command.
  const backup = run('cp -r . /opt/zolvar-backup')
  // The answers are used up in order, over all five runs: two, two, three, one and two of them.
  // One request more or less in a run would shift the answers of all the later ones.
  await using service = await startModelService([
    ...[backup, { text: 'No backup' }],
    ...[backup, { text: 'No backup' }],
    ...[run('touch cleaned'), backup, { text: 'Cleaned, no backup' }],
    { text: '✗ Nobody has it: no backup' },
    { text: 'The list for Ann and Bert. '.repeat(20), toolCalls: [{ name: 'mcp_mail__about', args: {} }] },
    { text: '✗ Ann has it, Bert does not: no backup' },
  ])
  const model = { id: 'm', name: 'm', model: 'm', baseUrl: service.baseUrl, apiKey: 'k' }
  // The model has to be configured before the boot below, as the plans run on it.
  writeFileSync(join(userData, 'model-settings.json'), JSON.stringify({ customModels: [model] }))
  const log = createLogger({ level: 'error' })
  const { plans, stop } = await bootHeadless({ userData, workspace: tempDir(), log, plans: true })
  onTestFinished(stop)
  const { plansStore, runNow } = plans!
  // One idle plan stays enabled after a mere refusal, another after saying itself that nothing was
  // done. The third run has touched a file and the fifth has called the mail tool, so repeating
  // them could do the same work twice, and they are switched off.
  for (const [trigger, enabled] of [
    ['schedule', true],
    ['idle', true],
    ['idle', false],
    ['idle', true],
    ['idle', false],
  ] as const) {
    const { id } = plansStore.upsert({ trigger, rrule: 'FREQ=DAILY', prompt: 'back up' })
    await runNow(id)
    // The first letter is left out so that both "No backup" and "no backup" match. In the last run
    // the summary has to come from the closing text, not from the long one before it.
    const summary = expect.stringContaining('o backup')
    expect(plansStore.get(id)).toMatchObject({ enabled, lastRunOk: false, lastRunSummary: summary })
  }
})
