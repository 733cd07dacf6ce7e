// Keeps what a form was filled in with: draws values that are only stored, and makes them a part of pages to be copied.
import { type Library, openDocument, readText } from './library.ts'

const FIELD = 20
/** Boxes with a list, lists, and boxes for text. */
const TEXT_FIELDS = [4, 5, 6]
export const HIDDEN = 2
/** All else is drawn in Helvetica, which every viewer has. */
const NOT_IN_HELVETICA = /[^\s!-ÿ‘’“”–—…•€]/g
/**
 * Values are drawn with the fonts of their form, which may lack Chinese. Copied into this one, they have it: by the name
 * that viewers know, since the font itself is large.
 */
const EMPTY_FORM = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R /AcroForm <</Fields [] /DR <</Font <</Song 4 0 R>>>>>>>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 9 9]>> endobj
4 0 obj <</Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UTF16-H /DescendantFonts [5 0 R]>> endobj
5 0 obj <</Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /FontDescriptor 6 0 R /W [1 95 500]
  /CIDSystemInfo <</Registry (Adobe) /Ordering (GB1) /Supplement 4>>>> endobj
6 0 obj <</Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [-25 -254 1000 880] /ItalicAngle 0
  /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93>> endobj
trailer <</Root 1 0 R>>`

/** The text lies in the library's memory for as long as `use` takes. */
function withText({ pdfium }: Library, text: string, use: (place: number) => void) {
  const size = 2 * (text.length + 1)
  const place = pdfium.wasmExports.malloc(size)
  pdfium.stringToUTF16(text, place, size)
  use(place)
  pdfium.wasmExports.free(place)
}

/** What its picture shows. */
function drawnText(library: Library, field: number): string {
  const picture = library.EPDFAnnot_ExportAppearanceAsDocument(field)
  if (!picture) return ''
  const text = library.FPDFText_LoadPage(library.FPDF_LoadPage(picture, 0))
  return Array.from({ length: library.FPDFText_CountChars(text) }, (_, at) =>
    String.fromCharCode(library.FPDFText_GetUnicode(text, at)),
  ).join('')
}

/**
 * Many programs that fill in a form only store the values, and leave drawing them to whoever shows it. Answers with the
 * document itself, or a copy if something was missing.
 */
export function drawFormValues(library: Library, document: number): number {
  if (!library.FPDF_GetFormType(document)) return document
  const form = library.PDFiumExt_InitFormFillEnvironment(document, library.PDFiumExt_OpenFormFillInfo())
  const pageCount = library.FPDF_GetPageCount(document)
  const missing = Array.from({ length: pageCount }, (_, page) =>
    Array.from({ length: library.EPDFPage_GetAnnotCountRaw(document, page) }, (_, at) => {
      const field = library.EPDFPage_GetAnnotRaw(document, page, at)
      if (!TEXT_FIELDS.includes(library.FPDFAnnot_GetFormFieldType(form, field))) return []
      const value = readText(library, (...room) => library.FPDFAnnot_GetFormFieldValue(form, field, ...room))
      const drawn = value && drawnText(library, field)
      // Numbers and dates may be drawn otherwise than they are stored. For Chinese, some programs draw question marks.
      const isDrawn = drawn.trim() && (value.match(NOT_IN_HELVETICA) ?? []).every((sign) => drawn.includes(sign))
      return value && !isDrawn ? [{ page, at, value }] : []
    }),
  ).flat(2)
  const copy = missing.length && openDocument(library, Buffer.from(EMPTY_FORM))
  if (!copy || !library.FPDF_ImportPages(copy, document, '', 0)) return document
  library.FPDFPage_Delete(copy, pageCount)
  for (const { page, at, value } of missing) {
    const field = library.EPDFPage_GetAnnotRaw(copy, page, at)
    const set = (key: string, text: string) =>
      withText(library, text, (place) => library.FPDFAnnot_SetStringValue(field, key, place))
    set('V', value.replace(/[^\0-\uffff]/gu, '〓')) // the library would draw another character
    set('DA', `/${value.match(NOT_IN_HELVETICA) ? 'Song' : 'Helv'} 0 Tf 0 g`)
    withText(library, '', (place) => library.FPDFAnnot_SetAP(field, 0, place)) // else it lacks what viewers ask for
    library.EPDFAnnot_GenerateFormFieldAP(field)
  }
  return copy
}

/**
 * Makes fields that belong to a group a part of their page. A copy in another file would name as its group what is
 * something else there, and few viewers show such fields.
 */
export function printGroupedFields(library: Library, document: number) {
  for (let number = 0; number < library.FPDF_GetPageCount(document); number++) {
    const page = library.FPDF_LoadPage(document, number)
    for (let at = library.FPDFPage_GetAnnotCount(page) - 1; at >= 0; at--) {
      const field = library.FPDFPage_GetAnnot(page, at)
      const isGrouped = library.FPDFAnnot_GetSubtype(field) === FIELD && library.FPDFAnnot_HasKey(field, 'Parent')
      if (isGrouped && !(library.FPDFAnnot_GetFlags(field) & HIDDEN)) library.EPDFAnnot_Flatten(page, field)
    }
    library.FPDFPage_GenerateContent(page)
    library.FPDF_ClosePage(page)
  }
}
