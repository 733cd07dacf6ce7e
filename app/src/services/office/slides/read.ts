// The text of a presentation as Markdown: each slide with its tables, charts, pictures and the speaker's notes.
import { extname } from 'node:path'
import type { Element } from '@xmldom/xmldom'
import { chartText, markdownTable } from '../chart-text.ts'
import {
  type Input,
  type Options,
  openParts,
  type Parts,
  picturesLeft,
  refuse,
  refuseDamaged,
  savePicture,
} from '../format.ts'
import { childAt, childrenOf, elementsIn, mainPartOf, openPart, relationsOf } from '../xml.ts'

/** The parts of the slides, in the order in which they are shown. */
function slideParts(parts: Parts, { path }: Input): string[] {
  const main = mainPartOf(parts)
  const presentation = openPart(parts, main) ?? refuseDamaged(path)
  // The presentation lists its slides by relation id, and that list sets the order; the names of
  // the parts may follow another.
  const relations = new Map(relationsOf(parts, main).map(({ id, target }) => [id, target]))
  const slides = elementsIn(presentation, 'p:sldId')
  if (!slides.length) refuse(`里面没有幻灯片：${path}`)
  // An id without a relation yields an empty list, which `flatMap` drops.
  return slides.flatMap((slide) => relations.get(slide.getAttribute('r:id') ?? '') ?? [])
}

/** A paragraph keeps its text in runs, and begins a new one in the middle of a word. */
export const textParts = (paragraph: Element) =>
  elementsIn(paragraph, '*').filter(({ nodeName }) => nodeName === 'a:t' || nodeName === 'a:br')

/**
 * Joins the runs without a space, since one word may be spread over several; a break becomes a new
 * line.
 */
export const runText = (paragraph: Element): string =>
  textParts(paragraph)
    .map((part) => (part.nodeName === 'a:br' ? '\n' : part.textContent))
    .join('')

const paragraphs = (body: Element) => elementsIn(body, 'a:p').filter((paragraph) => runText(paragraph).trim())

/**
 * The pattern takes `title`, `ctrTitle` and `subTitle`, so a subtitle goes into the heading of the
 * page too. Shapes that are no placeholder don't match.
 */
const isTitle = (shape: Element) => /title$/i.test(elementsIn(shape, 'p:ph')[0]?.getAttribute('type') ?? '')
/** What stands on every slide. */
const isFurniture = (shape: Element) =>
  /^(sldNum|dt|ftr|hdr|sldImg)$/.test(elementsIn(shape, 'p:ph')[0]?.getAttribute('type') ?? '')

/** Several paragraphs are mostly a list, whether the text says so or the layout. */
function linesOf(text: Element): string {
  const lines = paragraphs(text)
  if (lines.length < 2) return lines.map(runText).join('')
  // Levels count from zero, and a paragraph without one is at the top. Level 1 is indented by two
  // spaces.
  const levelOf = (line: Element) => Number(childAt(line, 'a:pPr')?.getAttribute('lvl') ?? 0)
  return lines.map((line) => `${'  '.repeat(levelOf(line))}- ${runText(line)}`).join('\n')
}

/**
 * Paragraphs of a cell are joined by line breaks, and blank ones are left out.
 */
const tableText = (table: Element) =>
  markdownTable(
    elementsIn(table, 'a:tr').map((row) =>
      childrenOf(row, 'a:tc').map((cell) => paragraphs(cell).map(runText).join('\n')),
    ),
  )

export function readSlides(input: Input, { images }: Options): string {
  const parts = openParts(input)
  // From the name of a part to the link for it, shared by all slides: a logo on five of them is
  // saved once. Numbers follow the order of first use, such as 1.png and 2.jpeg. Without a place
  // for images the entries still serve for counting.
  const pictures = new Map<string, string>()

  function pictureText(name: string, description: string | null): string {
    const bytes = parts.get(name)
    if (!bytes) return ''
    if (!pictures.has(name))
      pictures.set(name, images ? savePicture(input, images, `${pictures.size + 1}${extname(name)}`, bytes) : '')
    return `![${description || '图片'}](${pictures.get(name)})`
  }

  function slideText(name: string, at: number): string {
    const slide = openPart(parts, name) ?? refuseDamaged(input.path)
    // A fallback repeats the content beside it in a simpler form, so it is removed before anything
    // is read; otherwise both would appear.
    for (const copy of elementsIn(slide, 'mc:Fallback')) copy.parentNode!.removeChild(copy)
    const relations = relationsOf(parts, name)
    const targetOf = (element: Element | undefined, attribute: string) =>
      relations.find(({ id }) => id === element?.getAttribute(attribute))?.target
    const notes = openPart(parts, relations.find(({ type }) => type === 'notesSlide')?.target)

    // Called for every element of the slide, at any depth, so shapes within groups are found as
    // well. Elements of other kinds give an empty text, which is filtered out at the end.
    function textOf(shape: Element): string {
      if (shape.nodeName === 'p:sp') return isTitle(shape) || isFurniture(shape) ? '' : linesOf(shape)
      if (shape.nodeName === 'p:pic')
        return pictureText(
          targetOf(elementsIn(shape, 'a:blip')[0], 'r:embed') ?? '',
          elementsIn(shape, 'p:cNvPr')[0]!.getAttribute('descr'),
        )
      if (shape.nodeName !== 'p:graphicFrame') return ''
      // A frame holds a table itself but only refers to a chart or a diagram, whose text is in a
      // part of its own.
      const table = elementsIn(shape, 'a:tbl')[0]
      if (table) return tableText(table)
      const chart = openPart(parts, targetOf(elementsIn(shape, 'c:chart')[0], 'r:id'))
      if (chart) return chartText(chart)
      const diagram = openPart(parts, targetOf(elementsIn(shape, 'dgm:relIds')[0], 'r:dm'))
      return diagram ? linesOf(diagram) : ''
    }

    // Titles are gathered here for the heading, which is why `textOf` leaves them out.
    const title = elementsIn(slide, 'p:sp').filter(isTitle).flatMap(paragraphs).map(runText).join(' ')
    const hidden = slide.getAttribute('show') === '0' ? '（隐藏）' : ''
    // Notes pages also carry an image of the slide and its number, which count as furniture.
    const spoken = elementsIn(notes, 'p:sp')
      .filter((shape) => !isFurniture(shape))
      .map(linesOf)
      .join('\n')
      .trim()
    const comments = relations
      .filter(({ type }) => type === 'comments')
      .flatMap(({ target }) => childrenOf(openPart(parts, target)!))
      .map(({ textContent }) => `批注：${textContent!.trim()}`)
    return [
      `## 第 ${at + 1} 页${hidden}${title && `：${title}`}`,
      ...elementsIn(slide, '*').map(textOf),
      spoken && `备注：${spoken}`,
      ...comments,
    ]
      .filter(Boolean)
      .join('\n\n')
  }

  // The slides are read before `pictures.size` is evaluated, so the count is complete by then.
  // Hidden slides are numbered along with the rest.
  return [...slideParts(parts, input).map(slideText), ...picturesLeft(images ? 0 : pictures.size)].join('\n\n')
}
