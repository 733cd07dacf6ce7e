// The XML in an office file: its parts refer to each other by relations, and a change touches single elements.
import { posix } from 'node:path'
import { DOMParser, type Element, type Node, XMLSerializer } from '@xmldom/xmldom'
import { type Parts, partText, refuseDamaged, setPartText } from './format.ts'

/** The root element of a part, or null where the file has no such part. */
export function openPart(parts: Parts, name: string | undefined): Element | null {
  if (!name || !parts.has(name)) return null
  const parser = new DOMParser({ onError() {} }) // it throws what it can't pass over
  try {
    return parser.parseFromString(partText(parts, name).replace(/^\ufeff/, ''), 'application/xml').documentElement
  } catch {
    refuseDamaged(name)
  }
}

export const savePart = (parts: Parts, name: string, root: Element) =>
  setPartText(parts, name, new XMLSerializer().serializeToString(root.ownerDocument!))

export const isElement = (node: Node | null): node is Element => node?.nodeType === 1

/** A file may lack the part or the element: then it holds nothing. */
type Parent = Element | null | undefined

export const childrenOf = (parent: Parent, name?: string): Element[] =>
  [...(parent?.childNodes ?? [])].filter(
    (node): node is Element => isElement(node) && (!name || node.nodeName === name),
  )

/** The element at the end of a path of names. */
export const childAt = (parent: Parent, ...path: string[]): Element | undefined =>
  path.reduce<Element | undefined>((at, name) => childrenOf(at, name)[0], parent ?? undefined)

/** At any depth, in the order of the text. */
export const elementsIn = (parent: Parent, name: string): Element[] => [...(parent?.getElementsByTagName(name) ?? [])]

/** In the name space of the element beside it. */
export function make(near: Element, name: string, attributes: Record<string, string> = {}): Element {
  const element = near.ownerDocument!.createElementNS(near.namespaceURI, name)
  for (const [key, value] of Object.entries(attributes)) element.setAttributeNS(near.namespaceURI, key, value)
  return element
}

/** Where it is missing, it is made before the element that has to follow it. */
export function ensureChild(parent: Element, name: string, behind: Node | null | undefined): Element {
  const found = childAt(parent, name) ?? make(parent, name)
  if (!found.parentNode) parent.insertBefore(found, behind ?? null)
  return found
}

export const insertAfter = (added: Element, place: Element) => place.parentNode!.insertBefore(added, place.nextSibling)
export const remove = (element: Element | undefined) => element?.parentNode?.removeChild(element)

export function closest(element: Element, name: string): Element | undefined {
  for (let at = element.parentNode; isElement(at); at = at.parentNode) if (at.nodeName === name) return at
}

export interface Relation {
  id: string
  /** Such as `header`. */
  type: string
  /** The name of the other part, or an address outside the file. */
  target: string
}

/** Those of a part, or of the whole file for an empty name. */
export function relationsOf(parts: Parts, name: string): Relation[] {
  const { dir, base } = posix.parse(name)
  const root = openPart(parts, posix.join(dir, '_rels', `${base}.rels`))
  return childrenOf(root).map((relation) => {
    const target = relation.getAttribute('Target') ?? ''
    const isOutside = relation.getAttribute('TargetMode') === 'External'
    return {
      id: relation.getAttribute('Id') ?? '',
      type: posix.basename(relation.getAttribute('Type') ?? ''),
      target: isOutside ? target : posix.resolve('/', dir, target).slice(1),
    }
  })
}

/** It has a name of its own in files from some programs. Empty where the file says of none. */
export const mainPartOf = (parts: Parts) =>
  relationsOf(parts, '').find(({ type }) => type === 'officeDocument')?.target ?? ''

/** With the relation of the other part to it, and its entry in the list of contents. */
export function removePart(parts: Parts, name: string, relation: Relation | undefined) {
  if (!relation) return
  const { dir, base } = posix.parse(name)
  for (const [list, attribute, value] of [
    [posix.join(dir, '_rels', `${base}.rels`), 'Id', relation.id],
    ['[Content_Types].xml', 'PartName', `/${relation.target}`],
  ] as const) {
    const root = openPart(parts, list)!
    for (const entry of childrenOf(root)) if (entry.getAttribute(attribute) === value) root.removeChild(entry)
    savePart(parts, list, root)
  }
  parts.delete(relation.target)
}
