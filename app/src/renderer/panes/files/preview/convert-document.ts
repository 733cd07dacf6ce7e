// Has a Word file or a spreadsheet turned into HTML beside the page, so that no file can freeze the window.
import { t } from '../../../ui/i18n.ts'

export type DocumentKind = 'docx' | 'xlsx'

export interface ConversionRequest {
  kind: DocumentKind
  path: string
  bytes: Uint8Array<ArrayBuffer>
  /** The bytes are only the start of the file. */
  truncated: boolean
}

export interface ConvertedDocument {
  /** As foreign as the file; '' when there is nothing to show. */
  markup: string
  isCut: boolean
  /** The preview can't show all that the user would see in the file's own program. */
  leavesOut: boolean
}

export type ConversionReply = ConvertedDocument | 'no-converter' | 'damaged'

/** A small archive may unpack to gigabytes. */
const TIMEOUT_MS = 30_000

const FORMAT_NAMES = { docx: 'Word', xlsx: 'Excel' }

export async function convertDocument(request: ConversionRequest, signal: AbortSignal): Promise<ConvertedDocument> {
  const worker = new Worker('./document-worker.js')
  const reply = await new Promise<ConversionReply>((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason))
    setTimeout(() => reject(new Error(t('files_too_long'))), TIMEOUT_MS)
    worker.onmessage = ({ data }) => resolve(data)
    worker.onerror = () => resolve('no-converter')
    worker.postMessage(request, [request.bytes.buffer])
  }).finally(() => worker.terminate())
  if (reply === 'no-converter') throw new Error(t(`files_${request.kind}_missing`))
  if (reply !== 'damaged') return reply
  throw new Error(request.truncated ? t('files_pdf_cut') : t('files_damaged', FORMAT_NAMES[request.kind]))
}
