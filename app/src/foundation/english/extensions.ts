// The English for failures with MCP servers, skills, scheduled tasks, chat channels, the shared memory and Life.
import type { Phrases } from './translate.ts'

export const EXTENSION_PHRASES: Phrases = {
  'MCP 服务不存在': 'There is no such MCP server',
  'MCP 服务未连接': 'The MCP server is not connected',
  'MCP 工具 {}': 'MCP tool {}',
  'MCP id 必填': 'Enter an ID',
  'id 须以字母开头，仅允许字母、数字、下划线、连字符':
    'The ID begins with a letter, and holds only letters, digits, “_” and “-”',
  '该 id 已存在': 'This ID is taken',
  '该 id 已被预装 MCP 占用': 'A built-in server has this ID',
  名称必填: 'Enter a name',
  '远程 URL 必填': 'Enter a URL',
  启动命令必填: 'Enter a command',
  '请先完成配置（URL / Token / 环境变量）': 'Set it up first (URL, token or environment variables)',
  'MCP「{}」连接 超时（{n}s）': 'Connecting to “{}” timed out ({n}s)',
  'MCP 工具「{}」 超时（{n}s）': 'The tool “{}” timed out ({n}s)',
  '{} 无法连接（{}）': '{} can’t be reached ({})',
  'MCP「{}」还在启动，这一轮先不列出它的工具': '“{}” is still starting; this turn does without its tools',
  '正在启动，工具还没有列出': 'It is starting, and has listed no tools yet',
  '找不到启动命令「{}」：请检查它是否已安装': 'The command “{}” was not found. Check that it is installed',
  '没有连接串：请设置 DATABASE_URL 或 MCP_DATABASE_URLS': 'No database is set: enter DATABASE_URL or MCP_DATABASE_URLS',
  'MCP_DATABASE_URLS 形如 名字=连接串;名字2=连接串2，用分号分隔，不是逗号':
    'MCP_DATABASE_URLS reads name=URL;name2=URL2, with semicolons and not commas',
  '{} 不是有效的连接串。形如 postgresql://用户:口令@主机:5432/库名；口令里的特殊字符要写成 %XX（例如 @ 写成 %40）':
    '{} is no valid address of a database. It reads postgresql://user:password@host:5432/name, with special characters of the password as %XX (%40 for @)',
  '列出数据库里的模式（schema）和各自的表、视图数量。': 'The schemas, with their numbers of tables and views.',
  '列出表和视图：种类、估计行数、占用空间、注释。': 'The tables and views: kind, estimated rows, size, comment.',
  '一张表或视图的列（类型、可否为空、默认值、注释）和它的键与约束，含别的表指向它的外键。':
    'The columns, keys and constraints of a table, and the foreign keys that point to it.',
  '列出索引：定义、大小、自统计重置以来被扫描的次数。': 'The indexes: definition, size and how often each was used.',
  '执行一条只读查询。最多返回 {n} 行，最长 {n} 秒；写语句、多条语句和有副作用的函数会被拒绝。':
    'Runs one query that only reads, for at most {n} rows and {n} seconds.',
  '一条只读查询的执行计划。analyze=true 时会真的执行它，并给出实际耗时、行数和读取的块。':
    'The plan of a query, with real times if it is run.',
  '{}，子进程 stderr 尾部：': '{}. The end of its error output:',
  '加密密钥与写入时不同（数据目录或启动方式变了），请在 MCP 设置页重新填写并保存':
    'The stored credentials can’t be decrypted any more: enter and save them again',
  '目录请求失败 HTTP {n}': 'The marketplace answered HTTP {n}',
  目录拉取失败: 'The marketplace could not be read',
  '目录中未找到该 MCP': 'The marketplace has no such server',
  '该 MCP 暂不支持添加（需 npm stdio 包或远程 HTTP/SSE 地址）':
    'This server can’t be added: it has neither an npm package nor an HTTP address',
  '该 MCP 不是 npx npm 包，暂不支持{}': 'This works only for a server that npx starts',
  '发现新版本 {}': 'Version {} is available',
  未获取到可升级版本: 'No newer version was found',
  当前已是配置版本的最新状态: 'The configured version is the latest',
  '当前跟随 npm latest（{}）': 'Follows the latest version on npm ({})',
  'MCP 包安装失败': 'The package could not be installed',
  'npm 安装目录被占用或无权限，请关闭相关 Node/MCP 进程后重试。':
    'The install folder is in use or not writable. End the server’s processes and try again.',
  '已打开环境修复窗口。安装完成后，请回到 MCP 配置页重新点击“安装到本地”。':
    'A window for the repair has opened. When it is done, install the package here again.',
  '缺少 Windows C++ 编译环境，无法编译该 MCP 的原生依赖。请点击“修复环境”安装 Visual Studio Build Tools 后重试。':
    'This server needs a C++ compiler. Repair the environment to install the Visual Studio Build Tools, then try again.',

  暂无简介: 'No description',
  技能名称必填: 'Enter a name',
  技能名称不能为空: 'Enter a name',
  预装内置技能不可删除: 'A built-in skill can’t be deleted',
  下载技能失败: 'The skill could not be downloaded',
  技能包过大: 'The skill is too large',
  '技能包缺少 SKILL.md': 'The skill has no SKILL.md',
  '{} 搜索失败': 'The search of {} failed',

  请提供计划描述: 'Describe the task',
  'prompt 必填': 'Enter a prompt',
  'rrule 或 onceAt 至少填一项（空闲/目标触发计划除外）': 'Choose when the task runs',
  '模型未返回有效 JSON': 'The model’s answer was not valid JSON',
  计划不存在: 'The task no longer exists',
  '规则里只能有 RRULE，前面可加 DTSTART=20270107；不执行的日子写进任务说明':
    'The rule can hold an RRULE, and before it DTSTART=20270107. Write the days to leave out into the instructions',
  '「{}」没有以后的执行时间': '“{}” never comes',
  '本机现在是 {}': 'This machine’s time is {}',
  计划正在执行: 'The task is running already',
  '定时 Agent': 'Scheduled agent',
  计划未在运行: 'The task is not running',
  '计划条数已达上限（{n} 条）：先删掉不再需要的计划，再建新的':
    'There are {n} tasks already, which is the limit: delete one first',
  '计划绑定的模型不可用（{}），请在「模型设置」检查该模型/供应商是否仍启用':
    'The task’s model is unavailable ({}). Check in the settings that it is still enabled',
  本次运行被中断: 'This run was cut off',
  应用在计划执行期间退出或重启: 'The program quit or restarted while the task ran',
  '到点时程序没有运行，这次没有执行': 'The program was not running at that time, so the task did not run',
  '（计划已停止）': '(The task was stopped)',
  '执行失败：{}': 'The run failed: {}',

  'Bot ID 必填': 'Enter the bot ID',
  'Secret 必填': 'Enter the secret',
  'Secret 不能为空': 'Enter the secret',
  'Bot ID / Secret 不完整': 'The bot ID or the secret is missing',
  '该 Bot ID 已存在于其他频道': 'Another channel has this bot ID',
  频道不存在: 'There is no such channel',
  '该频道未运行，请先启用它': 'The channel is not running; enable it first',
  '该频道当前未连接，等它恢复在线后再试': 'The channel is offline; try again when it is back',
  '该频道当前在线，凭据已在用（复用现有长连接，未另开探测连接）': 'The channel is online with these credentials',
  '该频道正在处理消息，等这一轮跑完再测连接（现在就测会打断它）':
    'The channel is answering a message; test it when that is done',
  '读不出已保存的 Secret，请编辑频道并重新填写': 'The stored secret can’t be read: edit the channel and enter it again',
  '请填写推送目标（群 chatid 或 single:<userid>）': 'Enter where to send it: a group’s chatid, or single:<userid>',
  '已发出，服务端没有回执；请在聊天里确认': 'Sent, but not confirmed by the server; look in the chat',
  '连接超时（15s 内没有收到订阅回执）': 'The server did not answer within 15 seconds',
  未收到订阅回执: 'The server did not confirm the connection',
  连接被关闭: 'The connection was closed',
  '连接关闭 code={}': 'The connection was closed (code {})',
  心跳无响应: 'The server has stopped answering',

  '主机 / 库名 / 账号 / 口令都需要填写': 'Enter the host, database, user and password',
  '库里没有 vector 扩展': 'The database has no vector extension',
  归纳器未就绪: 'The consolidation is not ready yet',
  '提炼落库失败：{}': 'What was learned could not be stored: {}',
  生命模式未启用: 'Life is off',
  上一轮还没结束: 'The last wake has not ended yet',
}
