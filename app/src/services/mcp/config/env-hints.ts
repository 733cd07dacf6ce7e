// The environment variables that a server declares, and when enough of them have a value.
import { fieldsOf, listOf, trimmed } from '../../../foundation/base/unknown-value.ts'

const ENV_NAME_RE = /^[A-Za-z_]\w*$/

export interface EnvDeclarations {
  /** The older form: one name. */
  envHint?: string
  /** Names, or records with a `name`. */
  envHints?: readonly unknown[]
  envRequirement?: string
}

export interface EnvHintDef {
  name: string
  label: string
  hint: string
  required: boolean
}

function defOf(entry: unknown): EnvHintDef {
  const { name, label, hint, required } = fieldsOf(typeof entry === 'string' ? { name: entry } : entry)
  return { name: trimmed(name), label: trimmed(label), hint: trimmed(hint), required: required !== false }
}

/** The first of each name. A malformed name is dropped, so that it reaches no environment. */
export function getEnvHintDefs({ envHints, envHint }: EnvDeclarations): EnvHintDef[] {
  const defs = [...listOf(envHints), envHint].map(defOf).filter(({ name }) => ENV_NAME_RE.test(name))
  return defs.filter((def) => def === defs.find(({ name }) => name === def.name))
}

export const getEnvHintNames = (server: EnvDeclarations) => getEnvHintDefs(server).map(({ name }) => name)

export const getEnvRequirement = (server: EnvDeclarations): 'any' | 'all' =>
  server.envRequirement === 'any' ? 'any' : 'all'

export function isEnvSatisfied(server: EnvDeclarations, hasValue: (name: string) => boolean): boolean {
  const defs = getEnvHintDefs(server)
  return defs.length && getEnvRequirement(server) === 'any'
    ? defs.some(({ name }) => hasValue(name))
    : defs.every(({ name, required }) => !required || hasValue(name))
}
