// The application's own folder, which holds `src`, `assets` and `build`.
import { resolve } from 'node:path'

export const APP_ROOT = resolve(import.meta.dirname, '../../..')
