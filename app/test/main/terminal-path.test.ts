// What a program that a menu has started learns of the user's terminals, from the real shells.
import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { takeTerminalPath } from '../../src/main/terminal-path.ts'
import { tempHome } from '../fixtures/files/temp-dir.ts'
import { writeFiles } from '../fixtures/files/write-files.ts'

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
    await takeTerminalPath()
    expect(process.env.PATH).toMatch(
      added ? new RegExp(`^${added}:.*/usr/bin`) : /^\/usr\/local\/bin:\/usr\/bin:\/bin$/,
    )
  })
