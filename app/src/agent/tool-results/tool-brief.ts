// The arguments of a tool call in one short line, for the rows of a trace.
import { textOf } from '../../foundation/base/unknown-value.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { type ToolArgs, writtenFileOf } from '../catalog/tool-names.ts'

const BRIEF_CHARS = 120
const JSON_BRIEF_CHARS = 80

/**
 * Takes the first truthy value, so an empty string falls through to the next candidate.
 */
const firstText = (...values: unknown[]) => textOf(values.find(Boolean))
const behind = (sign: string, value: unknown) => (value ? sign + textOf(value) : '')
const cut = (value: unknown, chars = BRIEF_CHARS) => textOf(value).slice(0, chars)
const fileOf = (args: ToolArgs) => firstText(args.filePath, args.file_path, args.path)
/**
 * False for anything but an array, which makes `behind` add nothing, sign included.
 */
const pointOf = (value: unknown) => Array.isArray(value) && `(${textOf(value[0])}, ${textOf(value[1])})`

function webSearchBrief({ query, site, page, engine, fetchTop }: ToolArgs): string {
  // Page 1 goes unmentioned: query "cats" with page 2 gives "cats p2", with page 1 just "cats".
  return [
    textOf(query),
    behind(' site:', site),
    Number(textOf(page)) > 1 ? ` p${page}` : '',
    engine ? ` [${textOf(engine)}]` : '',
    Number(textOf(fetchTop)) > 0 ? ` +${fetchTop}篇` : '',
  ].join('')
}

function computerBrief({ action, coordinate, to, text, key, direction }: ToolArgs): string {
  // Typed text wins over a key, and a key over a direction; the text is held to 40 characters.
  const detail = firstText(cut(text, 40), key, direction)
  // A "drag" from [10, 20] to [30, 40] reads "drag (10, 20)→(30, 40)". The trim matters when the
  // action is empty, as the parts bring their own leading space.
  return (textOf(action) + behind(' ', pointOf(coordinate)) + behind('→', pointOf(to)) + behind(' ', detail)).trim()
}

export function formatToolArgsBrief(name: string, args: ToolArgs): string {
  // Tools marked as writing leave here, before the switch, so a case added below for one of them
  // would not be reached.
  if (factsOf(name).writes) return writtenFileOf(name, args)
  switch (name) {
    case 'host_exec':
      return cut(args.command, 100)
    case 'fs_read_file':
      return textOf(args.filePath)
    case 'fs_list_dir':
      return textOf(args.dirPath)
    case 'read_symbol':
      return cut((firstText(args.name, args.symbol, args.query) + behind(' @ ', fileOf(args))).trim())
    case 'grep':
    case 'glob':
      return cut(args.pattern)
    case 'lsp':
      return cut(`${textOf(args.operation)} ${fileOf(args)}:${textOf(args.line)}`.trim())
    case 'host_open_url':
      return textOf(args.url)
    case 'web_fetch':
      return cut(args.url)
    case 'web_search':
      return cut(webSearchBrief(args))
    case 'codebase_search':
      return cut(args.query)
    case 'host_print_image':
      return textOf(args.filePath)
    case 'computer':
      return cut(computerBrief(args))
    default: {
      const json = JSON.stringify(args)
      // The ellipsis comes on top of the 80 characters, so a cut brief has 81.
      return json.length > JSON_BRIEF_CHARS ? `${cut(json, JSON_BRIEF_CHARS)}…` : json
    }
  }
}
