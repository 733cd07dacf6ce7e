// The computer method through the real gateway: its gates, and a real X program behind a real SSH server.
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { expect, test } from 'vitest'
import { abortRun, ensureRunAbortController, runForCall } from '../../../src/foundation/core-client/run-cancel.ts'
import { workspacePathForSession } from '../../../src/foundation/workspace/target.ts'
import type { ComputerActionParams } from '../../../src/gateway/handlers/computer.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { createComputerService } from '../../../src/services/computer/computer-service.ts'
import { findBrowser } from '../../../src/services/shell/browser/find-browser.ts'
import { skipWithoutBrowser } from '../../fixtures/desktop/needs-browser.ts'
import { startXvfb, xvfbAvailable } from '../../fixtures/desktop/xvfb.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { startSshGateway } from '../../fixtures/ssh/ssh-gateway.ts'
import { type SshServer, sshAvailable, startSshServer } from '../../fixtures/ssh/ssh-server.ts'
import { until } from '../../fixtures/waiting.ts'

const computer = createComputerService({ log() {} })

test('nothing reaches the service without the permission and, for input, the approval', async () => {
  const gateway = createLocalGateway({ userDataPath: tempDir(), readableDir: tempDir(), log() {} })
  gateway.setComputer(computer)
  // Gives the error code when the call fails, so the cases can compare plain strings.
  const codeOf = (params: ComputerActionParams) =>
    gateway.invokeRpc('computer.action', { sessionId: 's', ...params }).catch((error) => error.code)
  // The code with which the service itself declines; seeing it means that the gateway's gates let
  // the call pass.
  const REACHED = 'OS_CONTROL_UNSUPPORTED'
  // A screenshot passes although no approval channel is set yet, and the target is read without
  // regard to case. The click below is input and fails for want of a channel.
  expect(await codeOf({ action: 'screenshot', target: 'LOCAL' })).toBe(REACHED)
  expect(await codeOf({ action: 'click' })).toBe('SANDBOX_NO_CHANNEL')
  expect(await codeOf({ action: 'click', target: 'both' })).toBe('INVALID_ARG')
  expect(await codeOf({ action: 'click', target: 'remote' })).toBe('REMOTE_SCREEN_REQUIRES_SSH')

  ensureRunAbortController('stopped', 's')
  // Stops the run while its question is open and then says yes. The stop has to win, or input
  // would still be made for a run that has ended.
  gateway.setSandboxApprovalChannel(() => {
    abortRun('stopped')
    return true
  })
  await expect(
    gateway.invokeRpc('computer.action', { action: 'click', sessionId: 's', runId: 'stopped' }),
  ).rejects.toMatchObject({ name: 'AbortError' })
  // The handler aborts "stopped" again, but this call does not belong to that run and goes
  // through.
  expect(await codeOf({ action: 'click' })).toBe(REACHED)

  // With the permission withdrawn even looking at the screen is refused.
  gateway.setPermissions({ osControl: false })
  expect(await codeOf({ action: 'screenshot' })).toBe('OS_CONTROL_DISABLED')
})

/** The gateway of a desktop whose session `s` works on the host, and sees its screen. */
async function openScreenHost(xvfb: Awaited<ReturnType<typeof startXvfb>>, server: SshServer) {
  // A login shell on the host reads this profile, which is how commands sent there find the X
  // display.
  writeFileSync(join(server.home, '.bash_profile'), `export DISPLAY=${xvfb.display} LC_ALL=C`)
  const { gateway, target } = await startSshGateway(server, tempDir(), server.home)
  gateway.setComputer(computer)
  gateway.setSessionWorkspaceContext('s', workspacePathForSession(target))
  // The caller's params come last, so a case can put in another session id.
  const act = (action: string, params?: ComputerActionParams) =>
    gateway.invokeRpc('computer.action', { action, target: 'remote', sessionId: 's', ...params })
  return { gateway, target, act }
}

test.skipIf(!sshAvailable || !xvfbAvailable)('an X program on a host is seen and driven', async () => {
  // Resources are released in reverse order, so the SSH server closes before the display it uses.
  using xvfb = await startXvfb()
  await using server = await startSshServer()
  const { gateway, target, act } = await openScreenHost(xvfb, server)
  let questions = 0
  gateway.setSandboxApprovalChannel(() => {
    questions++
    return true
  })

  // Coordinates refer to the last picture a session received; without one, neither a region nor a
  // click has a meaning.
  await expect(act('screenshot', { region: [0, 0, 9, 9] })).rejects.toMatchObject({
    code: 'REMOTE_SCREEN_REGION_NO_VIEW',
  })
  await expect(act('click', { coordinate: [9, 9] })).rejects.toMatchObject({ code: 'REMOTE_SCREEN_NO_VIEW' })
  // The picture is scaled down from 1920 to 1568 pixels, a factor of about 1.224 that applies to
  // coordinates on the way back.
  expect(await act('screenshot')).toMatchObject({ width: 1568, height: 882, screen: { width: 1920 } })
  await sleep(1000) // the tool writes the second into its file
  expect(await act('wait_until', { ms: 1 })).toMatchObject({ changed: false, timedOut: true })

  // The window covers x from 700 to 1300 and y from 400 to 800 and prints the events it receives,
  // so a click at the centre of the screen lands in it.
  const events = xvfb.start('xev', '-geometry', '600x400+700+400')
  // Until the window is drawn, a click would miss it.
  await until(events).toContain('Expose')
  // What the agent saw counts whatever the user does meanwhile.
  gateway.setActiveSession('another')
  gateway.setSessionWorkspaceContext('another', tempDir())
  gateway.setPermissions({ webFetch: false })
  expect(await act('click', { coordinate: [784, 441], modifiers: ['ctrl'] })).toMatchObject({
    applied: true,
    changed: true,
  })
  // The point (784, 441) of the picture is (960, 540) on the screen, and state 0x4 shows that Ctrl
  // was held.
  await until(events).toMatch(/ButtonPress[^B]*root:\(960,540\),\s+state 0x4, button 1/)
  await act('screenshot', { region: [784, 441, 98, 49] })
  // Coordinates now count within the region, which is 98 by 49 in the picture and 120 by 60 on the
  // screen. Its corner is (960, 540), so (10, 10) becomes (970, 550). State 0x0 shows that Ctrl
  // was released after the click before.
  expect(await act('right_click', { coordinate: [10, 10] })).toMatchObject({ width: 120, height: 60, changed: false })
  await until(events).toMatch(/ButtonPress[^B]*root:\(970,550\),\s+state 0x0, button 3/)

  // The leading dash could be taken for an option, and the quote and $() would run commands if the
  // text reached a shell unquoted; a file named "owned" would then appear.
  const text = `-x'; touch owned; $(touch owned)`
  await act('type', { text })
  // Collects the characters the window reports, one for each key event, so that joined they give
  // the typed text.
  const typed = () => [...events().matchAll(/XmbLookupString gives \d+ bytes: \(.*?\) "(.*)"/g)].map(([, one]) => one)
  await until(() => typed().join('')).toBe(text)
  expect(await act('type', { text: '好' })).toMatchObject({ applied: true }) // although the login's locale is C

  // Another session's click waits for the whole text, or the rest would go where it clicks.
  gateway.setSessionWorkspaceContext('beside', workspacePathForSession(target))
  // This session needs a picture of its own before it may click.
  await act('screenshot', { sessionId: 'beside' })
  // Not awaited on purpose: the click has to arrive while the text is still being typed.
  const whole = act('type', { text: 'z'.repeat(450) })
  await until(() => typed().join('')).toContain('zz')
  await act('right_click', { sessionId: 'beside', coordinate: [784, 441] })
  // The click has returned, so all 450 letters must have been delivered by then.
  expect(typed().join('')).toContain('z'.repeat(450))
  await whole

  const stop = new AbortController()
  // Ties the call to the stop signal, as if its caller gave up in the middle.
  const typing = runForCall({ stop: stop.signal }, () => act('type', { text: 'q'.repeat(1500) }))
  await until(() => typed().join('')).toContain('qq')
  stop.abort()
  await expect(typing).rejects.toMatchObject({ name: 'AbortError' })
  // Typing has to end soon after the stop, well before the 1500 letters are through.
  expect(typed().join('')).not.toContain('q'.repeat(1000))
  // A key still works after the aborted typing, so the stop left nothing that blocks the session.
  await act('key', { key: 'f5' })
  await until(events).toContain('F5')
  await act('key', { key: 'Ctrl+A' })
  // The capital in "Ctrl+A" must not add Shift: the state is 0x4 alone and the key is a small "a".
  await until(events).toMatch(/KeyPress[^K]*state 0x4, keycode \d+ \(keysym 0x61, a\)/)
  // Key names are checked before use, since they become part of a command on the host.
  for (const key of ["a'; touch owned; '", 'exec']) await expect(act('key', { key })).rejects.toThrow(/^远端/)
  await expect(act('click', { modifiers: ['exec', 'touch', 'owned'] })).rejects.toMatchObject({ code: 'INVALID_ARG' })
  await expect(act('list_windows')).rejects.toMatchObject({ code: 'REMOTE_SCREEN_ACTION_UNSUPPORTED' })
  expect(existsSync(join(server.home, 'owned'))).toBe(false)
  expect(questions).toBe(2) // one for each session

  // The desktop of the host is started anew.
  await act('screenshot')
  // The new display has another size, so the width in a later picture tells which of the two was
  // captured.
  using restarted = await startXvfb('800x600')
  writeFileSync(join(server.home, '.bash_profile'), `export DISPLAY=${restarted.display}`)
  // Ends the old display early. Leaving the test disposes it once more, so disposal has to bear a
  // second call.
  xvfb[Symbol.dispose]()
  // The loss shows itself as a failed capture; the call after it has to find the new display
  // through the changed profile.
  await until(() => act('screenshot').catch(({ code }) => code)).toBe('REMOTE_SCREEN_CAPTURE_FAILED')
  expect(await act('screenshot')).toMatchObject({ screen: { width: 800 } })
  // The host's /tmp is that of this machine, so pictures left behind for this port and session can
  // be counted here.
  await until(() => readdirSync('/tmp').filter((name) => name.includes(`_${server.port}_s.png`))).toEqual([])
})

test.skipIf(!sshAvailable || !xvfbAvailable)('what a keyboard lacks reaches a browser on its host whole', async () => {
  skipWithoutBrowser()
  using xvfb = await startXvfb()
  xvfb.start('setxkbmap', 'de') // with accents in the place of ` and ^
  await using server = await startSshServer()
  const { gateway, act } = await openScreenHost(xvfb, server)
  gateway.setSandboxApprovalChannel(() => true)
  // The browser opens on the same display the agent sees, so what is typed there can be read back
  // through the page.
  await using browser = await chromium.launch({
    executablePath: findBrowser(),
    headless: false,
    args: ['--no-sandbox'],
    env: { ...process.env, DISPLAY: xvfb.display },
  })
  const page = await browser.newPage()
  // The text field fills the page, so the click below gives it the focus without exact aim.
  await page.setContent('<textarea autofocus style="position: fixed; inset: 0; width: 100%; height: 100%">')
  await act('screenshot')
  await act('click', { coordinate: [300, 300] })
  const text = '日志收集系统需要考虑以下几个方面：性能、可靠性与扩展性。\r\n“看看”é€😀 and more'
  // On this layout ` and ^ wait for the next letter to carry the accent, so plain key presses
  // would lose them or change the "d", "b" and "c" after them.
  const commands = 'cd ~/a && echo `date` `pwd` > ^b; echo `date` `pwd` > ^c'
  await act('type', { text })
  // A text field turns a line break into a single \n, so the one \r of the text is not expected
  // back.
  await until(() => page.inputValue('textarea')).toBe(text.replace('\r', ''))
  await page.fill('textarea', '')
  await act('type', { text: commands })
  await until(() => page.inputValue('textarea')).toBe(commands)
})
