// Schemas of the tools that ask the user, open or re-point conversations, and split work over several agents.
import { array, boolean, object, string, tool } from './params.ts'

/**
 * Both `question` and `options` are required, and every option needs an `id` and a `label`, while
 * `description` and `preview` may be left out. `object(undefined, …)` and the bare `string()`
 * produce schemas with no `description` key at all. The range of two to eight options is stated in
 * the text rather than as array bounds.
 */
export const CLARIFY_TOOL = tool(
  'agent_clarify',
  { offered: 'questions', changes: 'nothing', runsIn: 'page' },
  [
    '思考或执行中信息不清楚、存在几种互斥的理解，或必须由用户确认时调用。',
    '选项会以选择表的形式显示在对话里。',
    '禁止仅仅因为对话被压缩或折叠过，就问用户「这一轮要做什么」：先从压缩摘要、折叠的历史、保留原文的最近几轮和工作空间里把任务还原出来。',
    '禁止瞎猜。',
  ].join('\n'),
  {
    question: string('需要确认的问题'),
    options: array(
      object(undefined, {
        properties: {
          id: string(),
          label: string('选项标题'),
          description: string('可选说明'),
          preview: string('可选预览：代码片段 / ASCII 布局 / 配置示例，等宽展示，供用户并排对比各选项的实际样子'),
        },
        required: ['id', 'label'],
      }),
      '选项列表，2～8 项',
    ),
    allowMultiple: boolean('是否允许多选，默认 false'),
    inputPlaceholder: string('补充输入框占位提示，默认「补充说明或手动输入…」'),
  },
  { required: ['question', 'options'] },
)

/**
 * All parameters are optional: `{}` opens a conversation on the current workspace with a blank
 * title. Passing `prompt` starts a separate run there, so the current turn should end, as its
 * later tool calls can't affect that run. The URI form is spelled out at length because a string
 * such as `user@host:/path` fits the schema yet would give the whole conversation a wrong working
 * directory.
 */
export const SESSION_TOOL = tool(
  'session_new',
  { offered: 'sessions', changes: 'agent', runsIn: 'page' },
  [
    '新建一个对话，并把它的工作空间设为指定目录；可以同时把第一个任务发进去。',
    '什么时候用：用户要求「新开一个对话做这件事」「到某个目录去继续」「给这个项目单独开一个对话」；或者当前对话被别的任务占着，需要干净的开始（新对话会为那个目录重新加载 AGENTS.md、记忆和索引）。',
    '效果：窗口立即切到挂好工作空间的新对话；原来对话的消息和工作空间都不动，可以从历史列表重新打开。',
    '只想换当前对话的工作空间、不新建对话，用 session_set_workspace，不要用本工具。',
    '传了 prompt 时，本轮应当就此结束：任务在新对话里独立运行，这里再调用工具已经影响不到它。',
  ].join('\n'),
  {
    workspacePath: string(
      '工作空间的绝对路径（例 D:\\projects\\shop），或远端工作空间 URI，格式 ssh://<用户名>@<主机>/<远端路径>（例 ssh://dev@192.168.1.20/home/dev/projects/shop）。远端 URI 必须带 //；「ssh:主机:/路径」「user@host:/path」都不是有效的工作空间，挂上去会让整个对话的工作目录都错。省略 = 沿用当前对话的工作空间',
    ),
    title: string('新对话的标题，写项目名或任务名，方便在历史列表里认出来。省略 = 先留空，历史列表用第一条消息当标题'),
    prompt: string('可选：新对话的第一条消息，会立即发送并执行。用户已经把任务说清楚时，按用户的原话写进来'),
  },
  { required: [] },
)

/**
 * One optional string covers three cases: left out, it only lists candidates; `default` returns to
 * the default workspace; anything else names the target. The switch takes effect from the next
 * turn, because the prompt, AGENTS.md and index of this turn were already built for the old
 * directory. Work that needs the new one has to wait until then.
 */
export const SESSION_WORKSPACE_TOOL = tool(
  'session_set_workspace',
  { offered: 'sessions', changes: 'agent', runsIn: 'page' },
  [
    '把**当前对话**的工作空间切到指定目录；不新建对话，消息和历史都留在本会话。',
    '什么时候用：用户说「切到某个项目」「在某个目录里做」「换一下工作空间」，也就是在本会话里换项目。',
    '在外部聊天渠道（企业微信等）里，只能选本机已有会话用过的项目，或渠道的默认目录；超出范围时会返回可选列表。不要编造路径；不知道有哪些候选时，先不带参数调用一次。',
    '传 default = 回到默认工作空间。',
    '切换从下一轮起生效：本轮已经拼好的系统提示、AGENTS.md 和索引仍属于旧目录，所以需要新目录的工作请先结束本轮，下一轮再做。',
  ].join('\n'),
  {
    workspace: string(
      '目标工作空间的绝对路径（例 D:\\projects\\shop）；外部渠道里也可以写项目目录名（必须唯一，例 shop）；default = 回到默认工作空间；留空 = 只返回候选列表，不切换',
    ),
  },
  { required: [] },
)

/**
 * Ends the current turn and hands the work to the host, so anything the sub-agents can't do, such
 * as memories or plans, must be done before the call. They don't see what this turn found out; it
 * has to be written into `subtasks`. `additionalProperties: false` stands at both levels, so a
 * misnamed key is refused instead of passing unnoticed: `{ reason, tasks: [] }` fails, while `{
 * reason }` alone leaves the splitting to the planning stage.
 */
export const FAN_OUT_TOOL = tool(
  'fan_out',
  { offered: 'fanOut', changes: 'nothing' },
  [
    '把事情交给多个子 Agent 并行去做，每个在自己的 worktree 副本里工作；它们的改动之后在「变更」面板里逐文件合并。',
    '执行到一半发现剩下的工作是**两件以上互相独立、各自要改文件或跑命令的活**，并行明显更省时间时调用。',
    '调用后本轮立即结束，由宿主按同一个用户请求启动并行执行并交付最终结果。不要再继续调用工具，也不要在文字里假装已经做完。',
    '执行器看不到你这一轮查到的内容，它们要用的写进 subtasks；要记住的事、提醒、计划和技能先自己做好，它们做不了。',
    '判断标准是剩下的活能不能拆开并行，不是任务大不大：有先后依赖、只改一个文件的小改动、只读调研都不要用（只读调研用 subagent）。',
  ].join('\n'),
  {
    reason: string('一句话说明为什么这件事需要拆成并行执行（会展示给用户）'),
    subtasks: array(
      object(undefined, {
        properties: { title: string('简短标题'), instruction: string('这条子任务要做什么、期望产出是什么') },
        required: ['title', 'instruction'],
        additionalProperties: false,
      }),
      '已经想清楚的子任务（可选），每项写明改什么、期望什么产出；拿不准就只给 reason，规划阶段会自己摸底并拆分',
    ),
  },
  { required: ['reason'], additionalProperties: false },
)
