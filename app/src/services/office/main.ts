// The command that makes, reads and changes documents. The endings of the named files say what is to be done:
//   office.mjs --input FILE …                  prints their text
//   office.mjs --calc FORMULA … --input FILE …  prints what the formulas come to over tables
//   office.mjs --compare --input A --input B    prints what changed between them
//   office.mjs NEW --input SOURCE …            makes the new file from the sources
//   office.mjs NEW --input FILE --input CHANGES.json  writes a changed copy of a file of the same kind
import { existsSync } from 'node:fs'
import { basename, extname, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { compareTexts } from './compare.ts'
import { type Format, type Input, type Options, readInput, refuse, throwUnlessInUse } from './format.ts'

const tables = async () => (await import('./excel/excel.ts')).tables

/** Each loads its libraries only when it is asked for. */
const FORMATS: Record<string, () => Promise<Format>> = {
  '.xlsx': async () => (await import('./excel/excel.ts')).excel,
  '.xls': tables,
  '.csv': tables,
  '.docx': async () => (await import('./word/word.ts')).word,
  '.pptx': async () => (await import('./slides/slides.ts')).slides,
  '.pdf': async () => (await import('./pdf/pdf.ts')).pdf,
}

const endingOf = (path: string) => extname(path).toLowerCase()

async function formatOf(path: string): Promise<Format> {
  const format = FORMATS[endingOf(path)]
  if (format) return format()
  const kinds = Object.keys(FORMATS).join(' ')
  refuse(
    `不支持 ${endingOf(path) || '没有扩展名的文件'}：${path}。可用：${kinds}；已有的请用户用 Office 或 WPS 另存为其中一种`,
  )
}

async function read(input: Input, options: Options): Promise<string> {
  const { read, answer } = await formatOf(input.path)
  if (!options.calc) return read(input, options)
  return answer ? answer(input, options) : refuse(`--calc 只算表格，不算 ${input.path}`)
}

async function write(target: string, inputs: Input[], options: Options): Promise<string> {
  if (existsSync(target) && !options.overwrite)
    refuse(`已有这个文件，没有覆盖：${target}。换个新名字；用户要求覆盖时加 --overwrite`)
  const format = await formatOf(target)
  const [first, ...rest] = inputs
  const isSameKind = first && endingOf(first.path) === endingOf(target)
  const isChange = isSameKind && rest.every(({ path }) => endingOf(path) === '.json')
  const remarks: string[] = []
  const all = { ...options, remarks }
  const bytes = await (isChange && format.change ? format.change(first, rest, all) : format.make(inputs, all))
  try {
    atomicWriteFileSync(target, bytes)
  } catch (error) {
    throwUnlessInUse(error, target)
  }
  return [`已写入 ${target}（${Math.ceil(bytes.length / 1024)} KB）`, ...remarks].join('\n')
}

async function run(): Promise<string> {
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: {
      input: { type: 'string', multiple: true, default: [] },
      pages: { type: 'string' },
      sheet: { type: 'string' },
      calc: { type: 'string', multiple: true },
      images: { type: 'string' },
      overwrite: { type: 'boolean' },
      compare: { type: 'boolean' },
    },
  })
  const inputs = values.input.map((path) => readInput(resolve(path)))
  if (!inputs.length) refuse('没有输入文件：用 --input 给出')
  if (values.calc && (positionals.length || values.calc.some((formula) => formula.startsWith("'"))))
    refuse(`公式要放在双引号里，其中的文字用单引号：--calc "=SUMIFS(D2:D80,A2:A80,'<>*计')"`)
  if (positionals.length > 1) refuse(`只能写一个新文件：${positionals.join('、')}。含空格的路径要加引号`)
  const [target] = positionals
  if (target) return write(resolve(target), inputs, values)
  const texts = await Promise.all(inputs.map((input) => read(input, values)))
  if (values.compare)
    return texts.length === 2 ? compareTexts(texts[0]!, texts[1]!) : refuse('--compare 要两个 --input：先旧的，后新的')
  return inputs.length === 1
    ? texts[0]!
    : texts.map((text, at) => `===== ${basename(inputs[at]!.path)}\n${text}`).join('\n\n')
}

process.stdout.on('error', (error) => {
  if (codeOf(error) !== 'EPIPE') throw error // else whoever reads has seen enough
})

try {
  process.stdout.write(`${await run()}\n`)
} catch (error) {
  process.stderr.write(`${messageOf(error)}\n`)
  process.exitCode = 1
}
