// Schemas of the tools that read and search the web.
import { number, string, tool } from './params.ts'

/**
 * The two tools overlap on purpose: with `fetchTop: 2` a search already brings the text of the
 * first two hits, while `web_fetch` is for a URL that is already known. `page` (1 to 10) and
 * `fetchTop` (0 to 3) are bounded in the schema; the engine names and the default of 12000
 * characters are given in words.
 */
export const WEB_TOOLS = [
  tool(
    'web_fetch',
    { offered: 'web', changes: 'nothing', withoutWindow: true },
    '用 GET 抓取 http/https 网页或接口的正文。HTML 会提取主要文本（去掉导航、页脚、广告）；内网地址和 localhost 会被拒绝。用于读给定的 URL、核实搜索结果、收集政策/文档/攻略。不要编造内容。',
    { url: string('完整 http/https URL'), maxChars: number('返回最大字符数，默认 12000') },
    { required: ['url'] },
  ),
  tool(
    'web_search',
    { offered: 'web', changes: 'nothing', withoutWindow: true },
    [
      '搜索网页，返回结构化结果（标题、URL、摘要）。',
      '默认引擎 bing（国内可直连，最稳定），中英文查询都直接用它。',
      '需要正文时设 fetchTop=2～3，同一次调用就带回前几条的正文，省掉后面的 web_fetch。',
      '引擎失败（限流、验证码、没解析出结果）时换 engine 或改关键词，不要重复同一个查询。',
    ].join('\n'),
    {
      query: string('搜索关键词'),
      engine: string('可选：bing（默认）|baidu|google|duckduckgo。google 需代理且易被限流'),
      site: string('可选：限定在某个站点域名内，如 github.com、gov.cn'),
      page: number('可选：页码，从 1 开始，最多 10（duckduckgo 不支持翻页）', { minimum: 1, maximum: 10 }),
      fetchTop: number('可选：0-3，搜完顺手抓前 N 条正文（带此参数就不用再单独 web_fetch）', {
        minimum: 0,
        maximum: 3,
      }),
      maxChars: number('返回最大字符数，默认 12000'),
    },
    { required: ['query'] },
  ),
]
