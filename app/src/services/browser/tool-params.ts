// The `engine` and `ref` parameters of the browser tools: one text each, wherever a tool takes them.

const ENGINE_PARAM_DESCRIPTION =
  'auto | browserview | playwright。auto（默认）= 跟随当前页面归属引擎，不猜 URL；显式指定不会被静默改道，若因后台会话（BrowserView 是前台单例）或依赖缺失而改道，返回体会带 downgraded=true、downgradeReason 与处理建议。'
export const ENGINE_PARAM_SCHEMA = Object.freeze({ type: 'string', description: ENGINE_PARAM_DESCRIPTION })

const REF_PARAM_DESCRIPTION =
  'browser_snapshot 返回的元素引用，形如 ref-0@s1（自带 origin 身份）。仅对产生它的那次 snapshot 有效；页面跳转或再次 snapshot 后旧 ref 会明确报已失效，需重新 snapshot。'
export const REF_PARAM_SCHEMA = Object.freeze({ type: 'string', description: REF_PARAM_DESCRIPTION })
