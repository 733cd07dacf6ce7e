import { execFileSync } from 'node:child_process'
import { cpSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

const MAIN = `
  import { basename } from 'node:path'
  const { word, place } = await import('./later/word.ts')
  if (import.meta.main) console.log(JSON.stringify([basename(process.argv[1]), process.argv[2], word, place]))
`
const wordModule = (word: string) => `export const word = '${word}', place = [import.meta.dirname, import.meta.url]`

test('a program runs from its bundle, and from its sources as soon as one of them is edited', () => {
  const app = tempDir()
  for (const path of ['package.json', 'scripts/build-programs.ts', 'src/foundation/base'])
    cpSync(join(APP_ROOT, path), join(app, path), { recursive: true })
  symlinkSync(join(APP_ROOT, '../node_modules'), join(app, 'node_modules'))
  const edited = 'src/headless/later/word.ts'
  writeFiles(app, {
    'src/headless/main.ts': MAIN,
    [edited]: wordModule('old'),
    'src/headless/commands.ts': '',
    'src/headless/launch.ts': '',
    'src/zolvar-core/main.ts': '',
    'src/main/main-entry.ts': '',
  })
  const node = (...args: string[]) => execFileSync(process.execPath, args, { cwd: app, encoding: 'utf8' })
  const build = () => node('-e', `import('./scripts/build-programs.ts').then((built) => built.buildPrograms())`)
  const run = () => JSON.parse(node('src/foundation/base/run-program.ts', 'headless/main.ts', 'hi'))
  const file = join(app, edited)
  const place = [join(file, '..'), `file://${file}`]

  expect(run()).toEqual(['main.ts', 'hi', 'old', place])
  build()
  expect(run()).toEqual(['main.mjs', 'hi', 'old', place])

  const { atime, mtime } = statSync(file)
  writeFileSync(file, wordModule('new'))
  utimesSync(file, atime, mtime)
  expect(run()).toEqual(['main.ts', 'hi', 'new', place])
  build()
  expect(run()).toEqual(['main.mjs', 'hi', 'new', place])
})
