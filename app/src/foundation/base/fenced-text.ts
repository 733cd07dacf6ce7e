// Markdown code: text of others in a block that it cannot end, and changes to a text that leave its code alone.

/** The fence is longer than any run of backticks in the text. */
export function fenced(text: string, language = ''): string {
  const longestRun = Math.max(0, ...(text.match(/`{3,}/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(Math.max(3, longestRun + 1))
  return `${fence}${language}\n${text}\n${fence}`
}

const MARK = '\ue000'
/** A fenced block, also one that has not ended yet, and a span within a line, which may begin like a fence. */
const CODE_RE =
  /(?<![^\n])[ \t>]*(`{3,}(?=[^`\n]*(?:\n|$))|~{3,}).*?(?:\n[ \t>]*\1[`~]*[ \t]*(?=[\r\n]|$)|$)|(?<!`)(`+)(?!`)[^`\n]+\2(?!`)|\ue000/gs

/** Blank where its code was, with every other character in its place. */
export const withoutCode = (text: string) =>
  text.includes('`') || text.includes('~~~') ? text.replace(CODE_RE, (code) => ' '.repeat(code.length)) : text

/** `change` sees the text without its code, which returns to its places unless they are gone. */
export function changeOutsideCode(text: string, change: (prose: string) => string): string {
  if (!text.includes('`') && !text.includes('~~~')) return change(text)
  const kept: string[] = []
  const prose = text.replace(CODE_RE, (code) => `${MARK}${kept.push(code) - 1}${MARK}`)
  return change(prose).replace(/\ue000(\d+)\ue000/g, (_mark, at: string) => kept[Number(at)] ?? '')
}

/** Ends the block in which a text breaks off, so that what follows stands outside. */
export function closeFence(text: string): string {
  let open = ''
  for (const [, fence = '', rest = ''] of text.matchAll(/^[ \t>]*(`{3,}(?=[^`\n]*$)|~{3,})([^\n]*)$/gm)) {
    if (!open) open = fence
    else if (fence.startsWith(open) && !rest.trim()) open = ''
  }
  return open ? `${text}\n${open}` : text
}
