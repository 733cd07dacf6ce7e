// Paints a screen into the pane. Finished lines are only ever appended, so a selection outlasts new output.
import { isChatNearBottom } from '../../chat/scroll/position.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import type { TerminalScreen } from './terminal-screen.ts'

const BLOCK_LINES = 100
const BLOCK_CHARS = 8192

interface Block {
  element: HTMLElement
  lines: number
  chars: number
  /** The number of the line behind its last. */
  end: number
}

let paintedScreen: TerminalScreen | null = null
let blocks: Block[] = []
/** Where the reader left each screen. None for one that follows its output. */
const readingPositions = new WeakMap<TerminalScreen, number>()

function newBlock(): Block {
  const element = document.createElement('div')
  element.className = 'lazy-block'
  $('terminal-lines').append(element)
  const block = { element, lines: 0, chars: 0, end: 0 }
  blocks.push(block)
  return block
}

const hasRoom = ({ lines, chars }: Block) => lines < BLOCK_LINES && chars < BLOCK_CHARS

function paintFinishedLines(finished: readonly string[], dropped: number) {
  while (blocks[0] && blocks[0].end <= dropped) blocks.shift()!.element.remove()
  for (let at = (blocks.at(-1)?.end ?? dropped) - dropped; at < finished.length; ) {
    const last = blocks.at(-1)
    const block = last && hasRoom(last) ? last : newBlock()
    let text = ''
    for (; at < finished.length && hasRoom(block); block.lines++) {
      block.chars += finished[at]!.length
      text += `${finished[at++]}\n`
    }
    block.end = dropped + at
    block.element.append(text)
    block.element.style.setProperty('--rows', String(block.lines))
  }
}

function paintCursorLine(line: string, column: number) {
  const [covered = ''] = line[column] === '\t' ? '' : line.slice(column, column + 2)
  setTextIfChanged($('terminal-before-cursor'), line.slice(0, column))
  setTextIfChanged($('terminal-cursor'), covered || '\u00a0')
  setTextIfChanged($('terminal-after-cursor'), line.slice(column + covered.length))
}

/** A reader who has scrolled back is not pulled down. */
export function paintTerminalOutput(screen: TerminalScreen) {
  const output = $('terminal-output')
  const isOtherScreen = screen !== paintedScreen
  if (isOtherScreen) {
    paintedScreen = screen
    blocks = []
    $('terminal-lines').replaceChildren()
  }
  const position = readingPositions.get(screen)
  const { finished, dropped, line, column } = screen.state()
  paintFinishedLines(finished, dropped)
  paintCursorLine(line, column)
  if (position === undefined) output.scrollTop = output.scrollHeight
  else if (isOtherScreen || !output.scrollTop) output.scrollTop = position
}

export const followTerminalOutput = (screen: TerminalScreen) => void readingPositions.delete(screen)

export function initTerminalOutput() {
  const output = $('terminal-output')
  output.addEventListener('scroll', () => {
    if (!paintedScreen || !output.clientHeight) return
    if (isChatNearBottom(output)) followTerminalOutput(paintedScreen)
    else readingPositions.set(paintedScreen, output.scrollTop)
  })
  // Lines wrap anew while the panel slides open or is resized.
  new ResizeObserver(() => paintedScreen && paintTerminalOutput(paintedScreen)).observe(output)
}
