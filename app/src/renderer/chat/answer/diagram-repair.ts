// Mends the mistakes that models make in diagram texts, above all labels that need quotes and have none.

const DIAGRAM_KEYWORD_RE =
  /^\s*(?:flowchart|graph|sequenceDiagram|classDiagram|stateDiagram|erDiagram|journey|gantt|pie|mindmap|timeline|gitGraph|C4(?:Context|Container|Component|Dynamic|Deployment))\b/
const STYLING_LINE_RE = /^\s*(?:style|classDef|class|click|linkStyle)\b/i
const INLINE_TAG_RE = /<\/?(?:b|i|em|strong|span|div|p|font|br)\b[^>\n]*>/gi
const SUBGRAPH_RE = /^(\s*subgraph\s+)(\S.*)$/is
/**
 * A title that is a lone id, or an id followed by `[`, is already valid and passes. "My group"
 * fails, because a second word follows the first.
 */
const SUBGRAPH_ID_RE = /^[A-Za-z_][\w-]*(?:$|\s*\[)/
const EDGE_LABEL_RE = /(->?)\|(?:"([^"]*)"|([^|"\n]+))\|/g

// A quoted text is matched first and kept, so that nothing inside a label is taken for a node.
const nodePattern = (shape: RegExp) => new RegExp(String.raw`"[^"]*"|\b([A-Za-z_][\w-]*)${shape.source}`, 'g')

/** Double shapes come first, and a single opener never takes the start of a double one. */
const MERMAID_SHAPE_REWRITES = [
  { opener: '((', closer: '))', pattern: nodePattern(/\s*\(\((.*?)\)\)/) },
  { opener: '[[', closer: ']]', pattern: nodePattern(/\s*\[\[(.*?)\]\]/) },
  { opener: '{{', closer: '}}', pattern: nodePattern(/\s*\{\{(.*?)\}\}/) },
  { opener: '[(', closer: ')]', pattern: nodePattern(/\s*\[\((.*?)\)\]/) },
  { opener: '[', closer: ']', pattern: nodePattern(/\s*\[(?![[(])(.*?)\]/) },
  { opener: '(', closer: ')', pattern: nodePattern(/\s*\((?!\()(.*?)\)/) },
  { opener: '{', closer: '}', pattern: nodePattern(/\s*\{(?!\{)(.*?)\}/) },
]
/**
 * The id may not end in a hyphen, or the head of an arrow such as `A-->` would be read as the
 * opener of this shape.
 */
const ASYMMETRIC_NODE_RE = /"[^"]*"|(?<![\w-])([A-Za-z_][\w-]*)(?<!-)\s*>([^\]|>\n]+)\]/g
/**
 * Only an `end` with a shape opener behind it is matched, so the bare `end` that closes a subgraph
 * stays.
 */
const END_AS_NODE_RE = /(?<=^|[\s;])end(?=\s*[[({>])/g

/**
 * Runs on from one call to the next, so the ids made up for the subgraphs of one diagram differ.
 */
let mermaidSubgraphSeq = 0

const isQuoted = (label: string) => /^["`].*["`]$/s.test(label)
/**
 * `\w` covers ASCII only, so a label in Chinese gets quotes just as "Read file" does, while "v1.2"
 * and an empty label do not.
 */
const labelNeedsQuotes = (label: string) => !isQuoted(label) && /[^\w.-]/.test(label)
/**
 * A quote inside the label would end it early, so it becomes an entity: `a/b "c"` turns into `"a／b
 * #quot;c#quot;"`.
 */
const inQuotes = (label: string) => `"${label.replaceAll('"', '#quot;').replaceAll('/', '／')}"`
const quoteLabel = (label: string) => inQuotes(label.replaceAll('\\', '\\\\'))

function repairSubgraph(lead: string, title: string) {
  if (SUBGRAPH_ID_RE.test(title)) return lead + title
  return `${lead}sg${++mermaidSubgraphSeq}[${isQuoted(title) ? title : quoteLabel(title)}]`
}

/**
 * A label of blanks alone leaves the edge as written.
 */
function quoteEdgeLabel(written: string, arrow: string, quoted?: string, bare = '') {
  const label = (quoted ?? bare).trim()
  return label ? `${arrow}|${inQuotes(label)}|` : written
}

/**
 * When the pattern has matched a quoted text instead of a node, `id` and `inner` are undefined.
 * The empty default then leads to the last branch, which returns the text unchanged.
 */
function quoteNodeLabels(line: string, { opener, closer, pattern }: (typeof MERMAID_SHAPE_REWRITES)[number]) {
  return line.replace(pattern, (written, id: string | undefined, inner: string = '') => {
    const label = inner.trim()
    if (isQuoted(label)) return id + opener + inQuotes(label.slice(1, -1)) + closer
    return labelNeedsQuotes(label) ? id + opener + quoteLabel(label) + closer : written
  })
}

const quoteAsymmetricNode = (written: string, id?: string, label = '') =>
  labelNeedsQuotes(label.trim()) ? `${id}>${quoteLabel(label.trim())}]` : written

/**
 * Edge labels are quoted before nodes, since the node patterns skip quoted text: in
 * `A-->|f(x)|B[Go now]` the `f(x)` is thus not taken for a node, and the result is
 * `A-->|"f(x)"|B["Go now"]`.
 */
function repairLine(line: string) {
  const [, lead, title] = SUBGRAPH_RE.exec(line) ?? []
  if (lead && title) return repairSubgraph(lead, title.trim())
  return MERMAID_SHAPE_REWRITES.reduce(quoteNodeLabels, line.replace(EDGE_LABEL_RE, quoteEdgeLabel))
    .replace(ASYMMETRIC_NODE_RE, quoteAsymmetricNode)
    .replace(END_AS_NODE_RE, 'endNode')
}

/**
 * Curly quotes are straightened first, because the later patterns know only straight ones. Answers
 * an empty string when nothing is left, and the caller must then fall back on its own text.
 */
export function sanitizeMermaidCode(raw: string): string {
  const text = raw
    .replace(/[\u200B-\u200D\uFEFF]/g, '')
    .replaceAll('\r\n', '\n')
    .replace(/[\u201C-\u201F\u2033\u2036]/g, '"')
    .replace(/[\u2018-\u201B]/g, "'")
    .trim()
    .replace(/^`{3,}\s*mermaid|(?<!`)`{3,}$/gi, '')
    .trim()
  if (!text) return ''

  const lines = text
    .replace(/<br\s*\/?\s*>/gi, ' ')
    .replace(INLINE_TAG_RE, '')
    .split('\n')
    .filter((line) => !STYLING_LINE_RE.test(line))
  if (!lines.some((line) => DIAGRAM_KEYWORD_RE.test(line))) lines.unshift('flowchart TB')
  // The rename of `graph` comes after the trim because its pattern is tied to the very start of
  // the text.
  return lines
    .map(repairLine)
    .join('\n')
    .trim()
    .replace(/^graph\b/i, 'flowchart')
}
