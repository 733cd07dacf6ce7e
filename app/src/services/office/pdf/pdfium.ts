// The library that opens, draws and joins PDF files. It speaks C: whatever it hands out lies in its own memory.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { init, type WrappedPdfiumModule } from '@embedpdf/pdfium'
import { type Input, refuse, refuseLocked } from '../format.ts'

export interface Glyph {
  text: string
  left: number
  right: number
  /** Of the line that it stands on, from the page's lower edge. */
  baseline: number
  size: number
  /** A blank that the file does not hold: the library saw a gap there. */
  isGuess: boolean
}

export interface Page {
  glyphs: Glyph[]
  /** What readers have noted on it. */
  notes: string[]
}

const LOCKED = 4
/** Links, the windows of notes, and form fields, whose values are drawn on the page. */
const NO_NOTES = [2, 16, 20]
/** 150 dots an inch: small print stays legible. */
const PICTURE_SCALE = 150 / 72
/** A page may say that it is as large as a house. */
const MAX_PICTURE_EDGE = 8000
const WHITE = 0xffffffff
const RGBA = { format: 4, flags: 0x10 }

/** The build puts it beside the command. */
const PROGRAM = join(import.meta.dirname, 'pdfium.wasm')

let loading: Promise<WrappedPdfiumModule> | undefined

function load() {
  loading ??= init({ wasmBinary: readFileSync(PROGRAM) }).then((library) => {
    library.PDFiumExt_Init()
    return library
  })
  return loading
}

/** It grows, and is then another one. */
const memoryOf = ({ pdfium }: WrappedPdfiumModule) => (pdfium as unknown as { HEAPU8: Uint8Array }).HEAPU8

export async function openPdf({ path, bytes }: Input) {
  const library = await load()
  const { wasmExports, getValue, UTF16ToString } = library.pdfium

  const start = wasmExports.malloc(bytes.length)
  memoryOf(library).set(bytes, start)
  const document = library.FPDF_LoadMemDocument(start, bytes.length, '')
  if (!document && library.FPDF_GetLastError() === LOCKED) refuseLocked(path)
  const pageCount = document && library.FPDF_GetPageCount(document)
  if (!pageCount) refuse(`文件已损坏，或不是 PDF：${path}。请用户重新获取它`)

  /** Room for a rectangle, or for two numbers. */
  const box = wasmExports.malloc(16)
  const numberAt = (place: number, type: 'float' | 'double') => getValue(box + place, type)

  function textOf(annotation: number, key: string) {
    const length = library.FPDFAnnot_GetStringValue(annotation, key, 0, 0)
    const place = wasmExports.malloc(length)
    library.FPDFAnnot_GetStringValue(annotation, key, place, length)
    const text = UTF16ToString(place).trim()
    wasmExports.free(place)
    return text
  }

  function notesOn(page: number) {
    const annotations = Array.from({ length: library.FPDFPage_GetAnnotCount(page) }, (_, at) =>
      library.FPDFPage_GetAnnot(page, at),
    )
    return annotations.flatMap((annotation) => {
      const text = !NO_NOTES.includes(library.FPDFAnnot_GetSubtype(annotation)) && textOf(annotation, 'Contents')
      return text ? [[textOf(annotation, 'T'), text].filter(Boolean).join('：')] : []
    })
  }

  function glyphsOn(page: number): Glyph[] {
    const text = library.FPDFText_LoadPage(page)
    const glyphs = Array.from({ length: Math.max(0, library.FPDFText_CountChars(text)) }, (_, at): Glyph => {
      library.FPDFText_GetCharOrigin(text, at, box, box + 8)
      const baseline = numberAt(8, 'double')
      library.FPDFText_GetLooseCharBox(text, at, box)
      const [left, right] = [numberAt(0, 'float'), numberAt(8, 'float')]
      const size = library.FPDFText_GetFontSize(text, at)
      const isGuess = library.FPDFText_IsGenerated(text, at) === 1
      return { text: String.fromCodePoint(library.FPDFText_GetUnicode(text, at)), left, right, baseline, size, isGuess }
    })
    library.FPDFText_ClosePage(text)
    return glyphs
  }

  /** `number` counts from 1. The values of form fields are drawn into the page first, so they are read like its other text. */
  function withPage<Result>(number: number, use: (page: number) => Result): Result {
    const page = library.FPDF_LoadPage(document, number - 1)
    if (!page) refuse(`第 ${number} 页已损坏，打不开：${path}。用 --pages 避开它`)
    try {
      return use(page)
    } finally {
      library.FPDF_ClosePage(page)
    }
  }

  return {
    document,
    pageCount,
    readPage(number: number): Page {
      const notes = withPage(number, (page) => {
        const found = notesOn(page)
        library.FPDFPage_Flatten(page, 0)
        return found
      })
      return { notes, glyphs: withPage(number, glyphsOn) }
    },
    /** As rows of red, green, blue and opacity. */
    drawPage: (number: number) =>
      withPage(number, (page) => {
        const edges = [library.FPDF_GetPageWidthF(page), library.FPDF_GetPageHeightF(page)] as const
        const scale = Math.min(PICTURE_SCALE, MAX_PICTURE_EDGE / Math.max(...edges))
        const [width, height] = edges.map((edge) => Math.max(1, Math.round(edge * scale))) as [number, number]
        const size = width * height * 4
        const place = wasmExports.malloc(size)
        const bitmap = library.FPDFBitmap_CreateEx(width, height, RGBA.format, place, width * 4)
        library.FPDFBitmap_FillRect(bitmap, 0, 0, width, height, WHITE)
        library.FPDF_RenderPageBitmap(bitmap, page, 0, 0, width, height, 0, RGBA.flags)
        const pixels = memoryOf(library).slice(place, place + size)
        library.FPDFBitmap_Destroy(bitmap)
        wasmExports.free(place)
        return { pixels, width, height }
      }),
  }
}

type OpenPdf = Awaited<ReturnType<typeof openPdf>>

/** `pages` such as `1-3,7`; all of them without it. */
export async function joinPdfs(parts: { file: OpenPdf; pages?: string }[]): Promise<Uint8Array> {
  const library = await load()
  const { wasmExports } = library.pdfium
  const target = library.FPDF_CreateNewDocument()
  for (const { file, pages = '' } of parts)
    if (!library.FPDF_ImportPages(target, file.document, pages, library.FPDF_GetPageCount(target)))
      refuse('有一个 PDF 的页面复制不了。请用户用浏览器打开它，“打印”为 PDF 后再试')
  const writer = library.PDFiumExt_OpenFileWriter()
  library.FPDF_SaveAsCopy(target, writer, 0)
  const size = library.PDFiumExt_GetFileWriterSize(writer)
  const place = wasmExports.malloc(size)
  library.PDFiumExt_GetFileWriterData(writer, place, size)
  return memoryOf(library).slice(place, place + size)
}
