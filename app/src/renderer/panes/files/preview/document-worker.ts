// The worker that converts one document. It fetches only the library that it needs.
import type { ConversionReply, ConversionRequest, ConvertedDocument } from './convert-document.ts'

interface CellRange {
  s: { r: number; c: number }
  e: { r: number; c: number }
}
type Sheet = { '!ref'?: string; '!fullref'?: string }

declare function importScripts(url: string): void
declare const mammoth: { convertToHtml(input: { arrayBuffer: ArrayBuffer }): Promise<{ value: string }> }
declare const XLSX: {
  read(bytes: Uint8Array, options: object): { SheetNames: string[]; Sheets: Record<string, Sheet> }
  utils: {
    decode_range(text: string): CellRange
    encode_range(range: CellRange): string
    sheet_to_html(sheet: Sheet, options: object): string
  }
}

const LIBRARIES = { docx: './vendor/mammoth.min.js', xlsx: './vendor/xlsx.min.js' }
// A small file can name a range of a billion cells, and the page must lay out every one.
const SHEET_MAX_ROWS = 2000
const SHEET_MAX_COLUMNS = 200
const SHEET_MAX_CELLS = 10_000

async function convertWord({ bytes }: ConversionRequest): Promise<ConvertedDocument> {
  const { value } = await mammoth.convertToHtml({ arrayBuffer: bytes.buffer })
  return { markup: value, isCut: false, leavesOut: true }
}

function convertFirstSheet({ path, bytes }: ConversionRequest): ConvertedDocument {
  // The reader takes whatever it does not know for a list of values. That is right only for the old name.
  if (/\.xlsx$/i.test(path) && String.fromCharCode(...bytes.subarray(0, 2)) !== 'PK') throw new Error('not an archive')
  const { SheetNames, Sheets } = XLSX.read(bytes, { cellHTML: false, sheets: 0, sheetRows: SHEET_MAX_ROWS })
  const sheet = Sheets[SheetNames[0] ?? '']
  const leavesOut = SheetNames.length > 1
  if (!sheet?.['!ref']) return { markup: '', isCut: false, leavesOut }
  const { s: start, e: end } = XLSX.utils.decode_range(sheet['!fullref'] ?? sheet['!ref'])
  const columns = Math.min(end.c - start.c + 1, SHEET_MAX_COLUMNS)
  const rows = Math.min(end.r - start.r + 1, SHEET_MAX_ROWS, Math.floor(SHEET_MAX_CELLS / columns))
  const shownEnd = { r: start.r + rows - 1, c: start.c + columns - 1 }
  sheet['!ref'] = XLSX.utils.encode_range({ s: start, e: shownEnd })
  const markup = XLSX.utils.sheet_to_html(sheet, { header: '', footer: '' })
  return { markup, isCut: shownEnd.r < end.r || shownEnd.c < end.c, leavesOut }
}

async function convert(request: ConversionRequest): Promise<ConversionReply> {
  try {
    importScripts(LIBRARIES[request.kind])
  } catch {
    return 'no-converter'
  }
  try {
    return request.kind === 'docx' ? await convertWord(request) : convertFirstSheet(request)
  } catch (error) {
    console.warn(error)
    return 'damaged'
  }
}

addEventListener('message', async ({ data }) => postMessage(await convert(data)))
