// The tools that drive a browser.
import { ENGINE_PARAM_SCHEMA as engine, REF_PARAM_SCHEMA as ref } from '../../../services/browser/tool-params.ts'
import {
  ANNOTATE_PARAM as annotate,
  array,
  boolean,
  FORCE_PARAM as force,
  FRAME_PARAM as frame,
  LOCAL_PATH_HINT,
  SNAPSHOT_MODE_PARAM as mode,
  number,
  object,
  string,
  tool,
} from './params.ts'

const looks = { offered: 'browser', changes: 'nothing' } as const
const acts = { offered: 'browser', changes: 'agent' } as const
/** Acceptance, debugging, credential and export tools: of use only during real browser work. */
const advanced = { offered: 'browserAdvanced', changes: 'nothing' } as const
const advancedActs = { offered: 'browserAdvanced', changes: 'agent' } as const
const advancedSaves = { offered: 'browserAdvanced', changes: 'computer' } as const

const selector = string('CSS selector；没有 ref 时用')
const waitUntil = string('load（默认）| domcontentloaded')
const timeoutMs = number('可选超时（毫秒）')
const interactive = boolean('默认 true：只列可交互元素；false = 等同 mode=all')
const delayMs = number('可选：取快照前先等多少毫秒，给页面渲染留时间')
const maxElements = number('最多列出多少个元素，默认 120')
const sinceMs = number('只看最近多少毫秒内的记录')
const errorsOnly = boolean('true 时只看出错的记录')
const urlPattern = string('可选：按 URL 过滤')
const fullPage = boolean('true 时截整页，默认只截可见区域')
const journalAction = string('list（默认）| clear 清空本会话的记录')

export const BROWSER_TOOLS = [
  tool(
    'browser_navigate',
    acts,
    '在浏览器里打开一个网址（也可以是允许目录里的本地文件）。打开后用 browser_snapshot 看页面元素。SSH 会话里打开远端的 localhost 地址会自动建立端口转发。',
    { url: string('要打开的网址'), engine, waitUntil, timeoutMs },
    { required: ['url'] },
  ),
  tool('browser_reload', acts, '刷新当前页面。旧的 ref 随之失效。', { engine, waitUntil, timeoutMs }),
  tool('browser_back', acts, '后退到上一页。', { engine, waitUntil, timeoutMs }),
  tool('browser_forward', acts, '前进到下一页。', { engine, waitUntil, timeoutMs }),
  tool(
    'browser_snapshot',
    looks,
    '取当前页面的元素快照：每个元素带 ref，后续点击、输入等操作都用它定位；同时返回页面文本预览。操作页面之前先取快照，页面变化后重新取。',
    { interactive, delayMs, maxElements, mode, frame, engine },
  ),
  tool('browser_a11y_snapshot', looks, '取页面的无障碍树（角色、名称、状态），适合看语义结构和核对可访问性。', {
    maxNodes: number('最多返回多少个节点，默认 200，范围 20～400'),
    delayMs,
    frame,
    engine,
  }),
  tool('browser_network', looks, '查看本会话页面最近的网络请求（方法、URL、状态、耗时），用来排查接口失败。', {
    action: journalAction,
    limit: number('返回条数，默认 50，最多 200'),
    urlPattern,
    errorsOnly,
    sinceMs,
    engine,
  }),
  tool(
    'browser_console',
    looks,
    '查看本会话页面最近的控制台输出、未捕获异常和未处理的 Promise 拒绝，用来排查页面脚本问题。',
    {
      action: journalAction,
      limit: number('返回条数，默认 50，最多 200'),
      level: string('按级别过滤：debug | info | warn | error | log'),
      errorsOnly,
      urlPattern,
      sinceMs,
      engine,
    },
  ),
  tool(
    'browser_click',
    acts,
    '点击页面元素，用 ref（优先）或 selector 定位，两者必须给一个。双击设 clickCount=2，右键设 button=right。',
    {
      ref,
      selector,
      button: string('left（默认）| right | middle'),
      clickCount: number('点击次数，默认 1；2 = 双击'),
      frame,
      force,
      engine,
    },
  ),
  tool(
    'browser_type',
    acts,
    '在输入框里输入文本，用 ref 或 selector 定位。默认接在已有内容后面；要替换全部内容设 clear=true。',
    {
      ref,
      selector,
      text: string('要输入的文本'),
      clear: boolean('true 时先清空再输入，默认 false'),
      frame,
      force,
      engine,
    },
    { required: ['text'] },
  ),
  tool('browser_select_option', acts, '在下拉框里选择一项，用 ref 或 selector 定位；value 和 label 至少给一个。', {
    ref,
    selector,
    value: string('选项的 value'),
    label: string('选项的显示文字'),
    frame,
    force,
    engine,
  }),
  tool('browser_hover', acts, '把鼠标移到元素上（展开菜单、显示提示），需要 ref 或 selector。', {
    ref,
    selector,
    frame,
    engine,
  }),
  tool('browser_drag', acts, '拖拽：起点用 ref 或 selector；终点用 toRef 或 toSelector，或用 dx / dy 给出相对位移。', {
    ref,
    selector,
    toRef: string('终点元素的 ref'),
    toSelector: string('终点元素的 CSS selector'),
    dx: number('水平位移（像素，正=向右）'),
    dy: number('垂直位移（像素，正=向下）'),
    frame,
    engine,
  }),
  tool('browser_scroll', acts, '滚动页面；给了 ref 或 selector 时作用于该元素。', {
    direction: string('down（默认）| up | left | right'),
    amount: number('滚动多少像素，默认 400'),
    ref,
    selector,
    frame,
    engine,
  }),
  tool('browser_press_key', acts, '在当前焦点上按键，例如 Enter、Tab、Escape、ArrowDown。', {
    key: string('键名，默认 Enter'),
    modifiers: array({ type: 'string' }, '同时按住的修饰键：control、shift、alt、meta'),
    frame,
    engine,
  }),
  tool(
    'browser_screenshot',
    looks,
    '截取页面画面，作为视觉输入附到下一次模型请求。给 ref 或 selector 只截该元素；给 filePath 会把图片另存为 PNG。' +
      LOCAL_PATH_HINT,
    { ref, selector, fullPage, filePath: string('可选：图片保存路径'), frame, annotate, engine },
  ),
  tool(
    'browser_pdf',
    { offered: 'browserAdvanced', changes: 'computer' },
    '把当前页面保存为 PDF 文件，返回文件路径。' + LOCAL_PATH_HINT,
    {
      filePath: string('可选：保存路径；省略则用默认位置'),
      format: string('纸张：A4（默认）| A3 | A5 | Letter | Legal | Tabloid'),
      landscape: boolean('true = 横向'),
      printBackground: boolean('是否打印背景，默认 true'),
      engine,
    },
  ),
  tool(
    'browser_evaluate',
    acts,
    '在页面里执行 JavaScript 并返回结果（可以是 Promise）。能用 browser_click、browser_type 等专用工具时优先用它们。',
    {
      script: string('要执行的 JavaScript：作为 async 函数体运行，可以 await，结果要用 return 返回'),
      maxChars: number('返回结果的最大字符数，默认 32000（也是上限）'),
      timeoutMs,
      frame,
      engine,
    },
    { required: ['script'] },
  ),
  tool(
    'browser_wait_for',
    looks,
    '等待页面满足某个条件再继续，比反复取快照省事。超时会返回诊断信息，不要重复相同的等待。',
    {
      kind: string(
        'selector（默认，等元素）| text | url | load | networkidle | expression（等 JavaScript 表达式为真）',
      ),
      value: string('要等的内容：selector、文字、URL 片段或表达式，含义由 kind 决定'),
      selector: string('等元素时可以直接给 CSS selector'),
      text: string('等文字时可以直接给文字'),
      url: string('等跳转时可以直接给 URL 片段'),
      state: string('等元素时：visible（默认）| attached'),
      frame,
      timeoutMs: number('最多等多少毫秒，默认 30000'),
      intervalMs: number('检查间隔（毫秒），默认 300'),
      engine,
    },
  ),
  tool('browser_tabs', acts, '管理浏览器标签页：列出、新开、切换、关闭。', {
    action: string('list（默认）| new | switch | close'),
    tabId: string('switch / close 的目标标签（先 action=list 取）'),
    url: string('new 时要打开的网址'),
    waitUntil,
    timeoutMs,
    engine,
  }),
  tool('browser_downloads', looks, '查看页面触发的下载，或等待一个下载完成并取得文件路径。', {
    action: string('list（默认）| wait 等下载完成 | clear 清空列表'),
    timeoutMs: number('wait 最多等多少毫秒，默认 30000'),
    engine,
  }),
  tool(
    'browser_upload_file',
    acts,
    '把本机文件交给页面的文件选择框或拖放区，用 ref 或 selector 定位。浏览器在本机，远端主机上的文件要先取回本机。' +
      LOCAL_PATH_HINT,
    {
      ref,
      selector,
      filePath: string('要上传的本机文件；SSH 会话里写 local: 绝对路径'),
      mime: string('可选：文件的 MIME 类型'),
      frame,
      timeoutMs,
      engine,
    },
    { required: ['filePath'] },
  ),
  tool(
    'browser_observe',
    looks,
    '一次调用同时取得页面元素快照（带 ref）和截图，截图作为视觉输入附到下一次模型请求，不写文件。需要既看结构又看画面时用它。',
    {
      interactive,
      maxElements,
      delayMs,
      screenshot: boolean('是否附截图，默认 true'),
      fullPage,
      mode,
      frame,
      annotate,
      engine,
    },
  ),
  tool(
    'browser_expect',
    looks,
    '对当前页面做一组断言并逐条返回结果，用来验收页面改动。单次最多 20 条。',
    {
      assertions: array(
        object(undefined, {
          properties: {
            kind: string('visible | hidden | text | value | count | url'),
            ref: string('visible / hidden / text / value：元素 ref'),
            selector: string('没有 ref 时用；count 必填'),
            expected: string('text / value / url：期望的文字；count：期望的数量'),
            match: string('text / value / url：contains（默认）| equals'),
            op: string('count：equals（默认）| gte | lte'),
            id: string('可选：这条断言的标识，结果里原样返回'),
          },
          required: ['kind'],
        }),
        '断言列表，不能为空',
      ),
      timeoutMs,
      frame,
      engine,
    },
    { required: ['assertions'] },
  ),
  tool(
    'browser_visual_diff',
    advancedSaves,
    '把当前画面和基线图做像素对比。第一次运行会保存基线，之后返回变化比例和差异图路径。' + LOCAL_PATH_HINT,
    {
      baselinePath: string('可选：基线图路径；省略则按目标自动命名'),
      filePath: string('可选：差异图保存路径'),
      ref,
      selector,
      threshold: number('变化像素占比超过多少算有变化，默认 0.005'),
      fullPage,
      reset: boolean('true = 用当前画面重建基线'),
      engine,
    },
  ),
  tool('browser_viewport', advancedActs, '设置页面视口大小（响应式布局、移动端验收）；reset=true 恢复默认。', {
    width: number('宽度（CSS 像素，120～4096）'),
    height: number('高度（CSS 像素，120～4096）'),
    deviceScaleFactor: number('设备像素比，0.5～4'),
    mobile: boolean('true = 模拟移动设备'),
    reset: boolean('true = 恢复默认视口'),
    engine,
  }),
  tool(
    'browser_import_storage',
    advancedActs,
    '向浏览器导入登录态（Cookie、localStorage），会先请用户确认；两者至少给一个。',
    {
      cookies: array(object(), 'Cookie 列表，每项含 name、value，以及 url 或 domain'),
      localStorage: object('键值对，写入当前页面的同源存储'),
      engine,
    },
  ),
  tool(
    'browser_export_storage',
    advanced,
    '导出当前会话浏览器的登录态（Cookie、localStorage），会先请用户确认。内容敏感，不要写进日志或版本库。',
    {
      cookies: boolean('是否导出 Cookie，默认 true'),
      localStorage: boolean('是否导出当前页面的 localStorage，默认 true'),
      url: string('可选：只导出会发往这个地址的 Cookie'),
      engine,
    },
  ),
  tool(
    'browser_cookies',
    advancedActs,
    '查看、写入或删除当前会话浏览器的 Cookie。Cookie 含登录态，不要写进日志或版本库。',
    {
      action: string('list（默认）| set | delete'),
      url: string('Cookie 所属地址；list 时用来过滤'),
      name: string('Cookie 名'),
      value: string('Cookie 值'),
      domain: string('域名；set / delete 时 url 和 domain 给一个'),
      path: string('路径'),
      secure: boolean('仅 https 发送'),
      httpOnly: boolean('脚本不可读'),
      sameSite: string('None | Lax | Strict'),
      cookies: array(object(), '批量 set / delete 时用，字段同上'),
      engine,
    },
  ),
  tool(
    'browser_dialog',
    advancedActs,
    '处理页面弹窗（alert、confirm、prompt）：看记录、设自动应答策略，或手动应答当前弹窗。',
    {
      action: string('list（默认）| policy 设策略 | handle 手动应答'),
      accept: boolean('handle：true = 确定（默认），false = 取消'),
      promptText: string('handle：prompt 弹窗要填的文字'),
      policy: string('policy：auto（默认）| accept | dismiss | manual'),
      engine,
    },
  ),
  tool(
    'browser_route',
    advancedActs,
    '拦截页面请求：模拟响应、中断或改请求头，用来验收异常状态。用完用 action=clear 清掉。',
    {
      action: string('list（默认）| add | remove | clear'),
      urlPattern: string('add：匹配的 URL，可用 * 通配'),
      type: string('add：fulfill（默认，返回模拟响应）| abort | continue | modifyHeaders'),
      status: number('fulfill：HTTP 状态码'),
      body: string('fulfill：响应正文'),
      headers: object('fulfill 的响应头，或 modifyHeaders 要改的请求头'),
      contentType: string('fulfill：响应的 Content-Type'),
      errorReason: string('abort：网络错误原因，默认 Failed'),
      id: string('remove：规则 id（先 action=list 取）'),
      engine,
    },
  ),
  tool(
    'browser_emulate',
    advancedActs,
    '模拟地理位置、时区、语言和页面权限；action=reset 恢复。权限对已加载的页面要刷新后才生效。',
    {
      action: string('set（默认）| reset | status'),
      geolocation: object('地理位置', {
        properties: { latitude: number('纬度'), longitude: number('经度'), accuracy: number('精度（米）') },
      }),
      timezone: string('时区，如 Asia/Shanghai'),
      locale: string('语言，如 zh-CN'),
      permissions: array(
        { type: 'string' },
        '授予页面的权限：geolocation、notifications、clipboard-read、clipboard-sanitized-write、midi、midiSysex',
      ),
      engine,
    },
  ),
  tool(
    'browser_har_export',
    advancedSaves,
    '把本会话最近的网络请求导出为 HAR 文件（只有方法、URL、状态和耗时，不含请求头和正文）。' + LOCAL_PATH_HINT,
    {
      filePath: string('可选：保存路径；省略则用默认位置'),
      engine,
    },
  ),
  tool(
    'browser_frames',
    looks,
    '列出页面的 frame 树（路径、name、URL）。要操作 iframe 里的元素时，先用它找到 frame 参数的值。',
    { engine },
  ),
  tool(
    'browser_timeline',
    looks,
    '查看页面真实发生的事件（点击、输入、按键、提交、跳转）和你自己的操作，按时间排列。点了没反应时先看这里有没有 click，再看 browser_console 和 browser_network。',
    {
      action: journalAction,
      limit: number('返回条数，默认 80，最多 300'),
      sinceMs,
      types: array({ type: 'string' }, '只看这些事件类型，如 click、input、submit、navigate'),
      type: string('只看一种事件类型'),
      source: string('page = 页面事件；agent = 你的操作；省略 = 都看'),
      frame: string('main = 只看主文档里的；iframe = 只看 iframe 里的；省略 = 都看'),
      urlPattern,
      includeInput: boolean('true 时附上输入内容，默认不附'),
      engine,
    },
  ),
  tool('browser_status', looks, '查看浏览器状态：当前引擎、页面地址、标签和渲染是否正常。', {}),
  tool('browser_close', acts, '关闭本会话的浏览器页面', {}),
]

/** Names that no schema offers although models use them and the executor takes them, each with the tool that it is a form of. */
export const BROWSER_TOOL_FORMS: ReadonlyMap<string, string> = new Map([
  ['browser_fill', 'browser_type'],
  ['browser_double_click', 'browser_click'],
  ['browser_right_click', 'browser_click'],
])
