// Keeps what a form was filled in with: draws values that are only stored, and makes them a part of pages to be copied.
import { type Library, openDocument, PATH, readText } from './library.ts'

const FIELD = 20
/** Boxes with a list, lists, and boxes for text. */
const TEXT_FIELDS = [4, 5, 6]
/** All else is drawn in Helvetica, which every viewer has. */
const NOT_IN_HELVETICA = /[^\s!-ÿ‘’“”–—…•€]/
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

function setText(library: Library, field: number, key: string, text: string) {
  const { wasmExports, stringToUTF16 } = library.pdfium
  const size = 2 * (text.length + 1)
  const place = wasmExports.malloc(size)
  stringToUTF16(text, place, size)
  library.FPDFAnnot_SetStringValue(field, key, place)
  wasmExports.free(place)
}

/** Its picture has more than lines and colours. */
const isDrawn = (library: Library, field: number) =>
  Array.from({ length: library.FPDFAnnot_GetObjectCount(field) }, (_, at) =>
    library.FPDFPageObj_GetType(library.FPDFAnnot_GetObject(field, at)),
  ).some((type) => type !== PATH)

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
      const isText = TEXT_FIELDS.includes(library.FPDFAnnot_GetFormFieldType(form, field))
      if (!isText || isDrawn(library, field)) return []
      const value = readText(library, (...room) => library.FPDFAnnot_GetFormFieldValue(form, field, ...room))
      return value ? [{ page, at, value }] : []
    }),
  ).flat(2)
  const copy = missing.length && openDocument(library, Buffer.from(EMPTY_FORM))
  if (!copy || !library.FPDF_ImportPages(copy, document, '', 0)) return document
  library.FPDFPage_Delete(copy, pageCount)
  for (const { page, at, value } of missing) {
    const field = library.EPDFPage_GetAnnotRaw(copy, page, at)
    setText(library, field, 'V', value.replace(/[^\0-\uffff]/gu, '〓')) // the library would draw another character
    setText(library, field, 'DA', `/${NOT_IN_HELVETICA.test(value) ? 'Song' : 'Helv'} 0 Tf 0 g`)
    library.EPDFAnnot_GenerateFormFieldAP(field)
  }
  return copy
}

const isField = (library: Library, annotation: number) => library.FPDFAnnot_GetSubtype(annotation) === FIELD

function removeAnnotations(library: Library, document: number, page: number, areFields: boolean) {
  for (let at = library.EPDFPage_GetAnnotCountRaw(document, page) - 1; at >= 0; at--)
    if (isField(library, library.EPDFPage_GetAnnotRaw(document, page, at)) === areFields)
      library.EPDFPage_RemoveAnnotRaw(document, page, at)
}

/** A document whose only page has nothing but the fields of this one, as they look. */
function pictureOfFields(library: Library, document: number, page: number): number {
  const picture = library.FPDF_CreateNewDocument()
  library.FPDF_ImportPages(picture, document, `${page + 1}`, 0)
  removeAnnotations(library, picture, 0, false)
  const fields = library.FPDF_LoadPage(picture, 0)
  library.FPDFPage_SetRotation(fields, 0)
  while (library.FPDFPage_CountObjects(fields))
    if (!library.FPDFPage_RemoveObject(fields, library.FPDFPage_GetObject(fields, 0))) break
  library.FPDFPage_GenerateContent(fields)
  library.FPDFPage_Flatten(fields, 0)
  library.FPDF_ClosePage(fields)
  return picture
}

/**
 * Makes fields that belong to a group a part of their page, with the others there. A copy in another file would name as
 * its group what is something else there, and few viewers show such fields.
 */
export function printGroupedFields(library: Library, document: number) {
  const { wasmExports, getValue } = library.pdfium
  const corners = wasmExports.malloc(16)
  for (let number = 0; number < library.FPDF_GetPageCount(document); number++) {
    const isGrouped = Array.from({ length: library.EPDFPage_GetAnnotCountRaw(document, number) }, (_, at) =>
      library.EPDFPage_GetAnnotRaw(document, number, at),
    ).some((annotation) => isField(library, annotation) && library.FPDFAnnot_HasKey(annotation, 'Parent'))
    if (!isGrouped) continue
    const picture = pictureOfFields(library, document, number)
    const fields = library.FPDF_NewFormObjectFromXObject(library.FPDF_NewXObjectFromPage(document, picture, 0))
    library.FPDF_CloseDocument(picture)
    removeAnnotations(library, document, number, true)
    const page = library.FPDF_LoadPage(document, number)
    library.FPDF_GetPageBoundingBox(page, corners) // it need not begin at 0, as the picture does
    const [left, bottom] = [getValue(corners, 'float'), getValue(corners + 12, 'float')]
    library.FPDFPageObj_Transform(fields, 1, 0, 0, 1, left, bottom)
    library.FPDFPage_InsertObject(page, fields)
    library.FPDFPage_GenerateContent(page)
    library.FPDF_ClosePage(page)
  }
}
