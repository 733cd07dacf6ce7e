// How a method refuses parameters that it can't work with.

export const invalidParams = (message: string) => Object.assign(new Error(message), { code: 'INVALID_PARAMS' })

export function requireList<T>(value: T[], name: string): T[] {
  if (Array.isArray(value)) return value
  throw invalidParams(`缺少参数 ${name}`)
}
