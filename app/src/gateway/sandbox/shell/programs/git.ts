// What git writes: its repository, and the places that a few of its verbs name. Messages and patterns are no paths.
import {
  type Arguments,
  type Call,
  type Deeds,
  ifAny,
  orHere,
  readArguments,
  runsLines,
  within,
  wordSet,
} from './program.ts'

const READING_VERBS = wordSet(
  'status log diff show blame annotate grep shortlog describe whatchanged reflog help version var cherry range-diff ' +
    'ls-files ls-tree ls-remote cat-file rev-parse rev-list name-rev merge-base show-ref show-branch for-each-ref ' +
    'diff-tree diff-files diff-index check-ignore check-attr count-objects fsck verify-commit archive fetch push',
)
const NETWORK_VERBS = wordSet('clone fetch pull push ls-remote')
const VALUED = '-m -b -B -o -c -j --message --branch --origin --depth --output --output-directory --file --reference'

/** Verbs that only show something in some of their forms. */
const ONLY_SHOWS: Record<string, (given: Arguments) => boolean> = {
  branch: listsNames,
  tag: listsNames,
  stash: ({ operands: [action] }) => action === 'list' || action === 'show',
  worktree: ({ operands: [action] }) => action === 'list',
  submodule: ({ operands: [action = 'status'] }) => action === 'status',
  remote: ({ operands: [action = 'get-url'] }) => action === 'get-url' || action === 'show',
  // One operand asks and two set, so `config user.name` counts as a read and `config user.name x`
  // as a change.
  config: ({ operands, has }) =>
    /^(?:get|list)$/.test(operands[0] ?? '') ||
    has('--get --get-all --get-regexp') ||
    (operands.length < 2 && !has('-e --edit --unset --unset-all --remove-section')),
}

function listsNames({ operands, has }: Arguments) {
  return operands.length === 0 || has('-l --list --contains --merged --no-merged --points-at')
}

/** Settings whose value is a command. */
const COMMAND_SETTING_RE =
  /^(?:alias\.|pager\.|core\.(?:pager|editor|sshcommand|fsmonitor|askpass)=|sequence\.editor=|[^=]*\.(?:external|command|cmd|textconv|helper|program|clean|smudge|driver)=)/i

/** What the options of a call have git run, whatever its verb does. */
function commandsIn(args: readonly string[]): string[] {
  const settings = args.filter((arg, at) => args[at - 1] === '-c' && COMMAND_SETTING_RE.test(arg))
  const programs = args.flatMap((arg, at) => {
    const [, option, value] =
      /^(-O|--(?:open-files-in-pager|upload-pack|receive-pack|exec)(?:=|$)|ext::)(.*)$/s.exec(arg) ?? []
    // `--upload-pack=x` carries its value, while `--upload-pack x` leaves it in the next argument.
    // `-O` and `--open-files-in-pager` only take an attached value, so the word behind them is not
    // read as a command.
    return value || (option && /^--(?:up|re|ex)/.test(option) ? (args[at + 1] ?? []) : [])
  })
  return [...settings.map((setting) => setting.replace(/^[^=]*=!?/, '')), ...programs].filter(Boolean)
}

export const git = (call: Call): Deeds => ({ ...deedsOfVerb(call), ...runsLines(commandsIn(call.args)) })

function deedsOfVerb({ args }: Call): Deeds {
  // Reading stops at the verb, which keeps git's own `-C` and `-c` apart from options of the same
  // name behind it.
  const own = readArguments(args, '-C -c --git-dir --work-tree', { endsAtOperand: true })
  const [verb = 'help', ...rest] = own.operands
  // `branch` and `tag` are read without valued options: in `branch -m old new`, `-m` would
  // otherwise swallow `old` as its value.
  const given = readArguments(rest, verb === 'config' ? '-f --file' : verb === 'branch' || verb === 'tag' ? '' : VALUED)
  // Each `-C` counts from the one before: `-C a -C b` gives `./a/b`, and an absolute path starts
  // anew.
  const folder = own.values('-C').slice(-20).reduce(within, '.')
  const usesNetwork = NETWORK_VERBS.has(verb) || (verb === 'remote' && /^(?:show|update|prune)$/.test(rest[0] ?? ''))
  // `-o` is an output only for these two verbs; in `clone -o name` it names the remote.
  const outputs = given.values(/^(?:archive|format-patch)$/.test(verb) ? '-o --output --output-directory' : '--output')
  // `Object.hasOwn` keeps a verb such as `constructor` from finding an inherited function. Without
  // outputs `writes` has to be undefined, because an empty list would say that something changes.
  if (READING_VERBS.has(verb) || (Object.hasOwn(ONLY_SHOWS, verb) && ONLY_SHOWS[verb]!(given)))
    return { folder, usesNetwork, writes: ifAny(outputs), prints: ['.'] }
  const repository = ['.', ...own.values('--git-dir --work-tree')]
  // The spread must come last: a `fills` from `placesNamedBy` replaces the repository, so `clone
  // url dir` fills `dir` and not `.`. Where only `writes` comes back, the repository stays in
  // `fills` beside it.
  return { folder, usesNetwork, fills: [...repository, ...outputs], ...placesNamedBy(verb, given) }
}

function placesNamedBy(verb: string, { operands, has, values }: Arguments): Deeds {
  switch (verb) {
    case 'clone':
    case 'init':
      return { fills: [...orHere(operands.slice(verb === 'clone' ? 1 : 0)), ...values('--separate-git-dir')] }
    case 'worktree':
    case 'bundle':
      // `worktree add p b` writes `p` alone, as `b` is a branch; `worktree move a b` touches both
      // paths.
      return { writes: operands.slice(1, operands[0] === 'move' ? 3 : 2) }
    case 'config':
      // The empty `fills` overrides the repository that `deedsOfVerb` would otherwise report.
      if (has('--global')) return { fills: [], writes: ['~/.gitconfig'] }
      return { writes: has('--system') ? ['/etc/gitconfig'] : values('-f --file') }
    case 'checkout-index':
    case 'apply':
      return { writes: values('--prefix --directory') }
    default:
      return {}
  }
}
