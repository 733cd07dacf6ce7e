// What people without Python, Node.js or git ask of their documents, played in the window. The scripted model knows only
// what it is told: by the prompt, by the skills that this names, and by its tools.
import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect } from 'vitest'
import { OFFICE_SCRIPT } from '../../../src/services/office/command.ts'
import type { ReceivedRequest, ScriptedAnswer, ScriptedCall } from '../../fixtures/agent/model-service.ts'
import type { Desktop } from '../../fixtures/desktop/desktop.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { answered, send } from '../sessions/session-steps.ts'

/**
 * One shape for the results of all tools, of which a wish reads just the fields that its tool
 * gives: files from glob, stdout from host_exec, data or about from a read.
 */
interface Result {
  data: string
  about: string
  stdout: string
  files: string[]
}
/** Each call gets its result. What is returned is the answer. */
type Wish = Generator<ScriptedCall, string, Result>

/**
 * Runs the script with the Node.js of the test itself, outside the app, and throws if it exits
 * with an error.
 */
const office = (folder: string, ...args: string[]) =>
  execFileSync(process.execPath, [OFFICE_SCRIPT, ...args], { cwd: folder, encoding: 'utf8' })

const REPORT = '# 一月销售报告\n\n本月收入 **268 万元**。\n'
const contract = (days: number) => `# 采购合同\n\n甲方在收货后 ${days} 日内付款。\n`
/**
 * The invoice number is a string because its 20 digits exceed what a JavaScript number holds
 * exactly, and the check at the end looks for all of them.
 */
const INVOICES = { columns: ['发票号码', { header: '金额', total: 'sum' }], rows: [['26312000000012345678', 1200.5]] }

async function fill(folder: string) {
  const texts = { '一月 报告': REPORT, '合同 旧': contract(30), '合同 新': contract(90) }
  for (const [name, text] of Object.entries(texts)) {
    writeFiles(folder, { [`${name}.md`]: text })
    office(folder, `${name}.docx`, '--input', `${name}.md`)
  }
  const photo = sharp({ create: { width: 60, height: 40, channels: 3, background: 'teal' } })
  const facts = { IFD2: { DateTimeOriginal: '2026:05:01 14:22:33' } }
  await photo.withExif(facts).jpeg().toFile(join(folder, 'IMG_1.JPG'))
  // One photo has its date in EXIF, one only in its name, and the last has none and must keep its
  // name.
  writeFiles(folder, { '微信图片_20260502093000_7.jpg': '', '奖品.jpg': '' })
}

const read = (filePath: string, encoding?: string) => ({ name: 'fs_read_file', args: { filePath, encoding } })
const write = (filePath: string, content: string) => ({ name: 'fs_write_file', args: { filePath, content } })

export function createDocumentWishes() {
  let wish: Wish
  let prompt = ''

  // Each request moves the current wish one step. A question starts the generator with undefined,
  // and a tool result, which must be JSON, becomes the value of the yield that asked for it. What
  // the generator returns ends the turn as text.
  function script({ body }: ReceivedRequest): ScriptedAnswer {
    const { role, content } = body.messages.at(-1)!
    if (role === 'user') prompt = JSON.stringify(content)
    const { done, value } = wish.next(role === 'tool' ? JSON.parse(String(content)) : undefined)
    return done ? { text: value } : { toolCalls: [value] }
  }

  /** How to run things, as the skill says it. */
  function* learn(skill: string) {
    // Both path and commands come from the text the model was given, so a prompt or skill that
    // fails to name them leaves empty strings, and the wish fails.
    const [path = ''] = new RegExp(`(?<=SKILL.md：)[^：]*/${skill}/SKILL.md`).exec(prompt) ?? []
    const { data }: Result = yield read(path)
    // Takes a quoted program and, where the skill names it, the quoted office.mjs after it. For a
    // skill that runs a script of its own, just the program and a space remain.
    const [program = ''] = /"[^"]+" (?:"[^"]+office\.mjs")?/.exec(data) ?? []
    const [temp = ''] = /[^"`]+zolvar-documents/.exec(data) ?? []
    const run = (command: string) => ({ name: 'host_exec', args: { command, cwd: dirname(path) } })
    return { data, temp, run, program }
  }

  async function play({ page, project }: Pick<Desktop, 'page' | 'project'>) {
    await fill(project)
    await page.evaluate((path) => zolvia.setLocalWorkspace?.(path), project)
    const at = (name: string) => `"${join(project, name)}"`

    // The wish has to be set before the question is sent, since the first request already advances
    // it. Waiting for the answer keeps a wish from being replaced while it runs.
    async function ask(text: string, answer: string, work: () => Wish) {
      wish = work()
      await send(page, text)
      await answered(page, answer)
    }

    await ask('把这些报告汇总一下', '268 万元', function* () {
      const { files } = yield { name: 'glob', args: { pattern: '**/*报告.docx' } }
      const { about } = yield read(files[0]!)
      // Runs the command that the read result itself suggests, from its first double quote to the
      // end.
      const { stdout } = yield { name: 'host_exec', args: { command: about.slice(about.indexOf('"')) } }
      return stdout
    })
    await ask('把这张发票做成表格', '表格好了', function* () {
      yield read('IMG_1.JPG', 'base64')
      const { run, temp, program } = yield* learn('ravoror-xlsx')
      yield write(`${temp}/发票.json`, JSON.stringify(INVOICES))
      yield run(`${program} ${at('发票.xlsx')} --input "${temp}/发票.json"`)
      return '表格好了'
    })
    for (const [kind, skill, ending] of [
      ['一份 Word 文档', 'ravoror-docx', 'docx'],
      ['幻灯片', 'pptx-generator', 'pptx'],
    ])
      await ask(`把一月的情况做成${kind}`, `${kind}好了`, function* () {
        const { run, temp, program } = yield* learn(skill!)
        yield write(`${temp}/一月.md`, REPORT)
        yield run(`${program} ${at(`一月 汇报.${ending}`)} --input "${temp}/一月.md"`)
        return `${kind}好了`
      })
    await ask('按日期给这些照片改名', '20260501_142233', function* () {
      const { data, run, temp, program } = yield* learn('ravoror-multimodal-toolkit')
      // The script is the part of the skill indented by four spaces. The indentation stays, as it
      // means nothing to JavaScript.
      yield write(`${temp}/photos.mjs`, data.match(/^ {4}.*/gm)!.join('\n'))
      const { stdout } = yield run(`${program} "${temp}/photos.mjs" "${project}"`)
      return stdout
    })
    // Only the new contract has 90 days, the old one 30, so the answer shows that the comparison
    // reached the new text.
    await ask('这两份合同有什么不同', '90', function* () {
      const { run, program } = yield* learn('ravoror-docx')
      const { stdout } = yield run(`${program} --compare --input ${at('合同 旧.docx')} --input ${at('合同 新.docx')}`)
      return stdout
    })

    // The files are read back from the disk, since the answers "好了" are scripted and prove nothing
    // about them.
    expect(office(project, '--input', '发票.xlsx')).toContain('26312000000012345678')
    for (const name of ['一月 汇报.docx', '一月 汇报.pptx']) expect(office(project, '--input', name)).toContain('268')
    expect(readdirSync(project)).toEqual(
      expect.arrayContaining(['20260501_142233.JPG', '20260502_093000.jpg', '奖品.jpg']),
    )
  }

  return { script, play }
}
