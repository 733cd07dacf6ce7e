// Schemas of the tools for commands, processes and files.
import { array, boolean, given, LOCAL_PATH_HINT, number, object, string, tool, when } from './params.ts'

const FILE_PATH = string('文件路径（相对路径相对于当前工作空间或 ~/.zolvar/workspace）')

export const HOST_TOOLS = [
  tool(
    'host_open_url',
    { offered: 'links', changes: 'computer' },
    '在系统默认浏览器中打开 http/https 链接',
    { url: string('完整 URL，例如 https://example.com') },
    { required: ['url'] },
  ),
  tool(
    'host_print_image',
    { offered: 'commands', changes: 'computer' },
    '把图片文件送到默认打印机打印。打印永远发生在跑 Zolvar 的这台机器（本机）上。' +
      'filePath 可以是绝对路径，也可以只写文件名（如 123.jpg，相对工作空间根目录）。' +
      'SSH 会话里也可以给远端路径：会先取回本机临时副本再打印，结果里的 localCopy 就是副本路径。' +
      LOCAL_PATH_HINT +
      '不要用 host_exec 自己拼路径去调 mspaint。',
    { filePath: string('图片路径，例如 C:\\folder\\123.jpg 或 123.jpg') },
    { required: ['filePath'] },
  ),
  tool(
    'host_exec',
    { offered: 'commands', changes: 'computer', runsCommand: true, withoutWindow: true },
    [
      '在本机执行 shell 命令，工作目录默认是当前工作空间。要进子目录用 cwd 参数，不要写 cd xxx &&。',
      '每次调用都是新的 shell：激活虚拟环境、export 等只对同一条命令里的后续部分有效。',
      'Windows 下是 cmd.exe：分号 ; 不是命令分隔符（只有 & && || 是），所以 python -c "a; b" 可以直接写；确实需要多行代码时才写临时 .py 文件。',
      '只对一条命令生效的环境变量一律带引号：set "K=V" & cmd。写成 set K=V & cmd 时，& 前面的空格会成为值的一部分，下游程序报「值无效」，而报错指向的是变量名，不是那个空格。',
      'GUI 与常驻程序（如 pythonw main.py）用 detached=true，并把 cwd 指到项目目录；不要用 start /B，它会一直等到超时。Windows GUI 推荐写法：command=pythonw main.py，cwd=项目目录，detached=true。',
      '长任务（编译、打包、渲染、训练等分钟级的）设 waitMs=180000：等待结束时还没跑完的命令会转到后台继续跑（不会被杀），本次调用返回句柄和已有输出；之后用 host_proc action=output 接着读输出，用 action=kill 结束它。本机和 SSH 主机都一样。',
      '要跑几小时的用 detached=true：在本机，waitMs 转到后台的命令会随用户点「停止」或退出程序一起结束。',
      'detached=true 的结果带句柄（本机 hostproc-N，SSH 主机 sshproc-N），交给 host_proc 查状态、读输出、结束进程。远端后台任务的输出写在远端主机的 /tmp/zolvar-host-proc/ 下，路径在结果里。',
      '默认在会话工作空间所在的机器上执行，SSH 会话里就是远端主机；要在跑 Zolvar 的这台机器上执行（本机 GUI、只装在本机的工具、本机桌面上的文件）就设 local=true。',
    ].join('\n'),
    {
      command: string('要执行的命令'),
      cwd: string('工作目录，相对工作空间或绝对路径；local: 前缀表示本机目录，例 local:C:\\Users\\me'),
      local: boolean(
        'true = 在跑 Zolvar 的这台机器上执行；默认跟随会话工作空间（SSH 会话里就是远端主机）。本机命令要配本机的 cwd',
      ),
      detached: boolean('true 时后台启动，不等待进程结束（GUI/守护进程必用）'),
      timeoutMs: number('可选超时（毫秒，上限 600000），仅 detached=false 时有效'),
      verify: boolean(
        '这条命令是不是在验证改动（测试、类型检查、lint、构建、冒烟脚本、编译）。请每次都明确给 true 或 false：收尾时要靠它判断改动是否验证过，光看命令名已经不作数（项目自己的脚本，如 make verify、npm run smoke，靠名字认不出来）',
      ),
      waitMs: number(
        '长任务的等待窗口（毫秒，上限 600000）：到时没跑完就转后台继续跑（不会被杀），返回句柄，新输出用 host_proc action=output 读',
      ),
    },
    { required: ['command'] },
  ),
  tool(
    'host_proc',
    // Without it nobody could read on what a command has said since it went to the background.
    { offered: 'commands', changes: 'computer', withoutWindow: true },
    [
      '管理 host_exec 启动的进程：action=list 列出还在跑的进程（句柄、PID、命令、是否存活）；action=output 读进程输出（detached 任务和 waitMs 到时转后台的命令都行），可增量读，也可等待新输出；action=kill 按句柄或 pid 结束整棵进程树。',
      '只能管理本会话用 host_exec 启动的进程，不能结束系统里的任意进程。',
      '用来跟进长任务进度、清理没有退出的 GUI 或后台进程。',
      'SSH 工作空间同样可用：远端句柄形如 sshproc-3，kill 按独立进程组结束整棵树。',
    ].join('\n'),
    {
      action: string('list（默认）| output | kill'),
      id: string(
        'host_exec 返回的句柄，如 hostproc-3（本机）或 sshproc-3（SSH 主机），按前缀决定查哪张表；output 和 kill 需要 id 或 pid',
      ),
      local: boolean(
        'list：true 时看本机的进程表（SSH 会话里启动过本机后台进程时用）；output 和 kill 按句柄前缀认，一般不用给',
      ),
      pid: number('进程 PID（须是 host_exec 启动过的）'),
      includeFinished: boolean('list：是否附带已结束的进程，默认 false（只看存活）'),
      tailBytes: number('output：只返回尾部多少字节（默认 32768，用于长日志）'),
      offset: number('output：从上次返回的 offset 之后继续读（增量跟进）'),
      waitMs: number('output：等待新输出或进程退出最多多少毫秒（默认 0，不等待；上限 120000）'),
    },
    {
      required: [],
      allOf: [when(given('action', { const: 'kill' }), { anyOf: [{ required: ['id'] }, { required: ['pid'] }] })],
    },
  ),
  tool(
    'fs_read_file',
    { offered: 'reading', changes: 'nothing', withoutWindow: true },
    '读取工作空间、~/.zolvar/workspace 或允许目录内的文件，默认按 utf8 读文本。改已有文件之前先读它，再用 fs_edit 改。' +
      '要重新看一张图片（例如前面消息里标着「[附件图 …]」的路径），设 encoding=base64：图片会作为视觉输入附到下一次模型请求，不会返回 base64 文本。' +
      '想让用户在回答里看到一张图（包括你用脚本生成并保存的图），也用本工具读它一次：能看图时，它会一并显示在最终回答里，用户不用自己去找文件。' +
      LOCAL_PATH_HINT,
    {
      filePath: FILE_PATH,
      encoding: string(
        '默认 utf8；看图片用 base64（附到下一次请求作为视觉输入，不返回 base64 文本），其它非文本文件也用 base64',
      ),
      offset: number('读取起始字节偏移（可选，用于大文件分块）'),
      maxBytes: number('最多读取字节数（省略则约 64KB；可用 offset 续读，上限 16MB）'),
    },
    { required: ['filePath'] },
  ),
  tool(
    'fs_edit',
    { offered: 'writing', changes: 'computer', writes: 'filePath', withoutWindow: true },
    [
      '对已有文本文件做字面替换，优先于 fs_write_file。',
      'oldString / oldText 从最近一次 fs_read_file 的原文复制，必须与调用时的文件内容一致（每一项都对原文件匹配，不会接着前一项的改动往下匹配）。',
      '同一文件的多处不相交改动放进一次调用的 edits。',
      '默认要求唯一匹配；一处替换匹配到多处时，加长上下文，或设 replaceAll=true。',
      'oldText 尽量短但要唯一，不要带大段没改的内容。',
      '本工具不新建文件；改文件不要用 apply_patch 或 host_exec。',
    ].join('\n'),
    {
      filePath: FILE_PATH,
      oldString: string(
        '要替换的原文片段，除非 replaceAll 否则必须唯一；可以代替 edits，也可以和 edits 一起给（两者都会应用）',
      ),
      newString: string('替换后的文本（空字符串表示删除该片段）'),
      replaceAll: boolean('仅当只有一处替换时生效：为 true 时替换全部匹配；默认 false'),
      edits: array(
        object(undefined, {
          properties: { oldText: string('原文片段，须在原文件中唯一'), newText: string('替换后的文本') },
          required: ['oldText', 'newText'],
        }),
        '同一文件的多处不相交替换。每项对原文件匹配，禁止重叠。邻近改动请合并为一条。',
      ),
    },
    { required: ['filePath'] },
  ),
  tool(
    'fs_write_file',
    { offered: 'writing', changes: 'computer', writes: 'filePath', withoutWindow: true },
    '写入整个文件。只用于新建文件，或改动太大、无法用 fs_edit 的唯一替换完成时整份覆盖；改已有源码优先用 fs_edit。' +
      LOCAL_PATH_HINT,
    {
      filePath: FILE_PATH,
      content: string('写入内容'),
      toUtf8: boolean('把别的编码的旧文件改成 UTF-8。省略则保持原来的编码；新文件按文中声明的编码存，没有就是 UTF-8'),
    },
    { required: ['filePath', 'content'] },
  ),
  tool(
    'fs_list_dir',
    { offered: 'reading', changes: 'nothing', withoutWindow: true },
    '列出目录内容。' + LOCAL_PATH_HINT,
    { dirPath: string('目录绝对路径') },
    { required: ['dirPath'] },
  ),
]
