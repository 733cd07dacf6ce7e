// What changed between two documents: the places, with the words that went and came.
import { findCommonLines } from '../files/common-lines.ts'

/**
 * A clause that was put in changes the numbers of all behind it. A sentence about clause 3 begins like one, without a
 * space, and what is paid or due like clause 3.5.
 */
const NUMBER =
  /^[\s#>-]*(第[\d一二三四五六七八九十百零]+[条章节款]\s+|\d{1,2}([.．]\d{1,2})+(?!\s*[\d.．a-z%％万亿千百元倍折米吨个台人次年月日天前后至到起~-])\s*|[(（]?[\d一二三四五六七八九十]+[)）.．、](?!\d)\s*)?/
/** Where they end, a printed page has nothing but space. */
const TABLE_HEAD = /^\|( --- \|)+$/gm
/** What a reader says of pictures of text, which nobody has compared. */
const SCANNED = /^第 [\d、]+ 页几乎没有文字.*$/gm
const NEAR_CHARS = 60
/** Below it, two texts are no versions of each other. */
const MIN_SHARE = 0.4

interface Edit<T> {
  removed: T[]
  added: T[]
  /** What follows, unchanged, as the second list has it. */
  kept: T[]
}

function editsOf<T>(before: T[], after: T[], keyOf: (item: T) => string): Edit<T>[] {
  const edits: Edit<T>[] = []
  let [fromBefore, fromAfter] = [0, 0]
  const common = findCommonLines(before.map(keyOf), after.map(keyOf))
  for (const [inBefore, inAfter] of [...common, [before.length, after.length] as const]) {
    const edit = { removed: before.slice(fromBefore, inBefore), added: after.slice(fromAfter, inAfter), kept: [] }
    if (edit.removed.length || edit.added.length || !edits.length) edits.push(edit)
    if (inAfter < after.length) edits.at(-1)!.kept.push(after[inAfter]!)
    fromBefore = inBefore + 1
    fromAfter = inAfter + 1
  }
  return edits
}

const wrap = (tag: string, text: string) => text && `<${tag}>${text}</${tag}>`

function markWords(before: string, after: string): string {
  const words = (text: string) => text.match(/(\d[\d,.]*|[a-z]+|\S)\s*/giu) ?? []
  const edits = editsOf(words(before), words(after), (word) => word.trim())
  const kept = edits.flatMap((edit) => edit.kept).join('').length
  if (kept < MIN_SHARE * Math.max(before.length, after.length))
    return [wrap('del', before), wrap('ins', after)].filter(Boolean).join('\n')
  return edits
    .map(({ removed, added, kept }) => wrap('del', removed.join('')) + wrap('ins', added.join('')) + kept.join(''))
    .join('')
}

export function compareTexts(before: string, after: string): string {
  const haveTables = [before, after].every((text) => text.search(TABLE_HEAD) >= 0)
  const [old, present] = [before, after].map((text) =>
    (haveTables ? text : text.replace(TABLE_HEAD, '').replaceAll('|', ' '))
      .replace(SCANNED, '')
      .split('\n')
      .filter((line) => line.trim()),
  )
  const scanned = [before, after].flatMap((text, at) =>
    (text.match(SCANNED) ?? []).map((pages) => `${at ? '后' : '前'}一个文件没有比较完：${pages}`),
  )
  // PDF files have room between Chinese and numbers, or none, as the program liked that wrote them.
  const edits = editsOf(old!, present!, (line) => line.replace(NUMBER, '').replace(/\s/g, ''))
  const changes = edits.flatMap(({ removed, added }, at) => {
    if (!removed.length && !added.length) return []
    const near = edits[at - 1]?.kept.at(-1)?.slice(0, NEAR_CHARS)
    return `【${near ? `在“${near}”之后` : '开头'}】\n${markWords(removed.join('\n'), added.join('\n'))}`
  })
  const result = changes.length
    ? `有 ${changes.length} 处不同。<del> 只在前一个文件里，<ins> 只在后一个文件里：`
    : `两个文件${scanned.length ? '其余' : ''}的文字相同（自动编号除外）`
  return [...scanned, result, ...changes].join('\n\n')
}
