// Schemas of the tools that find and read code.
import { boolean, given, number, string, tool, when } from './params.ts'

export const CODEBASE_TOOL = tool(
  'codebase_search',
  { offered: 'codeSearch', changes: 'nothing' },
  '在代码索引里做语义 + 关键词检索，适合找某段逻辑在哪里、找相似实现。精确字符串、符号名、报错文本用 grep；按文件名模式列路径用 glob。',
  {
    query: string('要检索的代码、函数、模块或问题关键词'),
    limit: number('返回片段数量，默认 8，最多 48'),
    workspaceRoot: string('可选工作空间路径；默认当前工作空间'),
  },
  { required: ['query'] },
)

export const GREP_TOOL = tool(
  'grep',
  { offered: 'reading', changes: 'nothing' },
  [
    '在工作空间里按字面字符串或正则搜索文件内容，返回命中行（path:line）。',
    '用于精确的标识符、报错文本、import 路径；不要用 host_exec 去跑 rg 或 findstr。',
    '不搜索超过 1MB 的文件和 Word、Excel、PPT、PDF；.gitignore 忽略的文件要把 path 设为它才搜索。',
    '想看命中处为什么这么写，设 context（如 3），同一次调用就带回前后几行，不用再读文件。',
    '语义检索用 codebase_search。',
    '搜本机文件：path 写 local: 前缀（例 local:C:\\Users\\me\\logs），pattern 照常写字面或正则。',
  ].join('\n'),
  {
    pattern: string('要搜索的字符串；默认按字面匹配'),
    glob: string('可选文件过滤，如 **/*.js、*.rs'),
    path: string('可选子目录，相对工作空间根；要搜本机目录写 local: 前缀'),
    regex: boolean('true 时 pattern 按正则；默认 false'),
    caseInsensitive: boolean('忽略大小写'),
    context: number('命中行前后各返回 N 行，默认 0，上限 10'),
    beforeContext: number('仅向前 N 行上下文（覆盖 context），上限 10'),
    afterContext: number('仅向后 N 行上下文（覆盖 context），上限 10'),
    multiline: boolean('true 时跨行匹配（如多行 import / JSX 片段），pattern 需按正则写（配合 regex 或 . 通配）'),
    type: string('按文件类型过滤，如 rust、go、ts、py、json（等价 rg -t）'),
    count: boolean('true 时只返回命中总数（count），不返回具体行'),
    maxResults: number('最多返回条数，默认 50，上限 200'),
  },
  { required: ['pattern'] },
)

export const GLOB_TOOL = tool(
  'glob',
  { offered: 'reading', changes: 'nothing' },
  '按 glob 模式列出工作空间里的文件路径（不含内容）。找某个文件名或某类扩展名用它，不要用 fs_list_dir 逐层递归。.gitignore 忽略的目录要写在 pattern 里才列出，如 data/**/*.csv。列本机文件：写 local: 前缀加绝对模式，例 local:C:\\Users\\me\\logs\\**\\*.log。',
  {
    pattern: string('如 **/*.ts、src/**/*.js、*.md'),
    maxResults: number('最多返回条数，默认 80，上限 400'),
  },
  { required: ['pattern'] },
)

export const READ_SYMBOL_TOOL = tool(
  'read_symbol',
  { offered: 'reading', changes: 'nothing' },
  [
    '读取一个代码符号的正文，返回带行号的文本和路径，可直接用于 fs_edit。',
    'filePath + name = 读该文件里的这个符号；filePath + line = 读包含该行的最内层符号；只给 name = 在整个代码库里找同名符号。',
    '只给 filePath 定位不到符号；读整个文件用 fs_read_file。',
    '比用 fs_read_file 读整个文件更省上下文。',
    '本机走语言服务器和结构索引；SSH 工作空间依次降级到远端结构索引、远端 grep，仍返回带行号的代码（降级后精度略低）。',
    '不支持 local: 前缀的路径（本机文件不在会话的索引里），这类文件用 fs_read_file 读。',
  ].join('\n'),
  {
    filePath: string('文件路径；只按 name 全库找时可省略（不能只给路径）'),
    name: string('符号名（函数/类/方法），如 prepSystemPrompt'),
    line: number('1-based 行号：读包含该行的最小符号'),
    maxLines: number('最多返回行数，默认 400，上限 2000'),
  },
  {
    required: [],
    anyOf: [{ required: ['filePath', 'name'] }, { required: ['filePath', 'line'] }, { required: ['name'] }],
  },
)

export const LSP_TOOL = tool(
  'lsp',
  { offered: 'reading', changes: 'nothing' },
  [
    '语言服务器导航，支持 TS、JS、TSX、Python、Rust、Go、C、C++、CUDA；Rust 和 Go 需要本机装有 rust-analyzer / gopls，C 和 C++ 需要 clangd。',
    'C/C++（含 Unreal Engine 5 项目）要精确跳转，项目得有 compile_commands.json（Unreal 项目在 Intermediate/ 下）；没有它，clangd 只能按文本猜。',
    'SSH 会话里优先用远端语言服务器；没有可用的就降级：workspaceSymbol 查远端结构索引，其它操作走远端 grep，这类结果带 degraded: true（不是语义匹配）。',
    'workspaceSymbol 在全库按名字搜符号，只要 query（可选 filePath 用来选语言），返回 path:line 和种类；还不知道符号在哪个文件时先用它。',
    'documentSymbol 列出一个文件的符号大纲，只要 filePath。',
    'goToDefinition、typeDefinition、goToImplementation、findReferences、hover 需要 filePath 和 line（character 默认 1）。',
    'line 和 character 从 1 开始，character 按 UTF-16 单元计。',
    '按名字找符号的通用替代是 graph（find_symbol：所有语言都行，但不按相关度排序）。',
  ].join('\n'),
  {
    operation: string(
      'workspaceSymbol = 全库按名字搜符号（只要 query）；documentSymbol = 列文件大纲（只要 filePath）；goToDefinition / typeDefinition / goToImplementation / findReferences / hover 需要 filePath + line',
      {
        enum: [
          'workspaceSymbol',
          'documentSymbol',
          'goToDefinition',
          'typeDefinition',
          'goToImplementation',
          'findReferences',
          'hover',
        ],
      },
    ),
    filePath: string('文件路径；workspaceSymbol 时可省略'),
    line: number('1-based 行号；workspaceSymbol/documentSymbol 不需要'),
    character: number('1-based 列号（UTF-16），默认 1'),
    query: string('workspaceSymbol：要搜的符号名'),
  },
  {
    required: ['operation'],
    allOf: [
      when(given('operation', { const: 'workspaceSymbol' }), { required: ['query'] }),
      when(given('operation', { not: { enum: ['workspaceSymbol'] } }), { required: ['filePath'] }),
      when(given('operation', { not: { enum: ['workspaceSymbol', 'documentSymbol'] } }), { required: ['line'] }),
    ],
  },
)

export const GRAPH_TOOL = tool(
  'graph',
  { offered: 'graph', changes: 'nothing' },
  [
    '查询结构索引（JS、TS、Python、Go、Rust）。用 operation 选动作，同一类查询不要换工具名。',
    'find_symbol：按符号名（query）。',
    'module_deps：文件的 import 依赖（path；留空 = 全库的依赖边）。callers / callees：静态调用关系（name，可选 path）。',
    'impact：改一个文件可能沿 import 影响到谁（path）。lsp_callers：精确引用（本机语言服务器；SSH 工作空间用远端 rg 补强）。',
    '精确字符串用 grep，语义代码片段用 codebase_search，已知行列的跳转用 lsp。',
  ].join('\n'),
  {
    operation: string(
      'find_symbol | module_deps | callers | callees | impact | lsp_callers（callers/callees 的返回带 callGraphBuilt：false 表示该工作区还没建调用图，此时空列表不代表「没有调用方」）',
    ),
    query: string('find_symbol：符号名'),
    name: string('callers / callees / lsp_callers：符号名'),
    path: string('文件相对路径；module_deps/impact 的起点，或给 callers 消歧'),
    kind: string('find_symbol：可选 function 或 class'),
    limit: number('find_symbol 返回条数，默认 20'),
    depth: number('module_deps / impact 展开层数'),
    symbolId: number('可选 graph 符号 id'),
    persist: boolean('lsp_callers：是否写入结构索引，默认 true'),
    workspaceRoot: string('可选工作空间路径'),
  },
  { required: ['operation'] },
)
