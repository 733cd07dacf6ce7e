// Replaces words on the slides of an existing presentation. Everything else in the file stays as it is.
import type { Element } from '@xmldom/xmldom'
import { fieldsOf, listOf } from '../../../foundation/base/unknown-value.ts'
import { checkCount, sameEnds, startsOf } from '../find-words.ts'
import { type Input, openParts, packParts, readJson, refuse } from '../format.ts'
import { elementsIn, openPart, savePart } from '../xml.ts'
import { runText, textParts } from './read.ts'

/** What slides show of their layout changes with everything else, or when no slide has the words itself. */
const LAYERS = [/^ppt\/(slides|notesSlides|charts)\/[^/]+\.xml$/, /^ppt\/(slideLayouts|slideMasters)\/[^/]+\.xml$/]

interface Place {
  part: string
  paragraph: Element
  start: number
}

const placesIn = (part: string, root: Element, words: string): Place[] =>
  elementsIn(root, 'a:p').flatMap((paragraph) =>
    startsOf(runText(paragraph), words).map((start) => ({ part, paragraph, start })),
  )

/** Only what differs, so that a bold number stays bold. */
function replaceAt({ paragraph, start: first }: Place, old: string, words: string) {
  const [same, tail] = old.includes('\n') ? [0, 0] : sameEnds(old, words) // a line break holds no text
  const start = first + Math.min(same, old.length - 1) // what is only added goes with the character before it
  const end = Math.max(start + 1, first + old.length - tail)
  let added = words.slice(start - first, words.length - (first + old.length - end))
  let at = 0
  for (const part of textParts(paragraph)) {
    const isBreak = part.nodeName === 'a:br'
    const text = isBreak ? '\n' : part.textContent!
    const [from, to] = [Math.max(0, start - at), Math.min(text.length, end - at)]
    at += text.length
    if (from >= to) continue
    if (isBreak) part.parentNode!.removeChild(part)
    else {
      part.textContent = text.slice(0, from) + added + text.slice(to)
      added = ''
    }
  }
}

export async function changeSlides(file: Input, sources: Input[]): Promise<Uint8Array> {
  const parts = openParts(file)
  const layers = LAYERS.map((layer) =>
    [...parts.keys()].filter((name) => layer.test(name)).map((name) => ({ name, root: openPart(parts, name)! })),
  )
  const changes = sources.flatMap((source) => listOf(readJson(source)))
  if (!changes.length) refuse('没有改动：再用一个 --input 给一个 JSON 文件：[{"find": "原文", "replace": "新文"}]')
  const changed = new Set<string>()
  for (const change of changes) {
    const { find, replace, all } = fieldsOf(change)
    if (typeof find !== 'string' || !find.trim() || typeof replace !== 'string' || replace.includes('\n'))
      refuse(`看不懂这个改动：${JSON.stringify(change)}。写成 {"find": "原文", "replace": "新文"}，不换行`)
    const found = layers.map((layer) => layer.flatMap(({ name, root }) => placesIn(name, root, find)))
    const places = all ? found.flat() : (found.find(({ length }) => length) ?? [])
    if (!places.length) {
      const data = layers.flat().flatMap(({ root }) => elementsIn(root, 'c:v'))
      refuse(
        data.some(({ textContent }) => textContent!.includes(find))
          ? `“${find}”是图表的数据，这里改不了。请用户在 PowerPoint 或 WPS 里改：右键图表，“编辑数据”`
          : `没有找到“${find}”。要和读出的文字一字不差，在一个段落之内`,
      )
    }
    checkCount(find, places.length, all)
    // From the end, so that the places before it stay where they are.
    for (const place of places.reverse()) {
      replaceAt(place, find, replace)
      changed.add(place.part)
    }
  }
  for (const { name, root } of layers.flat()) if (changed.has(name)) savePart(parts, name, root)
  return packParts(parts)
}
