// The English for what goes wrong with a model service, and for the ways in which a turn ends early.
import type { Phrases } from './translate.ts'

export const MODEL_PHRASES: Phrases = {
  '调用失败：{}': 'The request failed: {}',
  '已经写出的内容：': 'What was written until then:',
  模型接口传输失败: 'The model service could not be reached',
  这个地址和端口上没有服务: 'nothing answers at this address and port',
  找不到这个主机名: 'no host has this name',
  '如果浏览器打得开它，可能需要代理': 'if your browser can open it, a proxy may be needed',
  '从当前网络连不上这个服务：请使用代理，或换一个接口地址':
    'it can’t be reached from this network; use a proxy or another address',
  '代理 {}': 'proxy {}',
  代理没有放行: 'The proxy refused',
  '它要求登录：请在环境变量 https_proxy 里写上 http://用户名:密码@主机:端口':
    'it wants a login; set the variable https_proxy to http://user:password@host:port',
  系统不信任对方的证书: 'the system does not trust its certificate',
  '公司网络自己的证书要先装进系统，再重启本程序':
    'install your office’s own certificate in the system and restart this program',
  '对方说的不是 https，地址可能应以 http:// 开头':
    'the service does not speak https; the address may have to begin with http://',
  '模型接口返回 HTTP {n}：{}': 'The model service answered HTTP {n}: {}',
  '{}（请求地址：{}）': '{} (address: {})',
  '（没有说明）': '(no explanation)',
  '请求无法发出：API Key 或自定义请求头里有不能发送的字符，如省略号、中文或换行（{}）':
    'The request can’t be sent: the API key or a custom header holds a character such as an ellipsis, Chinese or a line break ({})',
  '模型接口地址无效：须以 http:// 或 https:// 开头': 'The model’s address must begin with http:// or https://',
  '{n} 秒内没有连上': 'No connection within {n} second(s)',
  '{n} 秒内没有完成回答': 'No complete answer within {n} second(s)',
  模型接口返回了没有说明的错误: 'The model service reported an error without an explanation',
  '模型接口返回的是网页，不是模型的回答：请检查接口地址':
    'The service sent a web page, not a model’s answer: check the address',
  模型接口的回答里没有内容: 'The model’s answer is empty',
  回答里有残缺的数据: 'The answer holds broken data',
  回答不完整: 'The answer is incomplete',
  回答中途断开: 'The answer broke off',
  '已自动重连 {n} 次仍未恢复': 'Still no connection after {n} attempt(s)',
  'LLM 重连超时': 'Reconnecting to the model took too long',
  '模型网关拒绝了请求：对话历史中存在损坏的工具调用参数（JSON 不完整）。 已尝试自动修复；若仍失败请新建对话或清除当前会话后重试。':
    'The model service refused the request: this conversation holds a tool call with broken arguments. A repair was tried; if it fails again, start a new conversation.',
  '模型网关暂时不可用（502 · {}）：上游连接被重置（Connection reset by peer），常见于代理/负载均衡与模型后端之间断连。请稍后重试或更换模型/接口。':
    'The model service is unavailable (502 · {}): its proxy lost the connection to the model. Try again later, or pick another model.',
  '模型服务繁忙或超时（HTTP {} · {}）：请稍后重试，或切换到其它可用模型。':
    'The model service is busy or timed out (HTTP {} · {}). Try again later, or pick another model.',
  '模型接口限流（429 · {}），请降低并发或稍后重试。':
    'The model service limits your requests (429 · {}). Run fewer at once, or try again later.',
  '网络异常（{}）：连接中断或超时。请检查网络/VPN/代理，并在「模型设置」中测试接口是否可用。':
    'The connection broke or timed out ({}). Check your network, VPN or proxy, and test the model in the settings.',
  '连接被服务端重置（{}），常见于流式响应中断或接口限流，请稍后重试。':
    'The service closed the connection ({}). Try again later.',
  '请求超时（{}）：网关或模型响应过慢。可重试，或切换到其他可用模型。':
    'The request timed out ({}). Try again, or pick another model.',
  '无法解析模型接口地址（{}），请检查 Base URL 是否正确。': 'The model’s host was not found ({}). Check its address.',
  对话请求: 'chat request',
  流式对话: 'streamed chat',
  未知错误: 'Unknown error',

  模型连接中断: 'The connection to the model is lost',
  '{n}s 后自动重试，最长再等 {n} 分钟，无需手动点「继续」':
    'Trying again in {n}s, for up to {n} more minute(s). You need not click “Continue”.',
  '{n}s 后自动重试，无需手动点「继续」': 'Trying again in {n}s. You need not click “Continue”.',
  '{n}s 后自动重试（第 {n} 次，最长再等 {n} 分钟）': 'Trying again in {n}s (attempt {n}, for up to {n} more minute(s))',
  '{n}s 后自动重试（第 {n}/{n} 次）': 'Trying again in {n}s (attempt {n} of {n})',

  未配置接口地址: 'No address is set',
  '上游没回思考 token 数（usage.completion_tokens_details.reasoning_tokens），无法判断':
    'the service does not report its thinking tokens (usage.completion_tokens_details.reasoning_tokens)',
  '关掉 {n} token，努力思考 {n} token': '{n} token(s) with thinking off, {n} token(s) on high',
  '档位有效，「关」不保证为 0': '“off” need not mean 0',
  '两次都没有思考 token：这个模型不走思考模式': 'it thinks neither with thinking off nor on high',
  '两档思考 token 一样（关 {n} / 高 {n}）：这个参数被上游忽略':
    'as many thinking tokens on high as with thinking off ({n}, {n})',
  '模型列表 HTTP {}': 'The list of models: HTTP {}',
  拉取模型列表失败: 'The list of models could not be fetched',
  模型设置落盘失败: 'The model settings could not be written',
  '未配置 API Key，请在模型设置中填写': 'No API key is set: enter one in the model settings',
  '未配置 API Key，请在「模型设置」里填写': 'No API key is set: enter one in the model settings',
  '未配置模型 Base URL，请在模型设置中填写': 'The model has no address: enter one in the model settings',
  '没有可用的默认模型，请在「模型设置」里启用一个供应商模型':
    'There is no default model: enable one in the model settings',
  '尚未配置可用模型，请前往「模型设置」添加自定义模型，或在「供应商」中添加接口并启用模型。':
    'No model is set up yet. In the settings, add one under “Custom models” or “Suppliers”.',
  尚未配置可用模型: 'No model is set up yet',
  未配置可用的文本模型: 'No text model is set up',
  '当前模型「{}」不支持识图，无法处理图片附件。请在「模型设置」中把它设为全模态，或切换到支持识图的模型后重发。':
    'The model “{}” can’t read pictures. Set its type to “Multimodal” in the settings, or pick another model and send again.',
  '未配置向量通道（本地模型与远端端点都不可用）': 'No embedding model is set up',
  未配置向量通道: 'No embedding model is set up',
  '向量接口的回答不是 JSON': 'The embedding service’s answer is not JSON',
  向量接口的回答里没有向量: 'The embedding service’s answer holds no vectors',

  '已停止生成。': 'Stopped.',
  '（模型连接中断，任务已暂停：可以在电脑上点「继续」，或者先停止它，再发送「继续」。）':
    '(The connection to the model was lost, and the task is paused: click Continue on the computer, or stop it and then send “continue”.)',
  '（已停止）': '(Stopped)',
  '（模型的回答被截断，没有写完。发送「继续」可以接着写，或换一个模型）':
    '(The answer was cut off. Send “go on” to have the rest, or pick another model)',
  '（模型把工具调用写成了文字，{} 没有执行。请重发一次，或换一个模型或接口）':
    '(The model wrote its tool call as text, and {} was not run. Send your message again, or pick another model or service)',
  '（模型服务只读了请求末尾的 {} 个 token，没有看到规则和工具。请把它的上下文长度调到 64000 以上，如环境变量 OLLAMA_CONTEXT_LENGTH，再重启它）':
    '(The model service has read only the last {} tokens of the request, and has seen neither rules nor tools. Raise its context length to 64000 or more, such as by the variable OLLAMA_CONTEXT_LENGTH, and start it again)',
  '（模型说了下一步就停下了，后面没有做。发送「继续」可以接着做）':
    '(The model named its next step and stopped there. Send “go on” to have it done)',
  '（本轮的轮次或工具次数已用完，任务可能还没有做完。发送「继续」可以接着做）':
    '(The rounds or tool calls of this turn are used up, and the task may not be finished. Send “go on” to continue)',
  '（上下文已满：本轮到最后一轮为止的内容已交付，可能不完整。）':
    '(The context is full: what was written until then may not be complete)',
  '（任务已中止）': '(The task was stopped)',
  本轮已停止: 'This turn has stopped',
  上游未返回错误详情: 'The service gave no details',
  '上下文仍超限，本轮已停止。思考已保留，可缩短历史后再试。':
    'The context is still too long, so this turn has stopped. Its thinking is kept; shorten the history and try again.',
  '上下文超出了模型的长度上限，模型没有给出正文。请新开一个会话、缩短输入，或换用上下文更长的模型':
    'The context is too long for the model. Start a new conversation, shorten your message, or pick a model with a larger context',
  '{}（本段预算用完（工具 {n}/{n}，最多 {n} 轮），已在断点处停下；点「继续」或直接回车接着跑。）':
    '{}(Paused at the limit: {n}/{n} tool calls, at most {n} round(s). Click “Continue” or press Enter to go on.)',
  '上一轮没有收尾（程序重启 / 连接断开 / 运行被中断），以下为已保存的思考过程。':
    'The last turn did not finish (a restart, a lost connection or an interruption). Its thinking was saved.',
  '模型未返回任何正文（上游可能拒绝请求或额度已用尽），请稍后重试':
    'The model sent no text (the request may have been refused, or your quota used up). Try again later',
  '模型执行了 {n} 次工具调用但未生成任何正文，请查看日志后重试':
    'The model made {n} tool call(s) but wrote no answer. Look at the logs and try again',
  '（模型未生成文字答复。）': '(The model wrote no answer.)',
  '> ⚠️ **完成验收**：{}': '> ⚠️ **Completion check**: {}',
  '检测到验证命令失败（{}）。请先修复失败项；如果失败与本任务无关，请明确说明。': 'A check has failed ({}).',
  '写入后这些文件仍有 error 级静态诊断{}（可能是既有问题，不一定是本轮引入的）。请确认是否与本次改动相关：相关就继续修，无关也在答复里点明，别让它混进「已完成」。':
    'The changed files still have errors, which may be older than this turn {}',
  '浏览器操作后检测到页面运行时错误（console error / 未捕获异常 / 失败请求）{}。请用 browser_console / browser_network 确认并修复后再交付；若与本任务无关，请明确说明。':
    'The page reported errors after the browser was used {}',
  '最后一次 browser_expect 断言未通过{}。请修复页面状态或修正断言，确认通过后再交付。':
    'The last check of the page did not pass {}',
  '共 {n} 处': '{n} in all',
  '共 {n} 处，首条：{}': '{n} in all, the first: {}',
  任务被新消息中断: 'A new message interrupted the task',
  该会话已有任务在执行: 'A task is already running in this conversation',
  会话不存在或已删除: 'The conversation no longer exists',
  当前会话已有任务在执行: 'A task is already running in this conversation',
  '正在切换对话，请稍后再发': 'The conversation is still opening; send again in a moment',
  '会话没有消息，无交接可生成': 'The conversation has no messages to hand over',
  模型未返回交接正文: 'The model wrote no handover',
  附件处理失败: 'The attachment could not be prepared',
  无法读取附件内容: 'The attachment could not be read',
  附件内容为空: 'The attachment is empty',
  '图片未完整读取（约 {n}MB），请压缩后重试或使用 Ctrl+V 粘贴':
    'The picture is too large (about {n} MB). Shrink it, or paste it with Ctrl+V',

  '未配置朗读模型（请在电脑端「设置 → 定义模型」里添加一个「语音合成」类型的模型）':
    'Add a model of the type “Speech synthesis” on the computer first',
  '未配置 API Base URL（请在电脑端模型设置中填写）': 'The model has no address: enter one on the computer',
  没有可朗读的文本: 'There is no text to read aloud',
  '未配置语音合成模型（在模型设置里添加一个「语音合成」类型的模型）':
    'Add a model of the type “Speech synthesis” in the settings first',
  '未配置 API Base URL（请在模型设置中填写接口地址）': 'The model has no address: enter one in the model settings',
  '未配置 API Base URL（请在模型设置中填写供应商地址）': 'The model has no address: enter one in the model settings',
  '语音合成返回里没有音频（该模型可能不支持 chat 出音频）':
    'The answer holds no sound; this model may be unable to speak',
  语音合成返回空音频: 'The answer holds no sound',
  语音合成超时: 'Speech synthesis timed out',
  语音合成失败: 'Speech synthesis failed',
  语音转写超时: 'Transcription timed out',
  'Whisper 转写失败': 'Transcription failed',
  转写结果为空: 'No words were recognized',
  音频为空: 'The recording is empty',
  '录音过长，请缩短后重试': 'The recording is too long',
  '这个地址没有 /v1/audio/transcriptions 转写端点（LM Studio / Ollama / llama.cpp 都不提供；需要 whisper 类服务）':
    'this address has no /v1/audio/transcriptions; it takes a speech service such as Whisper',
}
