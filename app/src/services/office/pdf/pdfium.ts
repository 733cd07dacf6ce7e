// Opens, draws and joins PDF files.
import { type Input, refuse, refuseLocked } from '../format.ts'
import { drawFormValues, HIDDEN, printGroupedFields } from './form-values.ts'
import { loadLibrary, memoryOf, openDocument, readText } from './library.ts'

export interface Glyph {
  text: string
  /** Which way its line runs, in degrees. Its places are those on a page that is turned so that the line lies level. */
  angle: number
  left: number
  right: number
  baseline: number
  size: number
}

export interface Page {
  glyphs: Glyph[]
  /** ☑ or ☐ for each check box and radio button. */
  boxes: Glyph[]
  /** What readers have noted on it. */
  notes: string[]
}

const LOCKED = 4
const LINK = 2
const IMAGE = 3
/** Links, the windows of notes, and form fields, whose values are drawn on the page. */
const NO_NOTES = [LINK, 16, 20]
/** 150 dots an inch: small print stays legible. */
const PICTURE_SCALE = 150 / 72
/** A page may say that it is as large as a house. */
const MAX_PICTURE_EDGE = 8000
/** In degrees: the lines of a scanned page are never quite level. */
const ASKEW = 5
const WHITE = 0xffffffff
/** With notes, and red before green and blue. */
const AS_SHOWN = 0x11

/** Each takes a square, also the punctuation. */
export const CHINESE = /[\u2e80-\ua4cf\uf900-\uff60\u{20000}-\u{3ffff}]/u

/** The library hands out rare characters, such as 𬀩, in two halves. */
const [FIRST_HALF, SECOND_HALF] = [0xd800 >> 10, 0xdc00 >> 10]

export async function openPdf({ path, bytes }: Input) {
  const library = await loadLibrary()
  const { wasmExports, getValue } = library.pdfium

  const opened = openDocument(library, bytes)
  if (!opened && library.FPDF_GetLastError() === LOCKED) refuseLocked(path)
  const pageCount = opened && library.FPDF_GetPageCount(opened)
  if (!pageCount) refuse(`文件已损坏，或不是 PDF：${path}。请用户重新获取它`)
  const document = drawFormValues(library, opened)
  let form = 0

  /** Room for a rectangle, two numbers or a matrix. */
  const box = wasmExports.malloc(24)
  const fourNumbers = (unit = 1) =>
    [0, 4, 8, 12].map((place) => getValue(box + place, 'float') * unit) as [number, number, number, number]

  const textOf = (annotation: number, key: string) =>
    readText(library, (...room) => library.FPDFAnnot_GetStringValue(annotation, key, ...room))

  const annotationsOn = (page: number) =>
    Array.from({ length: library.FPDFPage_GetAnnotCount(page) }, (_, at) => library.FPDFPage_GetAnnot(page, at))

  const notesOn = (page: number) =>
    annotationsOn(page).flatMap((annotation) => {
      const text = !NO_NOTES.includes(library.FPDFAnnot_GetSubtype(annotation)) && textOf(annotation, 'Contents')
      return text ? [[textOf(annotation, 'T'), text].filter(Boolean).join('：')] : []
    })

  /** Of a form's fields, only boxes to tick have a state to be drawn in. Where it is missing, the value tells it. */
  const boxesOn = (page: number) =>
    annotationsOn(page).flatMap((field): Glyph[] => {
      const unnamed = library.FPDFAnnot_HasKey(field, 'AS') && 'ticked' // a state's name may be empty
      const state = textOf(field, 'AS') || unnamed || (textOf(field, 'FT') === 'Btn' && textOf(field, 'V'))
      if (!state || library.FPDFAnnot_GetFlags(field) & HIDDEN) return []
      library.FPDFAnnot_GetRect(field, box)
      const [left, top, right, bottom] = fourNumbers()
      return [{ text: state === 'Off' ? '☐' : '☑', angle: 0, left, right, baseline: bottom, size: top - bottom }]
    })

  /** Which way its line runs, and its size there: the font's own may be 1, and enlarged. */
  function shapeOf(text: number, at: number) {
    library.FPDFText_GetMatrix(text, at, box)
    const fontSize = library.FPDFText_GetFontSize(text, at) // below 0 where the matrix turns the text upside down
    const [along, up, aside, above] = fourNumbers(fontSize)
    const angle = (Math.atan2(up, along) * 180) / Math.PI
    const rightAngle = Math.round(angle / 90) * 90
    return {
      angle: (Math.round(Math.abs(angle - rightAngle) < ASKEW ? rightAngle : angle) + 360) % 360,
      width: Math.hypot(along, up),
      size: Math.hypot(aside, above),
    }
  }

  /** On a page that is turned by the angle, so that the line lies level. */
  function placeOf(text: number, at: number, angle: number, leastWidth: number) {
    const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
    library.FPDFText_GetCharOrigin(text, at, box, box + 8)
    const [x, y] = [getValue(box, 'double'), getValue(box + 8, 'double')]
    library.FPDFText_GetLooseCharBox(text, at, box)
    const [left, top, right, bottom] = fourNumbers()
    const middle = ((left + right) * cos + (top + bottom) * sin) / 2
    // The box lies level on the page as it is: around a letter that leans it is too wide.
    const width = angle % 90 ? 2 * (middle - x * cos - y * sin) : Math.abs((right - left) * cos + (top - bottom) * sin)
    const half = Math.max(width, leastWidth) / 2
    return { left: middle - half, right: middle + half, baseline: y * cos - x * sin }
  }

  function glyphsOn(page: number): Glyph[] {
    const text = library.FPDFText_LoadPage(page)
    const codeAt = (at: number) => library.FPDFText_GetUnicode(text, at)
    const shapes = Array.from({ length: Math.max(0, library.FPDFText_CountChars(text)) }, (_, at) => at)
      .filter((at) => library.FPDFText_IsGenerated(text, at) !== 1) // a blank that the file does not hold
      .filter((at) => codeAt(at) >> 10 !== SECOND_HALF)
      .map((at) => ({ at, ...shapeOf(text, at) }))
    const glyphs = shapes.map(({ at, angle: own, width, size }, index): Glyph => {
      // One letter alone is turned within its line, as in a logo.
      const angle = own === shapes[index + 1]?.angle ? own : (shapes[index - 1]?.angle ?? own)
      const code = codeAt(at)
      const sign = code >> 10 === FIRST_HALF ? String.fromCharCode(code, codeAt(at + 1)) : String.fromCodePoint(code)
      // Of some Chinese characters the library knows only the ink.
      return { text: sign, angle, size, ...placeOf(text, at, angle, CHINESE.test(sign) ? width : 0) }
    })
    library.FPDFText_ClosePage(text)
    return glyphs
  }

  /** Or a group that holds one. */
  const isPicture = (object: number): boolean =>
    library.FPDFPageObj_GetType(object) === IMAGE ||
    Array.from({ length: library.FPDFFormObj_CountObjects(object) }, (_, at) => at).some((at) =>
      isPicture(library.FPDFFormObj_GetObject(object, at)),
    )

  /** `number` counts from 1. */
  function withPage<Result>(number: number, use: (page: number) => Result, from = document): Result {
    const page = library.FPDF_LoadPage(from, number - 1)
    if (!page) refuse(`第 ${number} 页已损坏，打不开：${path}。用 --pages 避开它`)
    try {
      return use(page)
    } finally {
      library.FPDF_ClosePage(page)
    }
  }

  /** Notes and fields are drawn into a copy of their page, which has fonts of its own, and read like its other text. */
  function drawnGlyphsOn(number: number): Glyph[] {
    const copy = library.FPDF_CreateNewDocument()
    library.FPDF_ImportPages(copy, document, `${number}`, 0)
    withPage(1, (page) => library.FPDFPage_Flatten(page, 0), copy)
    const glyphs = withPage(1, glyphsOn, copy)
    library.FPDF_CloseDocument(copy)
    return glyphs
  }

  return {
    document,
    pageCount,
    readPage: (number: number) =>
      withPage(number, (page): Page => {
        const isMore = annotationsOn(page).some((annotation) => library.FPDFAnnot_GetSubtype(annotation) !== LINK)
        return { glyphs: isMore ? drawnGlyphsOn(number) : glyphsOn(page), notes: notesOn(page), boxes: boxesOn(page) }
      }),
    /** Whether pictures cover half of it, as in a scan, which may come in strips. */
    isPictured: (number: number) =>
      withPage(number, (page) => {
        const covered = Array.from({ length: library.FPDFPage_CountObjects(page) }, (_, at) => {
          const object = library.FPDFPage_GetObject(page, at)
          if (!isPicture(object)) return 0
          library.FPDFPageObj_GetBounds(object, box, box + 4, box + 8, box + 12)
          const [left, bottom, right, top] = fourNumbers()
          return (right - left) * (top - bottom)
        }).reduce((sum, area) => sum + area, 0)
        return covered > (library.FPDF_GetPageWidthF(page) * library.FPDF_GetPageHeightF(page)) / 2
      }),
    /** As rows of red, green, blue and opacity. */
    drawPage: (number: number) =>
      withPage(number, (page) => {
        const edges = [library.FPDF_GetPageWidthF(page), library.FPDF_GetPageHeightF(page)] as const
        const scale = Math.min(PICTURE_SCALE, MAX_PICTURE_EDGE / Math.max(...edges))
        const [width, height] = edges.map((edge) => Math.max(1, Math.round(edge * scale))) as [number, number]
        const bitmap = library.FPDFBitmap_Create(width, height, 0)
        library.FPDFBitmap_FillRect(bitmap, 0, 0, width, height, WHITE)
        library.FPDF_RenderPageBitmap(bitmap, page, 0, 0, width, height, 0, AS_SHOWN)
        // The fields of a form of 500 pages take half a second to be found: once, not for each page.
        form ||= library.PDFiumExt_InitFormFillEnvironment(document, library.PDFiumExt_OpenFormFillInfo())
        library.FPDF_FFLDraw(form, bitmap, page, 0, 0, width, height, 0, AS_SHOWN)
        const start = library.FPDFBitmap_GetBuffer(bitmap)
        const pixels = memoryOf(library).slice(start, start + width * height * 4)
        library.FPDFBitmap_Destroy(bitmap)
        return { pixels, width, height }
      }),
  }
}

type OpenPdf = Awaited<ReturnType<typeof openPdf>>

/** `pages` such as `1-3,7`; all of them without it. */
export async function joinPdfs(parts: { file: OpenPdf; pages?: string }[]): Promise<Uint8Array> {
  const library = await loadLibrary()
  const { wasmExports } = library.pdfium
  const target = library.FPDF_CreateNewDocument()
  for (const { file, pages = '' } of parts) {
    printGroupedFields(library, file.document)
    if (!library.FPDF_ImportPages(target, file.document, pages, library.FPDF_GetPageCount(target)))
      refuse('有一个 PDF 的页面复制不了。请用户用浏览器打开它，“打印”为 PDF 后再试')
  }
  const writer = library.PDFiumExt_OpenFileWriter()
  library.FPDF_SaveAsCopy(target, writer, 0)
  const size = library.PDFiumExt_GetFileWriterSize(writer)
  const place = wasmExports.malloc(size)
  library.PDFiumExt_GetFileWriterData(writer, place, size)
  return memoryOf(library).slice(place, place + size)
}
