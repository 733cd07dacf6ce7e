// What a program that a menu has started learns of the user's terminals, from the real shells.
import { chmodSync, existsSync } from 'node:fs'
import { createServer } from 'node:net'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { proxyFor } from '../../src/foundation/net/proxy.ts'
import { takeTerminalVariables } from '../../src/main/terminal-variables.ts'
import { tempHome } from '../fixtures/files/temp-dir.ts'
import { writeFiles } from '../fixtures/files/write-files.ts'
import { listen } from '../fixtures/network/listen.ts'

const ADDED = '/home/ann/.nvm/versions/node/v24.1.0/bin'
/** As Ubuntu's: all that follows is for interactive shells. */
const BASHRC = 'case $- in *i*) ;; *) return ;; esac\n'

for (const [shell, startFiles, added] of [
  [
    '/bin/bash',
    { '.profile': '. ~/.bashrc', '.bashrc': `${BASHRC}echo Hello; PATH=${ADDED}:$PATH; sleep 1000 &` },
    ADDED,
  ],
  ['/bin/zsh', { '.zshrc': `echo Hello; path=(${ADDED} $path)` }, ADDED],
  ['/usr/bin/fish', { '.config/fish/config.fish': `status is-interactive; and set -x PATH ${ADDED} $PATH` }, ADDED],
  ['/bin/tcsh', { '.tcshrc': '' }, ''], // it takes no such options
  ['/bin/bash', { '.bashrc': '', '.profile': 'echo "Today is /usr/bin"; exit 1' }, ''],
] satisfies [string, Record<string, string>, string][])
  test.skipIf(!existsSync(shell))(`what a terminal adds to PATH: ${shell} ${Object.keys(startFiles)}`, async () => {
    writeFiles(tempHome(), startFiles)
    vi.stubEnv('SHELL', shell)
    vi.stubEnv('PATH', '/usr/local/bin:/usr/bin:/bin')
    await takeTerminalVariables()
    expect(process.env.PATH).toMatch(
      added ? new RegExp(`^${added}:.*/usr/bin`) : /^\/usr\/local\/bin:\/usr\/bin:\/bin$/,
    )
  })

test('a terminal’s proxy is used while it is on, where neither the own environment nor the desktop names one', async () => {
  const proxy = createServer()
  const port = await listen(proxy)
  const home = tempHome()
  const setDesktop = (mode: string) =>
    writeFiles(home, {
      gsettings: `#!/bin/sh
        echo "org.gnome.system.proxy mode '${mode}'"
        echo "org.gnome.system.proxy.http host 'desktop.corp'"
        echo "org.gnome.system.proxy.http port 3128"`,
    })
  writeFiles(home, {
    '.profile': '. ~/.bashrc',
    '.bashrc': `${BASHRC}export http_proxy=http://127.0.0.1:${port} PATH=~:$PATH`,
  })
  setDesktop('manual')
  chmodSync(join(home, 'gsettings'), 0o755)
  vi.stubEnv('PATH', home + delimiter + process.env.PATH)
  vi.stubEnv('SHELL', '/bin/bash')
  for (const name of ['http_proxy', 'https_proxy', 'HTTP_PROXY', 'HTTPS_PROXY']) vi.stubEnv(name, undefined)
  const used = () => proxyFor(new URL('http://model.example'))

  vi.stubEnv('http_proxy', 'http://own.corp')
  await takeTerminalVariables()
  expect(await used()).toBe('http://own.corp/')

  vi.stubEnv('http_proxy', undefined)
  await takeTerminalVariables()
  expect(await used()).toBe('http://desktop.corp:3128/')

  setDesktop('none')
  const later = process.uptime() + 6
  const clock = vi.spyOn(process, 'uptime').mockReturnValue(later)
  onTestFinished(() => clock.mockRestore())
  expect(await used()).toBe(`http://127.0.0.1:${port}/`)
  await new Promise((resolve) => proxy.close(resolve))
  expect(await used()).toBeUndefined()
  await new Promise<void>((resolve) => proxy.listen(port, '127.0.0.1', resolve))
  onTestFinished(() => void proxy.close())
  expect(await used()).toBe(`http://127.0.0.1:${port}/`)
})
