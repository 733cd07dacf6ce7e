// Keeps an agent from writing a notebook that Jupyter can't open.
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'

/**
 * A cell's quotes and line ends are escaped in a notebook, and one that an agent forgets keeps Jupyter from opening it.
 * `before` is the text that an edit changes: what was broken already may be mended step by step.
 */
export function assertNotebookOpens(path: string, data: string, before = '{}') {
  if (!/\.ipynb$/i.test(path) || !data.trim()) return
  const problem = jsonProblem(data)
  if (!problem || jsonProblem(before)) return
  const message = `这样改后笔记本不是有效的 JSON，没有写入：${path}（${problem}）`
  throw codedError('FS_WRITE_BROKEN_NOTEBOOK', message, { retryable: false })
}

function jsonProblem(text: string): string | null {
  try {
    JSON.parse(text)
    return null
  } catch (error) {
    return messageOf(error)
  }
}
