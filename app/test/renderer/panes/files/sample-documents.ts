// Small real documents, made on the spot.
import { CFB, utils, type WorkSheet, write } from '@e965/xlsx'

const OFFICE = 'http://schemas.openxmlformats.org'
const RELATION = `${OFFICE}/officeDocument/2006/relationships`

/**
 * Uses the archive writer that comes with the spreadsheet library, so the tests need no other
 * package for zip files. Each key is the full path of an entry.
 */
function zip(files: Record<string, string>): Buffer {
  const archive = CFB.utils.cfb_new()
  for (const [name, text] of Object.entries(files)) CFB.utils.cfb_add(archive, name, Buffer.from(text))
  return CFB.write(archive, { fileType: 'zip', type: 'buffer' })
}

/**
 * The text goes in unescaped, so `<` and `&` in it would be read as markup.
 */
export const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`

/** The body may use the relation `link`, which leads to a script. */
export const wordFile = (body: string) =>
  zip({
    'word/document.xml': `<w:document xmlns:w="${OFFICE}/wordprocessingml/2006/main" xmlns:r="${RELATION}"><w:body>${body}</w:body></w:document>`,
    'word/_rels/document.xml.rels': `<Relationships xmlns="${OFFICE}/package/2006/relationships"><Relationship Id="link" Type="${RELATION}/hyperlink" Target="javascript:hacked=1" TargetMode="External"/></Relationships>`,
  })

export function workbook(sheet: WorkSheet, bookType: 'xlsx' | 'xls' = 'xlsx'): Buffer {
  const book = utils.book_new()
  utils.book_append_sheet(book, sheet)
  // The second sheet is there in each workbook, so a reader has to deal with more than one.
  utils.book_append_sheet(book, utils.aoa_to_sheet([['second sheet']]))
  return write(book, { type: 'buffer', bookType })
}

export function pdfFile(text: string, script = '') {
  const drawing = `BT /F1 24 Tf 40 140 Td (${text}) Tj ET`
  // An object's number is its place in this list plus one, and `2 0 R`, `3 0 R` and `4 0 R` refer
  // to it, so the order must stay. The stream's length counts characters, which equals its bytes
  // for ASCII text only.
  const objects = [
    `<</Type/Catalog/Pages 2 0 R${script && `/OpenAction<</S/JavaScript/JS(${script})>>`}>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>',
    `<</Length ${drawing.length}>>stream\n${drawing}\nendstream`,
  ]
  return `%PDF-1.4\n${objects.map((body, at) => `${at + 1} 0 obj${body}\nendobj\n`).join('')}trailer<</Root 1 0 R>>\n%%EOF`
}
