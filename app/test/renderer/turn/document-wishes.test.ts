/*
 * Plays the document wishes in a started desktop app that has a restricted PATH and a temporary
 * folder of its own.
 */
import { test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { programsWithoutNode } from '../../fixtures/ssh/remote-host.ts'
import { createDocumentWishes } from './document-wishes.ts'

test('reports, tables, slides and photos need no program but this one', async () => {
  const TMPDIR = tempDir()
  // Lies there beforehand, because one wish writes and runs a script of the same name.
  writeFiles(TMPDIR, { 'zolvar-documents/photos.mjs': 'of another conversation' })
  const { script, play } = createDocumentWishes()
  await play(await startDesktop(script, { env: { PATH: programsWithoutNode(/^(rg|git|python.*)$/), TMPDIR } }))
})
