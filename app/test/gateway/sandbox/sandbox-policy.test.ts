import { expect, test } from 'vitest'
import {
  decideFsWrite,
  decideOsControlAction,
  decideShellCommand,
  extractPathTokens,
  isUnder,
  normalizeSandboxMode,
  type SandboxContext,
  sandboxErrorFor,
} from '../../../src/gateway/sandbox/sandbox-policy.ts'

const context: SandboxContext = {
  mode: 'workspace-write',
  workspaceRoots: ['/work/app'],
  internalRoots: ['/home/u/.config/zolvar'],
  cwd: '/work/app',
  homeDir: '/home/u',
}

test.each([
  ['ls -la', 'read-only', { action: 'allow', category: 'read', reason: '只读命令，直接放行。' }],
  ['curl https://host/', 'read-only', { action: 'ask', category: 'network', detail: 'curl https://host/' }],
  ['echo hi > out.txt', 'read-only', { action: 'ask', category: 'write', path: '', detail: 'echo hi > out.txt' }],
  ['echo x > /dev/null', 'read-only', { action: 'ask', category: 'write', path: '' }],
  ['rm src/a', 'read-only', { action: 'ask', path: '/work/app/src/a', detail: 'src/a' }],
  ['echo hi > out.txt', 'workspace-write', { action: 'allow', category: 'write' }],
  ['npm install', 'workspace-write', { action: 'allow', category: 'write' }],
  ['echo x > /dev/null 2>/dev/null', 'workspace-write', { action: 'allow', category: 'write' }],
  ['git pull', 'workspace-write', { action: 'allow', category: 'write' }],
  ['curl https://host/x', 'workspace-write', { action: 'allow', category: 'read' }],
  ['echo hi > ~/x.txt', 'workspace-write', { action: 'ask', path: '/home/u/x.txt' }],
  ['cp a.txt ../other/x', 'workspace-write', { action: 'ask', path: '/work/other/x', detail: '/work/other/x' }],
  ['dd if=/dev/zero of=/srv/disk', 'workspace-write', { action: 'ask', path: '/srv/disk' }],
  [`node -e "fs.rmSync('/srv/x')"`, 'workspace-write', { action: 'ask', path: '/srv/x' }],
  ['"/opt/my node/node" -e "1"', 'workspace-write', { action: 'ask', path: '/opt/my node/node' }],
  ['echo hi>/etc/hosts', 'workspace-write', { action: 'ask', path: '/etc/hosts' }],
  ['make 2>../log/x', 'workspace-write', { action: 'ask', path: '/work/log/x' }],
  ['echo hi >"../x"', 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['rm -r /opt && printf "\\n"', 'workspace-write', { action: 'ask', path: '/opt' }],
  ['cd .. && rm x', 'workspace-write', { action: 'ask', path: '/work/' }],
  ['cd app && make && cd .. && rm x', 'workspace-write', { action: 'allow' }],
  ['cd a/b && make && cd ../.. && rm x', 'workspace-write', { action: 'allow' }],
  ['cd ../b && rm x', 'workspace-write', { action: 'ask', path: '/work/b', detail: '/work/b' }],
  ['(cd app; make); cd ..; rm x', 'workspace-write', { action: 'ask', path: '/work/' }],
  ['bash -c "cd .. && rm x"', 'workspace-write', { action: 'ask', path: '/work/' }],
  ['bash -lc "rm -rf ~/x"', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['curl -fsSLo ~/x https://host/x', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['cp a.txt ..', 'workspace-write', { action: 'ask', path: '/work' }],
  ['cp a.txt ~', 'workspace-write', { action: 'ask', path: '/home/u' }],
  ['rm "$HOME/x"', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['make PREFIX=$HOME/x', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['dd if=a of=../x', 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['rm ~ann/x', 'workspace-write', { action: 'ask', path: '~ann/x' }],
  ['ls;rm ../x;ls', 'workspace-write', { action: 'ask', path: '/work/x', detail: '/work/x' }],
  ['/bin/rm ../x', 'workspace-write', { action: 'ask' }],
  ['rm -r $PWD/build $(pwd)/out ./a=1/b', 'workspace-write', { action: 'allow' }],
  ['git diff main..dev > x && cd src && touch y', 'workspace-write', { action: 'allow' }],
  ['robocopy src dist /E', 'workspace-write', { action: 'allow' }],
  ['copy C:\\ x', 'workspace-write', { action: 'allow' }],
  [
    'npm i -g typescript',
    'workspace-write',
    {
      action: 'ask',
      detail: 'npm i -g typescript',
      reason: '这条命令会装到工作区之外（npm/pnpm/yarn 全局安装）；当前档位「工作区内可写（默认）」需要你同意一次。',
    },
  ],
  ['rm -rf /', 'danger-full-access', { action: 'deny', category: 'dangerous', detail: '/\\brm\\s+-rf\\s+\\/\\s*$/i' }],
  ['mvn clean install', 'danger-full-access', { action: 'allow', category: 'write' }],
  ['git clone https://host/r', 'danger-full-access', { action: 'allow', category: 'network' }],
] as const)('command %s in %s', (command, mode, decision) => {
  expect(decideShellCommand(command, { ...context, mode })).toMatchObject({ mode, ...decision })
})

test('an unknown home leaves a ~ path outside every root; missing arguments ask or allow, but never throw', () => {
  const noHome = { ...context, homeDir: '' }
  expect(decideShellCommand('echo hi > ~/x.txt', noHome)).toMatchObject({ action: 'ask', path: '~/x.txt' })
  expect(decideShellCommand(undefined)).toMatchObject({ action: 'allow', mode: 'workspace-write' })
  // An install is remembered without a directory.
  expect(decideShellCommand('npm i -g typescript', context)).not.toHaveProperty('path')
  expect(normalizeSandboxMode(' Read-Only ')).toBe('read-only')
})

test('remote paths follow POSIX rules and case counts', () => {
  const remote: SandboxContext = { workspaceRoots: ['/srv/app', '/tmp'], cwd: '/srv/app', remote: true }
  const decide = (target: string) => decideShellCommand(`touch ${target}`, remote)
  expect(decide('/srv/App/x')).toMatchObject({
    action: 'ask',
    path: '/srv/App/x',
    reason: '这条命令会写远端工作区之外的路径；当前档位「工作区内可写（默认）」需要你同意一次。',
  })
  expect(decide('./x')).toMatchObject({ action: 'allow', reason: '写操作落在远端工作区内，直接放行。' })
  expect(decide('/tmp/y').action).toBe('allow')
  expect(decideFsWrite('/srv/APP/x', remote).action).toBe('ask')
})

test('path tokens: switches and bare words are no paths, a web address is no absolute path', () => {
  expect(extractPathTokens('xcopy a C:\\b /E /Tree "d e/f",')).toEqual(['C:\\b', 'd e/f'])
  expect(extractPathTokens('curl https://host/etc --out=/x/y; cat </a/b')).toEqual([
    'https://host/etc',
    '</a/b',
    '/x/y',
  ])
  expect(extractPathTokens('f "(/a/b)" [/c=/d]')).toEqual(['(/a/b', '[/c=/d]', '/a/b', '/c=/d'])
})

test.each([
  ['/home/u/.config/zolvar/x', 'read-only', { action: 'allow' }],
  ['/work/app/x', 'read-only', { action: 'ask', reason: '当前档位「只读」不写文件。', detail: '/work/app/x' }],
  ['/work/app/x', 'workspace-write', { action: 'allow', reason: '写入落在工作区内，直接放行。' }],
  ['/work/app2/x', 'workspace-write', { action: 'ask' }],
  ['', 'workspace-write', { action: 'ask' }],
  ['/etc/hosts', 'danger-full-access', { action: 'allow' }],
] as const)('file write %s in %s', (target, mode, decision) => {
  expect(decideFsWrite(target, { ...context, mode })).toMatchObject({ category: 'write', ...decision })
})

test('containment ignores separators at the end, and case only when told to', () => {
  expect(isUnder('C:\\Work\\X\\a.txt', 'c:\\work\\x\\', true)).toBe(true)
  expect(isUnder('/srv/app/', '/srv/app//')).toBe(true)
  expect(isUnder('/srv/App', '/srv/app')).toBe(false)
  expect(isUnder('/srv/application', '/srv/app')).toBe(false)
  expect(isUnder('/srv', '/')).toBe(false)
})

test.each([
  ['screenshot', { mode: 'read-only' }, { action: 'allow' }],
  ['click', { mode: 'workspace-write' }, { action: 'ask', scope: 'local-host', detail: '动作：click' }],
  ['click', { remote: true, hostKey: 'h1' }, { action: 'ask', scope: 'remote-host:h1' }],
  ['click', { mode: 'danger-full-access' }, { action: 'allow' }],
  ['Screenshot', {}, { action: 'ask' }],
] as const)('computer action %s %j', (action, options, decision) => {
  expect(decideOsControlAction(action, options)).toMatchObject({ category: 'os-control', ...decision })
})

test('a refusal names its cause and tells the model not to retry', () => {
  const denied = decideShellCommand('diskpart', context)
  expect(sandboxErrorFor(denied)).toEqual({
    ok: false,
    errorCode: 'SANDBOX_DENIED',
    error:
      '当前沙箱档位「工作区内可写（默认）」拒绝了这个操作。（这条命令属于任何档位都不放行的高危操作（磁盘/系统/关机/提权类）。） ' +
      '目标：/\\bdiskpart\\b/i 不要重试；把操作限制在工作区内，或者请用户同意/调整档位。',
    retryable: false,
    sandboxMode: 'workspace-write',
  })
  expect(sandboxErrorFor(denied, { declined: true, expired: true }).errorCode).toBe('SANDBOX_APPROVAL_TIMEOUT')
  expect(sandboxErrorFor(denied, { declined: true, noChannel: true }).errorCode).toBe('SANDBOX_NO_CHANNEL')
})
