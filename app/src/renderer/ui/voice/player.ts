// Plays a text chunk by chunk, and has the next one synthesised meanwhile. After a stop nothing sounds, however late
// its audio arrives.
import { sentenceAtRatio, splitTtsChunksDetailed, type TextSpan } from '../../../foundation/messages/spoken-text.ts'

export interface Playback {
  synthesize(text: string): Promise<Blob>
  /** What a sound that can't be played fails with. */
  mediaFailure(error: MediaError): Error
  stopped: AbortSignal
  /** Called again and again with the sentence that sounds. */
  onSentence?(sentence: TextSpan): void
}

/** One for every sound: some phones let an element play only once it was started in a tap. */
let element: HTMLAudioElement | undefined
const elementForSound = () => (element ??= new Audio())

/** Ten milliseconds. */
const SILENCE = Uint8Array.from(
  atob(`UklGRsQAAABXQVZFZm10IBAAAAABAAEAQB8AAIA+AAACABAAZGF0Ya${'A'.repeat(218)}`),
  (sign) => sign.charCodeAt(0),
)

/** Call it in the tap after which something will be heard. */
export function startInTap() {
  const audio = elementForSound()
  if (!audio.paused) return
  audio.src = URL.createObjectURL(new Blob([SILENCE], { type: 'audio/wav' }))
  audio.play().catch(() => {}) // in no tap, or overtaken by the sound itself
}

/** Settles at the end of the sound, or at the stop. */
async function playSound(sound: Blob, { stopped, mediaFailure }: Playback, onProgress: (ratio: number) => void) {
  const audio = elementForSound()
  audio.src = URL.createObjectURL(sound)
  const { promise: over, resolve, reject } = Promise.withResolvers()
  const fail = (refusal: unknown) => reject(audio.error ? mediaFailure(audio.error) : refusal)
  audio.onended = resolve
  audio.onerror = fail
  audio.ontimeupdate = () => audio.duration > 0 && onProgress(audio.currentTime / audio.duration)
  stopped.addEventListener('abort', resolve)
  audio.play().catch(fail)
  try {
    await over
  } finally {
    stopped.removeEventListener('abort', resolve)
    audio.ontimeupdate = null
    audio.pause()
    URL.revokeObjectURL(audio.src)
  }
}

export async function playTtsText(text: string, playback: Playback) {
  startInTap()
  const { synthesize, stopped, onSentence } = playback
  const chunks = splitTtsChunksDetailed(text)
  let coming: Promise<Blob> | undefined
  for (const [index, chunk] of chunks.entries()) {
    const sound = await (coming ?? synthesize(chunk.text))
    if (stopped.aborted) return
    const next = chunks[index + 1]
    coming = next && synthesize(next.text)
    coming?.catch(() => {}) // its failure counts when its turn has come
    onSentence?.(chunk.sentences[0])
    await playSound(sound, playback, (ratio) => onSentence?.(sentenceAtRatio(chunk, ratio)))
  }
}
