// The library for PDF files. It speaks C: whatever it hands out lies in its own memory.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { init, type WrappedPdfiumModule } from '@embedpdf/pdfium'

export type Library = WrappedPdfiumModule

/** The build puts it beside the command. */
const PROGRAM = join(import.meta.dirname, 'pdfium.wasm')

let loading: Promise<Library> | undefined

export function loadLibrary() {
  loading ??= init({ wasmBinary: readFileSync(PROGRAM) }).then((library) => {
    library.PDFiumExt_Init()
    return library
  })
  return loading
}

/** It grows, and is then another one. */
export const memoryOf = ({ pdfium }: Library) => (pdfium as unknown as { HEAPU8: Uint8Array }).HEAPU8

/** 0 for what it can't open. */
export function openDocument(library: Library, bytes: Buffer): number {
  const start = library.pdfium.wasmExports.malloc(bytes.length)
  memoryOf(library).set(bytes, start)
  return library.FPDF_LoadMemDocument(start, bytes.length, '')
}

/** `write` is asked for the length first. */
export function readText({ pdfium }: Library, write: (place: number, length: number) => number): string {
  const length = write(0, 0)
  const place = pdfium.wasmExports.malloc(length)
  write(place, length)
  const text = length ? pdfium.UTF16ToString(place).trim() : ''
  pdfium.wasmExports.free(place)
  return text
}
