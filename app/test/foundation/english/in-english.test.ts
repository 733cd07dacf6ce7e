import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { summarizeHostExecResult } from '../../../src/agent/tool-results/tool-result-summary.ts'
import { recoveryReply } from '../../../src/agent/turn/stored-answer.ts'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import {
  REPORT_TABLES,
  replyInEnglish,
  reportInEnglish,
  stepInEnglish,
} from '../../../src/foundation/english/in-english.ts'
import { STEP_PHRASES } from '../../../src/foundation/english/steps.ts'
import { decideThinkingSupport } from '../../../src/gateway/handlers/model.ts'
import { transportFailure } from '../../../src/zolvar-core/llm/failure.ts'

const refused = transportFailure(new Error('connect ECONNREFUSED'), new URL('http://box:1/v1')).message

test.for([
  [
    reportInEnglish,
    `已自动重连 1 次仍未恢复：${refused}`,
    'Still no connection after 1 attempt: The model service could not be reached: connect ECONNREFUSED (http://box:1/v1: nothing answers at this address and port)',
  ],
  [
    reportInEnglish,
    transportFailure(new Error('connect ECONNREFUSED 0.0.0.0:443'), new URL('https://box.example/v1'), false).message,
    'The model service could not be reached: connect ECONNREFUSED 0.0.0.0:443 (https://box.example/v1: it can’t be reached from this network; use a proxy or another address)',
  ],
  [
    reportInEnglish,
    transportFailure(new Error('getaddrinfo ENOTFOUND box.example'), new URL('https://box.example/v1'), false).message,
    'The model service could not be reached: getaddrinfo ENOTFOUND box.example (https://box.example/v1: no host has this name; if your browser can open it, a proxy may be needed)',
  ],
  [
    reportInEnglish,
    transportFailure(Object.assign(new Error(), { statusCode: 407 })).message,
    'The proxy refused: HTTP 407 (it wants a login; set the variable https_proxy to http://user:password@host:port)',
  ],
  [reportInEnglish, '模型接口返回 HTTP 401：余额不足，请充值', 'The model service answered HTTP 401: 余额不足，请充值'],
  [
    reportInEnglish,
    '远程目录不存在：/srv/$&（旧）\n密码必填',
    'The remote folder does not exist: /srv/$&（旧）\nEnter the password',
  ],
  [
    reportInEnglish,
    decideThinkingSupport(2, 90).reason,
    '2 tokens with thinking off, 90 tokens on high (“off” need not mean 0)',
  ],
  [reportInEnglish, '失败：我的计划（周一）', '失败：我的计划（周一）'],
  [stepInEnglish, '2 处匹配 · 已截断', '2 matches · cut short'],
  [
    stepInEnglish,
    summarizeHostExecResult({ detached: true, stdout: `已后台启动 PID 7（句柄 a；输出写入 /${'tmp/'.repeat(40)}）` }),
    'Started in the background, PID 7',
  ],
  [stepInEnglish, '失败：[X] 未设置工作空间', 'Failed: [X] No workspace is set'],
  [replyInEnglish, '调用失败：回答不完整', 'The request failed: The answer is incomplete'],
  [
    replyInEnglish,
    '调用失败：尚未配置可用模型，请前往「模型设置」添加自定义模型，或在「供应商」中添加接口并启用模型。',
    'The request failed: No model is set up yet. In the settings, add one under “Custom models” or “Suppliers”.',
  ],
  [
    replyInEnglish,
    '好了\n\n> ⚠️ **完成验收**：写入后这些文件仍有 error 级静态诊断（共 1 处，首条：a.ts:3 no such）（可能是既有问题，不一定是本轮引入的）。请确认是否与本次改动相关：相关就继续修，无关也在答复里点明，别让它混进「已完成」。',
    '好了\n\n> ⚠️ **Completion check**: The changed files still have errors, which may be older than this turn (1 in all, the first: a.ts:3 no such).',
  ],
  [replyInEnglish, '密码必填\n（已停止）', '密码必填\n(Stopped)'],
  [
    replyInEnglish,
    '密码必填\n\n——（模型的回答被截断，没有写完。发送「继续」可以接着写，或换一个模型）',
    '密码必填\n\n——(The answer was cut off. Send “go on” to have the rest, or pick another model)',
  ],
  [replyInEnglish, '密码必填\n\n已停止生成。\n\n其他', '密码必填\n\nStopped.\n\n其他'],
  [
    replyInEnglish,
    `密码必填\n\n${recoveryReply()}\n\n其他`,
    '密码必填\n\nThe last turn did not finish (a restart, a lost connection or an interruption). Its thinking was saved.\n\n其他',
  ],
] as const)('the program’s words become English, and those of others stay: %#', ([translate, text, english]) => {
  expect(translate(text)).toBe(english)
})

test('every phrase is one that the program still says', () => {
  const root = join(APP_ROOT, 'src')
  const sources = globSync('**/*.ts', { cwd: root, exclude: ['foundation/english/**'] })
  const said = sources
    .flatMap((file) => readFileSync(join(root, file), 'utf8').match(/\p{Script=Han}+/gu) ?? [])
    .join(' ')
  const phrases = [STEP_PHRASES, ...REPORT_TABLES].flatMap(Object.keys)
  const isSaid = (phrase: string) => phrase.match(/\p{Script=Han}+/gu)?.every((words) => said.includes(words)) ?? true
  expect(phrases.filter((phrase) => !isSaid(phrase))).toEqual([])
})
