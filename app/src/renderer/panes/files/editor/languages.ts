// Which files open in the code editor, and in which language. All others get a plain text area.
import { getAgentLimits } from '../../../../foundation/settings/agent-limits.ts'

/** The text area lays out every line at once, so a longer text opens faster in the editor, even without a language. */
const LONG_TEXT_CHARS = 50_000

const EXT_MONACO_LANG: Record<string, string> = {
  '.ts': 'typescript',
  '.tsx': 'typescript',
  '.js': 'javascript',
  '.jsx': 'javascript',
  '.mjs': 'javascript',
  '.cjs': 'javascript',
  '.py': 'python',
  '.json': 'json',
  '.css': 'css',
  '.scss': 'scss',
  '.html': 'html',
  '.htm': 'html',
  '.md': 'markdown',
  '.sql': 'sql',
  '.yaml': 'yaml',
  '.yml': 'yaml',
  '.xml': 'xml',
  '.sh': 'shell',
  '.bash': 'shell',
}

export const guessMonacoLanguage = (path: string) =>
  EXT_MONACO_LANG[path.slice(path.lastIndexOf('.')).toLowerCase()] ?? 'plaintext'

export const canUseMonacoEditor = (path: string, { length }: string) =>
  (guessMonacoLanguage(path) !== 'plaintext' || length > LONG_TEXT_CHARS) &&
  length <= getAgentLimits().codeEditorMaxChars
