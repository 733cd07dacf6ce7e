// Which shell runs the agent's lines where there is no cmd.exe.
import { existsSync } from 'node:fs'

const BASH = '/bin/bash'

/**
 * Models write for bash. Where `sh` is another shell, `mkdir src/{a,b}` makes one folder there, `npm test &> log` doesn't
 * wait, and both report success. After a login by SSH, a bash may read `.bashrc` first unless it is told not to.
 */
export function posixShellCommand(line: string): [program: string, words: string[]] {
  return existsSync(BASH) ? [BASH, ['--norc', '-c', line]] : ['/bin/sh', ['-c', line]]
}
