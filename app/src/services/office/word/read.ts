// The text of a Word document as Markdown, with all that a reader of the page sees: clause numbers, tracked changes,
// comments, text boxes, headers and footers.
import { extname } from 'node:path'
import type { Element, Node } from '@xmldom/xmldom'
import { chartText, markdownTable } from '../chart-text.ts'
import { type Input, type Options, openParts, type Parts, picturesLeft, refuse, savePicture } from '../format.ts'
import { closeGaps, formulaText } from '../math.ts'
import { childAt, childrenOf, isElement, mainPartOf, openPart, relationsOf } from '../xml.ts'
import { createNumbering } from './numbering.ts'
import { signOf } from './runs.ts'

/** What Word keeps for itself, older copies of a drawing, and the reading aids above Chinese characters. */
const PASSED_OVER = /^(mc:Fallback|w:(instrText|delInstrText|pPr|rPr|sdtPr|tblPr|rt))$/

const CHANGE_END = /<\/(ins|del)>$/

/**
 * A property that is there without a value is on; it takes an explicit 0, false or off to undo it.
 */
const isOn = (run: Element, name: string) => {
  const property = childAt(run, 'w:rPr', name)
  return Boolean(property) && !['0', 'false', 'off'].includes(property!.getAttribute('w:val') ?? '')
}

/**
 * Shared by the readers of all parts, so that the numbers of lists and pictures run on from one
 * part to the next.
 */
interface ReaderDeps {
  parts: Parts
  marksOf: ReturnType<typeof createNumbering>
  /** Where a picture of the file was written to, if anywhere. */
  pictureAt: (name: string) => string
  /** As if all tracked changes were accepted. */
  isFinal?: boolean
}

/** Reads one part, whose relations name its links and pictures. */
function createReader({ parts, marksOf, pictureAt, isFinal }: ReaderDeps, part: string) {
  // Relation ids are valid within their own part: the same id in a header may name something else
  // than in the body, hence a reader for each part.
  const targets = new Map(relationsOf(parts, part).map(({ id, target }) => [id, target]))
  const targetOf = (element: Element, name: string) => targets.get(element.getAttribute(name) ?? '')
  /** Text boxes, pictures and charts follow the paragraph that holds them. */
  let held: string[] = []
  /** The comments that name their words. */
  const commented = new Set<string | null>()

  function tracked(tag: 'ins' | 'del', change: Element): string {
    const text = innerText(change)
    if (isFinal) return tag === 'ins' ? text : ''
    return text && `<${tag} author="${change.getAttribute('w:author') ?? ''}">${text}</${tag}>`
  }

  /** One change is stored in pieces wherever a format changes. */
  function innerText(element: Element): string {
    // Joins a change to the one before it if both open with the same tag and author: the closing
    // tag of the first and the opening tag of the second drop out, so 合 and 同 inserted by one
    // person read as one insertion of 合同.
    let [text, lastStart] = ['', '']
    for (const added of [...element.childNodes].map(textOf).filter(Boolean)) {
      const [start = ''] = /^<(?:ins|del) author="[^"]*">/.exec(added) ?? []
      // The end is tested too, because a wrapper may open with a change and close with plain text.
      const goesOn = start && start === lastStart && CHANGE_END.test(text)
      text = goesOn ? text.replace(CHANGE_END, '') + added.slice(start.length) : text + added
      lastStart = start
    }
    return text
  }

  function textOf(node: Node): string {
    // Bare text nodes give nothing, as the elements that hold words read their whole content
    // themselves.
    if (!isElement(node) || PASSED_OVER.test(node.nodeName)) return ''
    switch (node.nodeName) {
      case 'm:t':
        return (node.textContent ?? '').replaceAll('\u200b', '') // holds the place of nothing
      // A hidden run is not entered at all, so its pictures and notes are left out with its words.
      case 'w:r': {
        const text = isOn(node, 'w:vanish') ? '' : innerText(node)
        return text && isOn(node, 'w:strike') ? `~~${text}~~` : text
      }
      case 'w:ins':
      case 'w:moveTo':
        return tracked('ins', node)
      case 'w:del':
      case 'w:moveFrom':
        return tracked('del', node)
      case 'w:footnoteReference':
        return `[^${node.getAttribute('w:id')}]`
      case 'w:endnoteReference':
        return `[^尾注${node.getAttribute('w:id')}]`
      case 'w:commentRangeStart':
        // The reference to a comment comes behind its range and would mark it a second time; one
        // without a range gets a mark of its own there.
        commented.add(node.getAttribute('w:id'))
        return `<批注${node.getAttribute('w:id')}>`
      case 'w:commentRangeEnd':
        return `</批注${node.getAttribute('w:id')}>`
      case 'w:commentReference': {
        const id = node.getAttribute('w:id')
        return commented.has(id) ? '' : `<批注${id}/>`
      }
      case 'w:hyperlink': {
        const [text, address] = [innerText(node), targetOf(node, 'r:id')]
        // A link without a relation, such as one to a place in the same document, stays plain
        // text.
        return text && address ? `[${text}](${address})` : text
      }
      case 'w:txbxContent':
        // The box has paragraphs of its own, which cannot stand inside a line; they wait in `held`
        // until the paragraph around them is done.
        held.push(...blocksOf(node).map((text) => `文本框：${text}`))
        return ''
      case 'a:blip':
      case 'v:imagedata': {
        const name = targetOf(node, node.nodeName === 'a:blip' ? 'r:embed' : 'r:id')
        if (name) held.push(pictureAt(name))
        return ''
      }
      case 'c:chart': {
        const chart = openPart(parts, targetOf(node, 'r:id'))
        if (chart) held.push(chartText(chart))
        return ''
      }
      default:
        if (node.nodeName.startsWith('m:')) {
          const parts = childrenOf(node).filter(({ nodeName }) => !nodeName.endsWith('Pr')) // without their settings
          return formulaText(node, parts.map(textOf))
        }
        // What has no sign of its own is searched further down, which is how pictures deep within
        // a drawing are found.
        return signOf(node) || innerText(node)
    }
  }

  function paragraphText(paragraph: Element): string[] {
    // Asked before the text is known to be empty: a numbered paragraph without words still moves
    // the counter, though its number is not shown.
    const { heading, label, depth = 0 } = marksOf(paragraph)
    // Text boxes bring paragraphs within paragraphs. Each one collects into a fresh list and then
    // puts the outer one back, so that what follows an inner paragraph stays with it.
    const outer = held
    held = []
    const text = closeGaps(innerText(paragraph)).trim()
    const follows = held
    held = outer
    if (!text) return follows
    // Markdown has six levels of headings and Word nine, so the deeper ones share the sixth. A
    // list item at depth 2 is set in by four spaces.
    const start = heading ? `${'#'.repeat(Math.min(heading, 6))} ` : '  '.repeat(label ? depth : 0)
    return [`${start}${label ? `${label} ` : ''}${text}`, ...follows]
  }

  function tableText(table: Element): string {
    // Columns covered by a merged cell become empty strings, which keeps the later cells of the
    // row under their own headings.
    const rows = rowsOf(table).map((row) => columnsOf(row).map((cell) => (cell ? blocksOf(cell).join('\n') : '')))
    return markdownTable(rows)
  }

  function blocksOf(parent: Element): string[] {
    return childrenOf(parent).flatMap((block) => {
      if (block.nodeName === 'w:p') return paragraphText(block)
      if (block.nodeName === 'w:tbl') return tableText(block)
      // Wrappers that are neither paragraph nor table are opened, so their blocks line up with
      // those around them.
      return PASSED_OVER.test(block.nodeName) ? [] : blocksOf(block)
    })
  }
  return blocksOf
}

/** Rows and cells may stand in a wrapper, and a cell may hold a table. */
const within = (parent: Element, name: string): Element[] =>
  childrenOf(parent).flatMap((child) =>
    child.nodeName === name
      ? child
      : /^w:(sdt|sdtContent|customXml|ins|del)$/.test(child.nodeName)
        ? within(child, name)
        : [],
  )
/**
 * The search stops at the first row it meets on each way down, so rows of a table inside a cell
 * are not taken for rows of this one.
 */
export const rowsOf = (table: Element) => within(table, 'w:tr')
const cellsOf = (row: Element) => within(row, 'w:tc')
export const paragraphsOf = (cell: Element) => within(cell, 'w:p')

/** The cell that begins in each column; null where one goes on from above, and undefined from the left. */
export const columnsOf = (row: Element): (Element | null | undefined)[] =>
  cellsOf(row).flatMap((cell) => {
    // A cell with a span of 3 gives itself and two undefined, so an index into the result is a
    // column of the grid.
    const span = Number(childAt(cell, 'w:tcPr', 'w:gridSpan')?.getAttribute('w:val') ?? 1)
    const merge = childAt(cell, 'w:tcPr', 'w:vMerge')
    // A vertical merge without a value means that the cell goes on from above; `restart` marks the
    // one that begins it.
    const goesOn = merge && merge.getAttribute('w:val') !== 'restart'
    return [goesOn ? null : cell, ...Array<undefined>(span - 1).fill(undefined)]
  })

export async function readWord(input: Input, { images, compare }: Options): Promise<string> {
  const parts = openParts(input)
  const main = mainPartOf(parts)
  const body = childAt(openPart(parts, main), 'w:body')
  if (!body) refuse(`这不是 Word 文件：${input.path}`)
  const relations = relationsOf(parts, main)
  const pictures = new Map<string, string>()
  const deps: ReaderDeps = {
    parts,
    isFinal: compare,
    marksOf: createNumbering(parts),
    pictureAt(name) {
      const bytes = parts.get(name)
      // A picture used several times keeps its first number and is saved once. The number is the
      // size of the map plus one, so the entry must be set after it is taken.
      if (!pictures.has(name) && bytes) {
        const number = pictures.size + 1
        const text = images
          ? `![图片${number}](${savePicture(input, images, `${number}${extname(name)}`, bytes)})`
          : `（图片${number}）`
        pictures.set(name, text)
      }
      return pictures.get(name) ?? ''
    },
  }

  // The body is read before all else, so its pictures and list items get the first numbers.
  const text = createReader(deps, main)(body)
  function notesOf(kind: 'footnote' | 'endnote' | 'comment', head: (note: Element) => string): string[] {
    const name = relations.find(({ type }) => type === `${kind}s`)?.target
    const blocksOf = createReader(deps, name ?? '')
    return childrenOf(openPart(parts, name), `w:${kind}`)
      .filter((note) => !note.getAttribute('w:type')) // the lines above the notes
      .map((note) => `${head(note)}${blocksOf(note).join(' ')}`)
  }
  const margins = ['header', 'footer'].flatMap((kind) => {
    // Sections often have headers of their own with the same words, and the set below keeps one of
    // each. Texts without any letter, such as a bare page number, are dropped.
    const texts = relations.flatMap(({ type, target }) => {
      const root = type === kind && openPart(parts, target)
      return root ? createReader(deps, target)(root).join(' ') : []
    })
    return [...new Set(texts)]
      .filter((each) => /\p{L}/u.test(each))
      .map((each) => `${kind === 'header' ? '页眉' : '页脚'}：${each}`)
  })
  // The order counts: notes are read while this list is built and may add pictures, so the number
  // of pictures left is asked for last.
  const all = [
    ...text,
    ...notesOf('footnote', (note) => `[^${note.getAttribute('w:id')}]: `),
    ...notesOf('endnote', (note) => `[^尾注${note.getAttribute('w:id')}]: `),
    ...notesOf('comment', (note) => `批注${note.getAttribute('w:id')}（${note.getAttribute('w:author')}）：`),
    ...margins,
    ...picturesLeft(images ? 0 : pictures.size),
  ]
  return all.join('\n\n') || '（没有文字）'
}
