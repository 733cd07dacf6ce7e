/*
 * Writes, reads, changes and compares Word files through the office command. Sources are Markdown
 * or documents built with the docx library, some with their XML edited afterwards to hold what the
 * library doesn't offer. A JSON file lists the changes; with a "track" name they become tracked
 * changes, without it plain edits. Results are checked in the text read back and in the main XML
 * part, where taking out deletions stands for accepting all changes and taking out insertions for
 * rejecting them.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  CommentRangeEnd,
  CommentRangeStart,
  CommentReference,
  Document,
  Math as Equation,
  ExternalHyperlink,
  FootnoteReferenceRun,
  ImageRun,
  InsertedTextRun,
  LevelFormat,
  Packer,
  Paragraph,
  type ParagraphChild,
  SimpleField,
  SymbolRun,
  Table,
  TableCell,
  TableRow,
  Textbox,
  TextRun,
} from 'docx'
import { latexToMath } from 'docx/math'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { startOffice } from '../../fixtures/files/office.ts'

/**
 * A Word file is a zip, and this gives its parts as bytes by name. The file has to be written
 * first.
 */
const partsOf = (folder: string, name: string) => unzipSync(readFileSync(join(folder, name)))
const mainPart = (folder: string, name: string) => strFromU8(partsOf(folder, name)['word/document.xml']!)

/**
 * Holds signs that Markdown could take for markup but that are meant as text: the tildes of 3~5天
 * and 1~2天, the stars of 600*400*300 and the angle brackets of <name>. The path of the picture
 * mixes a blank, a backslash and brackets.
 */
const report = `---
title: 年度报告
toc: true
---
## 一、总体情况

收入“稳步”增长[^1]。

| 序号 | 项目 | 金额 |
|---|---|---|
| 1 | 房租 | 1,200.00 |
| 2 | 水电 | 80.50 |

| 另一张表 |
|---|
| 紧接着 |

\`\`\`chart
type: column
title: 收入
| 季度 | 2026年 |
|---|---|
| 一季度 | 2680 |
| 二季度 | 2990 |
\`\`\`

<div style="break-after: page"></div>

## 二、计划

- 继续**“提质”**行动

工期3~5天，加急1~2天。规格600*400*300，收件人<name>，见https://example.com/a，谢谢。

![图1 现场](我的 图\\现场 (1).png)

[^1]: 未经审计。
`

test('a report comes with contents, notes, tables and native charts, and reads as it was written', () => {
  // The source names the picture with a backslash; here it is stored under a folder with a slash,
  // and must still be found.
  const { folder, office } = startOffice({
    '源.md': report,
    '我的 图/现场 (1).png': readFileSync(join(APP_ROOT, 'assets/icon.png')),
  })
  expect(office('报告.docx', '--input', '源.md')).toContain('已写入')
  const text = office('--input', '报告.docx')
  for (const part of [
    '# 年度报告',
    '一、总体情况\t2\n\n二、计划\t3', // the page numbers are there before Word counts them
    '# 一、总体情况\n\n收入“稳步”增长[^1]。',
    '| 2 | 水电 | 80.50 |\n\n| 另一张表 |',
    '图表：收入\n\n|  | 2026年 |\n| --- | --- |\n| 一季度 | 2680 |',
    '- 继续“提质”行动\n\n工期3~5天，加急1~2天。规格600*400*300，收件人<name>，见[https://example.com/a](https://example.com/a)，谢谢。\n\n（图片1）\n\n图1 现场',
    '[^1]: 未经审计。',
  ])
    expect(text).toContain(part)
  const xml = mainPart(folder, '报告.docx')
  // The first row is marked to be repeated on each page, and a column of amounts is aligned to the
  // right.
  expect(xml).toMatch(/<w:tblHeader\/>.*<w:jc w:val="right"\/>.*1,200\.00/s)
  expect(xml).not.toContain('</w:tbl><w:tbl>') // Word would join them
  // Curly quotes exist in both Western and Chinese fonts. The hint makes Word take the Chinese
  // one, as for the words around them.
  expect(xml).toMatch(/<w:rFonts w:hint="eastAsia"\/><\/w:rPr><w:t[^>]*>收入“/)
})

test('formulas become equations, and dollars in prices and programs stay', () => {
  // Each line holds at least one dollar sign that doesn't open a formula. Two of them even stand
  // in pairs, as $姓名$ and $USER_NAME$, and have to stay as well.
  const ordinary = [
    '原价 $100，折后 $80',
    '原价$100，折后$80，约US$90或A$95',
    '$HOME 和 $PATH，$JAVA_HOME/bin:$PATH',
    '=SUM($A$1:$A$10)，单价($)和总价($)',
    '把 $姓名$ 和 $USER_NAME$ 换成真名，见\\[1\\]',
  ]
  // Formulas in the notations that occur in practice: single and double dollars, round and square
  // brackets, inside a heading, a table and a word. The block with "- 2" on a line of its own must
  // not turn into a list, and the $x$ within backticks stays code.
  const source = `# $\\frac{1}{2}$ 的认识

计算 $1\\frac{1}{2}+x^2$，\\( \\sqrt{a+b} \\)，25$^\\circ$C，$50%$，$c(Na^+)$，$S_{长方形}=ab$。

$$
x = 1
- 2
$$

$$\\begin{align} a &= 1 \\end{align}$$

\\[ 3 + 5 = \\] ____

\\[ y = 9 \\]

| 式 | 价 | 又 |
|---|---|---|
| $(a+b)^2$ | $100 | $80 |
| $x$ |  |  |

${ordinary.join('\n\n')}

\`echo $x$\`
`
  const { folder, office } = startOffice({
    'a.md': source,
    'lost.md': '| 题 | 答 |\n|---|---|\n| 1 | $|x-2|<3$ |',
    'a.json': `{"track": "李", "changes": [
      {"delete": "计算"},
      {"row": "$100", "insert": ["甲"]},
      {"row": "$100", "fill": ["乙"]}
    ]}`,
  })
  office('a.docx', '--input', 'a.md')
  const text = office('--input', 'a.docx')
  // Equations are read back as plain text: a fraction as 1/2, a root as √(a+b), an index as S_长方形.
  // For the ordinary lines only the backslashes go, since \[1\] is Markdown's way of writing [1].
  for (const part of [
    '# 1/2 的认识\n\n计算 1 1/2+x^2，√(a+b)，25°C，50%，c(Na^+)，S_长方形=ab。\n\nx=1−2\n\na=1\n\n3+5=\n\n____\n\ny=9\n\n',
    '| (a+b)^2 | $100 | $80 |',
    ...ordinary.map((line) => line.replaceAll('\\', '')),
    'echo $x$',
  ])
    expect(text).toContain(part)
  expect(mainPart(folder, 'a.docx')).toContain('<m:f><m:num><m:r><m:t>1</m:t></m:r></m:num>')
  // The new row is inserted below the $100 row before that row's first cell is filled. Only 乙 is
  // given, so the other two cells keep their prices.
  office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  const changed = office('--input', 'b.docx')
  expect(changed).toContain('<del author="李">计算 1 1/2+x^2')
  expect(changed).toContain(`| <del author="李">(a+b)^2</del><ins author="李">乙</ins> | $100 | $80 |
| <ins author="李">甲</ins> |  |  |
| x |  |  |`)

  office('a.pptx', '--input', 'a.md')
  // On slides the exponent comes back as a raised ² and not as ^2.
  expect(office('--input', 'a.pptx')).toContain('计算 1 1/2+x²，√(a+b)')
  office('a.pdf', '--input', 'a.md')
  expect(office('--input', 'a.pdf')).not.toMatch(/frac|sqrt/)
  // The bars of |x-2| end cells, so the row has four (1, $, x-2 and <3$) under a heading of two.
  // It is refused, as the rest of the formula would be lost.
  expect(office('lost.docx', '--input', 'lost.md')).toContain('比表头多出几格：| 1 | $|x-2|<3$ |')
})

/** As lawyers send them: numbered by Word, cut into runs, with a tracked change, a comment and a text box. */
async function contract(): Promise<Buffer> {
  // A paragraph whose number is made by Word and is not in its text: 第%1条 shows as 第一条 for the
  // first and 第二条 for the second.
  const clause = (...children: TextRun[]) => new Paragraph({ numbering: { reference: 'clauses', level: 0 }, children })
  return Packer.toBuffer(
    new Document({
      numbering: {
        config: [
          { reference: 'clauses', levels: [{ level: 0, format: LevelFormat.CHINESE_COUNTING, text: '第%1条' }] },
        ],
      },
      comments: { children: [{ id: 0, author: '王五', date: new Date(0), children: [new Paragraph('金额要核对')] }] },
      sections: [
        {
          children: [
            clause(new TextRun('甲方应在'), new TextRun({ text: '3', bold: true }), new TextRun('0日内付款。')),
            new Paragraph({
              children: [
                new TextRun('总价'),
                new CommentRangeStart(0),
                new TextRun('100万元'),
                new CommentRangeEnd(0),
                new TextRun({ children: [new CommentReference(0)] }),
                new InsertedTextRun({ text: '（含税）', id: 1, author: '张三', date: '2026-01-01T00:00:00Z' }),
              ],
            }),
            clause(new TextRun('本合同一式两份。')),
            new Textbox({ children: [new Paragraph('机密')] }),
            new Paragraph({ children: [new SymbolRun('F0A8'), new TextRun('已盖章')] }),
            new Paragraph({ children: [new TextRun('共3'), new Equation({ children: latexToMath('\\frac{1}{2}') })] }),
          ],
        },
      ],
    }),
  )
}

test('a contract shows its numbers, tracked changes and comments, and a change touches only its words', async () => {
  // The first text to find runs across three runs, since 30 is cut into a bold 3 and a plain 0.
  // The last one names □, which the file holds not as a letter but as a symbol with a code, so a
  // change has to find words as reading shows them.
  const changes = [
    { find: '应在30日内', replace: '应在60日内' },
    { find: '含税', replace: '含增值税' }, // within what 张三 put in
    { after: '一式两份', insert: '本合同自签字之日起生效。' },
    { find: '□已', replace: '☑已' },
  ]
  const { folder, office } = startOffice({
    '合同.docx': await contract(),
    'a.json': JSON.stringify(changes),
    'b.json': JSON.stringify({ track: '李律师', changes }),
  })
  const text = office('--input', '合同.docx')
  for (const part of [
    '第一条 甲方应在30日内付款。',
    '总价<批注0>100万元</批注0><ins author="张三">（含税）</ins>',
    '第二条 本合同一式两份。',
    '文本框：机密',
    '共3 1/2',
    '批注0（王五）：金额要核对',
  ])
    expect(text).toContain(part)

  expect(office('新合同.docx', '--input', '合同.docx', '--input', 'a.json')).toContain('已写入')
  const [before, after] = [partsOf(folder, '合同.docx'), partsOf(folder, '新合同.docx')]
  // Comparing the lists of names also checks their order. Apart from the main document, each part
  // must be the same byte for byte.
  expect(Object.keys(after)).toEqual(Object.keys(before))
  for (const name of Object.keys(before)) if (name !== 'word/document.xml') expect(after[name]).toEqual(before[name])
  const compared = office('--compare', '--input', '合同.docx', '--input', '新合同.docx')
  // Only the number is marked, though the change named the words around it as well.
  expect(compared).toContain('甲方应在<del>30</del><ins>60</ins>日内付款。')
  // The new clause is a paragraph in the form of the one before it, so Word's numbering counts it
  // as the third.
  expect(compared).toContain('<ins>第三条 本合同自签字之日起生效。</ins>')
  expect(compared).toContain('有 3 处不同')

  office('修订.docx', '--input', '合同.docx', '--input', 'b.json')
  const tracked = office('--input', '修订.docx')
  expect(tracked).toContain('甲方应在<del author="李律师">30</del><ins author="李律师">60</ins>日内付款。')
  // 张三's insertion is cut in two around the new word, so each piece keeps its own author and can
  // be accepted or rejected alone.
  expect(tracked).toContain('（含</ins><ins author="李律师">增值</ins><ins author="张三">税）</ins>')
  expect(tracked).toContain('第三条 <ins author="李律师">本合同自签字之日起生效。</ins>')
  // The plain and the tracked edit come to the same words, as comparing takes tracked changes as
  // accepted.
  expect(office('--compare', '--input', '新合同.docx', '--input', '修订.docx')).toContain('文字相同')
})

test('rows and cells of a table are filled and added in its own format', () => {
  // The JSON is written as text because the card number has 19 digits, more than a JavaScript
  // number holds exactly. Read as a number, its last digits would be rounded, so the digits have
  // to be taken from the text. Null leaves a cell as it is.
  const { office } = startOffice({
    'a.md': `| 姓名 | 部门 | 照片 |
|---|---|---|
| 张三 | | ![](photo.png) |

<table><tr><td rowspan="2">一月</td><td>赵六</td></tr><tr><td>孙七</td></tr></table>`,
    'photo.png': readFileSync(join(APP_ROOT, 'assets/icon.png')),
    'a.json': `[
      {"row": "张三", "fill": [null, "财务部"]},
      {"row": "张三", "insert": [["李四", 6222020200112345678], ["王五"]]},
      {"row": "孙七", "insert": [["", "周八"], ["二月", "吴九"]]}
    ]`,
  })
  office('a.docx', '--input', 'a.md')
  office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  const text = office('--input', 'b.docx')
  // The new rows follow the row they are modelled on, in the order given. The cells that 王五's row
  // doesn't mention are empty, and the picture of 张三 is not copied.
  expect(text).toContain('| 张三 | 财务部 | （图片1） |\n| 李四 | 6222020200112345678 |  |\n| 王五 |  |  |')
  // An empty first value keeps the row within the merged 一月, while 二月 ends the merged cell and
  // starts a new one.
  expect(text).toContain('|  | 孙七 |\n|  | 周八 |\n| 二月 | 吴九 |')
})

test('a form is filled by the columns that reading shows, its empty rows first, and no label is lost', () => {
  // Joins cells into a row. Those that span several columns or rows are written once but take up
  // more than one place when values are counted.
  const row = (...cells: string[]) => `<tr>${cells.join('')}</tr>`
  const { office } = startOffice({
    'a.md': `<table>${[
      row('<td>姓名</td>', '<td></td>', '<td>电话</td>', '<td></td>'),
      row('<td colspan="2">紧急联系人姓名</td>', '<td colspan="2"></td>'),
      row('<td rowspan="3">学历</td>', '<td>序号</td>', '<td colspan="2">学校</td>'),
      row('<td></td>', '<td colspan="2"></td>'),
      row('<td></td>', '<td colspan="2"></td>'),
      row('<td rowspan="2">编号</td>', '<td rowspan="2">物品</td>', '<td colspan="2">数量</td>'),
      row('<td>领</td>', '<td>还</td>'),
      row('<td>1</td>', '<td></td>', '<td></td>', '<td></td>'),
      row('<td>合计</td>', '<td></td>', '<td></td>', '<td></td>'),
    ].join('')}</table>`,
    'a.json': `[
      {"row": "姓名", "fill": [null, "张三", null, 13800000000]},
      {"row": "紧急联系人姓名", "fill": [null, null, "李四"]},
      {"row": "学校", "insert": [["", 1, "一中"], ["", 2, "北大"], ["", 3, "清华"]]},
      {"row": "编号", "insert": [[null, "甲", 5, 4], ["2", "乙"]]}
    ]`,
    'label.json': '[{"row": "紧急联系人姓名", "fill": [null, "李四"]}]',
    'above.json': '[{"row": "学校", "insert": [["1", "一中"]]}]',
  })
  // Values are counted by columns, not by cells: the emergency label covers two, so its value is
  // the third in the list. The school table has two empty rows, which take the first two entries,
  // and only the third adds a row. Below 编号 the heading is two rows deep, the row numbered 1 is
  // filled with null keeping its number, and the second entry gets a new row above the total.
  office('a.docx', '--input', 'a.md')
  office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  expect(office('--input', 'b.docx')).toBe(`| 姓名 | 张三 | 电话 | 13800000000 |
| --- | --- | --- | --- |
| 紧急联系人姓名 |  | 李四 |  |
| 学历 | 序号 | 学校 |  |
|  | 1 | 一中 |  |
|  | 2 | 北大 |  |
|  | 3 | 清华 |  |
| 编号 | 物品 | 数量 |  |
|  |  | 领 | 还 |
| 1 | 甲 | 5 | 4 |
| 2 | 乙 |  |  |
| 合计 |  |  |  |`)
  // The second value would fall on a column covered by the label. The answer names the cells that
  // exist, 1 and 3, so that the list can be put right.
  expect(office('c.docx', '--input', 'a.docx', '--input', 'label.json')).toContain('第 1 格 紧急联系人姓名、第 3 格')
  // The first column there belongs to the merged 学历, and writing 1 into it would replace that
  // label.
  expect(office('c.docx', '--input', 'a.docx', '--input', 'above.json')).toContain('“1”不能写在第 1 格')
})

test('a clause comes with heading and text, each in the form of another', () => {
  // "like" has one entry for each inserted paragraph and names, by their words, the paragraphs to
  // take the form from: the first new one becomes a heading like 违约责任, the second plain text.
  const { office } = startOffice({
    'a.md': '# 违约责任\n\n逾期付款的，支付违约金。\n\n# 附则\n\n一式两份。',
    'a.json': `[{"after": "逾期付款的", "insert": ["争议解决", "双方协商。"], "like": ["违约责任", "逾期付款的"]}]`,
  })
  office('a.docx', '--input', 'a.md')
  office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  expect(office('--input', 'b.docx')).toContain('支付违约金。\n\n# 争议解决\n\n双方协商。\n\n# 附则')
})

test('a changed field keeps its text, and accepting a deletion leaves nothing of the paragraph', async () => {
  // A content control: settings that tell Word how to treat it, around a run in the style of a
  // hint.
  const field = (settings: string, text: string) =>
    `<w:sdt><w:sdtPr>${settings}</w:sdtPr><w:sdtContent><w:r><w:rPr><w:rStyle w:val="Hint"/></w:rPr><w:t>${text}</w:t></w:r></w:sdtContent></w:sdt>`
  const document = await Packer.toBuffer(
    new Document({
      footnotes: { 1: { children: [new Paragraph('未经审计')] } },
      sections: [
        {
          children: [
            new Paragraph('封面'),
            new Paragraph({
              children: [new TextRun('依据'), new SimpleField(' REF a ', '第三条'), new FootnoteReferenceRun(1)],
            }),
          ],
        },
      ],
    }),
  )
  const parts = unzipSync(document)
  // The first control is bound to a property of the document, the second still shows its prompt.
  const fields = field('<w:dataBinding w:xpath="title"/>', '2025年') + field('<w:showingPlcHdr/>', '单击输入')
  // The docx library wrote 封面 as an ordinary run, which is swapped for the two controls. The group
  // before 封面 lets no other run start in between, so the match begins at the very run that holds
  // it.
  parts['word/document.xml'] = strToU8(
    strFromU8(parts['word/document.xml']!).replace(/<w:r>(?:(?!<w:r>).)*封面.*?<\/w:r>/s, fields),
  )
  const { folder, office } = startOffice({
    'a.docx': Buffer.from(zipSync(parts)),
    'a.json': '[{"find": "2025", "replace": "2026"}, {"find": "单击输入", "replace": "张三"}]',
    'b.json': '{"track": "李律师", "changes": [{"delete": "依据"}]}',
  })
  office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  expect(office('--input', 'b.docx')).toContain('2026年张三')
  // With the binding kept, Word would fill in the stored title again and undo the change. With the
  // prompt's mark kept, it would treat the name as a prompt still to be replaced, and the name
  // must not look like a hint either.
  expect(mainPart(folder, 'b.docx')).not.toMatch(/dataBinding|showingPlcHdr|Hint"\/><\/w:rPr><w:t[^>]*>张三/)

  office('c.docx', '--input', 'a.docx', '--input', 'b.json')
  // The field's text and the footnote's mark are deleted along with the words around them, as they
  // belong to the same paragraph.
  expect(office('--input', 'c.docx')).toContain('<del author="李律师">依据第三条[^1]</del>')
  expect(mainPart(folder, 'c.docx')).not.toMatch(/fldSimple|w:instrText/) // they would stay, and bring the number back
})

/** Fields as `{code|text}`, and what others refer to as `<text>`. */
const paragraphXml = (text: string) =>
  `<w:p>${text.replace(/\{([^|]+)\||\}|[<>]|[^{}<>]+/g, (part, code) => {
    if (part === '<') return '<w:bookmarkStart w:id="1" w:name="a"/>'
    if (part === '>') return '<w:bookmarkEnd w:id="1"/>'
    const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
    if (code) return `${sign('begin')}<w:r><w:instrText>${code}</w:instrText></w:r>${sign('separate')}`
    return part === '}' ? sign('end') : `<w:r><w:t xml:space="preserve">${part}</w:t></w:r>`
  })}</w:p>`
/**
 * The way back from Word's three field marks to the signs that paragraphXml understands.
 */
const SIGNS: Record<string, string> = { begin: '{', separate: '|', end: '}' }
/**
 * Undoes paragraphXml, one line for each paragraph. The order matters: field marks are turned into
 * signs before the remaining tags go, and bookmarks only after that, since a < written earlier
 * would be taken for the start of a tag and removed with what follows.
 */
const paragraphTexts = (xml: string) =>
  xml
    .replace(/<w:fldChar w:fldCharType="(\w+)"\/>/g, (_, type) => SIGNS[type]!)
    .replaceAll('</w:p>', '\n')
    .replace(/<(?!w:bookmark)[^>]+>/g, '')
    .replace(/<w:bookmark(Start|End) [^>]*>/g, (_, sign) => (sign === 'Start' ? '<' : '>'))
    .trim()
    .split('\n')

test('no field writes its old text over a new one, pages are counted on, and tracked changes give all fields back', async () => {
  // Each row holds the paragraph before, the words to find, their replacement and the paragraph
  // expected. A field stays if its text survives, even in another place, and becomes plain text if
  // that changes: 8日 within a date turns the whole date into words. Page and reference numbers
  // find their fields again by value, so 3.1 and 3 may swap places.
  const rows = [
    ['签于{DATE|5月8日}。', '8日', '9日', '签于5月9日。'],
    ['{DATE|6月1日}起', '6月1日起', '自6月1日起', '自{DATE|6月1日}起'],
    ['共{NUMPAGES|3}页 第{PAGE|1}页', '共3页 第1页', 'Page 1 of 3', 'Page {PAGE|1} of {NUMPAGES|3}'],
    ['第{REF a \\r|2}款', '第2款', '第12款', '第12款'],
    ['第{REF a \\r|5}条五(5)年有效', '第5条五(5)年有效', '五(5)年，依第5条', '五(5)年，依第5条'], // which 5 is the clause?
    ['见{REF a \\r|3.1}与{REF b \\r|3}', '见3.1与3', 'See 3 and 3.1', 'See {REF b \\r|3} and {REF a \\r|3.1}'],
    ['<图{SEQ 图|7}> 结构', '图7 结构', 'Figure 7 Structure', '<Figure {SEQ 图|7}> Structure'],
    ['附录', '附录', '附件', '附件'],
    ['{STYLEREF 1|附录}', '', '', '{STYLEREF 1|附件}'], // else each page would bear this title
    ['见{HYPERLINK c|官网}', '官网', '网站', '见{HYPERLINK c|网页}'],
    ['看{HYPERLINK c|主页}吧', '看主页吧', '请来访', '请来访'], // no link without words
    ['{INDEX|甲', '', '', '{INDEX|甲'],
    ['}前言', '', '', '}'], // deleted, but for the end of the index
  ] as const
  // The library only supplies a valid empty document; its single paragraph is replaced by those
  // built from the table.
  const parts = unzipSync(await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph('')] }] })))
  const body = rows.map(([before]) => paragraphXml(before)).join('')
  parts['word/document.xml'] = strToU8(strFromU8(parts['word/document.xml']!).replace(/<w:p>.*<\/w:p>|<w:p\/>/s, body))
  // Rows with nothing to find add no change and are reached by others: the title field follows 附录,
  // and 前言 is deleted at the end. 网站 is first written by a row and then replaced, which tests a
  // change to words that an earlier one put in.
  const changes = [
    ...rows.flatMap(([, find, replace]) => (find ? { find, replace, all: true } : [])),
    { find: '网站', replace: '网页' },
    { delete: '前言' },
  ]
  const { folder, office } = startOffice({
    'a.docx': Buffer.from(zipSync(parts)),
    'a.json': JSON.stringify(changes),
    'b.json': JSON.stringify({ track: '李', changes }),
  })
  office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  expect(paragraphTexts(mainPart(folder, 'b.docx'))).toEqual(rows.map(([, , , after]) => after))

  office('c.docx', '--input', 'a.docx', '--input', 'b.json')
  // Has to happen before deletions are cut out: a mark that closes itself has no end tag, so the
  // pattern below would run on to the end of the next deletion and take the text between with it.
  const tracked = mainPart(folder, 'c.docx').replaceAll(/<w:del [^>]*\/>/g, '') // the ends of paragraphs
  expect(tracked).not.toContain('网站') // its own author has taken it back
  // Without the deletions this is the document with all changes accepted, and it must equal the
  // plain edit. The next line takes out the insertions instead and must get every field of the
  // source back.
  expect(paragraphTexts(tracked.replace(/<w:del .*?<\/w:del>/gs, ''))).toEqual(rows.map(([, , , after]) => after))
  expect(paragraphTexts(tracked.replace(/<w:ins .*?<\/w:ins>/gs, ''))).toEqual(rows.map(([before]) => before))
})

test('a new address in a link leads to itself, and other links and rejected changes lead where they did', async () => {
  // How a link looks when it is written as a field, with the address in its code and the words
  // behind the bar.
  const field = (target: string, text: string) => `{ HYPERLINK "${target}" |${text}}`
  // Each row holds the target, the paragraph with its link in square brackets, the words to find,
  // the replacement and the result. Only an address replaced by another address gets a new target,
  // which keeps the rest of the old one: e.cn takes over the path /1. Where the address stays or
  // ordinary words come in, the link stays as it was. The last row has a sixth entry, for what
  // rejecting leaves.
  const rows = [
    ['mailto:a@x.cn', '写给[a@x.cn]。', 'a@x.cn', 'b@x.cn', `写给${field('mailto:c@x.cn', 'c@x.cn')}。`],
    ['https://d.cn/1', '[https://d.cn/1]起', 'd.cn', 'e.cn', `${field('https://e.cn/1', 'https://e.cn/1')}起`],
    [
      'http://www.f.cn/',
      '登录[www.f.cn]',
      '登录www.f.cn',
      '在www.g.cn查',
      `在${field('http://www.g.cn', 'www.g.cn')}查`,
    ],
    ['https://h.cn', '登录[https://h.cn]后', '登录https://h.cn后', '在https://h.cn查', '在[https://h.cn]查'],
    ['https://i.cn', '[https://i.cn]', 'https://i.cn', '见附录', '[见附录]'],
    ['https://nodejs.org', '[¹Node.js]', 'Node.js', 'Vue.js', '[¹Vue.js]'],
    // What else stands in a link may lead to the old address no more.
    [
      'http://www.j.cn',
      '见[¹<www.j.cn>¹]。',
      'www.j.cn',
      'www.k.cn',
      `见¹<${field('http://www.k.cn', 'www.k.cn')}>¹。`,
      '见¹<[www.j.cn]>¹。',
    ],
  ] as const
  // Builders and not finished objects, so each use gets its own. The signs stand for a footnote
  // and the two ends of a comment.
  const marks: Record<string, () => ParagraphChild> = {
    '¹': () => new FootnoteReferenceRun(1),
    '<': () => new CommentRangeStart(1),
    '>': () => new CommentRangeEnd(1),
  }
  // Cuts at the brackets into the text before, within and behind the link. The group in the second
  // split keeps the marks themselves as pieces, so they can become their objects.
  const linked = ([link, text]: readonly string[]) => {
    const [before, shown, behind] = text!
      .split(/[[\]]/)
      .map((part) => part.split(/([¹<>])/).map((piece) => marks[piece]?.() ?? new TextRun(piece)))
    return new Paragraph({
      children: [...before!, new ExternalHyperlink({ link: link!, children: shown! }), ...behind!],
    })
  }
  const cells = [new Paragraph('张三'), linked(['mailto:p@x.cn', '[p@x.cn]'])]
  const table = new Table({
    rows: [new TableRow({ children: cells.map((each) => new TableCell({ children: [each] })) })],
  })
  const changes = [
    ...rows.map(([, , find, replace]) => ({ find, replace })),
    { find: 'b@x.cn', replace: 'c@x.cn' },
    { row: '张三', insert: [['李四', 'q@x.cn']] },
  ]
  const { folder, office } = startOffice({
    'a.docx': await Packer.toBuffer(new Document({ sections: [{ children: [...rows.map(linked), table] }] })),
    'a.json': JSON.stringify(changes),
    'b.json': JSON.stringify({ track: '李', changes }),
  })
  // Shows links as brackets, so that the result can be compared with the rows. Comment ends are
  // renamed to bookmarks because paragraphTexts turns those into < and >. Links left without words
  // show as an empty pair and are dropped.
  const textsOf = (xml: string) =>
    paragraphTexts(
      xml
        .replace(/<w:hyperlink [^>]*[^/]>/g, '[')
        .replaceAll('</w:hyperlink>', ']')
        .replace(/<w:footnoteReference [^>]*>/g, '¹')
        .replaceAll('<w:commentRange', '<w:bookmark'),
    ).map((text) => text.replaceAll('[]', ''))
  const after = [...rows.map((row) => row[4]), '张三', '[p@x.cn]', '李四', field('mailto:q@x.cn', 'q@x.cn')]
  office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  expect(textsOf(mainPart(folder, 'b.docx'))).toEqual(after)

  office('c.docx', '--input', 'a.docx', '--input', 'b.json')
  const tracked = mainPart(folder, 'c.docx').replaceAll(/<w:ins [^>]*\/>/g, '') // the new row
  expect(textsOf(tracked.replace(/<w:del .*?<\/w:del>/gs, ''))).toEqual(after)
  const rejected = textsOf(tracked.replace(/<w:ins .*?<\/w:ins>/gs, ''))
  // Rejected text equals the paragraph before unless a row gives a sixth entry. There the link
  // closes in on the address alone, and the footnote marks no longer belong to it. The table comes
  // after these rows and is cut off.
  expect(rejected.slice(0, rows.length)).toEqual(rows.map(([, before, , , , given = before]) => given))
})

test('a filled cell says what was written: what that repeats stays as it is, and the answer names what else is gone', async () => {
  // A label and a cell with one paragraph for each line. Ready paragraphs are passed through, for
  // numbered items and the picture.
  const row = (label: string, ...lines: (string | Paragraph)[]) =>
    new TableRow({
      children: [[label], lines].map(
        (each) =>
          new TableCell({ children: each.map((line) => (typeof line === 'string' ? new Paragraph(line) : line)) }),
      ),
    })
  const item = (text: string) => new Paragraph({ text, numbering: { reference: 'items', level: 0 } })
  const picture = new ImageRun({
    type: 'png',
    data: readFileSync(join(APP_ROOT, 'assets/icon.png')),
    transformation: { width: 9, height: 9 },
  })
  const table = new Table({
    rows: [
      row('单位意见', '意见：', '同意。', '', '　　　签名：　　　　年　月　日'),
      row('本周', item('写稿'), item('校对')),
      row('下周', '计划：'),
      row('照片', '张三', new Paragraph({ children: [picture] })),
    ],
  })
  const numbering = {
    config: [{ reference: 'items', levels: [{ level: 0, format: LevelFormat.DECIMAL, text: '%1.' }] }],
  }
  // Null keeps the label, and line breaks separate the paragraphs of the second cell.
  const fill = (row: string, ...lines: string[]) => ({ row, fill: [null, lines.join('\n')] })
  // The signature line is repeated with single blanks where the cell has wide ones, and the
  // numbers of 本周 are typed although Word makes them there. Both have to be recognised as what the
  // cell already holds.
  const changes = [
    fill('单位意见', '意见：', '情况属实。', '签名： 年 月 日'),
    fill('本周', '1. 排版', '2. 印刷', '装订'),
    fill('下周', '计划：', '发行'),
    fill('照片', '李四'),
  ]
  const { folder, office } = startOffice({
    'a.docx': await Packer.toBuffer(new Document({ numbering, sections: [{ children: [table] }] })),
    'a.json': JSON.stringify(changes),
    'b.json': JSON.stringify([
      fill('单位意见', '意见：', '属实。', '签名：李 2026年5月8日'),
      fill('单位意见', '意见：', '不同意。', '签名：王 2026年5月9日'),
      fill('本周', '装订'),
      { row: '本周', insert: [['总结']] },
    ]),
    'c.json': JSON.stringify({ track: '李', changes }),
  })
  const answer = office('b.docx', '--input', 'a.docx', '--input', 'a.json')
  // Only words that the new text doesn't repeat are named, so 意见：, 计划： and the signature line are
  // not among them.
  expect(answer).toContain('不再有：“同意。”、“写稿”、“校对”、“张三”。')
  // The signature line keeps its wide blanks. The typed 1. and 2. are not doubled, the line
  // without a number becomes 3 in the same list, and the picture stays below the new name.
  expect(office('--input', 'b.docx')).toContain(`| 单位意见 | 意见：<br>情况属实。<br>签名：　　　　年　月　日 |
| --- | --- |
| 本周 | 1. 排版<br>2. 印刷<br>3. 装订 |
| 下周 | 计划：<br>发行 |
| 照片 | 李四<br>（图片1） |`)
  // Works on the filled file. The first cell is filled twice in one list, and the second entry
  // wins over the first. A list cut down to one item counts from 1 again.
  office('c.docx', '--input', 'b.docx', '--input', 'b.json')
  expect(office('--input', 'c.docx')).toContain(`| 单位意见 | 意见：<br>不同意。<br>签名：王 2026年5月9日 |
| --- | --- |
| 本周 | 1. 装订 |
| 总结 |  |`)
  // Reading leaves out empty lines and indents, so the XML is asked: the blank line above the
  // signature and the wide blanks before it are still there.
  expect(paragraphTexts(mainPart(folder, 'c.docx')).slice(3, 5)).toEqual(['', '　　　签名：王 2026年5月9日'])

  office('d.docx', '--input', 'a.docx', '--input', 'c.json')
  const tracked = mainPart(folder, 'd.docx')
  const wordsOf = (xml: string) => xml.replace(/<[^>]+>/g, '')
  // Rejecting all changes must give the words of the source. The pattern passes over marks that
  // close themselves, as they hold no text and would make it run on to a later end tag.
  expect(wordsOf(tracked.replace(/<w:ins [^>]*[^/]>.*?<\/w:ins>/gs, ''))).toBe(wordsOf(mainPart(folder, 'a.docx')))
  // Word can't take back the last end in a cell, and would leave an empty line.
  expect(tracked).not.toMatch(/<w:ins [^>]*\/>((?!<\/w:p>).)*<\/w:p><\/w:tc>/s)
})

// Each case gives its name, the changes and a piece of the answer. 同 stands in both 合同 and 同意,
// which makes it two matches for a replacement and two paragraphs for an insertion.
test.for([
  ['words that are not there', [{ find: '丙方', replace: '' }], '没有找到“丙方”'],
  ['words that stand twice', [{ find: '同', replace: '' }], '出现了 2 次'],
  ['a place in two paragraphs', [{ after: '同', insert: 'x' }], '有 2 段含“同”'],
  ['nothing to find', [{ find: '', replace: 'x' }], '原文是空的'],
  ['no change', [], '没有给出改动'],
  ['a heading that text would follow in its form', [{ after: '附则', insert: 'x' }], '加上 "like"'],
  ['an unknown form', [{ text: '合同' }], '看不懂这个改动'],
  ['no text', [{ find: '合同', replace: null }], '看不懂这个改动'],
] as const)('%s: said, and nothing is written', async ([, changes, message]) => {
  const heading = new Paragraph({ text: '附则', heading: 'Heading1' })
  const document = new Document({ sections: [{ children: [new Paragraph('合同'), new Paragraph('同意'), heading] }] })
  const { office } = startOffice({
    'a.docx': await Packer.toBuffer(document),
    'a.json': JSON.stringify(changes),
  })
  expect(office('b.docx', '--input', 'a.docx', '--input', 'a.json')).toContain(message)
  // Even a refused list must leave no output behind, so reading the new file finds nothing.
  expect(office('--input', 'b.docx')).toContain('没有这个文件')
})
