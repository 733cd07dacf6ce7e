// Cuts a stream of text into lines.

/** The given function takes text piece by piece. Pieces are joined once: one line can hold many megabytes. */
export function createLineSplitter(onLine: (line: string) => void) {
  let pieces: string[] = []
  return (text: string): void => {
    let start = 0
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      pieces.push(text.slice(start, end))
      const line = pieces.length === 1 ? pieces[0]! : pieces.join('')
      pieces = []
      start = end + 1
      onLine(line)
    }
    if (start < text.length) pieces.push(text.slice(start))
  }
}
