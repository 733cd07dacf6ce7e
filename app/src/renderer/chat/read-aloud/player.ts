// Plays a text chunk by chunk, and has the next one synthesised meanwhile. After a stop nothing sounds, however late
// its audio arrives.
import { sentenceAtRatio, splitTtsChunksDetailed, type TextSpan } from '../../../foundation/messages/spoken-text.ts'
import type { SynthesizeParams } from '../../../gateway/handlers/speech.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { t } from '../../ui/i18n.ts'

interface Playback {
  voice: Omit<SynthesizeParams, 'text'>
  stopped: AbortSignal
  /** Called again and again with the sentence that sounds. */
  onSentence(sentence: TextSpan): void
}

async function synthesize(text: string, voice: Playback['voice']) {
  const { audioBase64, mimeType } = await gatewayCall('speech.synthesize', { ...voice, text })
  if (!audioBase64) throw new Error(t('tts_empty_audio'))
  return new Blob([Uint8Array.fromBase64(audioBase64)], { type: mimeType })
}

const mediaFailure = ({ code, message }: MediaError) =>
  new Error(t('tts_audio_error', code) + (message && `：${message}`))

/** Settles at the end of the sound, or at the stop. */
async function playSound(sound: Blob, stopped: AbortSignal, onProgress: (ratio: number) => void) {
  const audio = new Audio(URL.createObjectURL(sound))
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

export async function playTtsText(text: string, { voice, stopped, onSentence }: Playback) {
  const chunks = splitTtsChunksDetailed(text)
  let coming: Promise<Blob> | undefined
  for (const [index, chunk] of chunks.entries()) {
    const sound = await (coming ?? synthesize(chunk.text, voice))
    if (stopped.aborted) return
    const next = chunks[index + 1]
    coming = next && synthesize(next.text, voice)
    coming?.catch(() => {}) // its failure counts when its turn has come
    onSentence(chunk.sentences[0])
    await playSound(sound, stopped, (ratio) => onSentence(sentenceAtRatio(chunk, ratio)))
  }
}
