// Whether the arguments of a tool call are acceptable: first what its schema says, then what no schema can state.

import { fieldsOf, isGiven, isRecord, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { JsonSchema } from '../../foundation/llm/tool-def.ts'
import { typeOk } from '../../foundation/llm/typed-args.ts'
import { validateShellCommand } from '../../gateway/sandbox/shell-policy.ts'
import { JSON_TYPES } from '../../services/mcp/schema-slim.ts'
import { isMcpServerToolName } from '../../services/mcp/tool-name.ts'
import { isRemoteTransport, MCP_MANAGE_ACTIONS } from '../../services/mcp/vocabulary.ts'
import { numericReading, validateComputerArgs } from './computer-args.ts'
import { refuse, type ToolArgsRefusal, type ToolArgsVerdict } from './schema-rules.ts'
import { validateToolArgsGenerated } from './tool-args-rules.ts'
import { getToolByName } from './tool-catalog.ts'
import { fsEditArgsPresent, GRAPH_OPERATIONS, type ToolArgs } from './tool-names.ts'

/** Answers a refusal, or nothing when the call may go on. */
type Rule = (args: ToolArgs, name: string) => ToolArgsVerdict | null | undefined

const missing = (error: string, suggestedFix?: string) => refuse('MISSING_ARG', error, suggestedFix)
const invalid = (error: string) => refuse('INVALID_ARG', error)

/** Unset values, blank texts and empty lists say nothing. */
function isBlank(value: unknown): boolean {
  // Text of spaces alone is blank too.
  if (typeof value === 'string') return value.trim() === ''
  // Zero and false also count as blank, while an empty object does not. Do not use this where 0 is
  // a meaningful value; the port and offset checks use numericReading instead.
  return Array.isArray(value) ? value.length === 0 : !value
}

/**
 * The name must begin the text or follow whitespace, a separator or a backtick, and must not run
 * on into a longer word. "cd src && apply_patch" matches; "my_apply_patch" and "apply_patches" do
 * not.
 */
const APPLY_PATCH_RE = /(?:^|[\s;&|`])apply_patch(?!\w)/
/**
 * Accepts a drive letter with a separator, a UNC prefix or a leading slash, each optionally after
 * "local:". C:\skills and /home/skills pass. C:skills does not, since it depends on the drive's
 * current directory.
 */
const ABSOLUTE_DIR_RE = /^(?:local:)?(?:[a-z]:[\\/]|\\\\|\/)/i

/** Models ask for this tool, or write it into a command; there is none. */
export function applyPatchUnsupported(): ToolArgsRefusal {
  // Serves two routes: the rule table answers a call to a tool of this name, and validateHostExec
  // answers a command containing it.
  return refuse(
    'USE_FS_EDIT',
    '没有 apply_patch 命令/工具。请用 fs_edit 修改已有文件，或 fs_write_file 新建/覆盖。',
    '改用 fs_edit（从最近一次 fs_read_file 复制 oldString）',
  )
}

/**
 * Reads the allowed actions from the tool's own schema, so a new action needs no second list. An
 * unknown tool or a missing enum gives an empty list, and validateSsh would then refuse every
 * action.
 */
function toolActionEnum(name: string): readonly unknown[] {
  return getToolByName(name)?.function.parameters.properties?.action?.enum ?? []
}

const requireHttpUrl: Rule = ({ url }) => {
  const parsed = URL.parse(textOf(url))
  if (parsed?.protocol === 'http:' || parsed?.protocol === 'https:') return null
  return refuse('INVALID_URL', 'url 必须是 http(s) 链接', '示例：https://example.com/docs')
}

/**
 * One of the two is enough, and giving both is allowed. The tool name passed in as second argument
 * lets several browser tools share this rule.
 */
const requireTarget: Rule = ({ ref, selector }, name) =>
  isBlank(ref) && isBlank(selector) ? missing(`${name} 需要 ref 或 selector`) : null

const validateSsh: Rule = (args) => {
  const actions = toolActionEnum('ssh')
  // A missing or empty action means status. One made only of spaces is not replaced: it trims to
  // nothing and is refused.
  const action = trimmed(args.action || 'status')
  if (!actions.includes(action)) {
    return invalid(`ssh 的 action 必须是 ${actions.join(' / ')}（收到「${action || '空'}」）`)
  }
  // Secrets never travel through the model.
  if (isGiven(args.password) || isGiven(args.passphrase)) {
    return invalid(
      'ssh 不接受明文密码/口令参数：让用户在工作空间菜单里选「远程」，勾选「记住登录信息」连接一次，然后重试',
    )
  }
  // Either a profile or a host will do for connecting.
  if (action === 'connect' && isBlank(args.profile) && isBlank(args.host)) {
    return missing('ssh connect 需要 profile（~/.ssh/config 别名）或 host', '先 action=list 看有哪些别名可用')
  }
  if (action === 'use_workspace' && isBlank(args.remotePath)) return missing('ssh use_workspace 需要 remotePath')
  // Everything after this concerns port forwarding; the remaining actions are done here.
  if (action !== 'port_forward') return null
  // Without a forwardAction the call lists the forwards, which needs no further argument.
  const forward = trimmed(args.forwardAction || 'list')
  if (!['list', 'add', 'remove'].includes(forward)) {
    return invalid('ssh port_forward 的 forwardAction 必须是 list / add / remove')
  }
  // The negated comparison also catches NaN, so an absent or unreadable port is refused along with
  // 0. The text "8080" is accepted.
  if (forward === 'add' && !(numericReading(args.remotePort) > 0)) {
    return missing('ssh port_forward add 需要 remotePort')
  }
  if (forward === 'remove' && isBlank(args.id)) {
    return missing('ssh port_forward remove 需要 id（先用 forwardAction=list 取）')
  }
  return null
}

const validateHostExec: Rule = ({ command }) => {
  if (isBlank(command)) {
    return missing(
      'host_exec 缺少 command',
      '提供 command 字符串（Windows 下 cmd 的分号不是分隔符，python -c "a; b" 可以直接写）',
    )
  }
  // The same trimmed text goes to the shell policy and to the apply_patch test, so both judge one
  // string.
  const text = trimmed(command)
  const policy = validateShellCommand(text)
  if (!policy.ok) {
    const suggestedFix = '拆分命令逐步执行，或改用临时 .py/.ps1 脚本'
    // The policy's own code and message take precedence; the fixed ones fill in when it supplies
    // none.
    return refuse(policy.code || 'BLOCKED', policy.message || '命令被安全策略拒绝', suggestedFix)
  }
  // Tested after the policy, so a command that fails both is answered with the policy's refusal.
  return APPLY_PATCH_RE.test(text) ? applyPatchUnsupported() : null
}

const validateGraph: Rule = (args) => {
  // `op` is read as an alias when `operation` is missing or empty.
  const operation = trimmed(args.operation || args.op)
  if (!GRAPH_OPERATIONS.has(operation)) return missing(`graph.operation 必须是 ${[...GRAPH_OPERATIONS].join(' / ')}`)
  switch (operation) {
    case 'find_symbol':
      return isBlank(args.query) ? missing('graph.find_symbol 缺少 query') : null
    case 'impact':
      return isBlank(args.path) ? refuse('MISSING_PATH', 'graph.impact 缺少 path') : null
    case 'module_deps':
      return null // without a path: the edges of the whole code base
    // Every other member of GRAPH_OPERATIONS ends here and needs a name. An operation added to
    // that set gets the same demand unless it has a case of its own.
    default:
      return isBlank(args.name) ? missing(`graph.${operation} 缺少 name`) : null
  }
}

/**
 * The refusal for repair_env spells these names out in its text, so a change here has to be made
 * there as well.
 */
const REPAIR_KINDS = ['windows-vctools', 'npm-cache-busy']
/**
 * The fields that make an update worth sending: one of them is enough. The id only says which
 * server is meant and does not count as a change.
 */
const MCP_UPDATE_FIELDS = ['url', 'command', 'args', 'token', 'env', 'name', 'description', 'authHeaderName']

const validateMcpManage: Rule = (args) => {
  const action = trimmed(args.action)
  if (!MCP_MANAGE_ACTIONS.includes(action)) {
    return invalid(`mcp_manage 的 action 必须是 ${MCP_MANAGE_ACTIONS.join(' / ')}（收到「${action || '空'}」）`)
  }
  // Repairing and listing are settled before the id check because neither refers to a particular
  // server.
  if (action === 'repair_env') {
    if (REPAIR_KINDS.includes(trimmed(args.repairKind))) return null
    return missing('mcp_manage repair_env 需要 repairKind（windows-vctools / npm-cache-busy）')
  }
  if (action === 'list') return null
  // From here on the action concerns one server, so even adding one needs an id from the caller.
  if (isBlank(args.id)) return missing(`mcp_manage ${action} 需要 id`)
  if (action === 'add') {
    if (isBlank(args.name)) return missing('mcp_manage add 需要 name（显示名）')
    // The transport and the url together decide the kind of server: a remote one then needs a url,
    // a local one a command.
    if (isRemoteTransport(args.transport, args.url)) {
      return isBlank(args.url) ? missing('mcp_manage add 远端服务需要 url') : null
    }
    if (isBlank(args.command)) {
      return missing('mcp_manage add 本地服务需要 command（远端 HTTP 服务请改给 url）')
    }
  }
  if (action === 'update' && !MCP_UPDATE_FIELDS.some((field) => isGiven(args[field]))) {
    return missing('mcp_manage update 至少要给一项要改的内容（url / command / args / token / env / name）')
  }
  return null
}

/**
 * Looked up by exact tool name after the schema has accepted the call. A rule returns null to let
 * the call pass, and a tool without an entry has no further conditions.
 */
const TOOL_RULES: ReadonlyMap<string, Rule> = new Map<string, Rule>([
  ['computer', validateComputerArgs],
  [
    'skill_delete',
    ({ dir }) => {
      // Emptiness is checked first, so a missing directory is reported as missing and not as a
      // relative path.
      if (isBlank(dir)) return missing('skill_delete 需要 dir（技能目录绝对路径）')
      // Resolving a relative one against some workspace could delete the wrong directory.
      return ABSOLUTE_DIR_RE.test(trimmed(dir)) ? null : invalid('skill_delete 的 dir 必须是绝对路径')
    },
  ],
  ['ssh', validateSsh],
  ['host_exec', validateHostExec],
  ['apply_patch', applyPatchUnsupported],
  [
    'fs_edit',
    (args) => {
      // `path` stands in when filePath is missing or empty. A filePath of spaces alone still takes
      // precedence and is refused.
      if (isBlank(args.filePath || args.path)) return refuse('MISSING_PATH', 'fs_edit 缺少 filePath')
      if (fsEditArgsPresent(args).ok) return null
      return refuse(
        'MISSING_OLD',
        'fs_edit 缺少 oldString 或 edits',
        '从最近一次 fs_read_file 原文复制；多处不相交改动用 edits[{oldText,newText}]',
      )
    },
  ],
  ['web_fetch', requireHttpUrl],
  ['host_open_url', requireHttpUrl],
  ['graph', validateGraph],
  ['mcp_manage', validateMcpManage],
  [
    'mcp_tool_schema',
    ({ agentName, query }) =>
      isBlank(agentName) && isBlank(query)
        ? missing('mcp_tool_schema 需要 agentName（按名查 schema）或 query（检索没有出现在工具列表里的 MCP 工具）')
        : null,
  ],
  ['browser_navigate', ({ url }) => (isBlank(url) ? missing('browser_navigate 缺少 url') : null)],
  ['browser_evaluate', ({ script }) => (isBlank(script) ? missing('browser_evaluate 需要 script') : null)],
  [
    'browser_expect',
    ({ assertions }) =>
      Array.isArray(assertions) && assertions.length ? null : missing('browser_expect 需要非空 assertions 数组'),
  ],
  [
    'browser_select_option',
    ({ value, label }) =>
      isBlank(value) && isBlank(label) ? missing('browser_select_option 需要 value 或 label') : null,
  ],
  ['browser_hover', requireTarget],
  ['browser_click', requireTarget],
  ['browser_double_click', requireTarget],
  ['browser_right_click', requireTarget],
  [
    'browser_drag',
    ({ ref, selector, toRef, toSelector, dx, dy }) => {
      // The start is checked before the destination, so a call lacking both first hears about the
      // start.
      if (isBlank(ref) && isBlank(selector)) return missing('browser_drag 需要起始 ref 或 selector')
      // Zero and NaN are both falsy, so an offset counts only if it reads as a nonzero number: dx
      // 0 with dy 0 is no move, dx "-5" is one. A target ref or selector makes offsets
      // unnecessary.
      const moves = [dx, dy].some((offset) => Boolean(numericReading(offset)))
      return isBlank(toRef) && isBlank(toSelector) && !moves
        ? missing('browser_drag 需要 toRef/toSelector 或 dx/dy')
        : null
    },
  ],
  [
    'browser_import_storage',
    ({ cookies, localStorage }) =>
      (Array.isArray(cookies) && cookies.length) || (isRecord(localStorage) && Object.keys(localStorage).length)
        ? null
        : missing('browser_import_storage 需要 cookies 或 localStorage'),
  ],
])

/** `name` and arguments come normalised; nothing here changes them. */
export function validateToolArgs(
  toolName: unknown,
  toolArgs: unknown,
  options: { mcpSchema?: unknown } = {},
): ToolArgsVerdict {
  // The trimmed name is used for every lookup that follows, so outer spaces do not make a known
  // tool look unknown.
  const name = trimmed(toolName)
  if (!name) return refuse('INVALID_NAME', '工具名为空')
  const args = fieldsOf(toolArgs)
  // Runs first because the hand-written rules add to the schema rather than repeat it. A name
  // without catalogued rules passes this step untouched.
  const generated = validateToolArgsGenerated(name, args)
  if (!generated.ok) return generated
  // Tools of MCP servers are measured against the schema handed in with the options, and the rule
  // table is not consulted for them.
  if (isMcpServerToolName(name)) return validateMcpInputArgs(name, args, options.mcpSchema)
  // Both a missing rule and a rule that answers null end in acceptance.
  return TOOL_RULES.get(name)?.(args, name) ?? { ok: true }
}

function jsonSchemaTypeOk(value: unknown, type: unknown): boolean {
  // A list of types is satisfied by any one of them, so ["string", "null"] takes either. An empty
  // list sets no limit.
  if (Array.isArray(type)) return type.length === 0 || type.some((entry) => jsonSchemaTypeOk(value, entry))
  if (type === 'integer') return typeOk(value, 'number') // servers take a fraction or refuse it themselves
  // A type name outside JSON_TYPES is let through, so an unusual server schema does not block its
  // own tool.
  return typeof type !== 'string' || !JSON_TYPES.has(type) || typeOk(value, type)
}

/**
 * A server tool's call against the server's own schema. Only what that schema requires is looked at; an empty text or list
 * is a value like any other.
 */
export function validateMcpInputArgs(toolName: unknown, toolArgs: unknown, schema?: unknown): ToolArgsVerdict {
  // The fallback name is there for the messages below, which quote it.
  const name = trimmed(toolName) || 'mcp'
  const args = fieldsOf(toolArgs)
  // Without a usable schema there is nothing to compare with, so the call is accepted.
  if (!isRecord(schema)) return { ok: true }
  const { type, properties, required }: JsonSchema = schema
  // Catches schemas whose input is not an object at all, such as type "string". A list that
  // includes "object" passes, as does a schema that declares properties despite its type.
  if (type && !(Array.isArray(type) ? type : [type]).includes('object') && !properties) {
    return missing(
      `${name} 的参数应是 ${textOf(type)}，不要传空对象 {}`,
      `按工具 schema 传入参数，不要调用 ${name}({})`,
    )
  }
  // A `required` that is not a list counts as naming nothing, and entries without text are
  // dropped.
  const keys = Array.isArray(required) ? required.map(textOf).filter(Boolean) : []
  // Only undefined is absent: null stays and is judged by its type below. The joined names serve
  // both as the test, since no names give an empty text, and as the wording of the message.
  const absent = keys.filter((key) => args[key] === undefined).join('、')
  if (absent) return missing(`${name} 缺少参数：${absent}`, `按工具 schema 传入 ${absent}，不要调用 ${name}({})`)
  // By now each required key has a value, so what is left to judge is its type. A key whose
  // property declares no type passes, and optional arguments are not examined.
  const wrong = keys.filter((key) => !jsonSchemaTypeOk(args[key], properties?.[key]?.type)).join('、')
  if (wrong) return missing(`${name} 参数类型错误：${wrong}`, `按工具 schema 修正 ${wrong} 的类型`)
  return { ok: true }
}
