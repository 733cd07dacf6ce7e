// The diagram library: fetched when the first diagram is drawn, and held to what a model's text may ask of it.
import { oneLine } from '../../../foundation/base/unknown-value.ts'

export interface Mermaid {
  initialize(settings: object): void
  parse(text: string): Promise<unknown>
  render(id: string, text: string): Promise<{ svg?: string }>
}

declare global {
  var mermaid: Mermaid | undefined
}

export const DIAGRAM_ERROR_MAX_CHARS = 200

const MERMAID_URL = './vendor/mermaid.min.js'
const MERMAID_BASE_OPTIONS = {
  startOnLoad: false,
  theme: 'neutral',
  securityLevel: 'strict',
  fontFamily: "'PingFang SC', 'Microsoft YaHei', 'Segoe UI', system-ui, sans-serif",
  htmlLabels: false,
  flowchart: { htmlLabels: false, curve: 'basis' },
  suppressErrorRendering: true,
}
/** What a diagram's own header may not change: its limits, and whatever writes markup or style sheets. */
const LOCKED_OPTIONS = [
  ...['secure', 'securityLevel', 'startOnLoad', 'suppressErrorRendering', 'maxTextSize', 'maxEdges'],
  ...['htmlLabels', 'dompurifyConfig', 'themeCSS', 'fontFamily', 'altFontFamily'],
]

// The style element of every flowchart names this class too, so only a tag that carries it counts.
const ERROR_TAG_RE = /<(?:text|tspan)\b[^>]*\bclass\s*=[^>]*\berror-text\b[^>]*>([^<]*)/
const ERROR_WORDS_RE = /(Syntax error in text[^<\n]*)/i

let loading: Promise<Mermaid | null> | null = null
let mermaidCounter = 0

async function fetchMermaid() {
  const script = Object.assign(document.createElement('script'), { src: MERMAID_URL })
  await new Promise((settle) => {
    script.onload = script.onerror = settle
    document.head.append(script)
  })
  script.remove()
  if (!globalThis.mermaid) throw new Error('mermaid 未加载')
  globalThis.mermaid.initialize({ ...MERMAID_BASE_OPTIONS, secure: LOCKED_OPTIONS })
  return globalThis.mermaid
}

/** Null when the library can't be had; the next diagram tries again. */
export function initMermaidRender() {
  return (loading ??= fetchMermaid().catch((error: unknown) => {
    console.warn(error)
    loading = null
    return null
  }))
}

const nextMermaidRenderId = () => `mmd-${Date.now()}-${++mermaidCounter}-${Math.random().toString(36).slice(2, 8)}`

/** The SVG text of a diagram. A picture of an error is a failure. */
export async function renderMermaidSvg(renderer: Mermaid, code: string) {
  const id = nextMermaidRenderId()
  try {
    await renderer.parse(code)
    const { svg } = await renderer.render(id, code)
    if (!svg) throw new Error('Mermaid 未返回 SVG')
    const failure = ERROR_TAG_RE.exec(svg) ?? ERROR_WORDS_RE.exec(svg)
    if (failure) throw new Error(oneLine(failure[1]).slice(0, DIAGRAM_ERROR_MAX_CHARS) || 'Mermaid 渲染失败')
    return svg
  } finally {
    for (const scratch of [id, `d${id}`]) document.getElementById(scratch)?.remove()
  }
}
