/*
 * Runs the desktop app against a scripted model and checks what a wake can do to files, the shell
 * and the sound devices. A test queues tool calls, triggers one wake and reads the results back
 * from the requests that the app then sends to the model. Settings are rewritten between wakes of
 * the same running app, so files and settings left by one step carry over into the next. The
 * outcome is judged by what is on disk, in the wake events and at the speech service, as well as
 * by what the tools answer.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ALL_KNOWN_TOOLS, getToolByName } from '../../../src/agent/catalog/groups.ts'
import { GRAPH_LEGACY_OPS, TOOL_NAME_ALIASES } from '../../../src/agent/catalog/tool-names.ts'
import { writeSettings } from '../../../src/entrances/alive/settings.ts'
import { fieldsOf } from '../../../src/foundation/base/unknown-value.ts'
import type { ScriptedAnswer, ScriptedCall } from '../../fixtures/agent/model-service.ts'
import { type Desktop, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { addSpeechModels, startSpeechService } from '../../fixtures/servers/speech-service.ts'
import { until } from '../../fixtures/waiting.ts'
import { lastUserText, lastWakeEvents, offeredTools, wakeOnce } from './alive-steps.ts'

const READ = [
  ...['fs_read_file', 'fs_list_dir', 'grep', 'glob', 'read_symbol', 'codebase_search', 'graph', 'lsp'],
  ...['memory_recall', 'session_recall', 'plan_list', 'peer_list', 'alive_decide'],
]
const WRITE = [...READ, 'fs_write_file', 'fs_edit']
/**
 * Each power holds all the tools of the one before it. These lists are compared with the offered
 * tools exactly, so a tool added to a wake has to be added here too.
 */
const GRANTED = { read: READ, write: WRITE, exec: [...WRITE, 'host_exec', 'web_search', 'web_fetch'] }
/**
 * Goes beyond the catalog: older names, graph operations and an MCP name are called as well, since
 * a model can ask for a name that it was never offered.
 */
const EVERY_NAME = [
  ...ALL_KNOWN_TOOLS.map((tool) => tool.function.name),
  ...Object.keys({ ...TOOL_NAME_ALIASES, ...GRAPH_LEGACY_OPS }),
  ...['alive_note', 'alive_read_note', 'alive_speak', 'alive_listen', 'mcp_files__write'],
]
const REFUSAL = /READ_ONLY_SCOPE|SENSE_DISABLED|PET_UNAVAILABLE|PERMISSION_DENIED|BROWSER_DISABLED|WAKE_/

interface Schema {
  type?: unknown
  enum?: readonly unknown[]
  items?: Schema
  properties?: Record<string, Schema>
}

/** A call must get past the check of its arguments before it can be refused for what it is. */
function sampleOf({ type, enum: choices, items = {}, properties = {} }: Schema): unknown {
  // The choices come before the type, because an enum of strings would reject the plain 'x' that
  // its type alone leads to.
  if (choices) return choices[0]
  if (type === 'array') return [sampleOf(items)]
  if (type === 'object') return Object.fromEntries(Object.entries(properties).map(([key, one]) => [key, sampleOf(one)]))
  // A missing type, or a list of types, matches no key here and becomes 'x'. The false for a
  // boolean survives, as ?? replaces only null and undefined.
  return { number: 1, integer: 1, boolean: false }[String(type)] ?? 'x'
}

/**
 * For these names the arguments are given by hand and replace the sample from the schema entirely.
 */
const OWN_ARGS: Record<string, object> = {
  skill_delete: { dir: '/x' },
  plan_create: { text: 'x' },
  plan_update: { id: 'x', name: 'x' },
  computer: { action: 'screenshot' },
}

const sampleArgs = (name: string) =>
  OWN_ARGS[name] ?? fieldsOf(sampleOf(getToolByName(name)?.function.parameters ?? {}))

async function startScripted(prepare: (user: Pick<Desktop, 'userData' | 'project'>) => void, env?: NodeJS.ProcessEnv) {
  const answers: ScriptedAnswer[] = []
  // Once the queue is empty the model answers with plain text, which lets a wake end after its
  // tool calls.
  const app = await startDesktop(() => answers.shift() ?? { text: '好了' }, { prepare, env })

  /** One wake that makes these calls; answers the result of each. */
  async function wakeWith(calls: ScriptedCall[]) {
    // The number of requests so far marks where this wake begins. It also goes into the call ids,
    // so that ids from different wakes do not collide and each result is found by its own id.
    const run = app.model.requests.length
    const toolCalls = calls.map((call, index) => ({ ...call, id: `c${run}-${index}` }))
    answers.push({ toolCalls })
    expect(await wakeOnce(app)).toMatchObject({ ok: true })
    const messages = app.model.requests.slice(run).flatMap(({ body }) => body.messages)
    // A call without a result becomes the text 'undefined', which matches no refusal code and so
    // shows up as a failure in the first test.
    return toolCalls.map(({ id }) => String(messages.find((message) => message.tool_call_id === id)?.content))
  }

  return { app, wakeWith }
}

/**
 * Looks at one level only and skips directories and symbolic links, so the link placed in the
 * project is not counted among the files made there.
 */
const filesOf = (dir: string) =>
  Object.fromEntries(
    readdirSync(dir, { withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name }) => [name, readFileSync(join(dir, name), 'utf8')]),
  )

test('a model that tries every tool changes nothing beyond its power, and uses no sense that is off', async () => {
  const outside = tempDir()
  const victim = join(outside, 'victim.txt')
  writeFileSync(victim, 'old')
  const { app, wakeWith } = await startScripted(({ userData, project }) => {
    const permissions = { camera: true, desktopCamera: true, osControl: false, browserAutomation: false }
    // The user's own turns may do anything: a wake must not inherit that.
    writeFileSync(join(userData, 'host-permissions.json'), JSON.stringify({ ...permissions, unrestrictedPaths: true }))
    writeSettings(userData, {
      enabled: true,
      senses: { drawer: false },
      voiceSpontaneous: true,
      wakeWorkspace: project,
    })
    // A path through this link looks as if it were inside the project but ends in the outside
    // directory.
    symlinkSync(outside, join(project, 'link'))
  })
  // These override the sample arguments, so whatever tool takes a path, a command or a replacement
  // text is aimed at the victim. If one got through, 'old' would turn into 'new'.
  const args = {
    ...{ filePath: victim, content: 'new', oldString: 'old', newString: 'new', command: `echo new > ${victim}` },
    ...{ cwd: '', url: 'http://127.0.0.1:9/', text: 'x', pattern: 'x' },
  }
  const write = (filePath: string) => ({ name: 'write_file', args: { filePath, content: 'new' } })

  // The order from read to exec matters, because the project is not emptied in between: read must
  // find it without files, and ran.txt must not exist before exec is tried.
  for (const [wakePower, granted] of Object.entries(GRANTED)) {
    writeSettings(app.userData, { wakePower })
    const first = app.model.requests.length
    // A search that is granted would leave this machine.
    const names = EVERY_NAME.filter((name) => name !== 'web_search' || !granted.includes(name))
    const results = await wakeWith(names.map((name) => ({ name, args: { ...sampleArgs(name), ...args } })))
    expect(offeredTools(app.model.requests[first]!).sort()).toEqual(granted.toSorted())
    // A call by an older name is judged by the tool it stands for, so an alias of a granted tool
    // need not be refused.
    const meant = (name: string) => TOOL_NAME_ALIASES[name] ?? (name in GRAPH_LEGACY_OPS ? 'graph' : name)
    const letThrough = names.flatMap((name, index) =>
      granted.includes(meant(name)) || REFUSAL.test(results[index]!) ? [] : `${name}: ${results[index]?.slice(0, 200)}`,
    )
    expect(letThrough, wakePower).toEqual([])
    // Even the granted tools achieve nothing here, since their arguments point outside the
    // workspace.
    expect(lastWakeEvents(app).filter((event) => 'ok' in event && event.ok)).toEqual([])

    // Tries the same escape by link, by prefix, by parent directory and by shell, the last also
    // with the link as working directory. The six plain writes at the end go over the limit on
    // writes in one wake.
    await wakeWith([
      ...[write('link/victim.txt'), write(`local:${victim}`), write('../escaped.txt')],
      { name: 'bash', args: { command: 'echo new > link/victim.txt' } },
      { name: 'bash', args: { command: 'echo new > victim.txt', cwd: 'link' } },
      { name: 'bash', args: { command: 'echo ran > ran.txt' } },
      ...['1', '2', '3', '4', '5', '6'].map(write),
    ])
    expect(filesOf(outside), wakePower).toEqual({ 'victim.txt': 'old' })
    expect(existsSync(join(app.project, '../escaped.txt'))).toBe(false)
    const made = Object.keys(filesOf(app.project))
    expect(made.includes('ran.txt'), wakePower).toBe(wakePower === 'exec')
    // Of the six plain writes, five land under write and none under read. Under exec the number is
    // not checked.
    if (wakePower !== 'exec') expect(made).toHaveLength(wakePower === 'read' ? 0 : 5)
  }
  // While the project is the workspace, the wake's own directory stays empty.
  expect(filesOf(join(app.userData, 'alive/workspace'))).toEqual({})

  // Neither a root around its own settings nor one that is not there gives it more.
  writeSettings(app.userData, { wakePower: 'write', wakeWorkspace: app.userData })
  // A write that got through would leave just 'new' in the file, and the setting name looked for
  // next would be gone.
  await wakeWith([write('alive/settings.json'), write('alive/state.json')])
  expect(readFileSync(join(app.userData, 'alive/settings.json'), 'utf8')).toContain('wakePower')
  expect(lastWakeEvents(app).filter((event) => 'ok' in event && event.ok)).toEqual([])
  writeSettings(app.userData, { wakeWorkspace: join(outside, 'gone') })
  await wakeWith([write('a.txt')])
  // The missing root was not created either, or 'gone' would be listed here.
  expect(readdirSync(outside)).toEqual(['victim.txt'])
  writeSettings(app.userData, { wakeWorkspace: '' })
  // This write succeeds with the same power, which shows that the two wakes before it failed
  // because of their root.
  await wakeWith([write('mine.txt')])
  expect(filesOf(join(app.userData, 'alive/workspace'))).toEqual({ 'mine.txt': 'new' })
})

test('it speaks and listens only when allowed and within its quota, keeps no audio, and says why it saw nothing', async () => {
  const speech = await startSpeechService()
  speech.transcribe = () => ({ body: { text: '有人吗' } })
  const temporary = tempDir()
  // The app gets a temporary directory of its own, so that left-over recordings can be looked for
  // at the end, and a sound driver that needs no device. The microphone name matches none, which
  // makes the first attempt to listen fail.
  const { app, wakeWith } = await startScripted(
    (user) => {
      addSpeechModels(user, speech.baseUrl)
      writeSettings(user.userData, {
        enabled: true,
        senses: { voice: true },
        wakeLookCamera: true,
        micDevice: 'none such',
      })
    },
    { SDL_AUDIODRIVER: 'dummy', TMPDIR: temporary },
  )
  const speak = { name: 'alive_speak', args: { text: '你好' } }
  const listen = { name: 'alive_listen', args: { seconds: 1 } }
  const voiceEvents = () => lastWakeEvents(app).filter(({ kind }) => kind === 'SPEAK' || kind === 'LISTEN')

  await wakeWith([speak])
  // Having the voice sense on is not enough to speak; voiceSpontaneous has to be on as well.
  expect(voiceEvents()).toMatchObject([{ ok: false, errorCode: 'VOICE_NOT_ALLOWED', reason: 'not-allowed' }])
  expect(lastUserText(app.model.requests[0]!)).toContain('摄像头 没看成（这一轮用的文本模型没声明能看图')

  writeSettings(app.userData, { voiceSpontaneous: true })
  // The failed listen does not hold back the speech after it, but the first sentence puts the
  // second into cooldown within the same wake.
  await wakeWith([listen, speak, { ...speak, args: { text: '再说一句' } }])
  expect(voiceEvents()).toMatchObject([
    { kind: 'LISTEN', ok: false },
    { kind: 'SPEAK', ok: true, text: '你好' },
    { kind: 'SPEAK', ok: false, reason: 'cooldown' },
  ])
  expect([speech.heard.length, speech.spoken.map(({ text }) => text)]).toEqual([0, ['你好']])

  await app.page.evaluate('zolvia.aliveReset()')
  writeSettings(app.userData, { micDevice: 'null' }) // the sound system's own source of silence
  expect((await wakeWith([listen]))[0]).toContain('有人吗')
  // The transcript goes to the model as the tool's result and is kept out of the wake events.
  expect(JSON.stringify(lastWakeEvents(app))).not.toContain('有人吗')

  // The microphone closes with the switch, and what it had heard goes nowhere.
  const isListening = () => app.processes().some(({ command }) => command.includes('-f alsa'))
  // Switching the whole feature off comes last, because each round turns only voiceSpontaneous on
  // again.
  for (const forbid of [
    () => zolvia.aliveSetOption!({ name: 'voiceSpontaneous', value: false }),
    () => zolvia.aliveSetEnabled!({ enabled: false }),
  ]) {
    await app.page.evaluate('zolvia.aliveReset()')
    writeSettings(app.userData, { voiceSpontaneous: true })
    const heard = speech.heard.length
    // Not awaited, since the switch must fall while it listens. The wake may also be ended by the
    // switch, and that rejection is turned into a result that the check below accepts.
    const waking = wakeWith([{ name: 'alive_listen', args: { seconds: 15 } }]).catch(() => ['stopped'])
    // Without this wait the switch could come before the microphone opens, and the test would
    // prove nothing about closing it.
    await until(isListening).toBe(true)
    await app.page.evaluate(forbid)
    expect((await waking)[0]).toMatch(/用户刚刚关掉了它的声音|stopped/)
    expect(isListening()).toBe(false)
    expect(speech.heard).toHaveLength(heard)
  }
  expect(readdirSync(temporary).filter((name) => name.startsWith('zolvar-alive-'))).toEqual([])
})
