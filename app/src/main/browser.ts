// Builds the agent's browser for the desktop, and asks the user before a login moves into or out of it.
import { getStopOfCall } from '../foundation/core-client/run-cancel.ts'
import { createBrowserService } from '../services/browser/browser-service.ts'
import { createBrowserViewController } from '../services/browser/view/controller.ts'
import type { AppWindow, Shell } from '../services/shell/shell.ts'

type Bilingual = readonly [chinese: string, english: string]
type Question = Record<'title' | 'text' | 'scope' | 'allow', Bilingual>

const IMPORT: Question = {
  title: ['浏览器登录态导入', 'Import a browser login'],
  text: [
    'Agent 请求写入内嵌浏览器 Cookie / localStorage',
    'The agent asks to write cookies or localStorage into the built-in browser',
  ],
  scope: [
    '仅影响Zolvar内置浏览器（persist:zolvar-browser），不会修改系统 Chrome/Edge。',
    'This affects only Zolvar’s built-in browser (persist:zolvar-browser), not your own Chrome or Edge.',
  ],
  allow: ['允许导入', 'Allow import'],
}

const EXPORT: Question = {
  title: ['浏览器登录态导出', 'Export a browser login'],
  text: ['Agent 请求读取内嵌浏览器登录态', 'The agent asks to read the logins of the built-in browser'],
  scope: [
    '导出的 Cookie / localStorage 含登录态凭据，可能被写入对话上下文。仅影响Zolvar内置浏览器分区。',
    'Exported cookies and localStorage hold credentials, and may become part of the conversation. This affects only Zolvar’s built-in browser.',
  ],
  allow: ['允许导出', 'Allow export'],
}

export interface BrowserOptions {
  shell: Shell
  getMainWindow(): AppWindow | null
  log(line: string): void
}

export function startBrowserService({ log, ...desktop }: BrowserOptions) {
  async function confirm({ title, text, scope, allow }: Question, summary: Bilingual) {
    const detail = [`${summary[0]}\n\n${scope[0]}`, `${summary[1]}\n\n${scope[1]}`] as const
    const box = { title, text, detail, buttons: [allow, ['取消', 'Cancel'] as const], cancel: 1 }
    const window = desktop.getMainWindow()
    window?.show() // the question lies inside it
    return (await window?.ask(box, getStopOfCall())) === 0
  }

  return createBrowserService({
    log,
    createView: (deps) => createBrowserViewController({ ...deps, ...desktop }),
    confirmBrowserImport: (summary) => confirm(IMPORT, summary),
    confirmBrowserExport: (summary) => confirm(EXPORT, summary),
  })
}
