// The two translators. A failure that a user will commonly meet gets a row in the table of its subject.
import { EXTENSION_PHRASES } from './extensions.ts'
import { MODEL_PHRASES } from './models.ts'
import { PROGRAM_PHRASES } from './program.ts'
import { REMOTE_PHRASES } from './remote.ts'
import { STEP_PHRASES } from './steps.ts'
import { createTranslator } from './translate.ts'
import { WORKSPACE_PHRASES } from './workspace.ts'

export const REPORT_TABLES = [EXTENSION_PHRASES, MODEL_PHRASES, PROGRAM_PHRASES, REMOTE_PHRASES, WORKSPACE_PHRASES]

/** Failures, questions and notices. Names that the user gave pass through it too, so it knows no everyday words. */
export const reportInEnglish = createTranslator(...REPORT_TABLES)

/** The rows of a thinking area, which also quote failures. */
export const stepInEnglish = createTranslator(STEP_PHRASES, ...REPORT_TABLES)

const STAND_IN_RE = /^(?:调用失败：|执行失败：|上一轮没有).*|(?:^|\n\n)本轮 Agent 已执行.*/s
const CLOSING_LINE_RE = /((?:^|\n)(?:——)?)((?:（.*）|> ⚠️ \*\*完成验收.*)$|(?:上一轮没有收尾.*|已停止生成。)(?=\n|$))/

/** A stored reply is the model's own text, unless the program has written one in its place, or closed it with a note. */
export const replyInEnglish = (reply: string) =>
  reply
    .replace(STAND_IN_RE, stepInEnglish)
    .replace(CLOSING_LINE_RE, (_, lead: string, note: string) => lead + reportInEnglish(note))
