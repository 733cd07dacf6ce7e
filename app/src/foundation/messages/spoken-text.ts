// What is read aloud of a reply, cut into sentences and into chunks for synthesis. Synthesis slows steeply with length,
// so a chunk is one or two sentences: the first sounds within seconds, and the next is made while it plays.

const TTS_CHUNK_TARGET = 90
const TTS_CHUNK_MAX = 180
/** Without the ASCII full stop, so that numbers and file names are never cut. */
const TTS_CHUNK_BREAK = '。！？!?；;\n'
const SENTENCE = new RegExp(`[^${TTS_CHUNK_BREAK}]*[${TTS_CHUNK_BREAK}]|[^${TTS_CHUNK_BREAK}]+`, 'g')

/** A half-open interval of the text that it was cut from. */
export interface TextSpan {
  start: number
  end: number
}

export interface TtsChunk {
  text: string
  sentences: [TextSpan, ...TextSpan[]]
}

export const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n')

/** Half a character would make a speech service fail, or produce noise. */
export const headOfText = (text: string, maxChars: number) => text.slice(0, maxChars).replace(/[\ud800-\udbff]$/, '')

/** Drops what must not be spoken, and never rewords. */
export const ttsSpeakableText = (markdown: string) =>
  markdown
    .replace(/```.*?```|~~~.*?~~~/gs, ' ')
    .replace(/`([^`]*)`/g, '$1')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[*_~]{1,3}([^*_~]+)[*_~]{1,3}/g, '$1')
    .replace(/^\s{0,3}#{1,6}\s+/gm, '')
    .replace(/^\s{0,3}>\s?/gm, '')
    .replace(/^\s{0,3}[-*+]\s+/gm, '')
    .replace(/^[\s:|-]{3,}$|\|/gm, ' ')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()

function ttsSentenceSpans(source: string) {
  return [...source.matchAll(SENTENCE)].flatMap(({ 0: found, index }) => {
    const text = found.trim()
    const start = index + found.length - found.trimStart().length
    return text ? [{ text, start, end: start + text.length }] : []
  })
}

/** The offsets count in the text with line feeds. Every piece of an overlong sentence points at the whole sentence. */
export function splitTtsChunksDetailed(source: string) {
  const chunks: TtsChunk[] = []
  for (const { text, ...span } of ttsSentenceSpans(withLineFeeds(source))) {
    const open = chunks.at(-1)
    if (open && open.text.length + text.length <= TTS_CHUNK_TARGET) {
      open.text += text
      open.sentences.push(span)
      continue
    }
    for (let rest = text; rest; ) {
      const piece = rest.length > TTS_CHUNK_MAX ? headOfText(rest, TTS_CHUNK_MAX) : rest
      if (piece.trim()) chunks.push({ text: piece.trim(), sentences: [span] })
      rest = rest.slice(piece.length)
    }
  }
  return chunks
}

/** The service tells no timing, so each sentence is taken to last in proportion to its length. */
export function sentenceAtRatio({ sentences }: TtsChunk, ratio: number) {
  let left = ratio * sentences.reduce((sum, { start, end }) => sum + end - start, 0)
  for (const sentence of sentences) {
    left -= sentence.end - sentence.start
    if (left < 0) return sentence
  }
  return sentences.at(-1)!
}
