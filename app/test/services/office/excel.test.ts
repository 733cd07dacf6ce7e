import { expect, test } from 'vitest'
import { startOffice } from '../../fixtures/files/office.ts'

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

const invoices = `# 发票

| 日期 | 发票号码 | 金额 | 说明 |
|---|---|---|---|
| 2026/1/5 | 26312000000012345678 | ¥1,200.50 | **办公**用品 |
| 2026年2月16日 | 00012345 | ¥300 | =TEXTJOIN("*",TRUE,A2*0,C2*2) |
`

test('a workbook has its formulas with their results, and reads as it shows', () => {
  const { office } = startOffice({ 'a.json': JSON.stringify({ sheets: [sales] }), 'b.md': invoices })
  expect(office('新表.xlsx', '--input', 'a.json', '--input', 'b.md')).toContain('已写入')
  const text = office('--input', '新表.xlsx')
  for (const part of [
    '| 2 | 1月 | ¥1,000.00 | 750.50 | 25.0% |',
    '| 4 | 合计 | ¥1,800.00 | 1,650.50 |  |',
    'B 收入 = 1,800（2 个数）',
    'D2…D3（2 格，逐格类推） =(B2-C2)/B2',
    '| 2 | 2026-01-05 | 26312000000012345678 | ¥1,200.50 | 办公用品 |',
    '| 3 | 2026-02-16 | 00012345 | ¥300.00 | 0*2401 |',
  ])
    expect(text).toContain(part)
})

test.for([
  ['a formula', '[["=SUM（A1:A2）"]]', '公式写错了'],
  ['its result', '[["=1/0"]]', '#DIV/0!'],
  ['a long number', '[[26312000000012345678]]', '带引号的文本'],
  ['a row', '[[1, 2]]', '只有 1 列'],
])('a mistake in %s is told, and leaves no file', ([, rows, message]) => {
  const { office } = startOffice({ 'a.json': `{"columns": ["a"], "rows": ${rows}}` })
  expect(office('a.xlsx', '--input', 'a.json')).toContain(message)
  expect(office('--input', 'a.xlsx')).toContain('没有这个文件')
})

test('a table in GBK reads whole, or by its rows', () => {
  const rows = Array.from({ length: 4000 }, (_, at) => `张三,${at + 1},2026-01-05`).join('\n')
  const names = Buffer.from('d0d5c3fb', 'hex') // 姓名
  const gbk = Buffer.from(rows.replaceAll('张三', '\xd5\xc5\xc8\xfd'), 'latin1')
  const { office } = startOffice({ '名单.csv': Buffer.concat([names, Buffer.from(',n,d\n'), gbk]) })
  const text = office('--input', '名单.csv')
  expect(text).toContain('| 2 | 张三 | 1 | 2026-01-05 |')
  expect(text).toContain('B n = 8,002,000（4000 个数）')
  const [, next] = /--sheet "(名单!\d+:4001)"/.exec(text)!
  expect(office('--input', '名单.csv', '--sheet', next!)).toContain(`| ${/\d+/.exec(next!)![0]} | 张三 |`)
})
