// The command line of the headless program: its commands, its options and its usage text.
import { resolve } from 'node:path'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { SANDBOX_MODES } from '../gateway/sandbox/sandbox-modes.ts'
import { normalizeLevel } from './log.ts'

/**
 * Both the list that `complete` looks the first word up in and the source of the `Command` type. A
 * new command needs an entry here, and its line in `USAGE` has to be written by hand.
 */
const COMMANDS = ['serve', 'repl', 'run', 'self-test', 'gen-key'] as const
type Command = (typeof COMMANDS)[number]

/** Also the phone bridge's own default. */
const DEFAULT_WEB_PORT = 17331

/**
 * Gives the start values and, through `typeof`, the type of the options. An empty string means
 * that the option was not given.
 */
const DEFAULTS = {
  command: 'serve' as Command,
  workspace: '',
  userData: '',
  sessionId: '',
  web: false,
  host: '',
  /** 0: none given. */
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
export type CliOptions = typeof DEFAULTS

/**
 * Check `ok` first, then `help` or `version`; only the variant with `help: false` and `ok: true`
 * carries options. The version variant has no `help` field at all.
 */
export type CliParseResult =
  | { ok: true; help: false; opts: CliOptions }
  | { ok: true; help: true; opts: null }
  | { ok: true; version: true; opts: null }
  | { ok: false; help: false; error: string; opts: null }

const FLAGS = { '--web': 'web', '--plans': 'plans', '--json': 'json' } as const
/**
 * All but `port` name a text field, which is what lets `scan` assign the value unchanged. A new
 * text option needs one entry here and one default.
 */
const VALUES = {
  '--workspace': 'workspace',
  '--user-data': 'userData',
  '--session': 'sessionId',
  '--host': 'host',
  '--port': 'port',
  '--sandbox': 'sandbox',
  '--model': 'model',
  '--route': 'route',
  '--log-level': 'logLevel',
  '--out': 'out',
} as const

/**
 * Looks at own keys only. With `in`, a word such as `constructor` would be found on the prototype
 * and taken for an option.
 */
const isKeyOf = <T extends object>(table: T, key: string): key is keyof T & string => Object.hasOwn(table, key)

/** Never throws. */
export function parseCliArgs(argv: readonly string[] = []): CliParseResult {
  try {
    return scan(argv)
  } catch (error) {
    return refuse(messageOf(error)) // the working directory may be gone
  }
}

const refuse = (error: string): CliParseResult => ({ ok: false, help: false, error, opts: null })

/**
 * Reads from left to right, and the first help, version or bad argument decides: `--help --bogus`
 * shows the help, `--bogus --help` is refused. Of a repeated option the last value stays.
 */
function scan(argv: readonly string[]): CliParseResult {
  const opts: CliOptions = { ...DEFAULTS }
  const words: string[] = []
  for (let i = 0; i < argv.length; i++) {
    const argument = argv[i]!
    if (argument === '-h' || argument === '--help') return { ok: true, help: true, opts: null }
    if (argument === '-v' || argument === '--version') return { ok: true, version: true, opts: null }
    // Everything after it is text, even with a leading dash: `run -- --web` gives the task `--web`
    // and leaves the flag off.
    if (argument === '--') {
      words.push(...argv.slice(i + 1))
      break
    }
    if (isKeyOf(FLAGS, argument)) opts[FLAGS[argument]] = true
    else if (isKeyOf(VALUES, argument)) {
      const value = argv[++i]
      // Catches a forgotten value: in `--workspace --web` the flag is not swallowed as a folder. A
      // single dash passes, so `--port -5` gets through here and fails the range check below.
      if (value === undefined || /^--./s.test(value)) return refuse(`${argument} 需要一个值`)
      const field = VALUES[argument]
      if (field !== 'port') opts[field] = value
      else {
        // An empty value becomes 0 and `abc` becomes NaN; both are refused, so 0 keeps its meaning
        // of none given.
        opts.port = Number(value)
        if (!Number.isInteger(opts.port) || opts.port < 1 || opts.port > 65535)
          return refuse('--port 必须是 1-65535 的整数')
      }
    } else if (argument.startsWith('-')) return refuse(`未知参数：${argument}`)
    else words.push(argument)
  }
  return complete(opts, words)
}

/**
 * The first word is the command, wherever the options stand: `--json run fix this` runs `fix
 * this`. Without words the default `serve` stays.
 */
function complete(opts: CliOptions, [command, ...text]: string[]): CliParseResult {
  if (command !== undefined) {
    const known = COMMANDS.find((name) => name === command)
    if (!known) return refuse(`未知命令：${command}`)
    opts.command = known
    opts.text = text.join(' ')
  }
  // Relative paths are taken from the working directory: `proj` started in `/srv` becomes
  // `/srv/proj`. The test for empty is needed because `resolve('')` would answer the working
  // directory itself.
  if (opts.workspace) opts.workspace = resolve(opts.workspace)
  if (opts.userData) opts.userData = resolve(opts.userData)
  if (opts.sandbox && !SANDBOX_MODES.some((mode) => mode === opts.sandbox))
    return refuse(`--sandbox 只能是 ${SANDBOX_MODES.join(' | ')}`)
  opts.logLevel = normalizeLevel(opts.logLevel)
  // Trimmed for the test only; the task keeps its spaces.
  if (opts.command === 'run' && !opts.text.trim())
    return refuse('run 需要任务文本，例如：zolvar-headless run "看看这个仓库"')
  if (opts.command === 'gen-key' && !opts.out.trim()) return refuse('gen-key 需要 --out <文件路径>')
  return { ok: true, help: false, opts }
}

/**
 * Only the default port is filled in from a constant. The commands, sandbox modes and other
 * defaults are plain text here and must be kept in step with the tables above.
 */
export const USAGE = `zolvar-headless —— 无界面运行Zolvar Agent（终端 / 一次性命令 / 浏览器）

用法：
  zolvar-headless serve [选项]              常驻；配合 --web 提供浏览器界面
  zolvar-headless repl [选项]               交互终端（一次会话内连续对话）
  zolvar-headless run "<任务>" [选项]       跑一轮就退出（退出码反映成败，适合 cron/CI）
  zolvar-headless self-test [选项]          无网络自检：起 Gateway + zolvar-core，跑一条本地 RPC
  zolvar-headless gen-key --out <文件>      生成凭据加密密钥（0600），写进 ZOLVAR_SECRET_KEY_FILE

选项：
  --workspace <目录>      默认工作空间（缺省 ~/.zolvar/workspace）
  --user-data <目录>      数据目录（缺省按平台规则：<appData>/zolvaragent，可用 ZOLVAR_USER_DATA 覆盖）
  --session <会话id>      续用已有会话（缺省每次新建）
  --web                   同时提供浏览器界面（复用手机端页面，token 认证）
  --host <地址>           Web 监听地址（缺省 127.0.0.1；要对外必须先想清楚 token 与反代）
  --port <端口>           Web 监听端口（缺省 ${DEFAULT_WEB_PORT}）
  --sandbox <档位>        覆盖沙箱档位：read-only | workspace-write | danger-full-access
  --model <模型>          覆盖本轮使用的模型
  --route <供应商>        模型路由（与模型设置里的供应商 id 一致）
  --plans                 同时启动定时计划调度器
  --json                  run 模式输出 NDJSON 事件（stdout 只放事件，日志走 stderr）
  --log-level <级别>      error | warn | info | debug（缺省 info）
  -v, --version           打印版本（升级后确认服务器上跑的是哪一版）
  -h, --help              显示本帮助

环境变量：
  ZOLVAR_USER_DATA        数据目录（优先于 --user-data）
  ZOLVAR_SECRET_KEY_FILE  凭据加密密钥文件（MCP / SSH / 频道 Secret 需要；缺失时凭据不可写）
  ZOLVAR_CORE_BIN         zolvar-core 可执行文件路径
  ZOLVIA_GATEWAY_PORT     把本地 Gateway 从私有 socket 改成 TCP 回环端口（调试 / 外部工具才需要）
`
