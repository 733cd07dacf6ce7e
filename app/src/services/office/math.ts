// Formulas: where a text holds one, as models write them, and how one reads in plain text.
import { DOMParser, type Element, XMLSerializer } from '@xmldom/xmldom'
import temml from 'temml'
import { childAt, childrenOf, elementsIn } from './xml.ts'

const MARKED = /^(?:(\$\$?)(?!\$)((?:\\.|[^\\$`])+)\1|(\\\()(.+?)\\\)|\\\[(.+?)\\\])/s
/** What neither prices nor variables have: `\frac`, or a raised sign, as in `m$^2$`, `Na^+` and `^{14}C`. */
const COMMAND = /\\[a-z]{2}|[_^]\{|\^[-+*]$|^[_^].$/i
/**
 * Begins and ends as formulas do, and holds no signs of programs: neither `100，` before the next price nor `bin:`
 * before the next variable.
 */
const FORMULA = /^(?:[-+×÷<>=]|(?=[=\p{L}\p{N}([{|±√∠△⊙\\+-])[^\n"~#@?;]*[\p{L}\p{N})\]}|!'′°℃%↑↓,.=])$/u
/** Such as the name of a field to be filled in. */
const WORDS = /[a-z]{4}|[A-Z]{7}|[A-Z]{2}_[A-Z]{2}|[a-z]{2} +[a-z]{2}|^=?[^=]*\p{Script=Han}[^=]*$/u

function isFormula(latex: string, before: string, after: string) {
  if (/^\s/.test(latex) !== /\s$/.test(latex)) return false
  if (COMMAND.test(latex)) return true
  const isApart = !/\w$/.test(before) && !/^[\w{$]/.test(after)
  return isApart && FORMULA.test(latex) && !WORDS.test(latex.replace(/\{.*?\}/g, ''))
}

/** To be filled in. Word's line below nothing is lost elsewhere. */
const BLANK = /\\underline\{(?:\\q?quad|\\(?:hspace|phantom)\{[^}]*\}|\\[ ,;]|[~\s])*\}/g

/** With brackets in pairs, as Word has them, and no sign at an end: LibreOffice shows question marks for others. */
function forWord(latex: string): string {
  const text = latex
    .replace(/\^(?:([+*])|\{(\d*\+)\})/g, '^{\\text{$1$2}}') // Ca^{2+}
    .replace(/^[=<>×÷+]|[=<>×÷+]$/g, '\\text{$&}')
  if (/\\(left|big)/i.test(latex)) return text
  return text
    .replace(/(?<!\\)\|([^|()]+)(?<!\\)\|/g, '\\left|$1\\right|')
    .replaceAll('(', '\\left(')
    .replaceAll(')', '\\right)')
    .replace(/\[(?=[^[\]()]*\\right\))/g, '\\left[') // [0,1)
    .replace(/(?<=\\left\([^[\]()]*)\]/g, '\\right]')
}

export interface Formula {
  raw: string
  /** For browsers. The library that writes Word's equations takes the LaTeX in it. */
  markup: string
  text: string
}

/** The one that a text begins with. What can't be read as one stays as it is. */
export function formulaAt(text: string, before = ''): Formula | undefined {
  const [raw, dollars, inDollars, round, inRound, inSquare] = MARKED.exec(text) ?? []
  if (!raw) return
  const written = inDollars ?? inRound ?? inSquare!
  // Brackets are also escaped to be shown: \[1\], and \(1\) where a list would begin.
  if (!dollars && !(round && before) && !/^\s|[\\^_=+<>]/.test(written)) return
  const latex = written
    .trim()
    .replace(/\s*\n\s*/g, ' ')
    .replace(/(?<!\\)%/g, '\\%') // 50%, not a comment
    .replace(BLANK, '\\text{\\_\\_\\_\\_}')
  if (!isFormula(dollars === '$' ? written : latex, before, text.slice(raw.length))) return
  const displayMode = dollars === '$$' || inSquare !== undefined
  try {
    const rendered = temml
      .renderToString(latex, { displayMode, annotate: true, throwOnError: true })
      .replaceAll('<mrow></mrow>', '<mtext>\u200b</mtext>') // Word draws a box for nothing: H2O has a 2 behind nothing
      .replaceAll('<mspace></mspace>', '')
      .replace(/<mo[^>]*>\+<\/mo>(?=(<\/mrow>)?<\/msu(p|bsup)>)/g, '<mtext>+</mtext>')
    const math = new DOMParser().parseFromString(rendered, 'text/html').documentElement!
    elementsIn(math, 'annotation')[0]!.textContent = forWord(latex)
    const plain = closeGaps(textOf(childrenOf(math)[0]!)).replace(/([_^])(\d+)(?: (?=\p{L}))?/gu, shrink)
    return { raw, markup: new XMLSerializer().serializeToString(math), text: plain }
  } catch {
    return // such as an unknown command
  }
}

const shrink = (_: string, place: string, digits: string) =>
  digits.replace(/\d/g, (digit) => (place === '_' ? '₀₁₂₃₄₅₆₇₈₉' : '⁰¹²³⁴⁵⁶⁷⁸⁹')[Number(digit)]!)

function textOf(element: Element): string {
  const parts = childrenOf(element)
  return parts.length ? formulaText(element, parts.map(textOf)) : (element.textContent ?? '').replace('\u200b', '')
}

/** Becomes a space between what would run together: 1 1/2, not 11/2. */
const GAP = '\u2062'
export const closeGaps = (text: string) =>
  text.replace(/(?<=[\w)\u0370-\u03ff])[\u2061\u2062]+(?=[\w√\u0370-\u03ff])/g, ' ').replace(/[\u2061\u2062]/g, '')

function whole(part: string) {
  const text = closeGaps(part)
  return /^([\p{L}\p{N}.]*|.|\([^()]*\))$/u.test(text) ? text : `(${text})`
}

/** Of an element whose parts are read. Word's and the browser's have mostly the same parts in the same order. */
export function formulaText(element: Element, parts: string[]): string {
  const [first = '', second = '', third = ''] = parts
  const sign = (name: string, usual: string) =>
    childAt(element, `${element.nodeName}Pr`, `m:${name}`)?.getAttribute('m:val') ?? usual
  const below = (part: string) => part && `_${whole(part)}`
  const above = (part: string) => part && (/^[∘°′]+$/.test(part) ? part.replace('∘', '°') : `^${whole(part)}`)
  switch (element.nodeName) {
    case 'm:f':
    case 'mfrac':
      return `${GAP}${whole(first)}/${whole(second)}${GAP}`
    case 'm:sSup':
    case 'msup':
      return `${whole(first)}${above(second)}${GAP}`
    case 'm:sSub':
    case 'msub':
    case 'm:limLow':
    case 'munder':
    case 'm:sSubSup':
    case 'msubsup':
    case 'munderover':
      return `${whole(first)}${below(second)}${above(third)}${GAP}`
    case 'm:nary':
      return `${sign('chr', '∫')}${below(first)}${above(second)}${GAP}${third}`
    case 'm:rad':
      return `${GAP}${shrink('', '^', first)}√${whole(second)}${GAP}`
    case 'mroot':
      return `${GAP}${shrink('', '^', second)}√${whole(first)}${GAP}`
    case 'msqrt':
      return `√${whole(parts.join(''))}${GAP}`
    case 'm:d':
      return `${sign('begChr', '(')}${parts.join(sign('sepChr', '|'))}${sign('endChr', ')')}`
    case 'm:acc':
      return first + sign('chr', '\u0302')
    case 'm:bar':
    case 'menclose':
      return /top/.test(sign('pos', '') + element.getAttribute('notation'))
        ? parts.join('').replace(/./gu, '$&\u0305') // 0.3̅
        : parts.join('')
    case 'm:func':
      return parts.join(GAP)
    case 'm:m':
    case 'm:eqArr':
    case 'mtable':
      return parts.join('; ').replaceAll('&', '')
    case 'm:mr':
    case 'mtr':
      return parts.join(' ')
    case 'semantics':
      return first
    default:
      return parts.join('')
  }
}
