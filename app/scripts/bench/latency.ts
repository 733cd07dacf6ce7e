// How long a streamed piece of text takes from reaching the real page until it is painted.
import type { Page } from 'playwright-core'
import type { BenchRow } from '../bench.ts'
import { type Goal, under } from '../bench-report.ts'
import { inRealWindow } from '../measure-page.ts'

const PIECES = 60
/** More than the main process holds a piece back, so that each comes alone; no multiple of a frame. */
const PIECE_MS = 107

interface Wait {
  /** 1: the piece is in the first frame after it came. */
  frames: number
  ms: number
}

/** The floor appends each piece to a box of its own. The first piece is left out: it brings the bubble's layout. */
const watchPieces = (page: Page, bare: boolean) =>
  page.evaluate(
    ([count, isBare]) => {
      const box = document.createElement('div')
      box.style.cssText = 'position: fixed; inset: 0; background: white'
      if (isBare) document.body.append(box)
      const shown = () => (isBare ? box : document.querySelector('.msg-answer-pending'))?.textContent ?? ''

      /** A size observer reports after the frame's callbacks and its layout, and a timer set there runs after its paint. */
      const isInNextFrame = (piece: string) =>
        new Promise<boolean>((resolve) => {
          const observer = new ResizeObserver(() => {
            observer.disconnect()
            setTimeout(resolve, 0, shown().includes(piece))
          })
          observer.observe(document.documentElement)
        })

      async function time(piece: string): Promise<Wait> {
        const start = performance.now()
        if (isBare) box.append(piece)
        let frames = 1
        while (!(await isInNextFrame(piece))) frames++
        return { frames, ms: performance.now() - start }
      }

      const waits: Promise<Wait>[] = []
      const { promise, resolve } = Promise.withResolvers<Wait[]>()
      const stop = zolvia.onAgentRustLoopPhase((message) => {
        if (message.phase === 'llm_delta') waits.push(...(message.data.content.match(/<\d+>/g) ?? []).map(time))
        if (waits.length < count) return
        stop()
        resolve(Promise.all(waits.slice(1)))
      })
      document.querySelector<HTMLTextAreaElement>('#chat-input')!.value = '开始'
      document.querySelector<HTMLFormElement>('#chat-form')!.requestSubmit()
      return promise
    },
    [PIECES, bare] as const,
  )

const answer = { text: Array.from({ length: PIECES }, (_, at) => `<${at}> 一小段文字。`), delayMs: PIECE_MS }

/** The stream stays open, so that its last piece too is drawn as a piece. */
const measureWaits = (bare: boolean) =>
  inRealWindow([{ ...answer, holdEnd: new Promise(() => {}) }], (page) => watchPieces(page, bare))

const measureBoth = async () => ({ chat: await measureWaits(false), bare: await measureWaits(true) })

let measured: ReturnType<typeof measureBoth> | undefined

const row = (name: string, unit: string, figure: (waits: Wait[]) => number, goal?: Goal): BenchRow => ({
  name,
  unit,
  floor: 'appended to a bare box',
  goal,
  async measure() {
    const { chat, bare } = await (measured ??= measureBoth())
    return { value: figure(chat), floor: figure(bare) }
  },
})

export const rows = [
  row(
    'frames from a piece reaching the page to its paint, most',
    '',
    (waits) => Math.max(...waits.map(({ frames }) => frames)),
    under(2),
  ),
  row('that time, median', 'ms', (waits) => waits.map(({ ms }) => ms).toSorted((a, b) => a - b)[waits.length >> 1]!),
]
