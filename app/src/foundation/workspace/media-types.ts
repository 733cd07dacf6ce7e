// The audio and video that play inside the window, by their file's extension.

export const MEDIA_SCHEME = 'zolvar-media'

const MEDIA_MIME = new Map([
  ['mp4', 'video/mp4'],
  ['m4v', 'video/x-m4v'],
  ['webm', 'video/webm'],
  ['ogv', 'video/ogg'],
  ['mov', 'video/quicktime'],
  ['mkv', 'video/x-matroska'],
  ['mp3', 'audio/mpeg'],
  ['wav', 'audio/wav'],
  ['m4a', 'audio/mp4'],
  ['aac', 'audio/aac'],
  ['ogg', 'audio/ogg'],
  ['oga', 'audio/ogg'],
  ['opus', 'audio/ogg'],
  ['flac', 'audio/flac'],
])

/** '' for any other file. */
export function mediaMimeForPath(filePath: string): string {
  const extension = /\.([^.]*)$/.exec(filePath)?.[1] ?? ''
  return MEDIA_MIME.get(extension.trim().toLowerCase()) ?? ''
}

export function mediaKindForPath(filePath: string): 'video' | 'audio' | '' {
  const mime = mediaMimeForPath(filePath)
  if (!mime) return ''
  return mime.startsWith('video/') ? 'video' : 'audio'
}
