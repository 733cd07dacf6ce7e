// The page as assistive technology sees it: the browser's own tree, or a scan of the document where that can't be had.
import { messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { numberWithin } from '../call-args.ts'
import type { A11yArgs } from '../engine.ts'

/**
 * The browser makes the tree of the whole document at once. A page that this keeps busy for long would pass for hung, and
 * be lost with all that was typed there.
 */
const TREE_MAX_ELEMENTS = 6000

export const A11Y_NOTE = 'a11y 树列出可访问性角色与名称；复杂页面可配合 browser_snapshot 的 ref 点击'

/** A node of the DevTools protocol's tree. */
export interface AxNode {
  ignored?: boolean
  role?: { value?: unknown }
  name?: { value?: unknown }
  value?: { value?: unknown }
  description?: { value?: unknown }
  properties?: { name: string; value: { value?: unknown } }[]
}

export interface A11yNode {
  role: string
  name: string
  value: string
  description: string
  states?: Record<string, unknown>
}

export interface A11yScanNode {
  role: string
  name: string
  depth: number
  framePath: string
  value?: string
  states?: { checked?: boolean; expanded?: boolean }
  selector: string
}

export interface A11yScan {
  nodes: A11yScanNode[]
  count: number
  blockedFrames: { path: string; src: string; name: string; crossOrigin: true }[]
}

function simplifyNode({ role, name, value, description, properties = [] }: AxNode): A11yNode {
  const read = (field: AxNode['name'], length: number) => trimmed(field?.value).slice(0, length)
  const states = properties
    .map((property) => [property.name, property.value.value] as const)
    .filter(([, state]) => ['boolean', 'string', 'number'].includes(typeof state))
  return {
    role: read(role, 80),
    name: read(name, 200),
    value: read(value, 120),
    description: read(description, 120),
    ...(states.length > 0 && { states: Object.fromEntries(states) }),
  }
}

const simplifyCdpAxNodes = (nodes: AxNode[], maxNodes: number) =>
  nodes
    .values()
    .filter((node) => !node.ignored)
    .map(simplifyNode)
    .filter(({ role, name, value }) => role || name || value)
    .take(maxNodes)
    .toArray()

export interface A11ySources<Scan> {
  countElements(): Promise<number>
  /** Sends `Accessibility.enable` and `Accessibility.getFullAXTree`. */
  fetchTree(): Promise<{ nodes: AxNode[] }>
  /** May answer a failure of its own, whose fields then win. */
  scan(maxNodes: number): Promise<Scan>
}

export async function takeA11ySnapshot<Scan extends object>(
  args: A11yArgs,
  { countElements, fetchTree, scan }: A11ySources<Scan>,
) {
  const maxNodes = numberWithin(args.maxNodes, 20, 400, 200)
  try {
    const size = await countElements()
    if (size > TREE_MAX_ELEMENTS) throw new Error(`页面太大（${size} 个元素）`)
    const nodes = simplifyCdpAxNodes((await fetchTree()).nodes, maxNodes)
    return { ok: true, source: 'cdp' as const, nodes, count: nodes.length }
  } catch (error) {
    return { ok: true, source: 'dom' as const, fallbackReason: messageOf(error), ...(await scan(maxNodes)) }
  }
}
