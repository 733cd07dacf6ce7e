// Schemas of the tools that look up MCP tools and manage the MCP services themselves.
import { MCP_MANAGE_ACTIONS, MCP_TRANSPORT_KINDS } from '../../../services/mcp/vocabulary.ts'
import { array, boolean, object, string, tool } from './params.ts'

/**
 * Neither parameter is required, because they stand for two separate uses: `agentName` fetches the
 * full schema of a tool already known, and `query` searches the enabled services. No rules are
 * passed to `tool`, so an empty argument object fits the schema too. The names a search returns
 * can be called at once, before they turn up in the tool list.
 */
export const MCP_TOOL_SCHEMA_TOOL = tool(
  'mcp_tool_schema',
  { changes: 'nothing', withoutWindow: true },
  [
    '查 MCP 工具，两种用法：agentName 填已知的工具名，返回它完整的说明和 JSON Schema（字段被折叠或说明被截断时用）；query 填你要做的事，在所有已启用的 MCP 服务里检索工具，并返回命中工具的 schema。',
    '检索返回的 agentName 可以立刻当工具名调用，不必等它出现在工具列表里。',
    '本轮工具列表只是召回的一部分：缺工具时先用 query 找。',
  ].join('\n'),
  {
    agentName: string('MCP agent 工具名，如 mcp_server_tool'),
    query: string('要完成的事情（自然语言或关键词），如「查上个月开票收入」「看某表结构」'),
  },
)

/**
 * The schema requires `action` alone; which other fields go with an action is told in their texts.
 * The `action` and `transport` enums come from vocabulary.ts, so a value added there is accepted
 * here at once, but the sentence that explains each action is written by hand and has to follow.
 * `env` takes string values only: `{ PORT: '5432' }` fits and `{ PORT: 5432 }` does not. The
 * wording steers a missing key to `request_credential`, which keeps its plaintext out of the
 * conversation.
 */
export const MCP_MANAGE_TOOL = tool(
  'mcp_manage',
  { offered: 'mcp', changes: 'computer', withoutWindow: true },
  [
    '管理 MCP 服务本身（安装、修改、启停、删除），不是调用它们的工具。',
    '动作：list 看现有服务及是否启用；add 新增；update 改 URL、命令、token 或环境变量；enable 启用或停用；remove 删除自定义服务；restore 找回被移除的预装服务；request_credential 让窗口弹出该服务的凭据输入框（用户亲自填写，你拿不到明文）；check_update 查该服务的包有没有新版本；install_package 把包装到本机，离线也能用；upgrade_package 升级到指定或最新版本；repair_env 打开环境修复（缺 VS Build Tools 等）。',
    '远端服务：transport 用 streamable-http，并给 url；鉴权头不是 Authorization 时再给 authHeaderName（如 X-API-Key），密钥放 token。',
    '本地服务：给 command 和 args。',
    '改动会立即重建 MCP 会话，该服务的工具在下一轮工具列表里出现（或消失）；具体工具名用 mcp_tool_schema 查。',
    '**手里没有密钥时，绝不要让用户把明文发给你**，改用 request_credential。',
  ].join('\n'),
  {
    action: string('要做的操作', { enum: MCP_MANAGE_ACTIONS }),
    id: string('服务 id（字母开头，只含字母、数字、_ 和 -）；写短名即可，如 crm、pg-prod'),
    name: string('add 时的显示名（必填）'),
    description: string('可选说明，会显示在设置页'),
    transport: string(
      'add/update 时选传输方式：本地命令用 stdio；远端用 streamable-http（多数）或 sse（老服务）；省略时按是否给 url 判断',
      { enum: MCP_TRANSPORT_KINDS },
    ),
    url: string('远端服务的地址，例 http://192.168.1.20:8080/mcp'),
    authHeaderName: string('鉴权请求头名，默认 Authorization；Zolvar Open API 系列用 X-API-Key'),
    token: string('鉴权值：加密存进凭据库（mcp-secrets.json），不写进 mcp.json'),
    command: string('stdio 服务的启动命令，例 npx'),
    args: array({ type: 'string' }, 'stdio 服务的启动参数'),
    env: object('update 时覆盖环境变量；只允许服务自己声明过的键（如 mcp-postgres 的 DATABASE_URL）', {
      additionalProperties: { type: 'string' },
    }),
    enabled: boolean('enable 时用：true 启用（默认）/ false 停用'),
    reason: string('request_credential 时用：一句话说明为什么要这个凭据，会显示在输入框上方'),
    version: string('upgrade_package 时用：目标版本号；省略 = 升级到仓库里的最新版本'),
    repairKind: string('repair_env 时用：要修的问题类型（来自安装失败的诊断）', {
      enum: ['windows-vctools', 'npm-cache-busy'],
    }),
  },
  { required: ['action'] },
)
