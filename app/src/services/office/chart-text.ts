// What a chart in an office file shows, as a table of its data.
import type { Element } from '@xmldom/xmldom'
import { childAt, elementsIn } from './xml.ts'

/** By their places: a chart leaves out what is empty. */
function pointsOf(data: Element | undefined): string[] {
  const values: string[] = []
  for (const point of elementsIn(data, 'c:pt'))
    values[Number(point.getAttribute('idx'))] = childAt(point, 'c:v')?.textContent ?? ''
  return Array.from(values, (value) => value ?? '')
}

export function chartText(chart: Element): string {
  const name = elementsIn(elementsIn(chart, 'c:title')[0], 'a:t')
    .map(({ textContent }) => textContent)
    .join('')
  const series = elementsIn(chart, 'c:ser').map((each) => ({
    name: pointsOf(childAt(each, 'c:tx'))[0] ?? '',
    categories: pointsOf(childAt(each, 'c:cat') ?? childAt(each, 'c:xVal')),
    values: pointsOf(childAt(each, 'c:val') ?? childAt(each, 'c:yVal')),
  }))
  const count = Math.max(0, ...series.map(({ values }) => values.length))
  const rows = Array.from({ length: count }, (_, at) => [
    series[0]!.categories[at] ?? '',
    ...series.map(({ values }) => values[at] ?? ''),
  ])
  return [`图表${name ? `：${name}` : ''}`, '', markdownTable([['', ...series.map(({ name }) => name)], ...rows])].join(
    '\n',
  )
}

/** The first row is its head. */
export function markdownTable(rows: string[][]): string {
  const width = rows.reduce((most, { length }) => Math.max(most, length), 0)
  const lines = rows.map((row) => {
    const cells = Array.from({ length: width }, (_, at) =>
      (row[at] ?? '')
        .replace(/^\s*\n|\s+$/g, '') // parts are set in below their whole
        .replaceAll('|', '\\|')
        .replace(/\s*\n\s*/g, '<br>'),
    )
    return `| ${cells.join(' | ')} |`
  })
  return [lines[0], `|${' --- |'.repeat(width)}`, ...lines.slice(1)].join('\n')
}
