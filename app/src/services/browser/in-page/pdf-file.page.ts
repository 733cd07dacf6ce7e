// A page that is a PDF document: what is printed of it is an empty viewer, so the file is taken as the site gave it.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { PageScripts } from './scripts.ts'

export const PDF_TYPE = 'application/pdf'

/** Null for any other page. */
export const pdfFile: PageScripts['pdfFile'] = async () => {
  if (document.contentType !== PDF_TYPE) return null
  try {
    const answer = await fetch(location.href, { cache: 'force-cache', credentials: 'include' })
    const blob = await answer.blob()
    if (!answer.ok || !blob.type.startsWith(PDF_TYPE)) return { ok: false, error: `HTTP ${answer.status} ${blob.type}` }
    const reader = new FileReader()
    const read = new Promise((resolve) => reader.addEventListener('loadend', resolve))
    reader.readAsDataURL(blob)
    await read
    return { ok: true, base64: String(reader.result).replace(/^.*?,/, '') }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
