/*
 * Turns a Markdown deck into a PowerPoint file and checks it from two sides: the text that the
 * office command reads back, and the XML parts inside the file. The deck is built anew for each
 * test that uses it, so a changed copy never reaches another test. Changes go in as a JSON file
 * next to the deck, and the result is compared with the deck part by part.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { openParts, type Parts, partText } from '../../../src/services/office/format.ts'
import { startOffice } from '../../fixtures/files/office.ts'

/**
 * Thirty long items can't fit on one slide, which forces the list to go on over further ones.
 */
const bullets = Array.from(
  { length: 30 },
  (_, at) => `${at + 1}. 第 ${at + 1} 条要点，说明这一项工作的进展和下一步打算`,
).join('\n')

const deck = `---
title: 季度汇报
author: 财务部
---

# 概况

## 要点

- 收入 **3,820 万元**，增长 12%
  - 其中线上一半

<!-- 先讲结论 -->

## 对比

都能完成。

### 自建
- 投入 300 万
### 外包
- 投入 180 万

## 数据

| 部门 | 预算 |
|---|---|
| 销售部 | 120 |

![现场](photo.png)

\`\`\`chart
type: bar
title: 预算
| 部门 | 万元 |
|---|---|
| 销售部 | 120 |
| 研发部 | 560 |
\`\`\`

## 清单

${bullets}
`

/**
 * Opens a written file as its parts by name, so that single slides can be compared.
 */
const partsOf = (path: string) => openParts({ path, bytes: readFileSync(path) })

async function makeDeck() {
  const photo = await sharp({ create: { width: 90, height: 60, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  const started = startOffice({ 'a.md': deck, 'photo.png': photo })
  expect(started.office('汇报.pptx', '--input', 'a.md')).toContain('已写入')
  return started
}

test('slides hold all of their source, and what is too long goes on over a further one', async () => {
  const { office, folder } = await makeDeck()
  const text = office('--input', '汇报.pptx', '--images', 'out')
  for (const part of [
    '## 第 1 页：季度汇报\n\n财务部',
    '## 第 2 页：概况\n\n## 第 3 页：要点\n\n- 收入 3,820 万元，增长 12%\n  - 其中线上一半\n\n备注：先讲结论',
    '都能完成。\n\n- 自建\n- 投入 300 万\n\n- 外包\n- 投入 180 万',
    '| 销售部 | 120 |',
    '图表：预算',
  ])
    expect(text).toContain(part)
  // Exactly thirty: no item is lost or repeated where one slide ends and the next begins.
  expect(text.match(/第 \d+ 条要点/g)).toHaveLength(30)
  expect(text.match(/第 \d+ 页：清单/g)!.length).toBeGreaterThan(1)
  const parts = partsOf(join(folder, '汇报.pptx'))
  const lists = [...parts.keys()].map((name) => partText(parts, name)).filter((xml) => xml.includes('条要点'))
  // Each slide holds a list of its own, which would count from 1 again. A slide whose first item
  // is number 9 needs startAt="9".
  for (const xml of lists) expect(/startAt="(\d+)"/.exec(xml)![1]).toBe(/第 (\d+) 条/.exec(xml)![1])
  const [, picture] = /!\[现场\]\((.+?)\)/.exec(text)!
  // The picture comes out in the 90 pixels it went in with, not in the size shown on the slide.
  expect((await sharp(readFileSync(join(folder, 'out', picture!.split(/[\\/]/).at(-1)!))).metadata()).width).toBe(90)
})

test('a table that fits on one slide keeps its total, also where a chart goes on over the next', () => {
  const table = ['| 部门 | 差额 |', '|---|---|', '| 销售 | -68 |', '| 生产 | 43 |', '| 人事 | 12 |', '| 研发 | 9 |']
  const chart = ['```chart', ...table, '```']
  // The total is in the table only: -68 + 43 + 12 + 9 = -4. It must stay right below the last row
  // and not move to a slide of its own.
  const { office } = startOffice({ 'a.md': ['# 预算', '万元', '', ...table, '| 合计 | -4 |', '', ...chart].join('\n') })
  office('a.pptx', '--input', 'a.md')
  expect(office('--input', 'a.pptx')).toContain('| 研发 | 9 |\n| 合计 | -4 |')
})

test('words are replaced on the slides, and keep their look', async () => {
  const { office, folder } = await makeDeck()
  // Starts from the untouched deck each time, so calls don't add up. The output may exist from an
  // earlier call, hence --overwrite.
  function change(...changes: object[]) {
    writeFileSync(join(folder, 'c.json'), JSON.stringify(changes))
    return office('新.pptx', '--overwrite', '--input', '汇报.pptx', '--input', 'c.json')
  }
  expect(change({ find: '投入', replace: '花费' })).toContain('出现了 2 次')
  // The last sign is a letter O, not a zero, so nothing matches.
  expect(change({ find: '收入 3,82O', replace: '' })).toContain('没有找到')
  expect(change({ find: '560', replace: '600' })).toContain('“560”是图表的数据')
  expect(change({ find: '预算', replace: '2027 年预算', all: true })).toContain('已写入')
  expect(office('--input', '新.pptx')).toContain('图表：2027 年预算')
  // Changes apply in turn, each to the result of those before: 整 is nowhere in the deck until the
  // first one adds it, and the third takes it away.
  const added = { find: '3,820', replace: '43,820' }
  expect(
    change({ find: '收入 3,820 万元', replace: '收入 3,820 万元整' }, added, { find: '整', replace: '' }),
  ).toContain('已写入')
  expect(office('--input', '新.pptx')).toContain('- 收入 43,820 万元，增长 12%')
  const [before, after] = ['汇报.pptx', '新.pptx'].map((name) => partsOf(join(folder, name))) as [Parts, Parts]
  // Other parts must stay as they were; slide 3 is the one that holds these words.
  expect([...before.keys()].filter((name) => partText(before, name) !== partText(after, name))).toEqual([
    'ppt/slides/slide3.xml',
  ])
  // The inner group lets no further text element in between, so the bold setting belongs to the
  // very run that holds the new number.
  expect(partText(after, 'ppt/slides/slide3.xml')).toMatch(/ b="1"(?:(?!<a:t>).)*<a:t>43,820 万元</)
})
