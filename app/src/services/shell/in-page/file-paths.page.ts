// The page asks for a file's path without waiting, and the browser tells it only with a wait. So an event that brings
// files is held back until their paths are known, and is then sent again.

import { PATHS_EVENT } from '../wire.ts'
import { pathsOf } from './ask-host.page.ts'

function transferOf(files: File[], texts: [type: string, text: string][]) {
  const transfer = new DataTransfer()
  for (const file of files) transfer.items.add(file)
  for (const [type, text] of texts) transfer.setData(type, text)
  return transfer
}

function holdBack(event: Event, files: File[], again: Event) {
  const { target } = event
  event.preventDefault()
  event.stopImmediatePropagation()
  void pathsOf(files).then((paths) => {
    const dataTransfer = transferOf(files, [['text/plain', JSON.stringify(paths)]])
    dispatchEvent(new DragEvent(PATHS_EVENT, { dataTransfer }))
    target?.dispatchEvent(again)
  })
}

function onDrop(event: DragEvent) {
  const { dataTransfer: carried, clientX, clientY } = event
  if (!event.isTrusted || !carried?.files.length) return
  const files = [...carried.files]
  const types = carried.types.filter((type) => type !== 'Files')
  const dataTransfer = transferOf(
    files,
    types.map((type) => [type, carried.getData(type)]),
  )
  holdBack(event, files, new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer, clientX, clientY }))
}

function onChange(event: Event) {
  const input = event.target
  if (!event.isTrusted || !(input instanceof HTMLInputElement) || !input.files?.length) return
  holdBack(event, [...input.files], new Event('change', { bubbles: true }))
}

export function tellFilePaths() {
  addEventListener('drop', onDrop, true)
  addEventListener('change', onChange, true)
}
