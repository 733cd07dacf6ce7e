// What `npm start` runs where there is no display: the window's pages for a browser, with the key that a desktop would
// make, so that models can be saved.
import { mkdirSync } from 'node:fs'
import { openDesktopSecrets } from '../foundation/home/desktop-secrets.ts'
import { resolveUserDataDir } from '../foundation/home/user-data-dir.ts'
import { parseCliArgs } from './cli-args.ts'
import { createLogger } from './log.ts'
import { start } from './main.ts'

const argv = ['serve', '--web', ...process.argv.slice(2)]
const { opts } = parseCliArgs(argv)
if (opts) {
  const userData = resolveUserDataDir({ overrideDir: opts.userData })
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  // Asking makes it, and notes its place for every later start on this data directory.
  openDesktopSecrets({ userData, log: createLogger({ level: opts.logLevel }) }).isEncryptionAvailable()
}
await start(argv)
