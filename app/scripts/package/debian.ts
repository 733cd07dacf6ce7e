// The two Debian packages. Each has a folder of its own in /opt, so that either can be installed without the other.
import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { APP_ROOT, EXECUTABLE_NAME } from '../../src/foundation/base/app-root.ts'
import { APP_VERSION } from '../../src/foundation/base/app-version.ts'
import { REMOTE_PACK_DIR_NAME } from '../../src/foundation/core-client/core-bridge-path.ts'
import { REMOTE_PACK_RUNTIME_REL } from '../../src/services/remote/pack/pack-layout.ts'
import { WINDOW_CLASS } from '../../src/services/shell/browser/profile.ts'
import { bytesIn, type Contents, type Item, moved, type Order, writeContents } from './contents.ts'
import { ENTRIES, runtimeArguments } from './resources.ts'

/**
 * One entry per package: control() turns the metadata into dpkg's fields, buildDeb() takes the
 * name, entry and files.
 */
interface DebianPackage {
  /** Also that of its command and of its folder. */
  name: string
  /**
   * Goes into the launcher without quotes, so it must hold no spaces or shell characters.
   */
  entry: string
  depends: string[]
  recommends: string[]
  /**
   * The first is the summary; each later one becomes a continuation line, which dpkg knows by its
   * leading space.
   */
  description: string[]
  /** What lies outside its folder. */
  files: [string, Item][]
}

/**
 * Both packages start the same kind of runtime, so control() puts these before the dependencies of
 * either.
 */
const RUNTIME_NEEDS = ['libc6 (>= 2.28)', 'libstdc++6', 'libatomic1']
const TOOLS = ['git', 'ripgrep']

/**
 * Read as soon as this module loads, so a missing template stops the run before anything is built.
 * The flag alone decides the installed mode; that of the template on disk is ignored.
 */
const template = (name: string, executable = false): Item => ({
  data: readFileSync(join(import.meta.dirname, 'debian', name)),
  executable,
})

const DESKTOP: DebianPackage = {
  name: EXECUTABLE_NAME,
  entry: ENTRIES.desktop,
  depends: ['chromium | chromium-browser | google-chrome-stable | microsoft-edge-stable'],
  recommends: [...TOOLS, 'ffmpeg', 'fonts-noto-cjk', 'pkexec | policykit-1', 'libxtst6', 'libxt6', 'libxrandr2'],
  description: [
    'AI agent for the desktop',
    'Zolvar Agent reads, edits and runs your projects with a model of your choice.',
  ],
  files: [
    [`usr/share/applications/${WINDOW_CLASS}.desktop`, template('zolvar-agent.desktop')],
    [`usr/share/icons/hicolor/256x256/apps/${WINDOW_CLASS}.png`, { from: join(APP_ROOT, 'assets/icon.png') }],
    [`usr/share/icons/hicolor/scalable/apps/${WINDOW_CLASS}.svg`, { from: join(APP_ROOT, 'assets/icon.svg') }],
  ],
}

/**
 * Being listed in conffiles, the settings in /etc/zolvar/env survive an upgrade when the
 * administrator has edited them. The three maintainer scripts must be executable, or dpkg-deb
 * refuses to build.
 */
const HEADLESS: DebianPackage = {
  name: 'zolvar-headless',
  entry: ENTRIES.headless,
  depends: ['passwd'],
  recommends: TOOLS,
  description: ['AI agent for terminals and servers', 'Zolvar Agent without windows: a command line and a service.'],
  files: [
    ['lib/systemd/system/zolvar-headless.service', template('zolvar-headless.service')],
    ['etc/zolvar/env', template('env')],
    ['usr/share/doc/zolvar-headless/HEADLESS.md', { from: join(APP_ROOT, '../docs/HEADLESS.md') }],
    ['DEBIAN/conffiles', { data: '/etc/zolvar/env\n' }],
    ...['postinst', 'prerm', 'postrm'].map((name): [string, Item] => [`DEBIAN/${name}`, template(name, true)]),
  ],
}

/** `resources` is that folder's path from the launcher's own. The one runtime is that of the pack for SSH hosts. */
function launcher(resources: string, entry: string): Item {
  const at = (path: string) => `"$resources/${path}"`
  // An escaped dollar is left for the shell; the others are filled in here. Started through
  // /usr/bin, `here` becomes /opt/NAME/NAME and `resources` /opt/NAME/resources. A bare name gets
  // ./ in front, since cutting at the last slash needs one. The stat line is cut after its last
  // parenthesis, as the command's name may hold spaces; counted from there, the 31st field is the
  // mask of ignored signals. A mask of 1 or 4097 is odd, so hangup is ignored; 4096 is even.
  const data = `#!/bin/sh
here=$0
[ -L "$here" ] && here=$(readlink -f "$here")
case $here in */*) ;; *) here=./$here ;; esac
resources=$(CDPATH= cd -P "\${here%/*}/${resources}" && echo "$PWD") || exit 1
# Without the cache every start would strip the types of the whole program again.
export NODE_COMPILE_CACHE="\${XDG_CACHE_HOME:-$HOME/.cache}/zolvar/compile-cache"
# The runtime forgets that nohup has it ignore the end of its terminal: the lowest bit of the signals that it ignores.
note_nohup() { case \${31} in *[13579]) export ZOLVAR_NOHUP=1 ;; esac; }
read -r status 2>/dev/null </proc/self/stat && note_nohup \${status##*) }
exec ${at(`${REMOTE_PACK_DIR_NAME}/${REMOTE_PACK_RUNTIME_REL}`)} ${runtimeArguments(at, entry).join(' ')} "$@"
`
  return { data, executable: true }
}

/** With a tilde, a pre-release sorts before its release. */
const VERSION = APP_VERSION.replace('-', '~')

function control({ name, depends, recommends, description }: DebianPackage, contents: Contents): Item {
  // Installed-Size counts in KiB, rounded up: 1025 bytes give 2.
  const fields = {
    Package: name,
    Version: VERSION,
    Architecture: 'amd64',
    Maintainer: 'Zolvar Agent developers',
    'Installed-Size': Math.ceil(bytesIn(contents) / 1024),
    Depends: [...RUNTIME_NEEDS, ...depends].join(', '),
    Recommends: recommends.join(', '),
    Section: 'devel',
    Priority: 'optional',
    Description: description.join('\n '),
  }
  const lines = Object.entries(fields).map(([field, value]) => `${field}: ${value}\n`)
  return { data: lines.join('') }
}

async function buildDeb(debianPackage: DebianPackage, resources: Contents, { out, scratch, quick }: Order) {
  const { name, entry, files } = debianPackage
  // On equal paths the later entry wins. The core's launcher lies one folder below `resources`,
  // hence the two dots.
  const contents: Contents = new Map([
    [`opt/${name}/${name}`, launcher('resources', entry)],
    // The core in the pack for SSH hosts would not find the packages of a local embedding model.
    [`opt/${name}/resources/zolvar-core/zolvar-core`, launcher('..', ENTRIES.core)],
    ...moved(`opt/${name}/resources`, resources),
    ...files,
  ])
  // The size is summed before this entry is added, so the control file does not count itself.
  contents.set('DEBIAN/control', control(debianPackage, contents))

  const root = join(scratch, name)
  writeContents(root, contents)
  // Not recursive: it relies on writeContents having made `usr`, which both packages do through
  // their files in usr/share.
  mkdirSync(join(root, 'usr/bin'))
  // Contents cannot express a link, so it is made by hand, relative to usr/bin.
  symlinkSync(`../../opt/${name}/${name}`, join(root, 'usr/bin', name))
  const file = join(out, `${name}_${VERSION}_amd64.deb`)
  // Files are recorded as owned by root, whoever builds. A failing dpkg-deb rejects the promise.
  await promisify(execFile)('dpkg-deb', ['--root-owner-group', quick ? '-Znone' : '-Zxz', '--build', root, file])
  return file
}

export const buildDesktopDeb = (resources: Contents, order: Order) => buildDeb(DESKTOP, resources, order)
export const buildHeadlessDeb = (resources: Contents, order: Order) => buildDeb(HEADLESS, resources, order)
