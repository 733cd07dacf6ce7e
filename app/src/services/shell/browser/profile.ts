// How the browser is set up to be no more than a window: no bubbles, bars or questions of its own, and no network.

import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statfsSync,
  symlinkSync,
} from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { hasRoom } from '../../../foundation/base/has-room.ts'
import { readJsonFile, writeJsonFile } from '../../../foundation/base/json-file.ts'
import { fieldsOf } from '../../../foundation/base/unknown-value.ts'
import type { Size } from '../shell.ts'
import { ORIGIN } from '../wire.ts'
import { folderOfConfined } from './find-browser.ts'

export const WINDOW_CLASS = 'zolvar-agent'

const [ALLOW, BLOCK] = [1, 2]
/** Scripts run only in our own pages. The PDF viewer asks this setting whether those of a document may. */
const ONLY_OWN_SCRIPTS = {
  default_content_setting_values: { javascript: BLOCK },
  content_settings: { exceptions: { javascript: { [`${ORIGIN}:443,*`]: { setting: ALLOW } } } },
}

const PREFERENCES = {
  translate: { enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // The frame must be the window manager's: only that one can be taken away.
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  profile: { exit_type: 'Normal', password_manager_leak_detection: false, ...ONLY_OWN_SCRIPTS },
  // Datagrams pass by the resolver, which refuses every other connection.
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
  download_bubble: { partial_view_enabled: false },
}

const FEATURES_OFF = [
  'Translate',
  'AutofillServerCommunication',
  'OptimizationHints',
  'MediaRouter',
  'GlobalMediaControls',
  'HardwareMediaKeyHandling',
  'OverscrollHistoryNavigation',
  'TouchpadOverscrollHistoryNavigation',
  'BackForwardCache',
  'SpareRendererForSitePerProcess', // a process kept ready for a page that may never come
  // Parts of the browser's own bars that are pages: each window would load them, seen or not, for seconds of work.
  'InitialWebUI',
  'PreloadTopChromeWebUI',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxPopup',
  'WebUIReloadButton',
  'msForceBrowserSignIn',
]

/** On Windows the browser may start itself anew, and would then have lost its pipe to us. */
const NO_RELAUNCH = ['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch']

export interface ProfileOptions {
  profileDir: string
  windowSize: Size
  windowless: boolean
  disableGpu?: boolean
}

/** Where the browser can write. A link leads there: what guards the user's logins follows it. */
function placeProfile(profileDir: string): string {
  const isLink = lstatSync(profileDir, { throwIfNoEntry: false })?.isSymbolicLink()
  // Its target may have gone with the browser that it was made for.
  const own = isLink ? resolve(profileDir, '..', readlinkSync(profileDir)) : profileDir
  mkdirSync(own, { recursive: true, mode: 0o700 })
  const folder = folderOfConfined()
  if (folder && !isLink) {
    mkdirSync(folder, { recursive: true })
    const place = mkdtempSync(join(folder, 'zolvaragent-'))
    cpSync(profileDir, place, { recursive: true, verbatimSymlinks: true })
    rmSync(profileDir, { recursive: true })
    symlinkSync(place, profileDir)
  }
  return realpathSync(profileDir)
}

/**
 * The pages' storage: what was typed and chosen in the window, and many a site's login. Where the browser can't write, it
 * puts an empty one in its place. So it then gets none, and this one is back with the first start that has room.
 */
export function keepStorage(profile: string) {
  const storage = join(profile, 'Default', 'Local Storage')
  const kept = `${storage} (kept)`
  const isKept = existsSync(kept)
  if (!hasRoom(profile)) {
    if (!isKept && existsSync(storage)) renameSync(storage, kept)
  } else if (isKept) {
    rmSync(storage, { recursive: true, force: true })
    renameSync(kept, storage)
  }
}

/** At every start: the browser rewrites the file as it ends. Answers the real path. */
export function prepareProfile(profileDir: string): string {
  const place = placeProfile(profileDir)
  const file = join(place, 'Default', 'Preferences')
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  const stored = fieldsOf(readJsonFile(file))
  for (const [group, values] of Object.entries(PREFERENCES)) stored[group] = { ...fieldsOf(stored[group]), ...values }
  writeJsonFile(file, { ...stored, credentials_enable_service: false })
  return place
}

/** By the numbers that the system gives their kinds: NFS, SMB in its versions, 9P, Ceph, and all that programs provide. */
const SHARED_FILE_SYSTEMS = new Set([0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x01021997, 0x00c36400, 0x65735546])

/**
 * A browser that was cut off leaves a lock with the computer's name. Under another name, or in a copy of the data on another
 * computer, it would keep every later browser out. Where several computers share the folder it may be in force.
 */
export function dropForeignLock(profileDir: string) {
  const lock = join(profileDir, 'SingletonLock')
  try {
    const isOurs = readlinkSync(lock).replace(/-\d+$/, '') === hostname()
    if (!isOurs && !SHARED_FILE_SYSTEMS.has(statfsSync(profileDir).type)) rmSync(lock)
  } catch {
    // There is none.
  }
}

/** Without a locale the browser drops every chosen file whose name is not ASCII, and calls such a download "download". */
export function browserEnvironment(profileDir?: string): NodeJS.ProcessEnv {
  // Else it makes a folder for them in the profile of the user's own browser.
  const crashes = profileDir && { BREAKPAD_DUMP_LOCATION: join(profileDir, 'Crash Reports') }
  const env: NodeJS.ProcessEnv = { ...process.env, ...crashes }
  if (!/^(?:C|POSIX)$/.test(env.LC_ALL || env.LC_CTYPE || env.LANG || 'C')) return env
  return { ...env, [env.LC_ALL ? 'LC_ALL' : 'LC_CTYPE']: 'C.UTF-8' }
}

/** For the window and for the views alike: the browser asks nothing, and calls nobody of its own accord. */
export function quietFlags({ profileDir, disableGpu }: Pick<ProfileOptions, 'profileDir' | 'disableGpu'>): string[] {
  return [
    `--user-data-dir=${profileDir}`,
    `--disable-features=${FEATURES_OFF.join(',')}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--deny-permission-prompts',
    '--hide-crash-restore-bubble',
    '--password-store=basic', // else it asks to unlock the key ring
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-extensions',
    '--disable-hang-monitor',
    '--disable-pinch',
    '--disable-sync',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(process.platform === 'win32' ? NO_RELAUNCH : []),
    ...(disableGpu ? ['--disable-gpu'] : []),
  ]
}

export function browserFlags(options: ProfileOptions): string[] {
  const { windowSize, windowless } = options
  return [
    ...quietFlags(options),
    `--class=${WINDOW_CLASS}`,
    `--window-size=${windowSize.width},${windowSize.height}`,
    // No content policy stops a connection that is opened in advance, or one between peers. Numeric addresses fail too.
    '--host-resolver-rules=MAP * ~NOTFOUND',
    '--no-proxy-server',
    // Else the page's storage is written once a minute at most: with the browser went what was typed and queued since.
    '--enable-aggressive-domstorage-flushing',
    '--test-type', // no warning bar about these flags
    '--enable-blink-features=LangAttributeAwareFormControlUI', // dates and times as the window's language writes them
    ...(windowless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    // Under Wayland too: a window of its own could be neither hidden nor brought back.
    ...(!windowless && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
  ]
}
