/*
 * Runs the office command on small files made up for one test and checks the text it answers with.
 * Called with a PDF name first, the command writes that file from its inputs; called with inputs
 * alone, it reads them back page by page, so each test has to write before it can read. The
 * sources are Markdown, HTML, pictures and PDFs typed out by hand, placed in a folder that belongs
 * to the test's own call of startOffice. Where text can't prove the result, a page is turned into
 * a PNG or the bytes of the PDF are searched.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { startOffice } from '../../fixtures/files/office.ts'

/**
 * Becomes page 1 of the joint PDF. Title, heading, table row and chart title are looked for again
 * in the text read back, so a change here has to be repeated in those patterns.
 */
const report = `---
title: 年度报告
---
# 一、收入

| 区域 | 收入 |
|---|---|
| 华东 | 1,200 |

\`\`\`chart
type: bar
title: 各区收入
| 区域 | 2026 |
|---|---|
| 华东 | 1200 |
\`\`\`
`
/** Saved from a site that sends browsers without scripts elsewhere. */
const spacedOut = `<meta charset="utf-8"><meta http-equiv="refresh" content="0; url=/no-scripts">
<p style="letter-spacing: 3px">张伟 合计 580 元</p><p>in two words</p>`

test('Markdown, HTML and pictures become one PDF, whose pages can be taken out and read', async () => {
  // One flat colour is enough for the last check: a page that really shows the photo has red as
  // its dominant colour.
  const photo = await sharp({ create: { width: 600, height: 400, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer()
  // Joining with `animated` keeps the two pictures as separate pages of the TIFF, so this file has
  // to yield two PDF pages.
  const scan = await sharp([photo, photo], { join: { animated: true } })
    .tiff()
    .toBuffer()
  // A pyramid TIFF holds smaller copies of the same picture next to the full one. They are not
  // pages, and the file must yield only one.
  const withSmallCopies = await sharp(photo)
    .tiff({ tile: true, pyramid: true, tileWidth: 128, tileHeight: 128 })
    .toBuffer()
  const { folder, office } = startOffice({
    '照片 #1.jpg': photo,
    'scan.tif': scan,
    'photo.tif': withSmallCopies,
    'app.html': '<img src="scan.tif" width="100%" height="900">Scanned with an app',
  })
  // The blank and the # in this name test both ways of naming a picture: Markdown gets the bare
  // path, HTML a file URL in which they are escaped as %20 and %23.
  const path = join(folder, '照片 #1.jpg')
  writeFileSync(join(folder, 'a.md'), `${report}\n![](${path})`)
  writeFileSync(join(folder, 'b.html'), `${spacedOut}<img src="${pathToFileURL(path)}">`)
  const names = ['a.md', 'b.html', '照片 #1.jpg', 'scan.tif', 'photo.tif', 'app.html']
  // Gives each name its own --input. The order of the names decides the page numbers used below.
  const sources = names.flatMap((name) => ['--input', name])
  expect(office('全部.pdf', ...sources)).toContain('已写入')
  const text = office('--input', '全部.pdf')
  // Runs of blanks stand for the layout: the centred title is indented, and the cells of a row
  // share one line with a gap between them.
  expect(text).toMatch(/第 1 页\n +年度报告\n一、收入\n +区域 +收入\n +华东 +1,200\n/)
  expect(text).toContain('各区收入')
  expect(text).toContain('第 2 页\n张伟 合计 580 元\nin two words\n')
  // Pages 1 and 2 come from the Markdown and the web page. The rest is 1 for the JPEG, 2 for the
  // scan, 1 for the pyramid and 1 for the app's page, which is reported too although a few words
  // stand below its picture: 3 to 7.
  expect(text).toContain('第 3、4、5、6、7 页几乎没有文字')

  // DCTDecode is the PDF filter for JPEG data. Reading as latin1 gives one character for each
  // byte, so a binary file can be searched like text.
  expect(readFileSync(join(folder, '全部.pdf'), 'latin1').match(/DCTDecode/g)).toHaveLength(6) // one for each source, however named
  // Page 3 is the JPEG, so the new PDF has a picture and no words.
  expect(office('照片.pdf', '--input', '全部.pdf', '--pages', '3')).toContain('已写入')
  // Without words there is nothing to compare on that page, and the answer has to say so instead
  // of calling the files equal.
  expect(office('--compare', '--input', '照片.pdf', '--input', '全部.pdf')).toContain('前一个文件没有比较完：第 1 页')
  office('--input', '照片.pdf', '--images', 'pages')
  // The PNG is named after the PDF and the page number within it, hence 1 and not 3.
  const { dominant } = await sharp(readFileSync(join(folder, 'pages/照片-1.png'))).stats()
  expect(dominant.r).toBeGreaterThan(200)
})

test('enlarged text, a page on its side and a stamp across it are read word by word', () => {
  const clauses = '<p>第一条 甲方于12月25日付款。</p><p>Section 2: a fee is due.</p>'
  // The first line is set at 1px and scaled by 15, so it looks 15px high, close to the 16px of the
  // body. A reader that takes blanks for wide or narrow by the bare font size would split or join
  // its words.
  const { office } = startOffice({
    'a.html': `<meta charset="utf-8">
      <style>body { font-size: 16px } .stamp { position: absolute; top: -10px; transform: rotate(35deg) }</style>
      <div style="font-size: 1px; transform: scale(15); transform-origin: 0 0">The performances of a team</div>
      <div style="position: relative; margin-top: 99px">${clauses}<b class="stamp">内部 DRAFT</b></div>
      <div style="transform: rotate(90deg); width: 300px; margin-top: 99px">${clauses}</div>`,
  })
  office('a.pdf', '--input', 'a.html')
  const read = ['第一条 甲方于12月25日付款。', 'Section 2: a fee is due.']
  // The slice drops the line with the page number. The stamp lies across the clauses, yet must
  // come after them as a line of its own, and the clauses on their side must read like the upright
  // ones.
  expect(office('--input', 'a.pdf').split('\n').slice(1)).toEqual([
    'The performances of a team',
    ...read,
    '内部 DRAFT',
    ...read,
  ])
})

/**
 * Wraps text as a PDF stream. Length has to be in bytes, and text.length counts UTF-16 units, so
 * only ASCII may be passed; Chinese goes in as hex codes.
 */
const stream = (text: string) => `<</Length ${text.length}>> stream\n${text}\nendstream`

/**
 * As some programs write it: the font's size is below 0, and the matrix turns the letters up again. The first value comes
 * last, the second has no picture, and that of the third shows no Chinese. One letter stands for a rare character.
 */
const form = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R /AcroForm <</Fields [6 0 R 9 0 R 10 0 R]>>>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 500 200] /Resources <</Font <</F 4 0 R /Rare 11 0 R>>>>>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /Contents 5 0 R /Annots [6 0 R 8 0 R 10 0 R]>> endobj
4 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
5 0 obj ${stream(`BT /F -12 Tf -1 0 0 -1 20 150 Tm (Whoever travels for the company fills in this form) Tj
  0 20 Td (Amount) Tj 0 20 Td (Hand it in before the month has ended, or wait for the next one to end) Tj
  0 20 Td /Rare -12 Tf (X) Tj ET`)} endobj
6 0 obj <</Type /Annot /Subtype /Widget /FT /Tx /T (a) /V (880) /F 4 /Rect [100 130 200 150] /AP <</N 7 0 R>>>> endobj
7 0 obj <</Type /XObject /Subtype /Form /BBox [0 0 100 20] /Resources <</Font <</F 4 0 R>>>> /Length 33>> stream
BT /F 12 Tf 0 1 Td (880.00) Tj ET
endstream endobj
8 0 obj <</Type /Annot /Subtype /Widget /Parent 9 0 R /F 4 /Rect [250 130 350 150]>> endobj
9 0 obj <</FT /Tx /T (b) /V <FEFF5F204E09> /Kids [8 0 R]>> endobj
10 0 obj <</Type /Annot /Subtype /Widget /FT /Tx /T (c) /V <FEFF674E> /F 4 /Rect [380 130 480 150] /AP <</N 7 0 R>>>> endobj
11 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica /ToUnicode 12 0 R>> endobj
12 0 obj ${stream('1 beginbfchar <58> <D870DC29> endbfchar')} endobj
trailer <</Root 1 0 R>>`

/**
 * A check box of 10 by 10 units: box(20, 118, …) covers 20 to 30 across and 118 to 128 up. The
 * state goes in as raw PDF, since some boxes tell it by /AS and one by /V.
 */
const box = (left: number, bottom: number, state: string) =>
  `<</Subtype /Widget /FT /Btn /F 4 ${state} /Rect [${left} ${bottom} ${left + 10} ${bottom + 10}]>>`

/**
 * The page draws a box of its own under the first two. The third page is a scan. In the fourth one, a tick was made a part of
 * the page, behind its labels, and a layer that covers all is hidden. In the last one, boxes and ticks stand above and upon
 * words, the state of a ticked box has an empty name, one box touches both its neighbours, and the file names the others from
 * right to left. In its last line, they stand close together.
 */
const ticked = `%PDF-1.5
1 0 obj <</Type /Catalog /Pages 2 0 R /OCProperties <</OCGs [14 0 R] /D <</OFF [14 0 R]>>>>>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R 4 0 R 5 0 R 12 0 R 15 0 R] /Count 5 /MediaBox [0 0 300 200]
  /Resources <</Font <</F 8 0 R /Z 9 0 R /Song 10 0 R>> /Properties <</Cover 14 0 R>>>>>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /Contents 6 0 R /Annots [${box(20, 118, '/AS /Yes')} ${box(100, 118, '/AS /Off')}
  ${box(46, 148, '/V /Yes')} ${box(96, 148, '/AS /Off')}]>> endobj
4 0 obj <</Type /Page /Parent 2 0 R /Contents 7 0 R /Rotate 90 /Annots [${box(42, 20, '/AS /1')} ${box(42, 100, '/AS /Off')}]>> endobj
5 0 obj <</Type /Page /Parent 2 0 R /Annots [${box(20, 20, '/AS /Yes')}]>> endobj
6 0 obj ${stream(`BT /Song 12 Tf 1 0 0 1 20 150 Tm <5DF25A5A> Tj 50 0 Td <672A5A5A> Tj
  /Z 12 Tf 1 0 0 1 20 120 Tm (q) Tj 80 0 Td (q) Tj /F 12 Tf 1 0 0 1 34 120 Tm (Train) Tj 80 0 Td (Plane) Tj ET`)} endobj
7 0 obj ${stream('BT /F 12 Tf 0 1 -1 0 50 34 Tm (Train) Tj 80 0 Td (Plane) Tj ET')} endobj
8 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
9 0 obj <</Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats>> endobj
10 0 obj <</Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UTF16-H /DescendantFonts [11 0 R]>> endobj
11 0 obj <</Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light
  /CIDSystemInfo <</Registry (Adobe) /Ordering (GB1) /Supplement 4>>>> endobj
12 0 obj <</Type /Page /Parent 2 0 R /Contents 13 0 R /Annots [${box(216, 148, '/AS /Off')} ${box(216, 128, '/AS /Yes')}]>> endobj
13 0 obj ${stream(`BT /F 12 Tf 20 150 Td (Leave without pay for a family event) Tj 0 -20 Td (Absence for the whole working day) Tj
  0 -20 Td [(By) -950 (train) -950 (plane)] TJ /Z 12 Tf 16 0 Td (3) Tj ET /OC /Cover BDC 0 0 300 200 re f EMC`)} endobj
14 0 obj <</Type /OCG /Name (Cover)>> endobj
15 0 obj <</Type /Page /Parent 2 0 R /Contents 16 0 R /Annots [${box(76, 161, '/AS /Off')} ${box(106, 161, '/AS /')}
  ${box(20, 66, '/AS /Off')} ${box(35, 66, '/AS /Yes')} ${box(53, 66, '/AS /Off')}
  ${box(91, 88, '/AS /Off')} ${box(78, 88, '/AS /Yes')} ${box(67, 88, '/AS /Off')} ${box(35, 88, '/AS /Yes')}]>> endobj
16 0 obj ${stream(`BT /F 12 Tf 20 150 Td (Paid per week/month) Tj 0 -20 Td (2000 in all) Tj 0 -20 Td (Yes|No) Tj
  0 -20 Td [(No) -760 (Yes) -3100 (all)] TJ 11 -22 Td [(i) -1028 (ii) -1056 (iii)] TJ
  /Z 12 Tf -1 62 Td (3) Tj -6 -20 Td (3) Tj ET`)} endobj
trailer <</Root 1 0 R>>`

test('each box of a form says at its label whether it is ticked, and a picture shows the page as viewers do', async () => {
  const { folder, office } = startOffice({ 'a.pdf': ticked })
  // Splitting at the page lines leaves what precedes page 1 at index 0, which is skipped, as is
  // index 3, the scan.
  const [, upright, turned, , drawn, upon] = office('--input', 'a.pdf').split(/--- 第 \d 页\n/)
  // 已婚 is two letters of 12 units from 20, so it ends at 44 and its box at 46 belongs behind it.
  // Train starts at 34, behind the box at 20. The squares that the page itself draws at 20 and 100
  // must not appear a second time.
  expect(upright).toMatch(/^已婚 ?☑ {2}未婚 ?☐\n☑ Train +☐ Plane\n$/)
  // The text runs up the page and /Rotate turns it level, so it must read like the upright page.
  // The state is called 1 here: a name other than Off means ticked.
  expect(turned).toMatch(/^☑ Train +☐ Plane\n$/)
  // The tick belongs to the page's text here: a 3 in ZapfDingbats, drawn after the whole line but
  // placed at 20 + 16 = 36, in the gap behind "By".
  expect(drawn).toMatch(/^Leave .+ event +☐\nAbsence .+ day +☑\nBy ?✓ ?train +plane\n/)
  // Boxes above the words get a line of their own. Ticks drawn upon "2000" and "Yes" follow the
  // word and don't cut it. In the last line -760 leaves 760 / 1000 × 12 = 9.12 units for a box 10
  // wide, so it touches "No" and "Yes"; the boxes are listed from right to left but must be read
  // from left to right.
  expect(upon).toMatch(/^ +☐ +☑\nPaid per week\/month\n2000 +✓ +in all\nYes +✓ +\|No\nNo☑Yes ☐☑ ?☐all\n/)
  expect(upon).toMatch(/\n☐ ?i *☑ ?ii *☐ ?iii\n/)
  expect(upon).toContain('第 3 页几乎没有文字')
  office('--input', 'a.pdf', '--pages', '4', '--images', 'pages')
  // The fourth page ends with a black rectangle over its whole area, in a layer that is switched
  // off. Were it drawn, black would be dominant and not the white of the paper.
  const { dominant } = await sharp(readFileSync(join(folder, 'pages/a-4.png'))).stats()
  expect(dominant.r).toBeGreaterThan(200)
})

test('the values of a form stand beside their labels, drawn or only stored, and columns apart', () => {
  const slip = ['姓名', '张三', '基本工资', '12,000.00', '实发工资', '9,880.50']
  // Even indexes are labels, odd ones values: index 3 lands in row 1, at top 28px and left 170px.
  const place = (text: string, at: number) =>
    `<div style="position: absolute; top: ${(at >> 1) * 20 + 8}px; left: ${(at % 2) * 140 + 30}px">${text}</div>`
  // All labels come first in the source and all values after them, so only their places on the
  // page tell which belong together.
  const [labels, values] = [0, 1].map((side) =>
    slip.map((text, at) => (at % 2 === side ? place(text, at) : '')).join(''),
  )
  // These two stand 4px and 8px higher than the first row, at 4px and 0px against its 8px, and
  // still have to be read as part of it.
  const higher = ['员', '甲组'].map(
    (text, at) => `<div style="position: absolute; top: ${4 - at * 4}px; left: ${at * 240}px">${text}</div>`,
  )
  const terms = '本单由系统生成，如有疑问，请于三十日内与财务部联系；逾期未提出的，视为对以上各项金额没有异议。'.repeat(
    9,
  )
  const sentences = '<p>Closed the books of three companies every month, and led a team of four.</p>'.repeat(4)
  const boxes = `<section>${`<div style="width: 120px">${sentences}</div>`.repeat(4)}</section>`
  const columns =
    '<style>section { display: flex; gap: 30px; font-size: 12px; break-inside: avoid } div { width: 250px }</style>'
  // The last of each row stands nearer to the column beside it than to its label.
  const ticks = ['Ours', 'Others'].map((name) => `<tr><td>${name}${'<td>●'.repeat(4)}</tr>`).join('')
  const table = `<table width="100%" style="table-layout: fixed">${ticks}</table>`
  const { folder, office } = startOffice({
    'form.pdf': form,
    'slip.html': `<meta charset="utf-8">${labels}${values}${higher.join('')}<div style="margin-top: 99px">${terms}</div>`,
    'cv.html': `${columns}<section><div>${sentences}</div><div>Phone 123<br>Python<br>SQL<br>Running<br>Chess<br>Poems</div></section>`,
    'ticks.html': `${columns}<section><div>${sentences}${table}${sentences}</div><div>${sentences.repeat(3)}</div></section>`,
    'news.html': columns + boxes.repeat(5),
  })
  const names = ['form.pdf', 'slip.html', 'cv.html', 'ticks.html', 'news.html']
  expect(office('all.pdf', ...names.flatMap((name) => ['--input', name]))).toContain('已写入')
  // The first four sources fill one page each; whatever follows belongs to news.html, however many
  // pages that takes.
  const [, filledIn, slipRead, cv, rated, ...news] = office('--input', 'all.pdf').split(/--- 第 \d+ 页\n/)
  // Lines start at 150 and the turned matrix makes each Td of 20 go down, so "Amount" stands at
  // 130, level with the fields. The first value is read as drawn, 880.00 and not 880. The others
  // come from the stored UTF-16: 5F20 4E09 is 张三, 674E is 李. D870 DC29 is one letter, U+2C029, and
  // must not be split into halves.
  expect(filledIn).toMatch(/this form\nAmount +880\.00 +张三 +李\nHand it in.+𬀩\n$/)
  expect(readFileSync(join(folder, 'all.pdf'), 'latin1').match(/\/Widget/g)).toHaveLength(2) // without the one whose group stayed behind
  expect(slipRead).toMatch(/员 +姓名 +张三 +甲组\n +基本工资 +12,000.00\n +实发工资 +9,880.50/)
  // The short lines on the right must follow one another, with nothing of the left column between
  // them.
  expect(cv).toContain('Phone 123\nPython\nSQL\nRunning\nChess\nPoems')
  expect(rated).toMatch(/Ours( *●){4}\n +Others( *●){4}\n/)
  expect(news.join('')).toMatch(/led\sa\steam\sof\sfour/) // wherever a line ends with the fonts of this machine
  // A wide gap within a line would mean that two of the narrow columns were read across.
  expect(news.join('')).not.toMatch(/\S {2,}\S/)
})

test('below a contract in two languages, whoever signs it keeps a title', () => {
  const inTwo = (left: string, right: string) => `<section><div>${left}</div><div>${right}</div></section>`
  const { office } = startOffice({
    'a.html': `<meta charset="utf-8">
      <style>section { display: flex; gap: 40px; font-size: 11px } div { width: 290px } footer { margin: 60px 340px }</style>
      ${inTwo('Исполнитель обязуется оказать услуги. '.repeat(9), 'The contractor undertakes to render services. '.repeat(9))}
      ${inTwo('Seller: Northern Timber Trading', 'Buyer: Harbour Furniture Works')}
      ${inTwo('Title: Director of all the mills', 'Title: Head of all purchasing')}
      <footer>7</footer>`,
  })
  office('a.pdf', '--input', 'a.html')
  const text = office('--input', 'a.pdf')
  // The upper columns are read one after the other, so the wrapped lines of the left one join into
  // running text. The short lines of the signers below stay side by side.
  expect(text).toContain('Исполнитель обязуется оказать услуги. '.repeat(9).trim())
  expect(text).toMatch(/\nSeller: .+ {2,}Buyer: .+\nTitle: Director .+ {2,}Title: Head .+\n +7$/)
})

test('each sum of a statement stands in its row and under its heading', () => {
  const rows = [
    ['Date', 'For', 'In', 'Out'],
    ['1 May', 'The rent of two rooms, paid by the tenant late and in cash', '900.00', ''],
    ['2 May', 'Repairs', '', '120.50'],
  ].map((row) => `<tr>${row.map((cell) => `<td>${cell}</td>`).join('')}</tr>`)
  const style = '<style>td { width: 150px; text-align: right; vertical-align: top }</style>'
  const { office } = startOffice({ 'a.html': `${style}<table>${rows.join('')}</table>` })
  office('a.pdf', '--input', 'a.html')
  const lines = office('--input', 'a.pdf').split('\n')
  // Gives the column in which a text ends within the first line that holds the row's words. The
  // cells are aligned to the right, so the ends are what has to match, not the starts.
  const endIn = (row: string, text: string) => {
    const line = lines.find((line) => line.includes(row))!
    return line.indexOf(text) + text.length
  }
  // A precision of -1 accepts a difference below 10 / 2 = 5 characters, which leaves room for
  // rounding places on the page to columns of text.
  expect(endIn('1 May', '900.00') - endIn('Date', 'In')).toBeCloseTo(0, -1)
  expect(endIn('2 May', '120.50') - endIn('Date', 'Out')).toBeCloseTo(0, -1)
})

test('of two versions only the words differ, wherever their lines and pages end', () => {
  const clauses = Array.from({ length: 60 }, (_, at) => {
    // Eight letters in two places give 64 pairs, enough for 60 clauses: index 10 gets b and c.
    const model = 'abcdefgh'[at >> 3]! + 'abcdefgh'[at % 8]! // no two pages begin or end alike
    const text = at % 2 ? `Notwithstanding this, Party B pays for ${model} at once. ` : `乙方付款后，甲方交付${model}。`
    return `${at + 1}. ${text.repeat(5 + (at % 3))}`
  })
  // Puts one sentence behind the number of the third clause; slice(3) takes off "3. ". The second
  // version is also set in landscape, so its lines and pages break elsewhere, and none of that may
  // count as a difference.
  const changed = clauses.with(2, `3. 甲方可以提前解除合同。${clauses[2]!.slice(3)}`)
  const { office } = startOffice({
    'a.md': clauses.join('\n\n'),
    'b.md': `---\nlandscape: true\n---\n${changed.join('\n\n')}`,
  })
  for (const name of ['a', 'b']) office(`${name}.pdf`, '--input', `${name}.md`)
  const told = office('--compare', '--input', 'a.pdf', '--input', 'b.pdf')
  expect(told).toContain('有 1 处不同')
  expect(told).toContain('<ins>甲方可以提前解除合同。</ins>')
})

test('a contract in Word and its print have the same words', () => {
  const text = '　　甲方应在 30日内付款。\n\n12.5 万元为定金。\n\n| 型号 | 数量 |\n|---|---|\n| YB-300 | 120 |\n\n'
  // A string pattern replaces its first match only, so 30 changes in the sentence and not in
  // YB-300. The blank dropped after 应在 is not a change of words and must not be reported.
  const { office } = startOffice({
    'a.md': text,
    'b.md': text.replace('30', '60').replace('12.5', '92.5').replace('应在 ', '应在'),
  })
  office('a.docx', '--input', 'a.md')
  office('b.pdf', '--input', 'b.md')
  const told = office('--compare', '--input', 'a.docx', '--input', 'b.pdf')
  // Both changed paragraphs follow each other and count as one place. The number at the start of
  // the second has to be compared as a word, though it looks like the number of a clause.
  expect(told).toContain('有 1 处不同')
  expect(told).toContain('<ins>60</ins>')
  expect(told).toContain('<ins>92.5 </ins>')
  // A range that goes past the last page reads the pages there are.
  expect(office('--input', 'b.pdf', '--pages', '1-20')).toContain('60')
})

test('what it can not do is said, and nothing is written', () => {
  // The first file has a PDF's head and tail but no objects. Names that begin with ~$ are those
  // Word gives to its lock files, which is why such an input is passed over by name.
  const { office } = startOffice({ 'a.pdf': '%PDF-1.7\n%%EOF', 'b.html': '<img src="https://example.com/a.png">' })
  expect(office('--input', 'a.pdf')).toContain('文件已损坏，或不是 PDF')
  expect(office('--input', 'a.pdf', '--input', '~$年报.docx')).toContain('跳过它')
  // A picture from the web is not fetched; the run stops, and the next line proves that no PDF was
  // left behind.
  expect(office('new.pdf', '--input', 'b.html')).toContain('图片要先存成本机文件')
  expect(office('--input', 'new.pdf')).toContain('没有这个文件')
})
