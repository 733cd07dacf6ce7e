// With real language servers, while the files change.
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createClientPool } from '../../../src/services/lsp/client-pool.ts'
import { queryLspPosition } from '../../../src/services/lsp/navigate-service.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { useLanguageServers } from '../../fixtures/servers/language-servers.ts'
import { waitFor } from '../../fixtures/waiting.ts'

// The last column is a comment line of the language; put in front of a file, it moves each
// reference down by one.
test.for([
  ['ts', 'export function load() {}\n', "import { load } from './lib'\nload()\n", '//\n'],
  ['py', 'def load():\n    pass\n', 'from lib import load\nload()\n', '#\n'],
] as const)(
  'references stand where the files have them now, seen before or not (%s)',
  async ([ext, lib, use, line]) => {
    const [root, userDataPath] = [tempDir(), tempDir()]
    useLanguageServers(userDataPath)
    const clients = createClientPool({ userDataPath, log() {} })
    onTestFinished(clients.shutdown)
    // The three users are equal but take different parts: seen is queried, unseen is changed
    // without having been queried, and gone is queried and then deleted.
    writeFiles(root, { [`lib.${ext}`]: lib, [`seen.${ext}`]: use, [`unseen.${ext}`]: use, [`gone.${ext}`]: use })
    if (ext === 'ts') writeFiles(root, { 'tsconfig.json': '{}' })
    else for (let i = 0; i < 1500; i++) writeFiles(root, { [`more${i % 150}/${i}.py`]: '' }) // it takes a while to find them

    async function findReferences(file: string, line: number) {
      const query = { operation: 'findReferences', workspaceRoot: root, absPath: join(root, `${file}.${ext}`), line }
      const answer = await queryLspPosition(query, clients)
      // Throwing the whole answer puts the server's own reason into the test report.
      if (!answer.ok || answer.kind !== 'locations') throw new Error(JSON.stringify(answer))
      return answer.locations.map(({ path, line }) => `${path.split('.')[0]}:${line}`).sort()
    }
    const before = ['gone:1', 'gone:2', 'lib:1', 'seen:1', 'seen:2', 'unseen:1', 'unseen:2']
    expect(await findReferences('gone', 2)).toEqual(before) // although the server has only just started
    expect(await findReferences('seen', 2)).toEqual(before)

    writeFiles(root, { [`seen.${ext}`]: line + use })
    rmSync(join(root, `gone.${ext}`))
    // seen was queried before, so its new lines are due at once: 1 and 2 have become 2 and 3. The
    // deleted file may still be listed for a while, hence arrayContaining.
    expect(await findReferences('lib', 1)).toEqual(expect.arrayContaining(['lib:1', 'seen:2', 'seen:3']))
    writeFiles(root, { [`unseen.${ext}`]: line + use, [`new.${ext}`]: use })
    const now = ['lib:1', 'new:1', 'new:2', 'seen:2', 'seen:3', 'unseen:2', 'unseen:3']
    // The full list has to match in the end, without gone and with the new file, but the server
    // may need time to notice changes on disk.
    await waitFor(async () => expect(await findReferences('lib', 1)).toEqual(now))
  },
)

test('references include the packages of a repository that nobody has opened yet', async () => {
  const [root, userDataPath] = [tempDir(), tempDir()]
  useLanguageServers(userDataPath)
  const clients = createClientPool({ userDataPath, log() {} })
  onTestFinished(clients.shutdown)
  const use = "import { area } from '../lib/index'\narea()\n"
  writeFiles(root, {
    'lib/tsconfig.json': '{}',
    'lib/index.ts': 'export function area() {}\n',
    'app/tsconfig.json': '{}',
    'app/main.ts': use,
    'app/more.ts': use,
    'scripts/tool.js': use,
    'other/area.ts': 'const area = 1\n',
  })
  const query = { operation: 'findReferences', workspaceRoot: root, absPath: join(root, 'lib/index.ts'), line: 1 }
  const answer = await queryLspPosition(query, clients)
  // A failed answer becomes an empty list, which cannot equal the expected files.
  const files = answer.ok && answer.kind === 'locations' ? answer.locations.map(({ path }) => path) : []
  // A file that imports and calls area is listed more than once; the set leaves one of each.
  expect(new Set(files)).toEqual(new Set(['lib/index.ts', 'app/main.ts', 'app/more.ts', 'scripts/tool.js']))
})
