// One recording from the default microphone. The microphone is released when it ends, however it ends.

const FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/ogg;codecs=opus', 'audio/mp4']
const DEFAULT_FORMAT = 'audio/webm'
const TIME_SLICE_MS = 250

/** Browsers offer none to a page that is neither local nor encrypted. */
export const hasMicrophoneCapture = () => 'mediaDevices' in navigator && 'MediaRecorder' in window

/** What a recording is read as. The standard is nobody's choice: from an English page the service finds out by itself. */
export const spokenLanguage = (setting: string, page: 'zh-CN' | 'en') =>
  setting === 'zh' && page === 'en' ? '' : setting

export function recordingFileName({ type }: Blob) {
  if (type.includes('ogg')) return 'speech.ogg'
  return /mp4|m4a/.test(type) ? 'speech.m4a' : 'speech.webm'
}

/**
 * Settles once the microphone is open. `audio` comes when `ended` fires or the device is gone, and is null when the
 * recorder failed.
 */
export async function recordMicrophone(ended: AbortSignal) {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const { promise: audio, resolve } = Promise.withResolvers<Blob | null>()
  function release() {
    for (const track of stream.getTracks()) track.stop()
  }
  try {
    ended.throwIfAborted() // while the user was being asked for the microphone
    const recorder = new MediaRecorder(stream, {
      mimeType: FORMATS.find((type) => MediaRecorder.isTypeSupported(type)),
    })
    const chunks: Blob[] = []
    recorder.ondataavailable = ({ data }) => chunks.push(data)
    recorder.onerror = () => resolve(null)
    recorder.onstop = () => resolve(new Blob(chunks, { type: chunks[0]?.type || DEFAULT_FORMAT }))
    recorder.start(TIME_SLICE_MS)
    ended.addEventListener('abort', () => recorder.stop())
    return { stream, audio: audio.finally(release) }
  } catch (error) {
    release()
    throw error
  }
}
