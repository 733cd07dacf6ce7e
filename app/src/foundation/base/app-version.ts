// The version that the application's manifest states.
import { join } from 'node:path'
import { APP_ROOT } from './app-root.ts'
import { readJsonFile } from './json-file.ts'
import { fieldsOf, textOf } from './unknown-value.ts'

export const APP_VERSION = textOf(fieldsOf(readJsonFile(join(APP_ROOT, 'package.json'))).version) || 'unknown'
