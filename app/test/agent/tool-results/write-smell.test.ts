/*
 * Checks the hints a model gets after writing a file: numbered variants of one file name,
 * constants repeated across files, swallowed exceptions and credentials in plain text.
 * collectWriteSmellHints runs the scanners on what was written and compares names and constants
 * with what it remembers of the same run. That memory belongs to the module and outlives a call,
 * so it is reset before each test, and within a test the order of writes matters. The other
 * functions are tested directly, including their time on very long input.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  collectWriteSmellHints,
  extractConstantAssignments,
  filterDirNames,
  relDirGlobPattern,
  resetWriteSmellTrackers,
  scanPlaintextSecret,
  scanSwallowedExceptions,
  twinKey,
  type WriteSmellInput,
} from '../../../src/agent/tool-results/write-smell.ts'
import { processorTimeOf } from '../../fixtures/processor-time.ts'

beforeEach(resetWriteSmellTrackers)

/**
 * `more` is spread last, so it can replace even the tool name and the arguments. Without a runKey,
 * all writes of a test belong to the same run.
 */
const write = (filePath: string, content = '', more: Partial<WriteSmellInput> = {}) =>
  collectWriteSmellHints({ toolName: 'fs_write_file', args: { filePath, content }, result: { ok: true }, ...more })
/**
 * With these limits neither cap takes effect, so a missing hint is due to the cap that a test
 * lowers.
 */
const unlimited = { writeSmellHintMaxItems: 99, writeSmellHintMaxChars: 1e6 }

test('names of one family differ only in what marks a version', () => {
  // Directory, case, digits with a letter after them, and separators do not count, but the
  // extension does: icon.png and icon.ico are two families. Names made of nothing but marks, such
  // as 1.txt, still form a family.
  const families = [
    ['convert_ico.py', 'src/convert_ico2.py', 'convert_ico-3b.PY'],
    ['step4b.py', 'c:\\w\\step2.py'],
    ['icon.png'],
    ['icon.ico'],
    ['1.txt', '2-3_.txt'],
    ['.env2', '.env'],
  ]
  const keys = families.map((names) => new Set(names.map(twinKey)))
  // One key within each family, and below, no key shared between two of them.
  expect(keys.map((family) => family.size)).toEqual(families.map(() => 1))
  expect(new Set(keys.flatMap((family) => [...family])).size).toBe(families.length)
})

test('versions in file names: of the run, and of the directory', async () => {
  expect(await write('d/a.py')).toEqual([])
  expect(await write('d/a2.py')).toEqual([expect.stringMatching(/^同一目录本轮已写入同族文件 a\.py：同一功能/)])
  // The file is already known by now, so writing it again is no new version.
  expect(await write('d/a2.py')).toEqual([])
  // Another directory, and then another run, start with no relatives.
  expect(await write('e/a3.py')).toEqual([])
  expect(await write('d/a3.py', '', { runKey: 'other' })).toEqual([])

  const readDirNames = vi.fn(async () => ['step1.py', 'readme.md'])
  // Nothing of this family was written in the run, so the hint comes from the directory listing.
  expect(await write('s/step2.py', '', { readDirNames })).toEqual([
    expect.stringMatching(/^同目录已存在同族文件 step1\.py：/),
  ])
  expect(await write('s/step2.py', '', { readDirNames })).toEqual([])
  // The listing had step1.py from the start, so writing it gives no hint even though step2.py has
  // been written since.
  expect(await write('s/step1.py', '', { readDirNames })).toEqual([])
  // Three writes to one directory cost one listing.
  expect(readDirNames).toHaveBeenCalledTimes(1)

  const nine = async () => Array.from({ length: 9 }, (_, n) => `v${n}.py`)
  // Nine relatives are found; six are named and the rest are summed up as 等.
  expect((await write('n/v9.py', '', { readDirNames: nine }))[0]).toContain(
    ' v0.py、v1.py、v2.py、v3.py、v4.py、v5.py 等：',
  )
  // A listing that fails costs its hint and must not make the write fail.
  const broken = async () => Promise.reject(new Error('timeout'))
  expect(await write('b/x1.py', '', { readDirNames: broken })).toEqual([])
})

test('the write itself says whether the file is new: the listing already has it', async () => {
  // The listing is taken after the write and has both names, so it cannot tell a new file from an
  // old one. `created` in the diff settles it.
  const readDirNames = async () => ['a1.py', 'a2.py']
  const answer = (created: boolean) => ({ readDirNames, result: { ok: true, diff: { created } } })
  expect(await write('a2.py', '', answer(false))).toEqual([])
  expect(await write('a1.py', '', answer(true))).toHaveLength(1)
})

// `pass` must be a whole word directly below the except, so passthrough() and the body of the next
// class do not count. If both forms occur, the one on a single line gives the label, even if it
// comes second. A catch called as a method is no catch block, nor do the empty braces of f()
// belong to the catch before them.
test.each([
  ['try:\n  x()\nexcept:\r\n    pass\r\n', 'except 后接 pass'],
  ['try:\n  x()\nexcept Error as e: ...', 'except: pass'],
  ['except A:\n  pass\nexcept B: pass', 'except: pass'],
  ['except A:\n  passthrough()', ''],
  ['except A:\n  log()\nclass B:\n  pass', ''],
  ['try { x() } catch (e) {\n}', 'catch {}'],
  ['promise.catch({ })', ''],
  ['try { x() } catch {}', 'catch {}'],
  ['catch (e) { log(e) }; f() {}', ''],
])('swallowed exceptions in %j', (text, label) => {
  expect(scanSwallowedExceptions(text)).toBe(label)
})

// The longest value that counts has 64 characters. A quoted key, a prefixed name such as
// DB_PASSWORD and a call in place of a literal are passed over. The answer is the field name as
// the text spells it, not the value.
test.each([
  ["Token = 'abc'", 'Token'],
  ['api-key: "abc"', 'api-key'],
  [`token = "${'x'.repeat(64)}"`, 'token'],
  [`token = "${'x'.repeat(65)}"`, ''],
  ['{"token": "abc"}', ''],
  ['DB_PASSWORD = "abc"', ''],
  ['token = env("TOKEN")', ''],
])('credentials in %j', (text, field) => {
  expect(scanPlaintextSecret(text)).toBe(field)
})

test('constants are told from other assignments', () => {
  // The last four are no constants here: one stands behind `const`, one is in lower case, one has
  // a value of a single character, and one goes on after the literal.
  const text =
    'BASE_URL = "http://a"\r\n  $DIR: \'/srv\'\nconst NAME = "abc"\nlower = "abc"\nONE = "x"\nTWO = "abc" + x\n'
  expect(extractConstantAssignments(text)).toEqual([
    { name: 'BASE_URL', value: 'http://a' },
    { name: 'DIR', value: '/srv' },
  ])
})

test('one constant in several files names the first, also when an edit brings it', async () => {
  const text = 'HOST = "box"\n'
  // Twice in the same file is no repetition across files.
  expect(await write('a.py', text + text)).toEqual([])
  const hint = expect.stringMatching(/^常量 HOST = "box" 已在本轮写入的 a\.py 中出现过：/)
  expect(await write('b.py', text)).toEqual([hint])
  // For an edit the new text is what gets scanned, and the hint still names a.py, the first file,
  // rather than b.py.
  const edit = { toolName: 'fs_edit', args: { filePath: 'c.py', edits: [{ oldText: 'x', newText: text }] } }
  expect(await write('', '', edit)).toEqual([hint])
})

test('hints end at the caps, and the limits are asked for only with a hint', async () => {
  const text = 'token = "abc"\ntry {} catch {}\n'
  const limits = vi.fn(() => unlimited)
  expect(await write('a.js', 'fine', { limits })).toEqual([])
  expect(limits).not.toHaveBeenCalled()
  const [swallowed, secret] = await write('a.js', text, { limits })
  expect(swallowed).toMatch(/^本次写入包含静默吞异常（catch \{\}）/)
  expect(secret).toMatch(/^本次写入疑似包含明文凭据（token）/)

  // Limits may be given as an object as well as a function.
  const capped = (more: object) => write('a.js', text, { limits: { ...unlimited, ...more } })
  expect(await capped({ writeSmellHintMaxItems: 0 })).toEqual([])
  // A fractional limit is rounded down, so 1.9 allows one hint.
  expect(await capped({ writeSmellHintMaxItems: 1.9 })).toEqual([swallowed])
  expect(await capped({ writeSmellHintMaxChars: swallowed!.length - 1 })).toEqual([]) // the shorter second one would fit
  const failing = () => {
    throw new Error('no limits')
  }
  // If the limits cannot be had, the hints still come, within limits of the module's own.
  expect(await write('a.js', text, { limits: failing })).toHaveLength(2)
})

test('nothing is looked at for failed writes and other tools', async () => {
  const readDirNames = vi.fn(async () => [])
  expect(await write('a.js', 'try {} catch {}', { result: { ok: false }, readDirNames })).toEqual([])
  expect(await write('a.js', 'try {} catch {}', { toolName: 'host_exec', readDirNames })).toEqual([])
  // Not even the directory is listed, so such calls cost no file access.
  expect(readDirNames).not.toHaveBeenCalled()
})

test('only the latest 64 runs are remembered', async () => {
  for (let run = 0; run < 65; run++) await write('a1.py', '', { runKey: String(run) })
  // Run 0 is the oldest of 65 and has been dropped. Run 1 is asked first because a write in run 0
  // would enter it anew and could push run 1 out.
  expect(await write('a2.py', '', { runKey: '1' })).toHaveLength(1)
  expect(await write('a2.py', '', { runKey: '0' })).toEqual([])
})

// The root is compared without regard to case or kind of slash, and it must end at a separator,
// which excludes project2. A directory named [id] gives null, since a glob would read the brackets
// as a set of characters.
test.each([
  ['/w/Proj/src/a.py', '/w/proj/', 'src/*'],
  ['C:\\proj\\a.py', 'c:/proj', '*'],
  ['./src/a.py', '/w/proj', 'src/*'],
  ['a.py', '/w/proj', '*'],
  ['/w/project2/a.py', '/w/proj', null],
  ['app/[id]/a.py', '/w/proj', null],
])('%s in %s is listed by %s', (path, root, pattern) => {
  expect(relDirGlobPattern(path, root)).toBe(pattern)
})

test('a listing keeps only what lies directly in the directory', () => {
  // Listings may mix relative and absolute paths and both kinds of slash.
  const files = ['a.py', '/w/Proj/b.py', 'src/a.py', '/w/proj/src/c.py', 'src\\d.py']
  expect(filterDirNames(files, '', '/w/proj')).toEqual(['a.py', 'b.py'])
  // The directory, too, is compared without regard to case or a final slash.
  expect(filterDirNames(files, 'SRC/', '/w/proj')).toEqual(['a.py', 'c.py', 'd.py'])
})

test('texts made to be slow to search take no longer than others', () => {
  const size = 1_000_000
  // The quotient may be a fraction, which repeat() cuts to a whole number, so the texts have
  // roughly a million characters.
  const fill = (part: string) => part.repeat(size / part.length)
  const hostile = [
    'except ',
    'except:',
    ':...',
    'except:\n',
    'catch(',
    'catch ',
    '{ ',
    '){}',
    ' ',
    '\n',
    'token ',
    'A',
    'AB=\n',
    '#_-',
  ]
  const spent = processorTimeOf(() => {
    for (const part of hostile) {
      // `catch` at the start offers a beginning to match, and the final mark makes a match fail
      // that has run through all the repetitions, which is where a backtracking pattern would
      // start over.
      const text = `catch${fill(part)}!`
      scanSwallowedExceptions(text)
      scanPlaintextSecret(text)
      extractConstantAssignments(text)
      twinKey(text)
    }
  })
  expect(spent).toBeLessThan(5000) // quadratic time would be minutes
})
