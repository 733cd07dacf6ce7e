/*
 * Checks the command-line parser as a pure function: an argument list goes in, and either full
 * options, a help or version answer, or one error message comes out. Problems are returned, never
 * thrown, with opts set to null. The usage text is checked for its layout.
 */
import { resolve } from 'node:path'
import { expect, test } from 'vitest'
import { parseCliArgs, USAGE } from '../../src/headless/cli-args.ts'

/**
 * Port 0 lies outside the accepted 1-65535, so it can only mean that none was given.
 */
const defaults = {
  command: 'serve',
  workspace: '',
  userData: '',
  sessionId: '',
  web: false,
  host: '',
  port: 0,
  sandbox: '',
  model: '',
  route: '',
  plans: false,
  json: false,
  logLevel: 'info',
  out: '',
  text: '',
}

test.each([
  ['nothing', [], {}],
  [
    'words between options',
    ['run', '--json', 'a', 'b', '--port', '8080', 'c'],
    { command: 'run', json: true, port: 8080, text: 'a b c' },
  ],
  ['a text that begins with a dash', ['run', '--', '--help', '-x'], { command: 'run', text: '--help -x' }],
  [
    'a value with one dash, and the later of two',
    ['--workspace', 'x', '--workspace', '-y'],
    { workspace: resolve('-y') },
  ],
  ['levels in any case, and unknown ones', ['repl', '--log-level', ' WARN '], { command: 'repl', logLevel: 'warn' }],
  ['an empty sandbox mode', ['--sandbox', ''], {}],
])('reads %s', (_, argv, expected) => {
  // Comparing with all defaults also catches an option that changes another by accident.
  expect(parseCliArgs(argv)).toEqual({ ok: true, help: false, opts: { ...defaults, ...expected } })
})

// Order matters: -x stops the scan before --help is reached.
test.each([
  [['--workspace', '--web'], '--workspace 需要一个值'],
  [['gen-key', '--out'], '--out 需要一个值'],
  [['gen-key'], 'gen-key 需要 --out <文件路径>'],
  [['--port', '65536'], '--port 必须是 1-65535 的整数'],
  [['--port', ''], '--port 必须是 1-65535 的整数'],
  [['--port=80'], '未知参数：--port=80'],
  [['run', '-x', '--help'], '未知参数：-x'],
  [['chat'], '未知命令：chat'],
  [['--sandbox', 'Read-Only'], '--sandbox 只能是 read-only | workspace-write | danger-full-access'],
  [['run', ' '], 'run 需要任务文本，例如：zolvar-headless run "看看这个仓库"'],
])('refuses %j', (argv, error) => {
  expect(parseCliArgs(argv)).toEqual({ ok: false, help: false, error, opts: null })
})

test('help and version win over what is wrong after the scan', () => {
  // The sandbox value and the command are judged after the scan, so a later -h still wins.
  expect(parseCliArgs(['chat', '--sandbox', 'none', '-h'])).toEqual({ ok: true, help: true, opts: null })
  expect(parseCliArgs(['-v', '--nonsense'])).toEqual({ ok: true, version: true, opts: null })
})

test('the usage text lines its descriptions up on a terminal', () => {
  // A Han character takes two terminal columns, so 端口 counts 4, not 2.
  const columnOf = (text: string) => [...text].reduce((sum, sign) => sum + (/\p{Script=Han}/u.test(sign) ? 2 : 1), 0)
  const columns = USAGE.split('\n').flatMap((line) => {
    const [, left] = /^( {2}\S.*? {2,})\S/.exec(line) ?? []
    return left ? [columnOf(left)] : []
  })
  expect(columns).toEqual([...Array(5).fill(44), ...Array(18).fill(26)])
})
