/*
 * Runs the office command over spreadsheets from start to end and compares what it prints, or the
 * XML inside the saved workbook, with known values. Each test hands startOffice its input files by
 * name and gets back an `office` function, in some tests also the `folder` where the files lie.
 * The usual path is to write a workbook from JSON, read it back as text, then apply a JSON change
 * to it and read the result. Between those steps some tests open the package with partsOf,
 * editPart, saveLikeExcel or addTable to put in markup that other programs write, so such an edit
 * has to come after the workbook is saved and before the next call that reads it.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { xmlDecode } from '@cj-tech-master/excelts'
import { expect, test } from 'vitest'
import { openParts, type Parts, packParts, partText, setPartText } from '../../../src/services/office/format.ts'
import { startOffice } from '../../fixtures/files/office.ts'

/**
 * Headings take row 1, so the two months are rows 2 and 3 and the totals row 4. `{row}` becomes
 * the row's own number: row 2 gives (1000-750.5)/1000 = 0.2495, shown as 25.0%, and row 3 gives
 * (800-900)/800 = -0.125, which meets the '<0' highlight. Several tests rely on these numbers and
 * on the chart.
 */
const sales = {
  name: '销售',
  columns: [
    '月份',
    { header: '收入', format: 'money', total: 'sum' },
    { header: '成本', total: 'sum' },
    { header: '利润率', formula: '=(B{row}-C{row})/B{row}', format: 'percent', highlight: { '<0': 'red' } },
  ],
  rows: [
    ['1月', 1000, 750.5],
    ['2月', 800, 900],
  ],
  charts: [{ type: 'column', title: '收入', categories: '月份', values: ['收入'] }],
}

/**
 * The number of 20 digits is longer than a double can hold exactly and the other begins with
 * zeros, so both have to stay text. The stars around 办公 are Markdown and disappear, while the one
 * in the formula must survive: A2*0 is 0 and 1200.50*2 is 2401.00, joined as 0*2401.00.
 */
const invoices = `# 发票

| 日期 | 发票号码 | 金额 | 说明 |
|---|---|---|---|
| 2026/1/5 | 26312000000012345678 | ¥1,200.50 | **办公**用品 |
| 2026年2月16日 | 00012345 | ¥300 | =TEXTJOIN("*",TRUE,A2*0,TEXT(C2*2,"0.00")) |
| | | =SUM(C2:C3) | |
`

/**
 * The part of the first sheet, so a sheet that a test wants to edit through this name has to come
 * first in its workbook.
 */
const SHEET = 'xl/worksheets/sheet1.xml'

/** As another program would have written it. */
function editPart(path: string, name: string, edit: (xml: string) => string) {
  // The file is rewritten in place under the same name, so later calls of office see the edit.
  // Nothing checks that `edit` found its text: a replace that matches nothing saves the part as it
  // was.
  const parts = partsOf(path)
  setPartText(parts, name, edit(partText(parts, name)))
  writeFileSync(path, packParts(parts))
}

test('a workbook has its formulas with their results, and reads as it shows', () => {
  const { office } = startOffice({ 'a.json': JSON.stringify({ sheets: [sales] }), 'b.md': invoices })
  expect(office('新表.xlsx', '--input', 'a.json', '--input', 'b.md')).toContain('已写入')
  const text = office('--input', '新表.xlsx')
  for (const part of [
    '| 2 | 1月 | ¥1,000.00 | 750.50 | 25.0% |',
    '| 4 | 合计 | ¥1,800.00 | 1,650.50 |  |',
    'D2…D3（2 格，逐格类推） =(B2-C2)/B2',
    '| 2 | 2026-01-05 | 26312000000012345678 | ¥1,200.50 | 办公用品 |',
    '| 3 | 2026-02-16 | 00012345 | ¥300.00 | 0*2401.00 |',
  ])
    expect(text).toContain(part)
})

// Each case holds a name for the title, the rows as raw JSON and a piece of the expected message.
// The single heading takes row 1, which is why the second amount is told as A3. The long number
// has 16 digits, one more than Excel keeps, so it is asked for as quoted text.
test.for([
  ['a formula', '[["=SUM（A1:A2）"]]', '公式写错了'],
  ['its result', '[["=1/0"]]', '#DIV/0!'],
  ['the name of a column', '[["=[@a]*2"]]', '写单元格地址'],
  ['a long number', '[[6222020200112345]]', '带引号的文本'],
  ['a row', '[[1, 2]]', '只有 1 列'],
  ['the name of a sheet', '[["=销量!B2"]]', '没有它。有：Sheet1'],
  ['an amount', '[[5], ["880元"], ["=SUM(A2:A3)"]]', 'A3 的「880元」'],
])('a mistake in %s is told, and leaves no file', ([, rows, message]) => {
  const { office } = startOffice({ 'a.json': `{"columns": ["a"], "rows": ${rows}}` })
  expect(office('a.xlsx', '--input', 'a.json')).toContain(message)
  // Reading the target afterwards shows that the refused call wrote no workbook at all, not even a
  // partial one.
  expect(office('--input', 'a.xlsx')).toContain('没有这个文件')
})

test('amounts are added up however they were written, and numbers of invoices keep their digits', () => {
  // Amounts come as numbers, as digits in quotes, with a currency sign, and in brackets for a
  // negative: 1200 - 200 = 1000, with 待定 left out of the sum. Times add up past a day, so 08:30
  // and 17:45 give 26:15. The invoice column asks for no total and gets none.
  const money = { header: 'Paid', format: 'money', total: 'sum' }
  // The first two rows stop before this column and are filled by the formula. The third gives its
  // own 0, because B4 holds only a dash; the total is 100+880+0 = 980.
  const formulas = { header: 'Sum', formula: '=B{row}', total: 'sum' }
  const { office } = startOffice({
    'a.json': JSON.stringify({
      columns: ['Item', money, { header: 'USD', total: 'sum' }, 'Invoice', { header: 'Hours', total: 'sum' }, formulas],
      rows: [
        ['(1)', 100, '$1,200.00', '00012345', '08:30'],
        ['b', '880', '$(200.00)', '26312000000012345678', '17:45'],
        ['c', '-', '待定', '12345678', '', 0],
      ],
    }),
  })
  office('a.xlsx', '--input', 'a.json')
  const text = office('--input', 'a.xlsx')
  for (const row of [
    '| 2 | (1) | ¥100.00 | $1,200.00 | 00012345 | 08:30 | 100 |',
    '| 3 | b | ¥880.00 | -$200.00 | 26312000000012345678 | 17:45 | 880 |',
    '| 4 | c | - | 待定 | 12345678 |  | 0 |',
    '| 5 | Total | ¥980.00 | 1000 |  | 26:15 | 980 |',
  ])
    expect(text).toContain(row)
})

test('formulas and formats show what Excel shows', () => {
  // Formulas look at rows 2 to 4 of `rows` below: dates in A, codes as text in B, and 5, 8 and 12
  // in C. SUMIF with the single cell C2 stretches it to the size of the range of conditions,
  // giving 5+12 = 17; AVERAGEIF adds 8.5*2, which makes 34. Text in a cell is skipped by SUM, but
  // text written into arithmetic is converted: 9.5 hours + 1200 + COUNT(B2), which is 0, joined
  // with "007", gives 1209.5007.
  const results = {
    '=SUMIFS(C2:C4,A2:A4,">=2026-02-01")': '20',
    '=SUMIF(B2:D4,B2,C2:C4)': '17',
    '=SUMIF(B2:B4,B2,C2)+AVERAGEIF(B:B,B2,C1)*2': '34',
    '=SUM(C2:OFFSET(C2,1,0))': '13',
    '=DAY(7)&"/"&MONTH(D9)&"/"&YEAR(D9)&TEXT(D9,"aaaa")&EOMONTH(D9,0)&DATE(1900,2,1)': '7/1/1900星期六3132',
    '=ROUNDDOWN(0.03-0.01,2)&TRUNC(-4.35*100)&ROUNDUP(1.1*1.1,2)&ROUND(1250,-2)': '0.02-4351.211300',
    '=COUNTIF(B2:B4,"*公司")': '1',
    '=COUNTIF(B2:B4,"<>")': '3',
    '=SUMPRODUCT((MONTH(A2:A4)=2)*C2:C4)': '8',
    '=SUMPRODUCT((TEXT(A2:A4,"yyyy-mm")="2026-03")*C2:C4)': '12',
    '=SUMPRODUCT(1/COUNTIF(B2:B4,B2:B4))': '2',
    '=SUMPRODUCT(ISNUMBER(SEARCH("方*司",B2:B4))*C2:C4)': '8',
    '=SUMPRODUCT((RIGHT(B2:B4)="7")*(MID(B2:B4,2,1)="0")*MOD(C2:C4,10))': '7',
    '=SUMPRODUCT((WEEKDAY(A2:A4,2)=7)*(MOD(ROW(C2:C4),2)=1)*C2:C4)': '8',
    '=VLOOKUP("东*",B2:C4,2,)': '8',
    '=D2': '0',
    '=TEXT(A2,"aaaa")': '星期六',
    '=TEXT(INT(FIXED(100500.56)),"[DBNum2]G/通用格式元")&TEXT(56,"[dbnum2]0角0分")': '壹拾万零伍佰元伍角陆分',
    '=TEXT(A2,"[DBNum1]yyyy年m月d日")': '二〇二六年一月三十一日',
    '=SUM(B3,C2,C3)+MAX(B3,C2)*100+MIN(B3,C2)*1000': '5513',
    '=+B3': '东方公司',
    '=IF(0.1+0.2=0.3,"平","不平")': '平',
    '=("18:00"-"08:30")*24+"1,200"+COUNT(B2)&B2': '1209.5007',
    '=YEAR(TEXT(MID("110101199005120018",7,8),"0-00-00")+365)': '1991',
    '=DATEVALUE("2026年1月5日")-DATEVALUE("Jan 4, 2026")': '1',
    '=IFERROR(B3+C2,"错")&IFERROR(SUM(C2,1/0),"误")': '错误',
    '=INDEX(A2:C2,3)+INDEX(A3:C3,MATCH("数",A1:C1,0))*10': '85',
    '="合计："&(0.1+0.2)': '合计：0.3',
    '=TEXT(EDATE("2026-01-31",1),"m/d")': '2/28',
  }
  // Formulas go into column C from row 5 on, in the order of the keys. Keys that start with "="
  // keep their order of insertion, so Object.values below pairs each result with its row, at + 5.
  const rows = [
    ['2026-01-31', '007', 5],
    ['2026-02-15', '东方公司', 8],
    ['2026-03-01', '007', 12],
    ...Object.keys(results).map((formula) => ['', '', formula]),
  ]
  // Formats are tested on values whose display differs from what is stored. The comma in the
  // second one divides by a thousand, so 46027 becomes 46, and the literal dot between its two
  // digits makes 4.6万. The clause number 3.1 must not turn into a date or an amount, and the
  // spaces before 前端 must stay.
  const shown = {
    name: '格式',
    columns: [
      { header: 'a', format: 'aaaa' },
      { header: 'b', format: '0\\.0,"万"' },
      '条款',
      { header: 'c', format: 'dd.mm.yyyy' },
      'd',
    ],
  }
  const sheets = [
    { columns: ['日期', '编号', '数'], rows },
    { ...shown, rows: [['2026-01-05', 46027, '3.1', '2026-01-10', '  前端']] },
  ]
  const { office, folder } = startOffice({ 'a.json': JSON.stringify({ sheets }) })
  office('a.xlsx', '--input', 'a.json')
  expect(office('--input', 'a.xlsx')).toContain('(MOD(ROW(C2:C4),2)=1)')
  // As programs save it that calculate nothing.
  const parts = partsOf(join(folder, 'a.xlsx'))
  const sheet = 'xl/worksheets/sheet1.xml'
  // Takes the saved result out of each formula cell, along with the mark that it was text, and
  // keeps the formula itself. A reader of b.xlsx therefore has to calculate the values.
  setPartText(parts, sheet, partText(parts, sheet).replace(/( t="str")?(><f>[^<]*<\/f>)<v>[^<]*<\/v>/g, '$2'))
  writeFileSync(join(folder, 'b.xlsx'), packParts(parts))
  // This starts from the stripped parts, so b.xlsx has to be saved before it. Here each formula
  // claims a result of 0, which must not be believed when the file is read.
  setPartText(parts, sheet, partText(parts, sheet).replaceAll('</f>', '</f><v>0</v>'))
  writeFileSync(join(folder, 'd.xlsx'), packParts(parts))
  // Joining the stripped workbook with the complete one makes c.xlsx, so results must also come
  // out right after sheets are copied. All four files are then held to the same rows.
  office('c.xlsx', '--input', 'b.xlsx', '--input', 'a.xlsx')
  for (const name of ['a', 'b', 'c', 'd']) {
    const text = office('--input', `${name}.xlsx`)
    for (const [at, result] of Object.values(results).entries())
      expect(text).toContain(`| ${at + 5} |  |  | ${result} |`)
    expect(text).toContain('| 2 | 星期一 | 4.6万 | 3.1 | 10.01.2026 |   前端 |')
  }
})

test('a table in GBK reads whole, or by its rows', () => {
  const all = Array.from({ length: 4000 }, (_, at) => `张三,${at + 1},2026-01-05`)
  // Index 0 is row 2 under the heading, so index 3499 lands on row 3501, the row that the pattern
  // below looks for.
  const rows = all.with(3499, 'Total,6121500,').join('\n')
  const names = Buffer.from('d0d5c3fb', 'hex') // 姓名
  // Written as latin1, each of the four characters becomes exactly one byte, which puts GBK bytes
  // into the file without an encoder. The digits and commas are the same bytes in both encodings.
  const gbk = Buffer.from(rows.replaceAll('张三', '\xd5\xc5\xc8\xfd'), 'latin1')
  const { office } = startOffice({ '名单.csv': Buffer.concat([names, Buffer.from(',n,d\n'), gbk]) })
  const text = office('--input', '名单.csv')
  expect(text).toContain('| 2 | 张三 | 1 | 2026-01-05 |')
  // A long table is shown shortened. The total row must still be there although it lies in the
  // part left out, directly followed by the last row, 4001.
  expect(text).toMatch(/叫合计的 1 行.*\n.*\n.*\n.*\n\| 3501 \| Total \| 6121500 \| .*\n\| 4001 \| 张三 \| 4000 \|/)
  // The text names the range to read next. Its sheet name has no digits, so the first number in it
  // is the starting row, and the following read must show that very row.
  const [, next] = /--sheet "(名单!\d+:4001)"/.exec(text)!
  expect(office('--input', '名单.csv', '--sheet', next!)).toContain(`| ${/\d+/.exec(next!)![0]} | 张三 |`)
})

/**
 * The amounts mix plain numbers, one with a currency sign, one with a unit that is not read as a
 * number (D3) and an error (D6). The subtotal and total rows repeat the others, so a plain sum of
 * the column counts money more than once.
 */
const expenses = `部门,摘要,日期,金额
销售,差旅,2026-01-05,"1,300.10"
销售,招待,2026-02-06,120元
小计,,,1300.10
技术,电脑,2026-02-08,¥5999.2
技术,键盘,2026-03-01,#N/A
合计,,,7299.3`

// Cells that were skipped as no numbers are named after the result, but only those the formula
// would have used: with the month 2026-02 that is D3, not D6. Leaving out names that end in 计
// gives 1300.10+5999.2 = 7299.3, while the whole column gives 15,898.7. In the comparison with
// 1500, D3 may not count although Excel ranks text above numbers, so the answer is 2. Single
// quotes mark text here, except before "!", where they enclose the name of a sheet.
test.for([
  ["=SUMIFS(D2:D7,A2:A7,'<>*计')", '→ 7,299.3\n  不是数，没有算：D3 120元；D6 #N/A'],
  ['=SUM(D:D)', '→ 15,898.7\n  不是数，没有算：D1 金额；D3 120元；D6 #N/A'],
  [
    "=SUMPRODUCT((A2:A7='技术')*D2:D7)",
    '算不出：#VALUE!。文字要加单引号，标点用半角；不是数的格子，SUM 和 SUMIFS 会跳过',
  ],
  ["=SUMIFS(D2:D7,B2:B6,'差旅')", '算不出：#VALUE!'],
  ["=SUMIFS(D:D,C:C,'2026-02*')", '→ 5,999.2\n  不是数，没有算：D3 120元'],
  ["=SUMPRODUCT((C2:C7>='2026-02-01')*(LEFT(C2:C7,7)<>'2026-03'))", '→ 2'],
  ['=SUMPRODUCT(D2:D3,D2:D3)', '不是数，没有算：D3 120元'],
  ['=LARGE(D2:D7,1)', '→ 7,299.3\n  不是数，没有算：D3 120元；D6 #N/A'],
  ['=SUMPRODUCT((D2:D7>1500)*1)', '→ 2\n  不是数，没有算：D3 120元；D6 #N/A'],
  ['=MAX(C2:C6)', '→ 2026-03-01'],
  ['=D7-D5-D2', '→ 0'],
  ['=SUMPRODUCT((EOMONTH(C6:C5,0)>0)*1)', '→ 2'],
  ['=COUNTIF(A:A,技术)', '#NAME?。文字要加单引号'],
  ["=SUM('1月'!D2,'2月'!D2)", '没有工作表「1月」。有：a'],
] as const)('%s is calculated over what a table shows', ([formula, answer]) => {
  const { office } = startOffice({ 'a.csv': expenses })
  expect(office('--input', 'a.csv', '--calc', formula)).toContain(answer)
})

/**
 * Part numbers contain stars that could be read as wildcards, 007 and 7 differ only as text, and
 * one date is written in a form that is not calculated with.
 */
const deliveries = `件号,约定,交货,数量
18*5,2026-03-01,2026-03-05,10
8*25,2026-03-01,2 Mar 2026,20
8*5,2026-03-07,2026-03-05,30
3503,2026-03-01,,40
007,,,50
7,,,60`

// A star is literal when a cell has exactly that name: '8*5' finds 30 twice, which is 60, and does
// not take 8*25 along. Otherwise it is a wildcard: '*25' finds 20 and '*5' adds 10+20+30, together
// 80. '007' takes only 50, not the 60 of part 7. An empty delivery date does not count as early,
// so only rows 2 and 4 come before 2026-03-06.
test.for([
  ['=SUMPRODUCT((C2:C5>B2:B5)*1)', '→ 1\n  不是数，没有算：C3 2 Mar 2026'],
  ["=SUMPRODUCT((C2:C5<'2026-03-06')*1)", '→ 2\n  不是数，没有算：C3 2 Mar 2026'],
  ["=SUMIFS(D2:D5,B2:B5,'>=2026-03')", '→ 0\n  不是数，没有算：>=2026-03'],
  ["=SUMPRODUCT((TEXT(B2:B5,'yyyy-mm')>='2026-03')*1)", '→ 4'],
  ["=VLOOKUP('8*5',A2:D5,4,0)+SUMIFS(D2:D5,A2:A5,'8*5')", '→ 60'],
  ["=SUMIFS(D2:D7,A2:A7,'007')", '→ 50'],
  ["=VLOOKUP('*25',A2:D5,4,0)+SUMIFS(D2:D5,A2:A5,'*5')", '→ 80'],
  ["=XLOOKUP('3503',A2:A5,D2:D5)+COUNTIF(C2:C5,'*')", '→ 43'],
  ['=MIN(B2:D5)', '→ 10\n  不是数，没有算：C3 2 Mar 2026'],
  ['=SUM(B2:B3,D2:D3)', '→ 30\n  不是数，没有算：B2 2026-03-01；B3 2026-03-01'],
] as const)('%s is calculated over what deliveries and parts are called', ([formula, answer]) => {
  const { office } = startOffice({ 'a.csv': deliveries })
  // The whole answer is compared here, so an extra note about skipped cells would fail the test as
  // much as a wrong number.
  expect(office('--input', 'a.csv', '--calc', formula)).toBe(`${formula} ${answer}`)
})

test('a merged label belongs to all of its rows and a merged amount counts once, in each sheet or the one that is named', () => {
  const rows = [
    ['华东', 10],
    ['', 20],
    ['华南', 5],
    ['', ''],
  ]
  const { office, folder } = startOffice({
    'a.json': JSON.stringify({
      sheets: [
        { name: '1月', rows },
        { name: '2月', rows: [['华东', 7]] },
      ],
    }),
  })
  office('a.xlsx', '--input', 'a.json')
  // Merges 华东 over rows 1 and 2, and both the label and the amount 5 over rows 3 and 4.
  const merged = '<mergeCells><mergeCell ref="A1:A2"/><mergeCell ref="A3:A4"/><mergeCell ref="B3:B4"/></mergeCells>'
  editPart(join(folder, 'a.xlsx'), SHEET, (xml) => xml.replace('</sheetData>', `</sheetData>${merged}`))
  // The first formula names no sheet and is answered once for each: 10+20 = 30 in 1月, because the
  // merged label also covers row 2, and 7 in 2月. The other two name their sheet and are answered
  // once. The merged 5 is added a single time, 10+20+5 = 35, and the labels count as 2.
  const formulas = ["=SUMIFS(B:B,A:A,'华东')", "=SUM('1月'!B1:B4)", "=COUNTA('1月'!A1:A4)"]
  expect(office('--input', 'a.xlsx', ...formulas.flatMap((formula) => ['--calc', formula]))).toBe(
    `1月：${formulas[0]} → 30\n2月：${formulas[0]} → 7\n${formulas[1]} → 35\n${formulas[2]} → 2`,
  )
})

test('of two long tables, what differs is told and nothing else', () => {
  const rows = Array.from({ length: 3000 }, (_, at) => `货号${at},${at % 7},一种很长的说明`)
  // The replacement comes before the insertion, which would otherwise shift index 2900 by one.
  const changed = rows.with(2900, '货号2900,8,一种很长的说明').toSpliced(5, 0, '新货,0,')
  const { office } = startOffice({ 'a.csv': rows.join('\n'), 'b.csv': rows.join('\n'), 'c.csv': changed.join('\n') })
  expect(office('--compare', '--input', 'a.csv', '--input', 'b.csv')).toContain('文字相同')
  const text = office('--compare', '--input', 'a.csv', '--input', 'c.csv')
  // Each difference is shown with the row before it, 货号4 before the new row and 货号2899 before the
  // changed one. Rows that merely moved down by one must not be reported.
  expect(text.match(/货号\d+|新货/g)).toEqual(['货号4', '新货', '货号2899', '货号2900'])
})

/**
 * Reads the file anew on each call, so two calls give separate sets of parts that can be compared.
 * Helpers above may use it because they run only once the tests do.
 */
const partsOf = (path: string) => openParts({ path, bytes: readFileSync(path) })

const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

/** As the program itself would have saved it: with formulas that are shared, and the order of its calculation. */
function saveLikeExcel(path: string) {
  const parts = partsOf(path)
  const edit = (name: string, ...changes: [string, string][]) =>
    setPartText(
      parts,
      name,
      changes.reduce(
        (text, [old, next]) => {
          // An edit that no longer fits the written markup fails at once here, instead of leaving
          // the test to run on an unprepared workbook.
          expect(text).toContain(old)
          return text.replace(old, next)
        },
        partText(parts, name),
      ),
    )
  // D2 carries the formula for D2:D3 and D3 only points to it by `si`, without a result. Whoever
  // changes D2 must therefore keep the formula of D3 alive, and whoever reads D3 must calculate
  // it. The merge A9:C9 is there for the change that tries to write to B9.
  edit(
    'xl/worksheets/sheet1.xml',
    ['<f>(B2-C2)/B2</f>', '<f t="shared" ref="D2:D3" si="0">(B2-C2)/B2</f>'],
    ['<f>(B3-C3)/B3</f><v>-0.125</v>', '<f t="shared" si="0"/>'], // other programs leave results out
    ['<pageMargins', '<mergeCells count="1"><mergeCell ref="A9:C9"/></mergeCells><pageMargins'],
  )
  // The order of calculation is known in three places: the part itself, its relationship and its
  // content type. All three are put in, so that removing the part also has to clean up the other
  // two.
  setPartText(parts, 'xl/calcChain.xml', '<calcChain xmlns="x"><c r="D2" i="1"/></calcChain>')
  edit('xl/_rels/workbook.xml.rels', [
    '</Relationships>',
    `<Relationship Id="rId99" Type="${RELATIONS}/calcChain" Target="calcChain.xml"/></Relationships>`,
  ])
  edit('[Content_Types].xml', ['</Types>', '<Override PartName="/xl/calcChain.xml" ContentType="x"/></Types>'])
  writeFileSync(path, packParts(parts))
}

/** As some programs write one: without a name, and without a word of it in the list of contents. */
function addTable(parts: Parts, attributes: string, columns: string[], total = '') {
  // `rId1` has to match the relationship written at the end. That relationships part is written as
  // a whole, so this suits a sheet that has none of its own. The parts change only in memory; the
  // caller has to pack and save them.
  const entry = `<tableParts xmlns:r="${RELATIONS}"><tablePart r:id="rId1"/></tableParts></worksheet>`
  setPartText(parts, SHEET, partText(parts, SHEET).replace('</worksheet>', entry))
  const written = columns.map((name, at) => `<tableColumn id="${at + 1}" name="${name}">${total}</tableColumn>`)
  setPartText(
    parts,
    'xl/tables/table1.xml',
    `<table id="1" displayName="Table_1" ${attributes}><tableColumns>${written.join('')}</tableColumns></table>`,
  )
  setPartText(
    parts,
    'xl/worksheets/_rels/sheet1.xml.rels',
    `<Relationships><Relationship Id="rId1" Type="${RELATIONS}/table" Target="../tables/table1.xml"/></Relationships>`,
  )
}

/**
 * Goes by the names in `before`: a part that was removed shows up as changed, while one that was
 * added would not be listed.
 */
const changedParts = (before: Parts, after: Parts) =>
  [...before.keys()].filter((name) => partText(before, name) !== partText(after, name))

test('a change touches its cells and what is calculated from them', () => {
  const { office, folder } = startOffice({
    'a.json': JSON.stringify(sales),
    '改.json': JSON.stringify({
      D2: 0.5,
      'E2:E3': { value: '=B{row}*2', like: 'B2' },
      '销售!B3': '1200',
      A6: [
        ['备注', '=B4*2'],
        ["'007", '2026-03-01'],
      ],
    }),
    '错.json': '{"B9": 1}',
    '错名.json': '{"B3": "=销量!B3"}',
    '错格.json': '{"F2:G3": 1}',
    '错项.json': '{"E2": {"value": 1, "format": "money"}}',
  })
  office('旧.xlsx', '--input', 'a.json')
  saveLikeExcel(join(folder, '旧.xlsx'))
  expect(office('新.xlsx', '--input', '旧.xlsx', '--input', '错.json')).toContain('写到 A9')
  expect(office('新.xlsx', '--input', '旧.xlsx', '--input', '错名.json')).toContain('工作表「销量」')
  expect(office('新.xlsx', '--input', '旧.xlsx', '--input', '错格.json')).toContain('"销售!B3:B9"')
  expect(office('新.xlsx', '--input', '旧.xlsx', '--input', '错项.json')).toContain('可用：value like')
  expect(office('新.xlsx', '--input', '旧.xlsx', '--input', '改.json')).toContain('已写入')
  // Row 3 shows how a change travels: B3 becomes 1200, so the margin is (1200-900)/1200 = 25.0%,
  // E3 is 2400, the total 2200, and B6, which doubles the total, 4400. D2 holds a plain 0.5 now
  // and no longer follows its row.
  const text = office('--input', '新.xlsx')
  for (const row of [
    '| 2 | 1月 | ¥1,000.00 | 750.50 | 50.0% | ¥2,000.00 |',
    '| 3 | 2月 | ¥1,200.00 | 900.00 | 25.0% | ¥2,400.00 |',
    '| 4 | 合计 | ¥2,200.00 |',
    '| 6 | 备注 | 4400 |',
    '| 7 | 007 | 2026-03-01 |',
  ])
    expect(text).toContain(row)
  const [before, after] = ['旧.xlsx', '新.xlsx'].map((name) => partsOf(join(folder, name))) as [Parts, Parts]
  // The list is exact, so the chart and other parts that the change has no business with must stay
  // the same to the letter.
  expect(changedParts(before, after).sort()).toEqual([
    '[Content_Types].xml',
    'xl/_rels/workbook.xml.rels',
    'xl/calcChain.xml',
    'xl/styles.xml',
    'xl/workbook.xml',
    'xl/worksheets/sheet1.xml',
  ])
  // A kept order of calculation would still list D2, which no longer has a formula.
  expect(after.has('xl/calcChain.xml')).toBe(false)
})

test('a cell for dates takes no text that reads like its own and no year, and conditions find the texts that it has', () => {
  // The apostrophe makes A3 text. The last row checks the three ways to find it: SUMIF gives the 2
  // beside it, and the counts for "*" and "<a" give 1 each, since the date in A2 is no text.
  // Together that is 4.
  const rows = [
    ['2026-01-06', 1, '2026-01-06'],
    ["'2026.1.5", 2],
    [],
    [null, '=SUMIF(A2:A4,"2026.1.5",B2:B4)+COUNTIF(A2:A4,"*")+COUNTIF(A2:A4,"<a")'],
  ]
  const columns = [{ header: '日期', format: 'mm/dd/yy' }, '数', { header: '月', format: 'mmm-yy"E"' }]
  const { office, folder } = startOffice({ 'a.json': JSON.stringify({ columns, rows }) })
  office('a.xlsx', '--input', 'a.json')
  expect(office('--input', 'a.xlsx')).toContain('| 5 |  | 4 |')
  // What could be meant as a date in the cell's own format is refused and asked for in full, as is
  // a bare year. Phone numbers, codes, words and a single slash pass as text, and an apostrophe
  // lets even 04/10/24 through.
  for (const [address, entry, answer] of [
    ['A2', '04/10/24', '日期写成 "2026-05-01"'],
    ['A2', '2026年5月', '日期写成'],
    ['A2', '/', '已写入'],
    ['C2', 'Apr-24E', '日期写成'],
    ['C2', 2026, '日期写成'],
    ['A2', '010-12345678', '已写入'],
    ['A2', 'A-004', '已写入'],
    ['C2', '4月小计', '已写入'],
    ['A2', 'Friday', '已写入'],
    ['A2', "'04/10/24", '已写入'],
  ] as const) {
    writeFileSync(join(folder, 'b.json'), JSON.stringify({ [address]: entry }))
    expect(office('b.xlsx', '--input', 'a.xlsx', '--input', 'b.json', '--overwrite')).toContain(answer)
  }
})

test('digits in quotes stay text among phones that are text in a number format, and count in a sum', () => {
  const { office, folder } = startOffice({
    'a.json':
      '{"rows": [["电话", "元"], ["13912345678", 100, "=ISTEXT(A2)"], ["=SUBTOTAL(103,A2:A2)", "=SUM(B2:B2)"]]}',
    'b.json': '{"A2": "13666667777", "B2": "880", "3": [["13700002222", "20", "=ISTEXT(A{row})"]]}',
  })
  office('a.xlsx', '--input', 'a.json')
  // 49 is the built-in format for text and 1 the one for whole numbers. After this the phones are
  // still stored as text but their format no longer says so, so new digits have to follow what the
  // cells hold. The amounts must become numbers all the same: 880+20 = 900.
  editPart(join(folder, 'a.xlsx'), 'xl/styles.xml', (xml) => xml.replaceAll('numFmtId="49"', 'numFmtId="1"'))
  office('b.xlsx', '--input', 'a.xlsx', '--input', 'b.json')
  expect(office('--input', 'b.xlsx').match(/^\| \d.*/gm)).toEqual([
    '| 1 | 电话 | 元 |  |',
    '| 2 | 13666667777 | 880 | TRUE |',
    '| 3 | 13700002222 | 20 | TRUE |',
    '| 4 | 2 | 900 |  |',
  ])
})

test('a change leaves the texts, sheets and headings in formulas that were filled down and across', () => {
  const { office, folder } = startOffice({
    'a.json': '{"sheets": [{"rows": [["Q1", 1, "=0", "=0"], ["Q2", 2, "=0", "=0"]]}, {"name": "Q1", "rows": [[1]]}]}',
    'b.json': '{"B1": 7}',
    'c.json': '{"2": [["Q3", 3]]}',
  })
  office('a.xlsx', '--input', 'a.json')
  // Q1 occurs as a text and as a sheet, and Q3 as a heading in a table; all three look like cell
  // addresses, but only A1 and B:B may move when the formula is copied.
  const formula = `IF("Q1"=A1,'Q1'!A1,SUM(B:B,表1[Q3],$A$1))`
  // C1 gets the formula and the other three cells only refer to it. The replace has to run first,
  // because replaceAll takes the remaining zeros. `$1` stays literal in the replacement, as a
  // plain string pattern has no groups.
  editPart(join(folder, 'a.xlsx'), SHEET, (xml) =>
    xml
      .replace('<f>0</f>', `<f t="shared" ref="C1:D2" si="0">${formula}</f>`)
      .replaceAll('<f>0</f>', '<f t="shared" si="0"/>'),
  )
  // The formula as D2 sees it, one column and one row further: A1 becomes B2 and B:B becomes C:C,
  // while $A$1 stays. When c.json puts in a row above it, only the address on its own sheet moves
  // on to B3; the one on sheet Q1 keeps row 2.
  const last = `IF("Q1"=B2,'Q1'!B2,SUM(C:C,表1[Q3],$A$1))`
  for (const [source, expected] of [
    ['b.json', last],
    ['c.json', last.replace('=B2', '=B3')],
  ] as const) {
    office('新.xlsx', '--input', 'a.xlsx', '--input', source, '--overwrite')
    const changed = partText(partsOf(join(folder, '新.xlsx')), SHEET)
    expect(xmlDecode([...changed.matchAll(/<f>([^<]*)/g)].at(-1)![1]!)).toBe(expected)
  }
})

test('a change reaches what is calculated with names, arrays, tables, merged or filtered cells and values from another file', () => {
  // The formulas are placeholders with different numbers, so that each can be found and replaced
  // below. Their saved results stay behind, and thus A3 and A7 keep 50 and 5 as values from
  // another file.
  const { office, folder } = startOffice({
    'a.json': `{"sheets": [{"rows": [[7], [2], ["=50"], ["=59"], ["=9"], ["=9+0"], ["=5"], ["=5+0"], ["=6"], ["=8"],
      ["=余额!A1+A1"]]}, {"name": "余额", "rows": [[3]]}]}`,
    'b.json': '{"A1": 1000}',
    'c.json': '{"3": [[1]]}',
  })
  office('a.xlsx', '--input', 'a.json')
  const parts = partsOf(join(folder, 'a.xlsx'))
  const edit = (name: string, changes: [string, string][]) =>
    setPartText(
      parts,
      name,
      changes.reduce((text, [old, next]) => text.replace(old, next), partText(parts, name)),
    )
  // The changes run in order and some build on text that an earlier one put in, as with the filter
  // and its column. Row 2 is hidden by a filter and not by hand, because SUBTOTAL with 9 leaves
  // out only filtered rows.
  edit('xl/worksheets/sheet1.xml', [
    ['<f>50<', '<f>[1]账!$A$1<'],
    ['<f>59<', '<f>SUM(A1:A3)<'],
    ['<f>9<', '<f t="array" ref="A5">SUM(IF(A1:A2&gt;1,A1:A2))<'],
    ['<f>9+0<', '<f>总额<'],
    ['<f>5<', '<f>余额<'],
    ['<f>5+0<', '<f>A7+A1<'],
    ['<f>6<', '<f>SUBTOTAL(9,A1:A2)<'],
    ['<f>8<', '<f>SUM(Table_1[Column1])<'],
    ['<row r="2"', '<row r="2" hidden="1"'],
    ['</sheetData>', '</sheetData><autoFilter ref="A1:A2"><filterColumn colId="0"/></autoFilter>'],
    ['<filterColumn colId="0"/>', '<filterColumn colId="0"><colorFilter dxfId="0"/></filterColumn>'],
    [
      '</autoFilter>',
      `</autoFilter><mergeCells count="1"><mergeCell ref="A1:A2"/></mergeCells>
      <hyperlinks><hyperlink ref="A4" location="A1"/></hyperlinks>`,
    ],
  ])
  // Without headings, as Google Sheets writes one for coloured rows.
  addTable(parts, 'ref="A1:A2" headerRowCount="0"', ['Column1'], '<totalsRowFormula>SUM(A1:A2)</totalsRowFormula>')
  edit('xl/workbook.xml', [
    [
      '</sheets>',
      `</sheets><definedNames><definedName name="余额">'[1]账'!$A$2</definedName>
      <definedName name="总额">SUM(Sheet1!$A$1:$A$2)</definedName></definedNames>`,
    ],
  ])
  writeFileSync(join(folder, 'a.xlsx'), packParts(parts))
  office('b.xlsx', '--input', 'a.xlsx', '--input', 'b.json')
  // After A1 becomes 1000, SUBTOTAL gives 1000 without the filtered row, while the array, the name
  // 总额 and the table give 1002. 余额 alone is the name from the other file and stays 5; before "!"
  // it is the sheet, so the last row is 3+1000 = 1003.
  expect(office('--input', 'b.xlsx', '--sheet', 'Sheet1').match(/^\| \d.*(?= \|)/gm)).toEqual(
    [1000, 2, 50, 1052, 1002, 1002, 5, 1005, 1000, 1002, 1003].map((value, at) => `| ${at + 1} | ${value}`),
  )
  office('c.xlsx', '--input', 'a.xlsx', '--input', 'c.json')
  // The new row is put in directly below the table's last row, and the formula for its totals has
  // to take it in.
  expect(partText(partsOf(join(folder, 'c.xlsx')), 'xl/tables/table1.xml')).toContain('>SUM(A1:A3)<')
})

test('a table and a rule for whole columns end with the sheet, and results follow its rows', () => {
  const { office, folder } = startOffice({
    'a.json': '{"sheets": [{"rows": [["货 ", "数"], ["甲", 1], ["乙", 2]]}, {"name": "计", "rows": [["=1", "=2"]]}]}',
    'b.json': '{"4": [["丙", 7]]}',
  })
  office('a.xlsx', '--input', 'a.json')
  const parts = partsOf(join(folder, 'a.xlsx'))
  // The table reaches the last row a sheet can have, so adding a row may not push its end any
  // further. Its 29 headings fill A to AC, and the first ends in a space that the formula on the
  // other sheet has to match.
  addTable(parts, 'ref="A1:AC1048576"', ['货 ', '数', ...Array.from({ length: 27 }, (_, at) => `列${at}`)])
  writeFileSync(join(folder, 'a.xlsx'), packParts(parts))
  const rule = '<dataValidations><dataValidation sqref="B2:B1048576"/></dataValidations>'
  editPart(join(folder, 'a.xlsx'), SHEET, (xml) => xml.replace('</sheetData>', `</sheetData>${rule}`))
  editPart(join(folder, 'a.xlsx'), 'xl/worksheets/sheet2.xml', (xml) =>
    xml.replace('<f>1<', '<f>COUNTA(Table_1[货 ])<').replace('<f>2<', '<f>SUM(Table_1[数])<'),
  )
  office('b.xlsx', '--input', 'a.xlsx', '--input', 'b.json')
  expect(office('--input', 'b.xlsx', '--sheet', '计')).toContain('| 1 | 3 | 10 |')
  const changed = partsOf(join(folder, 'b.xlsx'))
  expect(partText(changed, 'xl/tables/table1.xml')).toContain('ref="A1:AC1048576"')
  expect(partText(changed, SHEET)).toContain(rule)
})

test('results follow a change in a workbook of 10,200 formulas', () => {
  // Each balance adds to the one above, so the last depends on a chain of 5100 cells; the first
  // starts at the heading, which SUM skips. Half of the rows hold 1, which makes 2550, and
  // changing A2 from 0 to 1000 gives 3550.
  const rows = Array.from({ length: 5100 }, (_, at) => [at % 2, '=EDATE(46023,A{row})', `=SUM(C${at + 1},A{row})`])
  const { office } = startOffice({
    'a.json': JSON.stringify({ columns: ['月', { header: '到期', format: 'date' }, '余额'], rows }),
    'b.json': '{"A2": 1000}',
  })
  office('a.xlsx', '--input', 'a.json')
  office('b.xlsx', '--input', 'a.xlsx', '--input', 'b.json')
  expect(office('--input', 'b.xlsx', '--sheet', 'Sheet1!5101:5101')).toContain('| 5101 | 1 | 2026-02-01 | 3550 |')
})

test('what only the program can calculate keeps its result until something changes that it looks at', () => {
  const { office, folder } = startOffice({
    'a.json': '{"rows": [[1, "=7"], [2, "=A1+B1"], [3, "=B2*A3"], [4, "=9"], [5, "=3"], [6, "=4"]]}',
    'b.json': '{"A4": 5}',
    'c.json': '{"A3": 5}',
    'd.json': '{"A1": 5}',
  })
  office('a.xlsx', '--input', 'a.json')
  // Of a circle, not even the program knows anything.
  editPart(join(folder, 'a.xlsx'), SHEET, (xml) =>
    xml
      .replace('<f>7<', '<f>IFERROR(GETPIVOTDATA("数",A1),0)<')
      .replace('<f>9<', '<f>B4+1<')
      .replace('<f>3<', '<f>SUM(A1:A3)+"?"<'),
  )
  const resultsAfter = (change: string, file = 'a.xlsx') => {
    const said = office('new.xlsx', '--input', file, '--input', change, '--overwrite')
    return [
      said.split('\n')[1]!,
      ...office('--input', 'new.xlsx')
        .matchAll(/^\| \d \| \d \| (.*) \|/gm)
        .map(([, result]) => result),
    ]
  }
  // The unfinished cells follow directly after the given results, so a caller adds any results
  // below them itself.
  const left = (count: number, ...results: string[]) => [
    `${count} 个公式的结果空着：Excel 或 WPS 打开文件时会算出来`,
    ...results,
    ...Array(count).fill('（未算出）'),
  ]
  expect(resultsAfter('b.json')).toEqual([...left(1, '7', '8', '24'), '3', '4'])
  // B3 is left empty although B2 still shows 8: nothing new is calculated from a kept result whose
  // source cannot be worked out. B5 looks at A3 and goes too, and the circle in B4 makes three.
  expect(resultsAfter('c.json')).toEqual([...left(3, '7', '8'), '4'])
  // Reads the file that the call before left behind. A change in A4 touches none of the empty
  // results, but they must still be counted and stay empty.
  expect(resultsAfter('b.json', 'new.xlsx')).toEqual([...left(3, '7', '8'), '4'])
  expect(resultsAfter('d.json')).toEqual([...left(5), '4'])
})

test('a circle goes round until it rests where the workbook lets it', () => {
  const { office, folder } = startOffice({ 'a.json': '{"rows": [[1, "=7", "=8"]]}', 'b.json': '{"A1": 900}' })
  office('a.xlsx', '--input', 'a.json')
  // With C1 at 8, for example, B1 goes 908, 991, 999, 1000 and C1 goes 91, 99, 100, 100, where
  // both rest. The `iterate` setting is what allows this; without it a circle stays uncalculated,
  // as in the test before.
  for (const [name, text, replacement] of [
    [SHEET, '<f>7<', '<f>A1+C1<'],
    [SHEET, '<f>8<', '<f>ROUND(B1*0.1,0)<'],
    ['xl/workbook.xml', '<calcPr ', '<calcPr iterate="1" '],
  ] as const)
    editPart(join(folder, 'a.xlsx'), name, (xml) => xml.replace(text, replacement))
  office('b.xlsx', '--input', 'a.xlsx', '--input', 'b.json')
  expect(office('--input', 'b.xlsx')).toContain('| 900 | 1000 | 100 |')
})

test('a lookup in whole columns finds its price, also where they hold a total of what it finds', () => {
  // The two sheets look at each other by whole columns, yet no cell needs itself: the lookup takes
  // its price only from column B, while the sums that depend on it stand in column C. The total is
  // 1*10 + 2*11 = 32.
  const holdings = ['甲', '乙'].map((name, at) => [name, at + 1, '=VLOOKUP(A{row},行情!A:C,2,0)', '=B{row}*C{row}'])
  const prices = ['甲', '乙'].map((name, at) => [name, 10 + at, '=SUMIFS(持仓!D:D,持仓!A:A,A{row})'])
  const sheets = [
    { name: '持仓', rows: [...holdings, ['合计', null, null, '=SUM(D1:D2)']] },
    { name: '行情', rows: [...prices, ['合计', null, '=持仓!D3']] },
  ]
  const { office } = startOffice({ 'a.json': JSON.stringify({ sheets }) })
  office('a.xlsx', '--input', 'a.json')
  const text = office('--input', 'a.xlsx')
  for (const row of ['| 3 | 合计 |  |  | 32 |', '| 1 | 甲 | 10 | 10 |', '| 3 | 合计 |  | 32 |'])
    expect(text).toContain(row)
})

test('a list that one formula fills grows and shrinks with its table, and what looks at it follows', () => {
  const { office, folder } = startOffice({
    'a.json': `{"rows": [["北", 5, "=T(A1)"], ["南", 7, "南", "=2"], ["北", 1, "", "=SUMIF(A:A,C2,B:B)"]]}`,
    'more.json': '{"4": [["西", 9], ["东", 4]]}',
    'less.json': '{"A2": "北"}',
  })
  office('a.xlsx', '--input', 'a.json')
  // UNIQUE fills C1:C2 with 北 and 南, and C1# in D2 counts however many cells it fills at the time.
  editPart(join(folder, 'a.xlsx'), SHEET, (xml) =>
    xml
      .replace('<f>T(A1)<', '<f t="array" ref="C1:C2">_xlfn.UNIQUE(A1:A3)<')
      .replace('<f>2<', '<f>COUNTA(_xlfn.ANCHORARRAY(C1))<'),
  )
  // With two more rows the list has four names and D2 counts 4. With 北 in A2 only one name is
  // left, so C2 has to be emptied and the SUMIF that looks for it finds 0.
  for (const [change, rows] of [
    ['more', ['北 | 5 | 北 | ', '南 | 7 | 南 | 4', '北 | 1 | 西 | 7', '西 | 9 | 东 | ', '东 | 4 |  | ']],
    ['less', ['北 | 5 | 北 | ', '北 | 7 |  | 1', '北 | 1 |  | 0']],
  ] as const) {
    office(`${change}.xlsx`, '--input', 'a.xlsx', '--input', `${change}.json`)
    const text = office('--input', `${change}.xlsx`)
    expect([...text.matchAll(/^\| \d \| (.*) \|$/gm)].map(([, row]) => row)).toEqual(rows)
  }
})

test('a file from an old Mac, which counts its days from 1904, keeps them in a change and in a copy', () => {
  const formula = '=TEXT(A3,"m/d")&TEXT(A3,"aaa")&TEXT(1,"[m]")&COUNTIF(A:A,">=2026-02-01")'
  const { office, folder } = startOffice({
    'a.json': JSON.stringify({ columns: ['日期', '天', ''], rows: [['2022-01-01', 366.5, formula], ['2022-01-02']] }),
    'b.json': '{"A3": "2026-03-01"}',
  })
  office('a.xlsx', '--input', 'a.json')
  const parts = partsOf(join(folder, 'a.xlsx'))
  const book = partText(parts, 'xl/workbook.xml')
  // Only the flag changes, not the stored numbers, so the same dates now read 1462 days later:
  // 2022-01-01 becomes 2026-01-02. The 366.5 is no date and must stay as it is.
  setPartText(parts, 'xl/workbook.xml', book.replace('<workbookPr', '<workbookPr date1904="1"'))
  writeFileSync(join(folder, 'mac.xlsx'), packParts(parts))
  office('新.xlsx', '--input', 'mac.xlsx', '--input', 'b.json')
  // The second workbook counts from 1900, so dates of the first have to keep their day when both
  // end up in one file.
  office('合并.xlsx', '--input', '新.xlsx', '--input', 'a.xlsx')
  for (const name of ['新', '合并'])
    expect(office('--input', `${name}.xlsx`)).toMatch(
      /\| 2026-01-02 \| 366\.50? \| 3\/1日14401 \|\n\| 3 \| 2026-03-01 \|/,
    )
})

test('new rows come in above the total, with all that is about the rows', () => {
  const summary = { name: '汇总', rows: [["=MAX('销售'!B2:B3)", "='销售'!B4", '=销售!$A$1&"B4"']] }
  // The two rows go in at row 4 and push the total down to 6. Ranges that ended just above, at row
  // 3, must grow to row 5: the maximum becomes 2000 and the total 1000+800+2000 = 3800. The "B4"
  // in quotes is text and stays.
  const { office, folder } = startOffice({
    'a.json': JSON.stringify({ sheets: [sales, summary] }),
    'b.json': JSON.stringify({ '销售!4': [['3月', 2000, 500, '=(B{row}-C{row})/B{row}'], ['4月']], '销售!C2': 700 }),
  })
  office('旧.xlsx', '--input', 'a.json')
  expect(office('新.xlsx', '--input', '旧.xlsx', '--input', 'b.json')).toContain('已写入')
  const text = office('--input', '新.xlsx')
  for (const part of [
    '| 4 | 3月 | ¥2,000.00 | 500.00 | 75.0% |',
    '| 6 | 合计 | ¥3,800.00 | 2,100.00 |',
    '| 1 | 2000 | 3800 | 月份B4 |',
  ])
    expect(text).toContain(part)
  const parts = partsOf(join(folder, '新.xlsx'))
  // The chart and the highlight lie outside the cells, so the text that was read does not show
  // them; their ranges are checked in the parts.
  expect(partText(parts, 'xl/charts/chart1.xml')).toContain('$B$2:$B$5')
  expect(partText(parts, 'xl/worksheets/sheet1.xml')).toContain('<conditionalFormatting sqref="D2:D5">')
})
