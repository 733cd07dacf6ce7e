// The pet on a real display with a compositor, worked with the real pointer.
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readJsonFile, writeJsonFile } from '../../src/foundation/base/json-file.ts'
import { fieldsOf } from '../../src/foundation/base/unknown-value.ts'
import { loadPetSettings } from '../../src/services/pet/pet-settings.ts'
import type { ModelScript } from '../fixtures/agent/model-service.ts'
import { killIfThere, startDesktop } from '../fixtures/desktop/desktop.ts'
import { watchPet } from '../fixtures/desktop/pet-on-screen.ts'
import { SCREEN, startXSession, xSessionAvailable } from '../fixtures/desktop/x-session.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { until } from '../fixtures/waiting.ts'
import { answered, send } from '../renderer/sessions/session-steps.ts'
import { openSettings } from '../renderer/settings/settings-steps.ts'

const TURN_INTO_FISH = [
  { name: 'pet_set', args: { color: 'rose' } },
  { name: 'pet_act', args: { effect: 'shape', shape: 'fish' } },
]
const ON_WAKING = [
  { name: 'pet_set', args: { color: 'cyan' } },
  { name: 'alive_decide', args: { decision: 'DEFER', intent: '再看看' } },
]
const SCRIPT: ModelScript = ({ body }, index) => {
  const isWake = body.tools?.some((tool) => JSON.stringify(tool).includes('"alive_decide"'))
  return index % 2 ? { text: `变好了 ${index}` } : { toolCalls: isWake ? ON_WAKING : TURN_INTO_FISH }
}

test.skipIf(!xSessionAvailable)('the pet floats, is dragged, obeys and comes back', async () => {
  const session = await startXSession(tempDir())
  onTestFinished(session[Symbol.asyncDispose])
  const { xdotool } = session
  const pet = await watchPet(session)
  onTestFinished(pet.close)
  const app = await startDesktop(SCRIPT, { env: session.env })
  const stored = () => loadPetSettings(app.userData)
  const underPointer = async () => Number((await xdotool('getmouselocation')).match(/window:(\d+)/)?.[1])

  // Switched on, it is see-through in its corner.
  expect(await pet.window()).toBeNull()
  await openSettings(app.page, 'pet-moku')
  await app.page.click('#pet-enabled')
  await until(pet.window).toMatchObject({ x: SCREEN.width - 234, y: SCREEN.height - 234, edge: 210 })
  await until(pet.look).toSatisfy(({ height, covered }) => height > 0.6 && covered < 0.2)
  const { id, x, y } = (await pet.window())!

  /** Feels its way down from the middle to the body, whichever shape that has by now. */
  async function pointAtBody(left: number, top: number) {
    let step = 0
    await until(async () => {
      await xdotool('mousemove', left + 105, top + 105 + 5 * (step++ % 8), 'sleep', 0.2)
      return underPointer()
    }).toBe(id)
  }

  // Dragged over the window, it leaves that the focus, and the clicks beside its body.
  await pointAtBody(x, y)
  await xdotool(
    'mousedown',
    1,
    'mousemove_relative',
    '--',
    -400,
    -100,
    'mousemove_relative',
    '--',
    -400,
    -200,
    'mouseup',
    1,
  )
  const place = { x: x - 800, y: y - 300 }
  await until(stored).toMatchObject(place)
  expect(await pet.window()).toMatchObject(place)
  expect(await session.window()).toMatchObject({ focused: true })
  await app.page.evaluate(`addEventListener('mousedown', ({ screenX }) => { window.pressedAt = screenX })`)
  await xdotool('mousemove', place.x + 2, place.y + 2)
  await until(underPointer).not.toBe(id)
  await xdotool('click', 1)
  await until(() => app.page.evaluate('window.pressedAt')).toBe(place.x + 2)

  // Changes made in one moment are all kept; it grows around its centre.
  await app.page.fill('#pet-size', '1')
  await app.page.click('.pet-swatch[data-color="mint"]')
  await until(pet.window).toMatchObject({ x: place.x - 35, y: place.y - 35, edge: 280 })
  await until(pet.look).toMatchObject({ hue: 'green' })
  expect(await app.page.innerText('#pet-size-value')).toBe('100%')

  await app.page.click('#settings-close')
  // Its own next change may come before the fish is seen.
  for (let asked = 0, isFish = false; !isFish; asked++) {
    expect(asked).toBeLessThan(3)
    await send(app.page, '变成粉色的鱼')
    await answered(app.page, `变好了 ${2 * asked + 1}`)
    isFish = await until(pet.look)
      .toSatisfy(({ hue, width, height }) => hue === 'red' && width > 0.6 && height < 0.5)
      .then(
        () => true,
        () => false,
      )
  }

  // It comes back with a lost browser, and after a restart.
  const browser = app.processes().find(({ command }) => /--app=/.test(command) && !/--type=/.test(command))!
  killIfThere(browser.pid)
  await until(app.mainLog).toContain('浏览器进程已退出')
  await app.connect()
  await until(pet.window).toMatchObject(place)
  await app.page.evaluate(() => zolvia.aliveSetEnabled!({ enabled: true }))
  await app.program.quit()
  const stateFile = join(app.userData, 'alive', 'state.json')
  writeJsonFile(stateFile, { ...fieldsOf(readJsonFile(stateFile)), fatigue: 100 })
  await app.restart()
  await until(pet.window).toMatchObject({ ...place, edge: 280 })
  await until(pet.look).toMatchObject({ hue: 'red' })

  // A tired heartbeat makes it sag, and a wake turn knows its body and has a hold on it.
  await until(async () => (await pet.look()).middle).toBeGreaterThan(0.56)
  await app.page.evaluate(() => zolvia.aliveWakeOnce!())
  expect(JSON.stringify(app.model.requests.at(-1)?.body.messages)).toContain('身体（Moku）')
  await until(pet.look).toMatchObject({ hue: 'blue' })

  await app.page.evaluate(() => zolvia.petSetEnabled!(false))
  await until(pet.window).toBeNull()
})
