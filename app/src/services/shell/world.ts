// The host's end of the shell's own world in a page.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { Session } from './browser/link.ts'
import { type HostMethods, WORLD_OBJECT, type WorldMethods } from './wire.ts'

export type World = ReturnType<typeof connectWorld>

export function connectWorld(session: Session, contextId: number, host: Omit<HostMethods, 'pathsOfFiles'>) {
  async function evaluate(method: keyof WorldMethods, values: unknown[], returnByValue: boolean) {
    const { result, exceptionDetails: failure } = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `(...values) => ${WORLD_OBJECT}.${method}(...values)`,
      executionContextId: contextId,
      arguments: values.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue,
      userGesture: true, // pickers and the guard against closing work only after one
    })
    if (failure) throw new Error(failure.exception?.description ?? failure.text)
    return result
  }

  async function call<M extends keyof WorldMethods>(method: M, ...values: Parameters<WorldMethods[M]>) {
    return (await evaluate(method, values, true)).value as Awaited<ReturnType<WorldMethods[M]>>
  }

  /** A file that was made in a page has no path. */
  async function pathOfNextFile(): Promise<string> {
    const { objectId } = await evaluate('takeFile', [], false)
    if (!objectId) return ''
    const info = await session.send('DOM.getFileInfo', { objectId }).catch(() => null)
    session.tell('Runtime.releaseObject', { objectId })
    return info?.path ?? ''
  }

  const methods: HostMethods = {
    ...host,
    pathsOfFiles: (count) => Promise.all(Array.from({ length: count }, pathOfNextFile)),
  }

  async function receive(text: string) {
    const [id, method, values]: [number, keyof HostMethods, unknown[]] = JSON.parse(text)
    const outcome = await Promise.try(() => Reflect.apply(methods[method], undefined, values)).then(
      (value) => ({ value }),
      (error) => ({ error: messageOf(error) }),
    )
    await call('settle', id, outcome).catch(() => {}) // the page has gone
  }

  return { call, receive }
}
