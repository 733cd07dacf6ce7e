// How a printed document looks.
import { COLORS, FONT } from '../design.ts'

/**
 * `pageWith` puts this after the style sheet for formulas, so at equal weight these rules win. The
 * colours come without their `#`, which is added here. The `break-` rules keep a heading with what
 * follows it and a caption with the figure above, or with the table below when it stands right
 * before one. A table that runs over several sheets repeats its `thead` on each. A list of 100 or
 * more items gets more room for numbers of three digits. Pictures end at 220mm because an upright
 * A4 sheet has 297 - 22 - 20 = 255mm between its margins.
 */
export const PRINT_STYLE = `
html { font: 11pt/1.75 "${FONT}", "Noto Sans CJK SC", "WenQuanYi Micro Hei", sans-serif; color: #${COLORS.text} }
body { margin: 0; overflow-wrap: anywhere }
header { text-align: center; margin: 0 0 2.2em; padding-bottom: 1.2em; border-bottom: 1.5pt solid #${COLORS.accent} }
header h1 { font-size: 21pt; margin: 0 0 .4em }
header p { margin: .2em 0; color: #${COLORS.muted} }
h1, h2, h3, h4, h5, h6 { line-height: 1.35; margin: 1.5em 0 .6em; break-after: avoid; color: #${COLORS.accent} }
h1 { font-size: 17pt }
h2 { font-size: 14.5pt }
h3 { font-size: 12.5pt }
h4, h5, h6 { font-size: 11pt }
p, ul, ol, blockquote, pre, table, figure { margin: 0 0 .9em }
li > p { margin: 0 }
ul, ol { padding-left: 1.8em }
ol:has(> :nth-child(100)) { padding-left: 2.5em }
ul:has(> li > input) { list-style: none; padding-left: .4em }
.caption { text-align: center; font-size: 9.5pt; color: #${COLORS.muted}; break-before: avoid }
.caption:has(+ table) { break-after: avoid; margin-bottom: .3em }
table { border-collapse: collapse; width: 100%; font-size: 10pt; line-height: 1.5 }
thead { display: table-header-group }
tr, figure, pre { break-inside: avoid }
th { background: #${COLORS.tint} }
th:not([align]) { text-align: left }
th, td { border: .6pt solid #${COLORS.line}; padding: .35em .5em; vertical-align: top }
.dense { font-size: 9pt }
.dense th, .dense td { padding: .35em .3em }
img, svg { max-width: 100%; max-height: 220mm; height: auto }
p.picture, figure { text-align: center; margin-bottom: .4em }
blockquote { border-left: 3pt solid #${COLORS.line}; padding-left: 1em; color: #${COLORS.muted} }
pre { background: #${COLORS.tint}; padding: .8em 1em; font-size: 9pt; white-space: pre-wrap }
code { font-family: Consolas, "Noto Sans Mono CJK SC", monospace; font-size: .92em }
a { color: #${COLORS.accent}; text-decoration: none }
hr { border: 0; border-top: .6pt solid #${COLORS.line}; margin: 1.6em 0 }
`
