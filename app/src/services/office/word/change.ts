// Changes an existing Word document. Only the words concerned are touched: everything else in the file stays as it is.
import type { Element } from '@xmldom/xmldom'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { findCommonLines } from '../../files/common-lines.ts'
import { checkCount, startsOf } from '../find-words.ts'
import { type Input, type Options, openParts, type Parts, packParts, readJson, refuse } from '../format.ts'
import {
  childAt,
  childrenOf,
  closest,
  elementsIn,
  ensureChild,
  insertAfter,
  mainPartOf,
  make,
  openPart,
  relationsOf,
  remove,
  savePart,
} from '../xml.ts'
import { createNumbering } from './numbering.ts'
import { columnsOf, paragraphsOf, rowsOf } from './read.ts'
import {
  createRun,
  mainRunOf,
  mark,
  paragraphText,
  replaceText,
  strikeOutAll,
  strikeOutFormulas,
  type Tracked,
  wrap,
} from './runs.ts'

/** One of `find`, `delete`, `after`, `before` and `row` names the place by a text that stands there. */
interface Change {
  find?: string
  replace?: string
  /** Wherever it stands; without it once. */
  all?: boolean
  delete?: string
  after?: string
  before?: string
  row?: string
  /** Paragraphs, or with `row` the cells of new rows below it. */
  insert?: string | (string | string[])[]
  /** Texts of the paragraphs whose form the new ones take, one for each; else it is that of the place. */
  like?: string | string[]
  /** The cells of the row; null leaves one as it is. */
  fill?: (string | null)[]
}

interface ChangeFile {
  /** In whose name the changes are tracked. */
  track?: string
  changes: Change[]
}

function readChanges(source: Input): ChangeFile {
  // With every digit: an amount may end in 0, and the number of an account is longer than a number can be.
  const read = readJson(source, (_, value, { source }) => (typeof value === 'number' ? source : value))
  return Array.isArray(read) ? { changes: read } : (read as ChangeFile)
}

interface Place {
  paragraph: Element
  start: number
  /** What repeats a text of the document: its table of contents, and the copy of a text box for older programs. */
  isCopy: boolean
}

/** The texts of the document, by the parts that hold them. */
function openTexts(parts: Parts) {
  const main = mainPartOf(parts)
  const others = relationsOf(parts, main).filter(({ type }) => /^(header|footer|footnotes|endnotes)$/.test(type))
  const names = [main, ...others.map(({ target }) => target)].filter((name) => parts.has(name))
  const roots = new Map(names.map((name) => [name, openPart(parts, name)!]))
  const marksOf = createNumbering(parts)
  const isCopy = (paragraph: Element) =>
    Boolean(closest(paragraph, 'mc:Fallback')) || /^toc \d/i.test(marksOf(paragraph).style)

  const allParagraphs = () => [...roots.values()].flatMap((root) => elementsIn(root, 'w:p'))
  const oldTexts = new Map(allParagraphs().map((paragraph) => [paragraph, paragraphText(paragraph)]))
  const touched = new Set<string>()

  function find(text: string): Place[] {
    const places = [...roots].flatMap(([name, root]) =>
      elementsIn(root, 'w:p').flatMap((paragraph) =>
        startsOf(paragraphText(paragraph), text).map((start) => {
          touched.add(name)
          return { paragraph, start, isCopy: isCopy(paragraph) }
        }),
      ),
    )
    if (places.length) return places
    refuse(
      `没有找到“${text}”。要和读出的文字一字不差，在一个段落之内，不含自动编号和 <…>、[^…] 标记；前面的改动换掉的字，照新的写`,
    )
  }

  function findParagraph(text: string): Element {
    const paragraphs = [...new Set(find(text).flatMap(({ paragraph, isCopy }) => (isCopy ? [] : paragraph)))]
    const isAll = (paragraph: Element) => paragraphText(paragraph).trim().length === text.trim().length
    const [found, ...others] = paragraphs.length > 1 ? paragraphs.filter(isAll) : paragraphs
    return found && !others.length ? found : refuse(`有 ${paragraphs.length} 段含“${text}”。多写几个字，让它只指一段`)
  }

  return {
    find,
    findParagraph,
    isHeading: (paragraph: Element) => Boolean(marksOf(paragraph).heading),
    /** Whoever copies a list as it was read copies the numbers too, which Word writes there by itself. */
    dropNumbers(tracked: Tracked) {
      const marksOf = createNumbering(parts)
      for (const paragraph of allParagraphs()) {
        const { label } = marksOf(paragraph)
        if (label && paragraphText(paragraph).startsWith(`${label} `) && !oldTexts.get(paragraph)?.startsWith(label))
          replaceText(paragraph, 0, label.length + 1, '', tracked)
      }
    },
    save() {
      for (const name of touched) savePart(parts, name, roots.get(name)!)
    },
  }
}

function replaceWords(places: Place[], { find = '', replace, all }: Change, tracked: Tracked) {
  const count = places.filter(({ isCopy }) => !isCopy).length
  if (replace === undefined) refuse(`“${find}”要换成什么？加上 "replace"`)
  checkCount(find, count, all)
  // From the end, so that the places before it stay where they are.
  for (const { paragraph, start } of places.reverse())
    replaceText(paragraph, start, start + find.length, replace, tracked)
}

/** Word tracks a paragraph by its end. */
function markEnd(paragraph: Element, name: 'w:ins' | 'w:del', tracked: NonNullable<Tracked>) {
  const format = ensureChild(paragraph, 'w:pPr', childrenOf(paragraph)[0])
  const end = ensureChild(format, 'w:rPr', childAt(format, 'w:sectPr') ?? childAt(format, 'w:pPrChange'))
  const addition = childAt(end, 'w:ins')
  end.insertBefore(mark(paragraph, name, tracked), addition ? addition.nextSibling : end.firstChild)
}

/** Tracked by the end of the paragraph above, if that is given: the last end in a cell can't be taken back. */
function createParagraph(model: Element, text: string, tracked: Tracked, above?: Element): Element {
  const paragraph = make(model, 'w:p')
  const format = childAt(model, 'w:pPr')?.cloneNode(true) as Element | undefined
  if (format) {
    for (const name of ['w:sectPr', 'w:pPrChange', 'w:pageBreakBefore']) remove(childAt(format, name))
    for (const name of ['w:ins', 'w:del']) remove(childAt(format, 'w:rPr', name))
    paragraph.appendChild(format)
  }
  const run = createRun(paragraph, mainRunOf(model), text)
  paragraph.appendChild(run)
  if (tracked) {
    wrap(run, 'w:ins', tracked)
    markEnd(above && !childAt(above, 'w:pPr', 'w:rPr', 'w:ins') ? above : paragraph, 'w:ins', tracked)
  }
  return paragraph
}

/** A paragraph that fills a field alone has the next one beside the field. */
function placeOf(paragraph: Element): Element {
  const parent = paragraph.parentNode as Element
  const isAlone = parent.nodeName === 'w:sdtContent' && childrenOf(parent).length === 1
  return isAlone ? placeOf(parent.parentNode as Element) : paragraph
}

const RANGE_END = /^w:(bookmark|commentRange|perm)(Start|End)$/

const rangeOf = (end: Element) => end.nodeName.replace(/(Start|End)$/, '') + end.getAttribute('w:id')

function deleteParagraph(paragraph: Element, tracked: Tracked) {
  strikeOutAll(paragraph, tracked)
  if (tracked) return markEnd(paragraph, 'w:del', tracked)
  const siblings = childrenOf(paragraph.parentNode as Element, 'w:p')
  const at = siblings.indexOf(paragraph)
  const heir = siblings[at + 1] ?? siblings[at - 1]
  // A cell needs a paragraph, the format of a section hangs on its last one, and a table of contents may end in it.
  if (!heir || elementsIn(paragraph, 'w:fldChar').length || childAt(paragraph, 'w:pPr', 'w:sectPr')) return
  const format = childAt(heir, 'w:pPr')
  const place = heir === siblings[at + 1] ? (format ? format.nextSibling : heir.firstChild) : null
  // A range that lies wholly in it goes with it.
  const ends = elementsIn(paragraph, '*').filter(({ nodeName }) => RANGE_END.test(nodeName))
  for (const [end, other] of Map.groupBy(ends, rangeOf).values()) if (!other) heir.insertBefore(end!, place)
  remove(paragraph)
}

const cellText = (cell: Element) => paragraphsOf(cell).map(paragraphText).join('').trim()

/** A line of a form keeps it when it is filled in. */
const firstWord = (line: string) => /\p{L}+/u.exec(line)?.[0] ?? line.trim()

/** Without blanks, and without the addresses that reading puts behind links. */
const bare = (line: string) => line.replace(/\[(.*?)\]\(\S*?\)|\s/g, '$1')

/**
 * The cell says what the text does. What that repeats stays, a line that begins like an old one takes its place, and the
 * others those of the texts in between. Answers with what a cell of several lines no longer says.
 */
function fillCell(cell: Element, text: string, tracked: Tracked): string[] {
  const paragraphs = paragraphsOf(cell).filter((paragraph) => !childAt(paragraph, 'w:pPr', 'w:rPr', 'w:del'))
  const first = paragraphs[0] ?? refuse(`这一格里不是文字，填不了“${text}”`)
  for (const paragraph of paragraphs) strikeOutFormulas(paragraph, tracked)
  const old = paragraphs.map(paragraphText)
  const lines = text.trimEnd().split('\n')
  let above: Element | undefined

  function write(line: string, paragraph: Element | undefined) {
    if (paragraph) {
      const before = paragraphText(paragraph)
      // Reading shows no blanks at the start, by which many a form moves a signature to the right.
      const start = firstWord(line) === firstWord(before) ? before.search(/\S|$/) : 0
      if (old.length === 1 || bare(line) !== bare(before))
        replaceText(paragraph, start, before.length, start ? line.trimStart() : line, tracked)
    } else {
      paragraph = createParagraph(above ?? first, line, tracked, above)
      if (above) insertAfter(paragraph, placeOf(above))
      else first.parentNode!.insertBefore(paragraph, first)
    }
    above = paragraph
  }

  const repeated = new Set(old.map(bare)).intersection(new Set(lines.map(bare)))
  const keyOf = (line: string) => (repeated.has(bare(line)) ? bare(line) : firstWord(line))
  const common = findCommonLines(old.map(keyOf), lines.map(keyOf))
  let [place, at] = [0, 0]
  for (const [nextPlace, next] of [...common, [old.length, lines.length] as const]) {
    const between = paragraphs.slice(place, nextPlace)
    const texts = between.filter((paragraph) => paragraphText(paragraph).trim())
    // Empty lines at the top or below a heading are there to write in. Below a new text they are room, and a list goes on.
    const isRoom = texts.length || (above && !old.includes(paragraphText(above)))
    const free = isRoom ? texts : between
    for (const line of lines.slice(at, next)) write(line, free.shift())
    for (const paragraph of texts) {
      const hasPicture = elementsIn(paragraph, '*').some(({ nodeName }) => /^w:(drawing|pict|object)$/.test(nodeName))
      if (hasPicture) replaceText(paragraph, 0, paragraphText(paragraph).length, '', tracked)
      else deleteParagraph(paragraph, tracked)
    }
    if (next < lines.length) write(lines[next]!, paragraphs[nextPlace])
    place = nextPlace + 1
    at = next + 1
  }
  const isGone = (line: string) => line.match(/[\p{L}\p{N}]+/gu)?.some((word) => !text.includes(word))
  return old.length > 1 ? old.filter(isGone).map((line) => line.trim().slice(0, 30)) : []
}

function fillRow(row: Element, texts: (string | null)[], tracked: Tracked): string[] {
  const columns = columnsOf(row)
  const wrong = texts.findIndex((text, at) => text && !columns[at])
  if (wrong >= 0) {
    const places = columns.flatMap((each, at) => (each ? `第 ${at + 1} 格 ${cellText(each).slice(0, 20)}`.trim() : []))
    refuse(
      `“${texts[wrong]}”不能写在第 ${wrong + 1} 格。这一行只有：${places.join('、')}，其余的和它们合并了。不写的格给 null`,
    )
  }
  return texts.flatMap((text, at) => (columns[at] && text !== null ? fillCell(columns[at], String(text), tracked) : []))
}

const ONLY_THERE =
  /^(w:(del|moveFrom|tblHeader|commentReference|footnoteReference|drawing|pict|object|tbl)|m:oMath(Para)?)$/

/** In the format of the row above it. */
function createRow(model: Element, texts: (string | null)[], tracked: Tracked): Element {
  const row = model.cloneNode(true) as Element
  for (const element of elementsIn(row, '*')) {
    if (ONLY_THERE.test(element.nodeName) || RANGE_END.test(element.nodeName)) remove(element)
    if (element.nodeName === 'w:vMerge') element.setAttribute('w:val', 'restart')
    for (const id of ['w14:paraId', 'w14:textId']) element.removeAttribute(id)
  }
  const spare = columnsOf(row).flatMap((cell) => (cell ? paragraphsOf(cell).slice(1) : []))
  for (const paragraph of spare) deleteParagraph(paragraph, undefined)
  const empty = columnsOf(row).map(() => '')
  const filled = texts.map((text) => text ?? '')
  fillRow(row, Object.assign(empty, filled), undefined)
  // Without a text, a merged cell goes on below.
  for (const merge of elementsIn(row, 'w:vMerge'))
    if (!cellText(closest(merge, 'w:tc')!)) merge.removeAttribute('w:val')
  if (!tracked) return row
  const format = ensureChild(row, 'w:trPr', childrenOf(row, 'w:tc')[0])
  format.appendChild(mark(row, 'w:ins', tracked))
  for (const run of elementsIn(row, 'w:r')) if (!closest(run, 'w:ins')) wrap(run, 'w:ins', tracked)
  return row
}

/** Those below a row that a form keeps for the texts: empty, but for their numbers. */
function readyRows(below: Element[], texts: (string | null)[][]): Element[] {
  const end = below.findIndex((row, at) => {
    const isReady = columnsOf(row).every((cell, column) => {
      const text = texts[at]![column]
      if (cell === undefined) return !text
      const old = cell && cellText(cell)
      return !old || (!column && (text ? text === old : /^\d+$/.test(old)))
    })
    return !isReady || elementsIn(row, '*').some(({ nodeName }) => ONLY_THERE.test(nodeName))
  })
  return end < 0 ? below : below.slice(0, end)
}

function changeRow(row: Element, change: Change, tracked: Tracked): string[] {
  const { insert, fill } = change
  if (fill) return fillRow(row, fill, tracked)
  if (!Array.isArray(insert)) refuse('"row" 要配 "fill": ["…"]（填这一行）或 "insert": [["…"]]（在下面加行）')
  const given = insert.every(Array.isArray) ? (insert as string[][]) : [insert as string[]]
  const rows = given.map((texts) => texts.map((text) => text || null))
  const all = rowsOf(closest(row, 'w:tbl')!)
  const below = all.slice(all.indexOf(row) + 1)
  const ready = readyRows(below.slice(0, rows.length), rows)
  // A new text would cut a cell that goes on below, such as a heading over two rows.
  const isCut = !ready.length && below[0] && columnsOf(below[0]).some((cell, at) => cell === null && rows[0]![at])
  if (isCut) return changeRow(below[0]!, change, tracked)
  const last = ready.at(-1) ?? row
  for (const texts of rows.slice(ready.length).reverse()) insertAfter(createRow(last, texts, tracked), last)
  return ready.flatMap((each, at) => fillRow(each, rows[at]!, tracked))
}

export async function changeWord(file: Input, sources: Input[], { remarks }: Options): Promise<Uint8Array> {
  const read = sources.map(readChanges)
  const author = read.map(({ track }) => track).find(Boolean)
  const tracked = author ? { author, date: `${new Date().toISOString().slice(0, 19)}Z` } : undefined
  const parts = openParts(file)
  const { find, findParagraph, isHeading, dropNumbers, save } = openTexts(parts)
  const gone: string[] = []

  function apply(change: Change) {
    const { find: words, delete: unwanted, row, insert, like } = change
    const neighbour = change.after ?? change.before
    const named = [words, change.replace, unwanted, row, neighbour, ...[like].flat()]
    if (named.some((text) => text !== undefined && typeof text !== 'string'))
      refuse(`看不懂这个改动：${JSON.stringify(change)}`)
    if (words !== undefined) return replaceWords(find(words), change, tracked)
    if (unwanted !== undefined) return deleteParagraph(findParagraph(unwanted), tracked)
    if (row !== undefined) {
      const place = closest(findParagraph(row), 'w:tr') ?? refuse(`“${row}”不在表格里`)
      return gone.push(...changeRow(place, change, tracked))
    }
    if (neighbour === undefined || !insert) refuse(`看不懂这个改动：${JSON.stringify(change)}`)
    const model = findParagraph(neighbour)
    const texts = [insert].flat(2).flatMap((text) => text.split('\n'))
    const models = like === undefined ? texts.map(() => model) : [like].flat().map(findParagraph)
    if (models.length !== texts.length || (like === undefined && isHeading(model)))
      refuse(
        `在“${neighbour}”旁边加的 ${texts.length} 段各照哪一段的样子？加上 "like"，一段写一处那里已有的字，如 ["某个标题", "某段正文"]`,
      )
    const added = texts.map((text, at) => createParagraph(models[at]!, text, tracked))
    const place = placeOf(model)
    if (change.after === undefined) for (const paragraph of added) place.parentNode!.insertBefore(paragraph, place)
    else for (const paragraph of added.reverse()) insertAfter(paragraph, place)
  }

  const changes = read.flatMap((each) => each.changes ?? [])
  if (!changes.length) refuse('没有给出改动。再用一个 --input 给一个 JSON 文件：[{"find": "原文", "replace": "新文"}]')
  const problems = changes.flatMap((change) => {
    try {
      apply(change)
      return []
    } catch (error) {
      return messageOf(error)
    }
  })
  if (problems.length) refuse(`没有写文件，因为：\n${problems.join('\n')}`)
  dropNumbers(tracked)
  if (gone.length) remarks?.push(`填过的格里不再有：“${gone.join('”、“')}”。要留的连同新内容再填一次`)
  save()
  return packParts(parts)
}
