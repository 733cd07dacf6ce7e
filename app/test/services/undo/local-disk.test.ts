import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createLocalDisk } from '../../../src/services/undo/local-disk.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a copy ends with its file, also if that was longer a moment ago', async () => {
  const [folder, file] = [tempDir(), '/sys/class/net/lo/mtu'] // it has 4096 bytes until it is read
  await createLocalDisk('/').copyInto(folder, [file])
  expect(readFileSync(join(folder, file))).toEqual(readFileSync(file))
})
