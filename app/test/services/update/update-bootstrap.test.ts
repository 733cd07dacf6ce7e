// PowerShell does not run here: of the runner only the grammar and the inputs are tested.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import treeSitter from '@vscode/tree-sitter-wasm'
import { expect, test, vi } from 'vitest'
import { launchUpdateBootstrap } from '../../../src/services/update/update-bootstrap/launch.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

async function syntaxErrorsOf(script: string) {
  await treeSitter.Parser.init()
  const grammar = fileURLToPath(import.meta.resolve('@vscode/tree-sitter-wasm/wasm/tree-sitter-powershell.wasm'))
  const { rootNode } = new treeSitter.Parser().setLanguage(await treeSitter.Language.load(grammar)).parse(script)!
  // A tree can have an error without an ERROR node, when the parser had to assume a missing token.
  // The extra word keeps the list from being empty in that case.
  return rootNode.hasError ? [...rootNode.descendantsOfType('ERROR').map((node) => node?.text), 'missing'] : []
}

test('the runner and its launcher are written and handed to Explorer; a failure to start it is thrown', async () => {
  const [temp, programs] = [tempDir(), tempDir()]
  // PATH holds nothing but this folder, so explorer.exe is not found until the test writes one.
  vi.stubEnv('TMPDIR', temp).stubEnv('PATH', programs)
  const installerPath = join(programs, "Ann's ’$(calc)’ 更新.exe")
  const launch = () => launchUpdateBootstrap({ installerPath, version: '2.0.0', fromVersion: '1.0.0', theme: 'light' })

  expect(launch).toThrow('安装包不存在')
  // The installer is looked for first, so a refused launch leaves no files behind.
  expect(readdirSync(temp)).toEqual([])
  writeFileSync(installerPath, '')
  expect(launch).toThrow('无法启动更新引导程序（explorer.exe）')

  // 'opened' is a relative path and is read from the temp folder below, so the launch must use
  // that folder as working directory.
  writeFileSync(join(programs, 'explorer.exe'), '#!/bin/sh\nprintf %s "$1" > opened\n', { mode: 0o755 })
  expect(readFileSync(launch(), 'utf8')).toBe('\uFEFF{"percent":4,"message":"正在启动安装程序…"}')
  const opened = () => readFileSync(join(temp, 'opened'), 'utf8')
  // The launch does not wait for Explorer, so the file may appear a little later.
  await expect.poll(opened).toMatch(/zolvar-guided-update-\d+-\d+\.vbs$/)
  const ps1 = opened().replace(/vbs$/, 'ps1')
  expect(readFileSync(opened(), 'utf8'), 'the Script Host reads no UTF-8').not.toContain(temp)

  const runner = readFileSync(ps1, 'utf8')
  // Windows PowerShell takes a script without a byte order mark for the system's old code page,
  // which would garble the Chinese text. PowerShell also treats the curly quote as a quote, so in
  // the path below both kinds are doubled.
  expect(runner).toMatch(/^\uFEFF(.*\r\n)+$/)
  expect(runner.split('\r\n')).toEqual(
    expect.arrayContaining([
      `$installerPath = '${programs}/Ann''s ’’$(calc)’’ 更新.exe'`,
      `$runnerLog = '${temp}/zolvar-install-runner.log'`,
      `$versionText = 'v1.0.0 -> v2.0.0'`,
      '$backgroundColor = [Drawing.Color]::FromArgb(255, 255, 255)',
    ]),
  )
  expect(await syntaxErrorsOf(runner.slice(1))).toEqual([])
})
