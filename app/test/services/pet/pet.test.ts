// The pet's settings, where it may stand, and what the agent's tools can do to it.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { runPetAct, runPetSet } from '../../../src/agent/main-tools/pet-tools.ts'
import { createPet } from '../../../src/entrances/pet/pet.ts'
import { clampIntoWorkArea, dockedPlace } from '../../../src/services/pet/drag-geometry.ts'
import { loadPetSettings, normalizePetSettings } from '../../../src/services/pet/pet-settings.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const petIn = (userData: string) => createPet({ userData, log() {}, getAliveSnapshot: () => null })

// Numbers are pulled into their range and rounded where they count dots, so 100.5 gives 101.
// Values of the wrong type fall back to the default, and 'toString' must not pass for a colour by
// way of an inherited property.
test.each([
  [null, { enabled: false, aliveBind: true, count: 128, motion: 1, color: 'white', x: null, y: null }],
  [
    { enabled: 'true', aliveBind: 0, color: 'toString' },
    { enabled: false, aliveBind: true, color: 'white' },
  ],
  [
    { count: 600, motion: -1, dotScale: 0.1, size: 5 },
    { count: 512, motion: 0, dotScale: 0.5, size: 1.8 },
  ],
  [
    { count: 100.5, x: 25_000, y: '3' },
    { count: 101, x: 20_000, y: null },
  ],
])('settings from %j', (raw, settings) => expect(normalizePetSettings(raw)).toMatchObject(settings))

const DISPLAYS = [
  { x: 0, y: 0, width: 1920, height: 1040 },
  { x: 1920, y: 0, width: 1280, height: 1000 },
]

// The centre decides which display a window belongs to. At 1780 a width of 280 puts it at 1920,
// the second display's first column; at 1779 it is still on the first, where 1920 - 280 = 1640 is
// the furthest left edge.
test.each([
  ['inside', [500, 500], [500, 500]],
  ['with its centre on the second display', [1780, 300], [1920, 300]],
  ['with its centre on the first', [1779, 300], [1640, 300]],
  ['in the gap below the second', [2400, 900], [2400, 720]],
  ['on a display that has gone', [-3000, -50], [0, 0]],
] as const)('a window %s', (_where, [x, y], [left, top]) =>
  expect(clampIntoWorkArea(DISPLAYS, x, y, 280)).toMatchObject({ x: left, y: top }),
)

// A margin of 24 is kept on both sides: 1920 - 280 - 24 = 1616 and 1040 - 280 - 24 = 736.
test('it starts in the lower right corner of the primary display', () => {
  expect(dockedPlace(DISPLAYS, 280)).toMatchObject({ x: 1616, y: 736 })
})

test('the tools change its looks, and never whether, where or how large it is shown', () => {
  const userData = tempDir()
  const { bridge } = petIn(userData)
  const act = vi.spyOn(bridge, 'act')
  for (const run of [runPetSet, runPetAct]) {
    expect(run(undefined, { count: 99, effect: 'dim' })).toMatchObject({ errorCode: 'PET_UNAVAILABLE' })
    expect(run(bridge, { count: 99, effect: 'dim' })).toMatchObject({ errorCode: 'PET_DISABLED' })
  }

  bridge.setParams({ enabled: true, x: 40, y: 60 })
  const usersOwn = { enabled: false, aliveBind: false, size: 1.8, x: 1, y: 1 }
  // A list is no number, and the other fields belong to the user, so nothing is left to set.
  expect(runPetSet(bridge, { ...usersOwn, count: [99] })).toEqual({ ok: false, error: '没有可设置的字段' })
  const settings = { enabled: true, aliveBind: true, count: 512, size: 0.75, motion: 0, color: 'mint', x: 40, y: 60 }
  // The text '1000' is read as a number and cut to 512, and a motion of 0 counts as a value, not
  // as missing. The user's own fields keep what they had.
  expect(runPetSet(bridge, { ...usersOwn, count: '1000', motion: 0, color: 'mint' })).toMatchObject({ settings })
  expect(loadPetSettings(userData)).toMatchObject(settings)
  expect(bridge.bodyLine()).toBe('身体（Moku）：形态 sphere · 512 点 · 点大小 70% · 动效 0%')

  expect(runPetAct(bridge, { effect: 'PULSE' })).toMatchObject({ error: expect.stringContaining('ripple/squish/') })
  expect(runPetAct(bridge, { effect: 'shape', shape: 'question' })).toMatchObject({ ok: false })
  for (const args of [{ effect: 'pulse' }, { effect: 'dim', strength: 3 }, { effect: 'shape', shape: 'cat' }])
    runPetAct(bridge, args)
  // Refused calls never reach the bridge, so three are recorded. A missing strength becomes 0.8,
  // and 3 is cut to 1.
  expect(act.mock.calls.flat()).toEqual([
    { kind: 'act', effect: 'pulse', strength: 0.8 },
    { kind: 'act', effect: 'dim', strength: 1 },
    { kind: 'shape', shape: 'cat' },
  ])
})

test('a change that can’t be stored is refused, and does not take effect', () => {
  const userData = tempDir()
  // A folder that isn't empty takes the place of the settings file, so it can be neither written
  // nor replaced by renaming another file over it.
  mkdirSync(join(userData, 'pet', 'settings.json'), { recursive: true })
  writeFileSync(join(userData, 'pet', 'settings.json', 'in-the-way'), '')
  const { bridge } = petIn(userData)
  expect(bridge.setParams({ enabled: true })).toMatchObject({ ok: false })
  expect(bridge.available()).toBe(false)
})
