// The bars that show what the microphone hears, and the clock that shows for how long.
import { html, setHtml } from '../markup.ts'

const FFT_SIZE = 64
const IDLE_BARS = 8
const SKIPPED_LOW_BINS = 2
const VOICE_TICK_MS = 200
const VOICE_MAX_MS = 120_000

export interface WaveShape {
  count: number
  lowestScale: number
}

const barsHtml = (count: number, idle: boolean) =>
  html`${Array.from({ length: count }, () => html`<span class="composer-voice-bar ${idle && 'is-idle'}"></span>`)}`

function animateBars(display: HTMLElement, stream: MediaStream, ended: AbortSignal, { count, lowestScale }: WaveShape) {
  const context = new AudioContext()
  ended.addEventListener('abort', () => void context.close())
  const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE })
  context.createMediaStreamSource(stream).connect(analyser)
  const levels = new Uint8Array(analyser.frequencyBinCount)
  setHtml(display, barsHtml(count, false))
  const bars = [...display.querySelectorAll('span')]

  // Only a transform changes, so that no frame causes a layout.
  function drawFrame() {
    if (ended.aborted) return
    analyser.getByteFrequencyData(levels)
    for (const [index, { style }] of bars.entries())
      style.transform = `scaleY(${Math.max(lowestScale, levels[index + SKIPPED_LOW_BINS]! / 255).toFixed(3)})`
    requestAnimationFrame(drawFrame)
  }
  drawFrame()
}

export function startWaveform(display: HTMLElement, stream: MediaStream, ended: AbortSignal, shape: WaveShape) {
  ended.addEventListener('abort', () => display.replaceChildren())
  try {
    animateBars(display, stream, ended, shape)
  } catch {
    setHtml(display, barsHtml(IDLE_BARS, true)) // the recording works without them
  }
}

/** Ends the recording when it has reached its longest. */
export function startTimer(display: HTMLElement, end: AbortController) {
  const startedAt = Date.now()
  function tick() {
    const elapsed = Date.now() - startedAt
    const seconds = Math.floor(elapsed / 1000)
    display.textContent = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
    if (elapsed >= VOICE_MAX_MS) end.abort()
  }
  const timer = setInterval(tick, VOICE_TICK_MS)
  end.signal.addEventListener('abort', () => clearInterval(timer))
  tick()
}
