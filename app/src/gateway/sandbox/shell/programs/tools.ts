// Interpreters, build tools and package managers. What they write is up to a script, so it is taken to be their
// working folder, and whatever path they are told of.
import { EXECUTABLE_NAME } from '../../../../foundation/base/app-root.ts'
import { OFFICE_SCRIPT } from '../../../../services/office/command.ts'
import { comparablePath } from '../places.ts'
import { extractPathTokens, linesInCode, pathsChangedBy, pathsInCode, quotedPathsIn } from './path-tokens.ts'
import {
  type Call,
  type Deeds,
  ifAny,
  orHere,
  type Program,
  type ProgramTable,
  readArguments,
  runsLines,
  wordSet,
} from './program.ts'

/**
 * The pattern covers the whole argument and ignores case, so `-V`, `-version` and `--help` match,
 * while `--help=all` does not.
 */
const INFO_ONLY_ARG_RE = /^--?(?:v|version=?|h|help=?)$/i

/**
 * An empty list is no such question: `python` alone reads a program from its input. One other
 * argument is enough to fail, so `-v build.py` counts as a run.
 */
export const asksOnlyForInfo = (args: readonly string[]) =>
  args.length > 0 && args.every((arg) => INFO_ONLY_ARG_RE.test(arg))

/**
 * Stricter than `asksOnlyForInfo`: only a lone `--version` or `--help` changes nothing. A short
 * `-v` often means verbose here, as for pytest, and the tool still does its work.
 */
export function openEnded({ args, isOnWindows }: Call): Deeds {
  if (args.length === 1 && /^--(?:version|help)$/.test(args[0]!)) return {}
  return { fills: ['.'], mentions: extractPathTokens(args, isOnWindows) }
}

/** `inline` names the options that take code. */
const interpreter =
  (inline: string, valued = ''): Program =>
  ({ args, input, textIn, isOnWindows }) => {
    if (asksOnlyForInfo(args)) return {}
    // Reading stops at the first operand because what follows the script belongs to the script:
    // the `-c` in `python a.py -c x` is no code for Python.
    const { operands, values } = readArguments(args, `${inline} ${valued}`, { endsAtOperand: true })
    const code = values(inline)
    // Inline code leaves no script to look for. Otherwise the first operand is taken out of
    // `operands`, so that only the script's own arguments are searched for paths below; with no
    // operand it is `-`, the standard input. `python a.py out.txt` gives the script `a.py` and
    // leaves `out.txt`.
    const script = code.length > 0 ? '' : (operands.shift() ?? '-')
    // When the script is a named file, `code` is empty and so is `given`: the input is then data
    // for the script, not a program.
    const given = script === '-' ? input : code
    const written = textIn([script])
    const paths = [...given.flatMap(pathsInCode), ...written.flatMap(pathsChangedBy)]
    return {
      fills: ['.'],
      mentions: [...paths, ...extractPathTokens(operands, isOnWindows)],
      ...runsLines([...given, ...written].flatMap(linesInCode)),
    }
  }

interface Manager {
  /** The verbs that change nothing. */
  reading: string
  network?: string
  /** The options that name the folder to work in. */
  folder?: string
  /** The label of an install outside the workspace. */
  install?: (verbs: string[], args: string[]) => string | false
}

/** A tool whose first operand says what it is to do. */
const manager =
  ({ reading, network = '', folder = '', install }: Manager): Program =>
  (call) => {
    // The folder options are declared as taking a value, or the verb would be misread: in `npm
    // --prefix web install` it is `install`, not `web`.
    const { operands, values } = readArguments(call.args, folder)
    const [verb = ''] = operands
    const usesNetwork = verb !== '' && wordSet(network).has(verb)
    // A reading verb may still use the network, as `npm view` does, so that is reported even
    // though nothing is written. The check for `--help` and the like applies only without a verb;
    // `npm install --help` goes on as an install.
    if (wordSet(reading).has(verb) || (!verb && asksOnlyForInfo(call.args))) return { usesNetwork }
    // Only the mentions are taken over. The working folder that `openEnded` would fill is replaced
    // by the one that the folder options name.
    const { mentions } = openEnded(call)
    return {
      fills: orHere(values(folder)),
      mentions,
      usesNetwork,
      install: install?.(operands, call.args) || undefined,
    }
  }

const nodePackages = manager({
  reading: 'ls list ll view info show search outdated why explain root prefix bin whoami help get ping',
  network: 'view info show search outdated install i ci update add',
  folder: '-C --prefix --dir --cwd',
  install([verb = '', next], args) {
    // Behind these verbs the flags may be meant for the script or program that is started, so the
    // `-g` in `npm run build -g` does not make it global, unlike in `npm install -g x`.
    const own = /^(?:run|exec|test|start|dlx)$/.test(verb) ? [] : args
    const isGlobal = own.some((arg) => /^(?:-g|--global|--location=global)$/.test(arg))
    // Three forms count: a global flag, `yarn global add x`, and a `link` that names no package.
    return (isGlobal || verb === 'global' || (verb === 'link' && !next)) && 'npm/pnpm/yarn 全局安装'
  },
})

const pip = manager({
  reading: 'list show freeze check help index debug',
  network: 'install download index',
  install: ([verb], args) => verb === 'install' && args.includes('--user') && 'pip --user 安装',
})

/**
 * `-W` and `-X` take a value that must not pass for the script: `python -W ignore a.py` runs
 * `a.py`.
 */
const python = interpreter('-c', '-W -X')

const node = interpreter('-e -p --eval --print', '-r --require --import')

/** It writes the new file and the pictures, and only reads its sources. */
function documents([, ...args]: string[]): Deeds {
  // The first argument, the office script itself, is already dropped. These options must be listed
  // with their values, or a sheet name or a page range would count as a file that is written.
  const { operands, values } = readArguments(args, '--input --pages --sheet --images --calc')
  return { writes: ifAny(operands), fills: ifAny(values('--images')) }
}

/**
 * Matched against one argument at a time, verbs and pacman flags alike, so `-Syu` is a change.
 * `-Ss` matches too, although it only searches, which is why the query test in the package manager
 * entry has to come first.
 */
const SYSTEM_CHANGE_RE =
  /^(?:(?:re|un)?install|add|del|erase|(?:auto)?remove|purge|(?:dist-|full-)?upgrade|in|rm|-[SRU][yucnsd]*|-i)$/

/** Statements, calls and the commands of `sqlite3` that change data, or write a file. */
const DATA_CHANGE_RE = new RegExp(
  [
    String.raw`\b(?:insert|update|delete|drop|alter|create|truncate|merge|grant|revoke|vacuum|attach|copy|call|into)\s`,
    String.raw`\breplace\s+into\b`,
    String.raw`\.(?:insert|update|delete|drop|remove|replace|create|rename)\w*\(`,
    String.raw`\b(?:writefile|lo_export|load_extension)\(`,
    String.raw`(?:^|\s)[.\\](?:output|once|excel|save|backup|restore|import|clone|read|log|shell|system|open|o|i|g|w|!)(?:\s|$)`,
  ].join('|'),
  'i',
)

export const TOOL_PROGRAMS: ProgramTable = {
  sqlite3({ args, input }) {
    if (asksOnlyForInfo(args) || args.includes('-readonly')) return {}
    const { operands, values } = readArguments(args, '-cmd -init -separator -nullvalue -newline')
    const [database = '', ...given] = operands
    // Joined by line breaks because the search for `.shell` and `.system` below is anchored to the
    // start of a line.
    const code = [...given, ...values('-cmd'), ...input].join('\n')
    // Without any code the statements are unknown, so the call falls through and the database
    // counts as written.
    if (code && !DATA_CHANGE_RE.test(code)) return {}
    const run = Array.from(code.matchAll(/^\s*\.(?:shell|system)\s+(.+)$/gm), (found) => found[1]!)
    const mentions = [...pathsInCode(code), ...quotedPathsIn(code)]
    // `:memory:` names no file, so there is no target to report for it.
    return { writes: database === ':memory:' ? [] : [database], mentions, ...runsLines(run) }
  },
  // Without a statement they are fed a file of them.
  'psql mysql mariadb mongosh mongo'({ args, input }) {
    const asks = readArguments(args, '-c --command -e --execute --eval').values('-c --command -e --execute --eval')
    const code = [...asks, ...input].join('\n')
    const isHarmless = code ? !DATA_CHANGE_RE.test(code) : asksOnlyForInfo(args) || args.includes('-l')
    // The empty list tells of a change that has no path to name, as the data lies with a server;
    // undefined tells of none.
    return { writes: isHarmless ? undefined : [], usesNetwork: true }
  },
  'vi vim nvim ex ed emacs nano': openEnded,
  // On Windows the program's own runtime bears its name.
  [`node nodejs tsx ts-node deno bun ${EXECUTABLE_NAME}`]: (call) =>
    comparablePath(call.args[0] ?? '', call.isOnWindows) === comparablePath(OFFICE_SCRIPT, call.isOnWindows)
      ? documents(call.args)
      : node(call),
  'perl ruby': interpreter('-e -E', '-I -M'),
  'php osascript': interpreter('-r -e'),
  'wscript cscript mshta': interpreter('-e'),
  'python py'(call) {
    const [option, module = '', ...args] = call.args
    if (option !== '-m') return python(call)
    // Pip gets the arguments behind its name, so that `install` in `python -m pip install --user
    // x` is its first operand, the verb. Any other module may write anything.
    return module === 'pip' ? pip({ ...call, args }) : openEnded({ ...call, args })
  },

  'mvn mvnw gradle gradlew csc msbuild configure ninja meson ctest': openEnded,
  'npx bunx tsc eslint prettier jest vitest vite webpack esbuild rimraf': openEnded,
  'pytest uv poetry black ruff isort gofmt rustfmt': openEnded,
  'gcc g++ cc c++ clang clang++ rustc javac'({ args }) {
    if (asksOnlyForInfo(args)) return {}
    const outputs = '-o -d --out-dir'
    // Without an output option the result lands in the working folder, as `a.out` does after `gcc
    // a.c`. With `-o build/a.o` only that file is reported.
    return { writes: orHere(readArguments(args, `${outputs} -I -L -l -D -W -f -s -m`).values(outputs)) }
  },
  'make gmake'({ args, isOnWindows }) {
    if (asksOnlyForInfo(args)) return {}
    const { operands, values } = readArguments(args, '-C -f -I --directory --file')
    // These name programs, and what they read.
    const settings = operands.filter((operand) => /^(?!(?:CC|CXX|SHELL|PYTHON|\w*FLAGS)=)\w+=/.test(operand))
    return {
      folder: values('-C --directory').at(-1),
      fills: ['.'],
      mentions: extractPathTokens(settings, isOnWindows),
      install: operands.some((goal) => /^(?:alt|un)?install$/.test(goal)) ? 'make install' : undefined,
    }
  },
  cmake(call) {
    if (asksOnlyForInfo(call.args)) return {}
    if (call.args[0] === '-E') return openEnded(call)
    const { has, values } = readArguments(call.args, '-B -S -D -G --build --install --prefix')
    // An install without `--prefix` goes to the place set when the project was configured, often a
    // system folder. With `--prefix` the folder is named, and it is reported as filled instead.
    const install = has('--install') && !has('--prefix') ? 'make install' : undefined
    return { fills: orHere(values('-B --build --prefix')), install }
  },

  'npm pnpm yarn'(call) {
    // `config` is singled out before the general rules because it edits a file in the home folder,
    // not the project. `npm config get x` yields nothing.
    const [verb, action] = readArguments(call.args).operands
    if (verb !== 'config') return nodePackages(call)
    return /^(?:set|delete|edit)$/.test(action ?? '')
      ? { writes: [call.name === 'yarn' ? '~/.yarnrc' : '~/.npmrc'] }
      : {}
  },
  pip,
  cargo: manager({
    reading: 'tree metadata search help version',
    install: ([verb = '']) => /^(?:un)?install$/.test(verb) && 'cargo install',
  }),
  go: manager({ reading: 'version env list doc vet help', install: ([verb]) => verb === 'install' && 'go install' }),
  gem: manager({
    reading: 'list search info env which help',
    install: ([verb = '']) => /^(?:install|uninstall|update)$/.test(verb) && 'gem install',
  }),
  dotnet: manager({
    reading: 'list help',
    install: ([verb, action]) => verb === 'tool' && action === 'install' && 'dotnet tool install',
  }),
  composer: manager({
    reading: 'show outdated why help',
    // Two verbs are looked at because `composer global require x` has `require` in second place.
    install: (verbs) => verbs.slice(0, 2).includes('require') && 'composer require',
  }),
  dpkg: ({ args }) =>
    readArguments(args).has('-i -r -P --install --remove --purge') ? { install: '系统包管理器安装' } : {},
  'apt apt-get dnf yum zypper pacman apk brew choco winget scoop snap'({ args }) {
    // Only the first argument can make it a query, and a query wins over later words: `apt search
    // install` changes nothing, whereas `apt-get -y install x` is found by looking at every
    // argument.
    const isQuery = /^(?:search|show|info|list|-S[si])$/.test(args[0] ?? '')
    const changes = !isQuery && args.some((arg) => SYSTEM_CHANGE_RE.test(arg))
    return changes ? { install: '系统包管理器安装', usesNetwork: true } : {}
  },
}
