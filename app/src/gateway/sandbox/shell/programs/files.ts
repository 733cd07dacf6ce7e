// The programs that read, write, pack and fetch files.
import { posix } from 'node:path'
import { decodeCharacters, formatText } from '../escapes.ts'
import { SOME_NAME } from '../places.ts'
import { pathsInCode, quotedPathsIn } from './path-tokens.ts'
import {
  type Arguments,
  type Call,
  type Deeds,
  ifAny,
  lastNameOf,
  orHere,
  type Program,
  type ProgramTable,
  readArguments,
  runsLines,
  within,
  wordSet,
} from './program.ts'

/**
 * Options are listed in one text with blanks between them; `readArguments`, `has` and `values`
 * take it in this form.
 */
const TARGET_FOLDER = '-t --target-directory'

/**
 * `valued` names the options that take a value, so that in `touch -d noon f` the word `noon` isn't
 * counted as a file.
 */
const writesOperands =
  (valued = ''): Program =>
  ({ args }) => ({ writes: readArguments(args, valued).operands })

/**
 * Here the same list tells which options take a value and which values are written: `sort -o out
 * in` writes `out`.
 */
const writesOption =
  (options: string): Program =>
  ({ args }) => ({ writes: ifAny(readArguments(args, options).values(options)) })

/**
 * For names that are found at run time: `src` becomes `src/…`, which still tells the folder.
 */
const inside = (folders: string[]) => orHere(folders).map((folder) => `${folder}/${SOME_NAME}`)
/**
 * One letter before the colon is a drive, as in `C:\x`, and a slash before it makes the path a
 * local one, as in `./a:b`.
 */
const isOnOtherHost = (path: string) => /^[^/\\]{2,}:/.test(path)

/** Their arguments are patterns, texts and what is only read. */
const READERS = [
  'cat head tail wc cut tr diff cmp comm nl column tac rev paste less more jq od hexdump strings findstr',
  'stat file du df md5sum sha1sum sha256sum basename man where whereis',
  'ag ack bat ps pgrep tasklist lsof id uname printenv seq expr',
  'test [ [[ true false case sleep wait unset exit return',
].join(' ')

/** They hand on what they read. */
const FILTERS = wordSet('cat head tail cut tr nl tac paste less more bat strings sort uniq sed awk tee')

/** Of the parts that `cut` and `awk` pick it may be any. */
export function filteredBy({ name, args, input, textIn }: Call): string[] {
  if (!FILTERS.has(name)) return []
  // Options and patterns are tried as paths too. If no argument leads to known text, the input
  // counts.
  const read = textIn(args)
  const texts = read.length > 0 ? read : input
  // For `cut`, the text `a=b c` gives `a=b c`, `a`, `b` and `c`.
  return /^(?:cut|awk)$/.test(name) ? texts.flatMap((text) => [text, ...text.split(/[\s:=,;|]+/)]) : texts
}

/**
 * A key may hold several names with blanks between them. `followCommand` uses the result: `prints`
 * goes on to the next command of a pipe or into a redirect, `text` is kept as the content of what
 * is written, and `runs` are followed as commands of their own.
 */
export const FILE_PROGRAMS: ProgramTable = {
  [READERS]: () => ({}),
  echo({ args }) {
    const text = args.filter((arg) => !/^-[neE]+$/.test(arg)).join(' ')
    // The escapes are decoded if the first argument asks for it, as `-e` and `-ne` do. The text
    // has to be right, as another shell or a file may receive it.
    return { prints: [/^-\w*e/.test(args[0] ?? '') ? decodeCharacters(text) : text] }
  },
  // `printf '%s/%s ' a b c d` has two places for four values, so the format is used twice: `a/b
  // c/d `.
  printf: ({ args, spend }) => ({ prints: [formatText(args, spend)] }),
  // Decoded input may hold command lines for a shell further down the pipe, so it is printed as
  // text.
  base64: ({ args, input }) =>
    readArguments(args).has('-d -D --decode')
      ? { prints: input.map((text) => Buffer.from(text, 'base64').toString()) }
      : {},
  'realpath readlink which type': ({ args }) => ({ prints: readArguments(args).operands }),
  // `a/b` becomes `a/b/..`, which leaves the folder to the path rules in `places.ts`.
  dirname: ({ args }) => ({ prints: args.map((path) => `${path}/..`) }),
  'ls dir': ({ args, isOnWindows }) => ({
    prints: inside(readArguments(args).operands.filter((path) => !(isOnWindows && path.startsWith('/')))),
  }),
  'grep egrep fgrep rg'({ name, args, input, textIn }) {
    const { operands, has } = readArguments(args, '-e -f -m -A -B -C -g -t --regexp --glob --type --include --exclude')
    // The first operand is the pattern, unless an option gives the pattern or `--files` asks for
    // names alone.
    const searched = operands.slice(has('-e -f --regexp --files') ? 0 : 1)
    if (searched.length === 0 && input.length > 0) return { prints: input }
    // Output can be file names or matching lines, so both are given. `grep -r x src` prints
    // `src/…` as a name, since the files below aren't known.
    return { prints: [...(name === 'rg' || has('-r -R') ? inside(searched) : searched), ...textIn(searched)] }
  },
  'sort tree iconv': writesOption('-o --output'),
  'uniq xxd': ({ args }) => ({ writes: ifAny(readArguments(args, '-f -s -w -l -c -g').operands.slice(1)) }),

  'kill pkill killall': ({ args }) => ({
    writes: args.some((arg) => /^(?:-0|-l|-L|--list)$/.test(arg)) ? undefined : [],
  }),
  'rm unlink': ({ args }) => ({ removes: readArguments(args).operands }),
  // The input is stored with the files, so a script made by `tee` can be followed when it is run
  // later.
  tee: ({ args, input }) => ({ writes: readArguments(args).operands, text: input }),
  shred: writesOperands('-n -s'),
  touch: writesOperands('-r -d -t --reference --date'),
  truncate: writesOperands('-s -r --size --reference'),
  'chmod chown chgrp mkfifo mknod': writesOperands('--reference'),
  dd: ({ args }) => ({ writes: args.filter((arg) => arg.startsWith('of=')).map((arg) => arg.slice(3)) }),
  mktemp({ args }) {
    const { operands, values } = readArguments(args, '-p')
    // The template is printed as it was written, so `f=$(mktemp /tmp/aXXXXXX)` leaves `$f` with a
    // name in the right folder.
    return { writes: [...operands, ...inside(values('-p --tmpdir'))], prints: operands }
  },
  'split csplit'({ args }) {
    const { operands, values } = readArguments(args, '-a -b -l -n -C -f --prefix --filter')
    // The first operand is the file that is read; what follows may be the prefix of the pieces.
    // `--filter` holds a command line for a shell.
    return { writes: orHere([...operands.slice(1), ...values('-f --prefix')]), ...runsLines(values('--filter')) }
  },
  cp: ({ args, textIn }) => copy(readArguments(args, `${TARGET_FOLDER} -S`), textIn),
  install({ args, textIn }) {
    const given = readArguments(args, `${TARGET_FOLDER} -m -o -g -S`)
    // With `-d` the operands are folders to create, and nothing is copied.
    return given.has('-d --directory') ? { makes: given.operands } : copy(given, textIn)
  },
  mv({ args, textIn }) {
    const { sources, target } = sourcesAndTarget(readArguments(args, `${TARGET_FOLDER} -S`))
    // The sources vanish from their old place, so they count as changed as well. Their known text
    // goes with them to the target.
    return {
      removes: sources,
      writes: [target],
      text: textIn(sources),
      links: sources.map((to) => ({ path: target, to })),
    }
  },
  ln: link,
  'rsync scp'({ name, args }) {
    // The same letter differs between the two: `-P` takes a port for `scp` but no value for
    // `rsync`, where the next word is an operand.
    const valued = name === 'scp' ? '-i -P -o -F -J' : '-e -f --exclude --include --exclude-from --filter --rsh'
    const { operands, has } = readArguments(args, valued)
    // The last operand is the destination. When sources are deleted after the transfer, all
    // operands change.
    const moved = has('--remove-source-files') ? operands : operands.slice(-1)
    return {
      writes: ifAny(moved.filter((path) => !isOnOtherHost(path))),
      usesNetwork: name === 'scp' || operands.some(isOnOtherHost),
    }
  },
  sed,
  'awk gawk mawk'({ args }) {
    const { operands, values } = readArguments(args, '-F -v -f -i')
    const [code = '', ...files] = operands
    if (values('-i').includes('inplace')) return { removes: files }
    // A quoted name is caught if the statement ends behind it: `print > "a.txt"` gives `a.txt`.
    // Otherwise the entry is `undefined`, which marks a name that the code puts together.
    const written = Array.from(
      code.matchAll(/\bprintf?\b(?:[^;}>(|\n]|\([^()]{0,200}\)){0,200}>>?\s*(?:"([^"]*)"(?=\s*(?:[;}\n]|$)))?/g),
      (found) => found[1],
    )
    // Finds the three ways to run a command: `system("a")`, `print | "a"` and `"a" | getline`.
    const run = Array.from(
      code.matchAll(/(?:\bsystem\(|[^|]\|)\s*"([^"]*)"|"([^"]*)"\s*\|&?\s*getline/g),
      (found) => found[1] ?? found[2]!,
    )
    // A name that is put together, as in `print > $1 ".txt"`, or a command.
    const isOpen = written.includes(undefined) || /\bsystem\(/.test(code)
    // Such a name can be built from these: `awk -v out=x '{ print > out }' f` mentions `f` and
    // `x`.
    const named = [...files, ...values('-v').map((value) => value.replace(/^\w+=/, ''))]
    return {
      writes: ifAny(written.filter((path) => path !== undefined)),
      ...(isOpen && {
        fills: ['.'],
        mentions: [...pathsInCode(code), ...quotedPathsIn(code), ...(written.includes(undefined) ? named : [])],
      }),
      ...runsLines(run),
    }
  },
  patch({ args }) {
    const { operands, values } = readArguments(args, '-d -i -o -p -r --directory --input --output')
    const writes = [...operands.slice(0, 1), ...values('-o -r --output')]
    // The diff itself names the files to change, so any place in the folder may be written. With
    // `-d` that folder is the one given.
    return { folder: values('-d --directory').at(-1), fills: ['.'], writes }
  },
  find,

  tar,
  zip({ args }) {
    const { operands, has } = readArguments(args, '-x -i -P')
    // `-m` moves the files into the archive, so they all count. Without it the archive alone is
    // written.
    return { writes: operands.slice(0, has('-m') ? undefined : 1) }
  },
  unzip({ args }) {
    const { has, values } = readArguments(args, '-d -P')
    // These options list, test or print and leave nothing on the disk.
    return has('-l -p -t -v -Z') ? {} : { fills: orHere(values('-d')) }
  },
  '7z 7za'({ args }) {
    const { operands, values } = readArguments(args, '-o')
    const [verb = 'l', archive = ''] = operands
    // Listing and testing write nothing, `e` and `x` unpack into a folder, and other verbs change
    // the archive: `7z a x.7z src` writes `x.7z`.
    return /^[lt]$/.test(verb) ? {} : /^[ex]$/.test(verb) ? { fills: orHere(values('-o')) } : { writes: [archive] }
  },
  'gzip gunzip bzip2 bunzip2 xz unxz zstd'({ args }) {
    const { operands, has, values } = readArguments(args, '-o -S')
    // `gzip a` replaces `a` by `a.gz`, so the operand counts as removed.
    return has('-c -l -t --stdout --list --test') ? {} : { removes: ifAny(operands), writes: ifAny(values('-o')) }
  },

  curl({ args }) {
    // The values of these are files that get written. The list serves twice: to pair options with
    // their values and to collect those.
    const files =
      '-o --output -D --dump-header -c --cookie-jar --trace --trace-ascii --stderr --etag-save --hsts --alt-svc --libcurl'
    const { has, values } = readArguments(args, `${files} --output-dir -X -H -d -F -u -A -b -e -w -x -T -m -K -r -C`)
    const [folder = '.'] = values('--output-dir')
    // The name comes from the address, so the folder is all that is known. `--output-dir d -O`
    // fills `.` as seen from `d`.
    const fills = has('-O --remote-name --remote-name-all') ? ['.'] : undefined
    return { folder, writes: ifAny(values(files)), fills, usesNetwork: true }
  },
  wget({ args }) {
    const [document, log, prefix] = ['-O --output-document', '-o -a --output-file', '-P --directory-prefix']
    const { has, values } = readArguments(args, `${document} ${log} ${prefix} -U -e -i -t -T`)
    // Unlike `curl`, it saves into a folder unless told otherwise.
    const fills = has(`${document} --spider --version`) ? undefined : orHere(values(prefix))
    return { writes: ifAny(values(`${document} ${log}`)), fills, usesNetwork: true }
  },
  'ssh-keygen': writesOption('-f'),
  // `ffmpeg -i a.mp4 b.gif` writes `b.gif`; in `ffmpeg -i a.mp4` the last word is the input, so
  // nothing is written.
  ffmpeg: ({ args }) => ({
    writes: ifAny(args.slice(-1).filter((last) => !last.startsWith('-') && args.at(-2) !== '-i')),
  }),
}

function sourcesAndTarget({ operands, values }: Arguments) {
  const [folder] = values(TARGET_FOLDER)
  // With `-t` all operands are sources; without it the last one is the target.
  if (folder !== undefined) return { sources: operands, target: `${folder}/` }
  return { sources: operands.slice(0, -1), target: operands.at(-1) ?? '' }
}

function copy(given: Arguments, textIn: Call['textIn']): Deeds {
  const { sources, target } = sourcesAndTarget(given)
  // Whether the target is a folder can't be told from the line, so `cp a/x b` counts both `b` and
  // `b/x`, and both get the text.
  const overwrites = sources.map((source) => `${target}/${lastNameOf(source)}`)
  return { writes: [target], overwrites, text: textIn(sources) }
}

function link({ args }: Call): Deeds {
  const given = readArguments(args, `${TARGET_FOLDER} -S`)
  // `ln -s a/b` puts the link into the working folder. The added `.` becomes the target and has to
  // be there before the operands are split; of the paths `.` and `./b` the filter below keeps
  // `./b`.
  if (given.operands.length === 1 && !given.has(TARGET_FOLDER)) given.operands.push('.')
  const { sources, target } = sourcesAndTarget(given)
  const links = sources.flatMap((source) =>
    [target, `${target}/${lastNameOf(source)}`]
      .filter((path) => !/(?:^|\/)\.{0,2}$/.test(path))
      // A symbolic link is read from the folder that it lies in.
      .map((path) => ({ path, to: given.has('-s --symbolic') ? within(posix.dirname(path), source) : source })),
  )
  // With `-n` or `-T` the target is itself the name to replace, even if it is a link to a folder.
  return { [given.has('-n -T') ? 'removes' : 'writes']: [target], links }
}

function sed({ args }: Call): Deeds {
  // What is glued to `-i` is the ending of the copy.
  const plain = args.map((arg) => arg.replace(/^(-[nrsuzE]*i).+/s, '$1'))
  const { operands, has, values } = readArguments(plain, '-e -f -l --expression --file')
  // Without an option for it the script is the first operand. `splice` takes it out, so that
  // `operands` holds files from here on.
  const scripts = has('-e -f --expression --file') ? values('-e --expression') : operands.splice(0, 1)
  // `s/a/b/w out` writes `out`.
  const writes = ifAny(scripts.flatMap((script) => /(?:^|[/\d$;]g? ?)w +(\S+)$/m.exec(script)?.[1] ?? []))
  // `1e date` runs `date`.
  const run = scripts.flatMap((script) => /(?:^|[/\d$;{]) *e +(\S.*)$/m.exec(script)?.[1] ?? [])
  // The flag `e` runs what the line has become.
  if (scripts.some((script) => /(?:^|[\s;{/\d$])s([^\w\s]).{0,999}\1[gpIim\d]*e[gpIim\d]*\s*(?:[;}]|$)/m.test(script)))
    return { fills: ['.'], mentions: scripts.flatMap(quotedPathsIn) }
  if (!has('-i --in-place')) return { writes, ...runsLines(run) }
  // BSD wants an ending behind `-i`, if only an empty one.
  const files = scripts[0] === '' ? operands.slice(1) : operands
  // Editing in place puts a new file under the old name, so a link there is replaced. With
  // `--follow-symlinks` the file behind the link is written instead.
  return has('--follow-symlinks') ? { writes: files } : { removes: files, writes }
}

function find({ args }: Call): Deeds {
  const rest = args.slice(args.findIndex((arg) => !/^-[HLP]$/.test(arg)))
  // Start folders stand before the first test or bracket: in `find src -name x` that is `src`, and
  // what is found is `src/…`.
  const firstTest = rest.findIndex((arg) => /^[-(!]/.test(arg))
  const starts = orHere(firstTest < 0 ? rest : rest.slice(0, firstTest))
  const found = inside(starts)
  const commands: string[][] = []
  let open: string[] | null = null
  // `open` is the same array as the last entry of `commands`, so the words up to `;` or `+` land
  // in that command.
  for (const arg of rest)
    if (/^-(?:exec|ok)(?:dir)?$/.test(arg)) commands.push((open = []))
    else if (arg === ';' || arg === '+') open = null
    else open?.push(arg)
  const deleted = rest.length < args.length ? found : starts // with -H and -L a link that it starts at is followed
  // `find src -exec rm {} ;` runs `rm src/…`. At most 20 places are filled in for each command,
  // which bounds the work when there are many start folders.
  return {
    removes: rest.includes('-delete') ? deleted : undefined,
    writes: ifAny(rest.filter((_, at) => /^-f(?:print[0f]?|ls)$/.test(rest[at - 1] ?? ''))),
    runs: commands.flatMap((words) =>
      found.slice(0, 20).map((path) => words.map((word) => word.replaceAll('{}', path))),
    ),
    prints: found,
  }
}

function tar({ args: [first = '', ...rest] }: Call): Deeds {
  // In the old form the letters come first, and their values after them in the same order.
  const letters = /^[a-z]{1,12}$/i.test(first) ? [...first] : null
  // `tar xfC a.tar out` becomes `-x -f a.tar -C out`. The values are taken out of `rest`, so it
  // must happen before `rest` is read as operands below.
  const options = letters?.flatMap((letter) => [`-${letter}`, ...('fCTX'.includes(letter) ? rest.splice(0, 1) : [])])
  const programs = '-I --use-compress-program --to-command --info-script'
  const valued = `-f -C -T -X --file --directory --exclude --checkpoint-action ${programs}`
  const { operands, has, values } = readArguments([...(options ?? [first]), ...rest], valued)
  const folders = orHere(values('-C --directory'))
  const actions = values('--checkpoint-action').filter((action) => action.startsWith('exec='))
  // Of the checkpoint actions those with `exec=` hold a command line, which starts after these
  // five characters.
  const run = runsLines([...values(programs), ...actions.map((action) => action.slice(5))])
  // Unpacking to the standard output leaves no files, but the programs named by options still run.
  if (has('-x --extract --get')) return has('-O --to-stdout') ? run : { fills: folders, ...run }
  if (!has('-c -r -u -A --create --append --update --delete')) return run
  // Names to pack are relative to the folder of `-C`, so the removed ones are too: `-C d` with `a`
  // removes `a` in `d`.
  const removes = has('--remove-files') ? operands.map((path) => within(folders[0]!, path)) : undefined
  return { writes: ifAny(values('-f --file')), removes, ...run }
}
