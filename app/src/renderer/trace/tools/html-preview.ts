// The live preview of an HTML file under the tool line that names it.
// The file's scripts run in a frame without origin and network; a `srcdoc` frame would inherit the page's ban on them.

import { trimmedString } from '../../../foundation/base/unknown-value.ts'
import type { TraceTool } from '../../../foundation/messages/run-events.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { withSessionRpcScope } from '../../core/rpc-scope.ts'
import { openArtifactFileAtLine } from '../../panes/files/open-file.ts'
import { t } from '../../ui/i18n.ts'
import { newElement, setLabel } from '../elements.ts'

const HTML_PREVIEW_MAX_BYTES = 400 * 1024

async function readWholeFile(filePath: string): Promise<string> {
  try {
    const file = withSessionRpcScope({ filePath, maxBytes: HTML_PREVIEW_MAX_BYTES })
    const { data, truncated } = await gatewayCall('fs.read_file', file)
    return truncated ? '' : data
  } catch {
    return '' // gone or out of reach: the line stays without a preview
  }
}

function createFrame(text: string) {
  const frame = newElement('iframe')
  frame.setAttribute('sandbox', 'allow-scripts')
  frame.referrerPolicy = 'no-referrer'
  frame.title = t('html_preview')
  frame.loading = 'lazy'
  frame.src = './preview-frame.html'
  // A frame without origin can be addressed only by "*".
  frame.addEventListener('load', () => frame.contentWindow?.postMessage(text, '*'), { once: true })
  return frame
}

function createBar(filePath: string) {
  const open = setLabel(newElement('button'), 'html_preview_open')
  open.addEventListener('click', () => void openArtifactFileAtLine(filePath))
  const bar = newElement('div', 'msg-tool-html-preview-bar')
  bar.append(setLabel(newElement('span'), 'html_preview'), open)
  return bar
}

export async function appendInlineHtmlPreview(line: HTMLElement, tool: TraceTool) {
  const filePath = trimmedString(tool.toolArgs?.filePath)
  if (!/\.html?$/i.test(filePath)) return
  const text = await readWholeFile(filePath)
  if (!text || !line.isConnected) return
  const preview = newElement('div', 'msg-tool-html-preview')
  preview.append(createBar(filePath), createFrame(text))
  line.append(preview)
}
