// Reads the DOM past the names that a page has given: a form answers for its `children` with the field that is called so,
// and a document for its `body` with the frame.

export const ofElement = <Name extends keyof Element>(element: Element, name: Name): Element[Name] =>
  Reflect.get(Element.prototype, name, element)

export const ofDocument = <Name extends keyof Document>(doc: Document, name: Name): Document[Name] =>
  Reflect.get(Document.prototype, name, doc)

export const matches = (element: Element, selector: string) => ofElement(element, 'matches').call(element, selector)
