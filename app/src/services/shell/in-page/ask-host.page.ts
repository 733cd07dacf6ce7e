// The calls of the shell's world to the host.

import { type HostMethods, WORLD_BINDING, type WorldMethods } from '../wire.ts'

const waiting = new Map<number, PromiseWithResolvers<unknown>>()
const filesInQuestion: File[] = []
let lastId = 0

export function askHost<M extends keyof HostMethods>(method: M, ...values: Parameters<HostMethods[M]>) {
  const answer = Promise.withResolvers<unknown>()
  waiting.set(++lastId, answer)
  Reflect.get(globalThis, WORLD_BINDING)(JSON.stringify([lastId, method, values]))
  return answer.promise as Promise<Awaited<ReturnType<HostMethods[M]>>>
}

export const settle: WorldMethods['settle'] = (id, { value, error }) => {
  const caller = waiting.get(id)
  waiting.delete(id)
  if (error === undefined) caller?.resolve(value)
  else caller?.reject(new Error(error))
}

/** A file can't travel as JSON: the host fetches each with `takeFile`. */
export function pathsOf(files: File[]): Promise<string[]> {
  filesInQuestion.push(...files)
  return askHost('pathsOfFiles', files.length)
}

export const takeFile = () => filesInQuestion.shift()
