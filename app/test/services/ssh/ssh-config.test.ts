/*
 * Checks how configuration text becomes blocks and what an alias gets from them, along with glob
 * matching and jump lists. Each row of the table goes through `resolved`, which parses the text in
 * memory, keeps the items with patterns and resolves the alias. The last test writes files below
 * `.ssh` in a temporary home instead and reads them with `getSshConfigBlocks`; its steps build on
 * one another, since they compare with what an earlier call has cached.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  getSshConfigBlocks,
  globMatch,
  parseProxyJump,
  parseSshConfigText,
  resolveHostConfig,
  type SshConfigBlock,
} from '../../../src/services/ssh/ssh-config.ts'
import { tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

const resolved = (text: string, alias: string) =>
  resolveHostConfig(
    parseSshConfigText(text).filter((item): item is SshConfigBlock => 'patterns' in item),
    alias,
  )

// `toMatchObject` looks only at the fields a row names. In the row with 'Port x' the value is no
// number, so it does not count as the first one and the 7 of the later `Host *` is taken.
for (const [why, text, alias, expected] of [
  ['a "#" glued to text is text', 'Host a#b # note\n User x#y #z', 'a#b', { user: 'x#y' }],
  ['a "#" in quotes too', 'Host a\n User "x #y"', 'a', { user: 'x #y' }],
  [
    'an equals sign and capitals',
    'HOST=a\r\n  HOSTNAME = 10.0.0.5\r\n  pOrT=2200',
    'A',
    { hostName: '10.0.0.5', port: 2200 },
  ],
  ['quoted Windows paths', 'Host a\n IdentityFile "C:\\my keys\\id"', 'a', { identityFiles: ['C:\\my keys\\id'] }],
  ['nothing before the first Host counts', 'User x\nHost a\n Port 1', 'a', { user: '', port: 1 }],
  ['nor anything behind Match', 'Host a\n Port 1\nMatch host a\n User x\nHost *\n User y', 'a', { user: 'y' }],
  ['the first value wins', 'Host web\n Port 2200\nHost *\n Port 22\n User ops', 'web', { port: 2200, user: 'ops' }],
  ['a port that is none stays open', 'Host a\n Port x\nHost *\n Port 7', 'a', { port: 7 }],
  ['a negated pattern decides', 'Host * !bastion\n User x', 'bastion', { matched: false, hostName: '', user: '' }],
  ['wherever it stands', 'Host !bastion *\n User x', 'BASTION', { matched: false, alias: 'BASTION' }],
  [
    'the alias within an address',
    'Host w*\n HostName %h.example.com%%eth0',
    'Web',
    { hostName: 'Web.example.com%eth0' },
  ],
  ['the alias is its own address', 'Host w?b\n User x', 'web', { matched: true, hostName: 'web' }],
  ['a keyword without a value', 'Host a\n User\n User =\n Port 3', 'a', { user: '', port: 3 }],
] as const)
  test(`reading a configuration: ${why}`, () => expect(resolved(text, alias)).toMatchObject(expected))

test('globMatch covers the whole text, also with many stars', () => {
  expect(globMatch('*.example.?om', '.example.com')).toBe(true)
  expect(globMatch('web', 'web1') || globMatch('w.b', 'web')).toBe(false)
  // The text ends in 'b' and the pattern in 'a', so they cannot match; a matcher that retried
  // every split among the 40 stars would practically never come back.
  expect(globMatch('*a'.repeat(40), 'a'.repeat(20_000) + 'b')).toBe(false)
})

test('parseProxyJump', () => {
  // Port 0 is out of range and gives way to 22; the bare `fe80::1`, whose colons could also mark a
  // port, is left out.
  expect(parseProxyJump('jump@bastion:2022, [::1]:0,fe80::1, inner')).toEqual([
    { username: 'jump', host: 'bastion', port: 2022 },
    { username: '', host: '::1', port: 22 },
    { username: '', host: 'inner', port: 22 },
  ])
  expect([parseProxyJump('None'), parseProxyJump('')]).toEqual([[], []])
})

test('files are included where they are named, each once and not too deep, and read again when they change', () => {
  const home = tempHome()
  const write = (files: Record<string, string>) => writeFiles(join(home, '.ssh'), files)
  expect(getSshConfigBlocks()).toEqual([])
  // Names are looked up beside the file that includes them, so `near` is found in `conf.d`.
  // `../config` leads back to the start and adds nothing a second time, and `*.conf` takes the
  // hidden `.a.conf` too.
  write({
    config: 'Host first\nInclude conf.d/*.conf missing "~/.ssh/chain/1"\n IdentityFile ~/key\nHost last',
    'conf.d/b.conf': 'Host b\nInclude ../config near',
    'conf.d/.a.conf': 'Host a',
    'conf.d/note.txt': 'Host note',
    'conf.d/near': 'Host near',
    ...Object.fromEntries([1, 2, 3, 4, 5].map((n) => [`chain/${n}`, `Host chain${n}\nInclude ${n + 1}`])),
  })
  const warnings: string[] = []
  const names = (blocks: SshConfigBlock[]) => blocks.map(({ patterns }) => patterns[0]?.text)
  const expected = ['first', 'a', 'b', 'near', 'chain1', 'chain2', 'chain3', 'chain4', 'last']
  expect(names(getSshConfigBlocks({ onWarn: (text) => warnings.push(text) }))).toEqual(expected)
  // `config` is depth 0 and `chain/4` depth 4, so `chain/5` is the first over the limit. The
  // `missing` file gives no warning.
  expect(warnings).toEqual([`ssh config Include 过深（>4）：${join(home, '.ssh/chain/5')}`])

  const cached = getSshConfigBlocks()
  expect(names(cached)).toEqual(expected)
  expect(resolveHostConfig(cached, 'first').identityFiles).toEqual([join(home, 'key')])
  expect(getSshConfigBlocks()).toBe(cached)
  // Only an included file changes here, so the cache has to notice those as well as `config`.
  write({ 'conf.d/near': 'Host nearer' })
  expect(names(getSshConfigBlocks())).toContain('nearer')
  rmSync(join(home, '.ssh'), { recursive: true })
  expect(getSshConfigBlocks()).toEqual([])
})
