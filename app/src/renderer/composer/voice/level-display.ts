// The bars that show what the microphone hears.
import { html, setHtml } from '../../ui/markup.ts'

/**
 * Draws a row of bars that follow a live audio stream until a signal aborts. The stream feeds an
 * analyser whose levels are read on each animation frame; when that setup throws, idle bars are
 * shown instead. The same signal ends the frame loop, closes the audio context and empties the
 * display.
 */
const FFT_SIZE = 64
const BARS = 12
const IDLE_BARS = 8
const SKIPPED_LOW_BINS = 2
const LOWEST_SCALE = 0.15

const barsHtml = (count: number, idle: boolean) =>
  html`${Array.from({ length: count }, () => html`<span class="composer-voice-bar ${idle && 'is-idle'}"></span>`)}`

function animateBars(display: HTMLElement, stream: MediaStream, ended: AbortSignal) {
  const context = new AudioContext()
  ended.addEventListener('abort', () => void context.close())
  const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE })
  context.createMediaStreamSource(stream).connect(analyser)
  const levels = new Uint8Array(analyser.frequencyBinCount)
  setHtml(display, barsHtml(BARS, false))
  const bars = [...display.querySelectorAll('span')]

  // Only a transform changes, so that no frame causes a layout.
  function drawFrame() {
    if (ended.aborted) return
    analyser.getByteFrequencyData(levels)
    // An FFT size of 64 gives 32 bins, of which the 12 bars read bins 2 to 13. A level of 128
    // scales to 0.502; one of 20 would give 0.078 and is held at 0.150.
    for (const [index, { style }] of bars.entries())
      style.transform = `scaleY(${Math.max(LOWEST_SCALE, levels[index + SKIPPED_LOW_BINS]! / 255).toFixed(3)})`
    requestAnimationFrame(drawFrame)
  }
  drawFrame()
}

export function startWaveform(display: HTMLElement, stream: MediaStream, ended: AbortSignal) {
  ended.addEventListener('abort', () => display.replaceChildren())
  try {
    animateBars(display, stream, ended)
  } catch {
    setHtml(display, barsHtml(IDLE_BARS, true)) // the recording works without them
  }
}
