// Schemas of the tools through which the agent sees how it is configured and asks for an ability that is off.
import { given, string, tool, when } from './params.ts'

/**
 * Takes no arguments: the empty property map gives an object schema without fields. It reports
 * facts and alters no setting, which fits `changes: 'nothing'`; asking for a switch to be turned
 * on belongs to `agent_capability`.
 */
export const AGENT_INSPECT_TOOL = tool(
  'agent_inspect',
  { offered: 'self', changes: 'nothing', withoutWindow: true },
  [
    '查看本次运行真实配置的事实：沙箱模式和真正可写的根目录、能力开关（开着的和关着的）、当前生效的循环与子 Agent 轮数预算、目标预算，以及最近的工具调用在哪里失败。',
    '什么时候用：本该有的工具调不了、想确认某个地方能不能写、怀疑被轮数或工具次数上限截断、反复失败可能是同一类原因。',
    '**只读，只报事实**：不改任何设置，也不判断要不要继续；改设置是用户的事。',
  ].join('\n'),
  {},
)

/**
 * The condition makes `kind` necessary for a request only: `{ action: 'request' }` fails, while `{
 * action: 'list' }` passes. The tool grants nothing itself, since the user flips the switch, so
 * the order is request, then list to see whether the ability is on, then go on with the task.
 */
export const AGENT_CAPABILITY_TOOL = tool(
  'agent_capability',
  { offered: 'self', changes: 'nothing', withoutWindow: true },
  [
    '做两件事：action=request 向用户申请一项你现在没有的能力，窗口会打开对应的设置页并标出要开的开关；action=list 列出有哪些能力、各自开没开、在哪里开，申请之后用来核对。',
    '什么时候用：任务必须有某项能力才能完成（看屏幕、摄像头、键鼠、执行命令、写文件、联网、MCP 凭据），而工具列表里没有。本工具会把请求直接送到用户面前，**不要改成在回答里写一句「请到设置里打开」然后干等**。',
    '它不授予任何权限：开关永远由用户来按。能力打开后，先用 action=list 核对再继续。',
  ].join('\n'),
  {
    action: string('request = 申请一项能力；list = 列出现有能力与开关状态', { enum: ['request', 'list'] }),
    kind: string(
      'request 时要哪一项：fsWrite / shellExec / browser / webFetch / osControl（电脑控制）/ camera（手机摄像头）/ desktopCamera（本机摄像头）/ mcpCredential（MCP 服务凭据）',
    ),
    reason: string('一句话说明为什么现在需要它（会显示在界面上，用户据此判断要不要开）'),
  },
  { required: ['action'], allOf: [when(given('action', { const: 'request' }), { required: ['kind'] })] },
)
