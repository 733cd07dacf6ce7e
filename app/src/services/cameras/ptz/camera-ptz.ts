// Turns this computer's motorised camera. Every position in an answer was read from the device, never assumed.
import { setTimeout as sleep } from 'node:timers/promises'
import { clampNumber } from '../../../foundation/base/clamp.ts'
import { isFilled } from '../../../foundation/base/unknown-value.ts'
import { pickDevice } from '../video-devices.ts'
import { createWin32Transport } from './directshow.ts'
import { oneDecimal, PTZ_FAILURES, positionText, settleText, transportFailure } from './texts.ts'
import { AXES, axisEntries, type ByAxis, type PtzSession, type PtzSnapshot, type PtzTransport } from './transport.ts'
import { createLinuxTransport } from './v4l2.ts'

/** A degree, or a unit of zoom. */
const TOLERANCE = 1

/**
 * Holds factories, so that a transport is made just for the platform in use. A platform that is
 * not listed yields undefined, which is answered as unsupported.
 */
const TRANSPORTS: Partial<Record<NodeJS.Platform, () => PtzTransport>> = {
  win32: createWin32Transport,
  linux: createLinuxTransport,
}

/**
 * Lower bounds are applied where these are used: 200 ms for the whole wait and 30 ms between
 * readings.
 */
export interface SettleOptions {
  settleTimeoutMs: number
  pollMs: number
}

/**
 * The positions and steps are unknown values until `apply` has turned them into numbers and
 * checked them. Zoom takes a target but no step.
 */
interface ApplyOptions extends ByAxis<unknown>, SettleOptions {
  device?: string
  panDelta?: unknown
  tiltDelta?: unknown
}

interface Camera {
  device: string
  backend: string
  session: PtzSession
}

/**
 * Leaves out the axes that were not given. Text that is no number becomes NaN and stays in, so
 * that `apply` can name the axis in its refusal.
 */
const givenNumbers = (values: ByAxis<unknown>): ByAxis<number> =>
  Object.fromEntries(axisEntries(values).flatMap(([axis, value]) => (isFilled(value) ? [[axis, Number(value)]] : [])))

/** A target wins over a step. What lies at most a step beyond the range is brought to its edge. */
function planMove(targets: ByAxis<number>, steps: ByAxis<number>, { position, ranges }: PtzSnapshot) {
  const wanted = { ...targets }
  // A step counts from the position just read: pan at 10 with a step of 5 gives 15. A target of 0
  // still wins, since `??=` replaces only null and undefined.
  for (const [axis, step] of axisEntries(steps)) wanted[axis] ??= (position[axis] ?? 0) + step
  const target: ByAxis<number> = {}
  for (const [axis, value] of axisEntries(wanted)) {
    const range = ranges[axis]
    // One axis without a range refuses the whole move, before anything has been written.
    if (!range) return PTZ_FAILURES.noControl(axis, Object.keys(ranges))
    const within = clampNumber(value, range.min, range.max, range.default)
    // The slack is the device's step, but at least 1. With a range up to 170 and a step of 1, 171
    // becomes 170, while 173 is refused.
    if (Math.abs(value - within) > Math.max(1, Math.abs(range.step))) return PTZ_FAILURES.outOfRange(axis, range, value)
    target[axis] = within
  }
  return { ok: true as const, target }
}

/** Two equal readings in a row mean rest. */
async function waitForSettle(session: PtzSession, target: ByAxis<number>, { settleTimeoutMs, pollMs }: SettleOptions) {
  const start = performance.now()
  const elapsed = () => Math.round(performance.now() - start)
  let after = (await session.readAll()).position
  let settled = false
  // The time is checked before each pause, so the wait can outlast its limit by one pause and one
  // reading.
  while (!settled && elapsed() < Math.max(200, settleTimeoutMs)) {
    await sleep(Math.max(30, pollMs))
    const { position } = await session.readAll()
    // Compares the axes that were asked to move and no others. Rest says nothing about the goal: a
    // head that stops short is settled but not reached.
    settled = axisEntries(target).every(([axis]) => position[axis] === after[axis])
    after = position
  }
  // An axis without a reading gives NaN. It is left out of the largest miss but fails the
  // comparison with the tolerance, so `reached` is false.
  const misses = axisEntries(target).map(([axis, value]) => Math.abs(Number(after[axis]) - value))
  const miss = oneDecimal(Math.max(0, ...misses.filter(Number.isFinite)))
  return { after, settled, reached: misses.every((one) => one <= TOLERANCE), miss, elapsedMs: elapsed() }
}

/**
 * The transport is made once and serves all later calls; a caller can also hand in its own.
 */
export function createDesktopCameraPtz(platform = process.platform, transport = TRANSPORTS[platform]?.()) {
  let inFlight = false

  /** One action at a time: two would spoil each other's readings. */
  async function withCamera<T>(preferred: string | undefined, what: string, use: (camera: Camera) => Promise<T>) {
    if (!transport) return PTZ_FAILURES.unsupported(platform)
    if (inFlight) return PTZ_FAILURES.busy
    inFlight = true
    // Names the phase for the failure text: listing the cameras first, then the caller's own
    // action.
    let stage = '枚举摄像头'
    try {
      const { all, ptz } = await transport.listDevices()
      const device = pickDevice(ptz, preferred || process.env.ZOLVAR_DESKTOP_CAMERA, platform)
      // Tells a computer without cameras from one whose cameras have no motors.
      if (!device) return all.length ? PTZ_FAILURES.noMotors(all) : PTZ_FAILURES.noDevice
      stage = what
      // `using` closes the session when the block is left, even by an error, and before `finally`
      // lets the next action in.
      using session = await transport.open(device)
      // Without the await the session would be closed while `use` is still working with it.
      return await use({ device, backend: transport.label, session })
    } catch (error) {
      return transportFailure(stage, error)
    } finally {
      inFlight = false
    }
  }

  function status({ device: preferred }: { device?: string }) {
    // The session is taken out here so that the spread below puts just the device and the backend
    // into the answer.
    return withCamera(preferred, '云台读取', async ({ session, ...camera }) => {
      const { position, ranges } = await session.readAll()
      // Lists the missing axes too: ranges for pan and tilt alone give zoom as false.
      const supports = Object.fromEntries(AXES.map((axis) => [axis, axis in ranges]))
      const note = `${camera.device} 现在朝向：${positionText(position)}（实测读数，不是记忆里的）`
      return { ok: true as const, ...camera, position, ranges, supports, note }
    })
  }

  async function apply({ device: preferred, pan, tilt, zoom, panDelta, tiltDelta, ...settle }: ApplyOptions) {
    // Checked again in withCamera; here it comes first so that an unsupported platform is reported
    // ahead of any complaint about arguments.
    if (!transport) return PTZ_FAILURES.unsupported(platform)
    const targets = givenNumbers({ pan, tilt, zoom })
    const steps = givenNumbers({ pan: panDelta, tilt: tiltDelta })
    const given = [...axisEntries(targets), ...axisEntries(steps)]
    if (!given.length) return PTZ_FAILURES.noTarget
    // Finds the first axis whose value is NaN or infinite; the empty fallback leaves the name
    // undefined when all are finite.
    const [unreadable] = given.find(([, value]) => !Number.isFinite(value)) ?? []
    if (unreadable) return PTZ_FAILURES.badArgument(unreadable)

    return withCamera(preferred, '云台动作', async ({ session, ...camera }) => {
      const before = await session.readAll()
      const plan = planMove(targets, steps, before)
      if (!plan.ok) return plan
      // Has its own `catch` because the answer depends on whether steps were given, which
      // withCamera does not know.
      try {
        await session.write(plan.target)
        // The elapsed time is split off since it goes into the note and not into the answer's
        // fields.
        const { elapsedMs, ...rest } = await waitForSettle(session, plan.target, settle)
        const movement = { ...camera, ...plan, before: before.position, ranges: before.ranges, ...rest }
        return { ...movement, note: settleText(movement, elapsedMs) }
      } catch (error) {
        // The head may have turned already, and a step that is repeated would turn it twice.
        return transportFailure('云台动作', error, !axisEntries(steps).length)
      }
    })
  }

  return { status, apply }
}
