// How a method refuses parameters that it can't work with.
import { codedError } from '../foundation/base/coded-error.ts'

export const invalidParams = (message: string) => codedError('INVALID_PARAMS', message)

export function requireList<T>(value: T[], name: string): T[] {
  if (Array.isArray(value)) return value
  throw invalidParams(`缺少参数 ${name}`)
}
