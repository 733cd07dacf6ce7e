// The code editor component: loading it from the page's own origin, in the window's language and theme.
import type * as MonacoModule from 'monaco-editor'
import { getLanguage, type Language } from '../../../ui/i18n.ts'

export type Monaco = typeof MonacoModule

const ASSETS = './vendor/editor'
const LOAD_LIMIT_MS = 30_000
const SHEET_ID = 'monaco-editor-css'

const WORKER_OF_LANGUAGE: Record<string, string> = {
  typescript: 'ts',
  javascript: 'ts',
  json: 'json',
  css: 'css',
  scss: 'css',
  html: 'html',
}

let load: { language: Language; component: Promise<Monaco> } | undefined
let loadCount = 0
let loaded: Monaco | undefined

const getWorker = (_script: string, name: string) =>
  new Worker(`${ASSETS}/${WORKER_OF_LANGUAGE[name] ?? 'editor'}.worker.js`, { type: 'module', name })

async function loadSheet() {
  if (document.getElementById(SHEET_ID)) return
  const link = Object.assign(document.createElement('link'), {
    id: SHEET_ID,
    rel: 'stylesheet',
    href: `${ASSETS}/editor.css`,
  })
  document.head.append(link)
  await new Promise((onload, onerror) => Object.assign(link, { onload, onerror }))
}

/** The component reads its labels once, while its script runs. Under a new address the script runs again. */
async function importInLanguage(language: Language): Promise<Monaco> {
  const address = (name: string) => `${ASSETS}/${name}.js?${loadCount}`
  loadCount++
  Object.assign(globalThis, {
    MonacoEnvironment: { getWorker },
    _VSCODE_NLS_MESSAGES: undefined,
    _VSCODE_NLS_LANGUAGE: undefined,
  })
  if (language === 'zh-CN') await import(address('zh-cn'))
  return (await import(address('editor'))).monaco
}

/** One file seen alone is full of false errors, so the component's own checks are off. */
function configureMonacoArtifactLanguages({ typescript }: Monaco) {
  for (const defaults of [typescript.typescriptDefaults, typescript.javascriptDefaults]) {
    defaults.setDiagnosticsOptions({
      noSemanticValidation: true,
      noSyntaxValidation: true,
      noSuggestionDiagnostics: true,
    })
    defaults.setCompilerOptions({
      allowNonTsExtensions: true,
      allowJs: true,
      checkJs: false,
      noLib: true,
      skipLibCheck: true,
    })
  }
}

function defineZolvarMonacoThemes({ editor }: Monaco) {
  editor.defineTheme('zolvar-light', { base: 'vs', inherit: true, rules: [], colors: {} })
  editor.defineTheme('zolvar-dark', { base: 'vs-dark', inherit: true, rules: [], colors: {} })
}

export function refreshZolvarMonacoTheme() {
  loaded?.editor.setTheme(document.documentElement.dataset.theme === 'light' ? 'zolvar-light' : 'zolvar-dark')
}

async function loadComponent(language: Language) {
  const tooLate = new Promise<never>((_, reject) => setTimeout(reject, LOAD_LIMIT_MS))
  const [monaco] = await Promise.race([Promise.all([importInLanguage(language), loadSheet()]), tooLate]).catch(
    (cause: unknown) => {
      throw new Error('Monaco 加载失败', { cause })
    },
  )
  configureMonacoArtifactLanguages(monaco)
  defineZolvarMonacoThemes(monaco)
  loaded = monaco
  refreshZolvarMonacoTheme()
  return monaco
}

/** Loads once for a language, and a failure is as lasting. */
export function loadMonaco() {
  const language = getLanguage()
  if (load?.language !== language) load = { language, component: loadComponent(language) }
  return load.component
}

/** Its script holds the page's thread for a moment, so nothing that the user has not asked for loads it. */
export const isMonacoLoadStarted = () => load !== undefined
