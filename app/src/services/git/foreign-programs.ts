// Programs that a repository's own configuration names. A folder may come from anybody, so looking into it must not run
// them. What the user has configured for all repositories stays, and so do the filters of two well-known tools.
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import { fileState } from '../files/file-replace.ts'
import { findGitDir } from './remote-url.ts'

/** Filters of files, and all that runs when git fetches a missing object of a partial clone by itself. */
const PROGRAM_SETTINGS = [
  'filter\\..*\\.(clean|smudge|process)',
  'lfs\\.(extension\\..*\\.(clean|smudge)|customtransfer\\..*\\.path|standalonetransferagent)',
  'core\\.(sshcommand|askpass|gitproxy)',
  '(credential|remote|protocol)\\.(.*\\.)?(helper|uploadpack|vcs|allow)',
  'includeif\\..*\\.path',
]
const NAMES = `^(${PROGRAM_SETTINGS.join('|')})$`
/** They run no program of the repository's. Nothing looser: a name may hold blanks, and then looks like a value. */
const HARMLESS =
  '^filter\\.(lfs|git-crypt[a-z0-9-]*)\\.[a-z]+ "?git-(lfs|crypt)"? (clean|smudge|filter-process)[A-Za-z0-9_ %=.-]*$'
const HARMLESS_LINE = new RegExp(HARMLESS)
const NO_REPOSITORY = { GIT_DIR: '/dev/null' }
/** It would take the command down with a filter that is switched off. */
const isFilter = (name: string) => name.startsWith('filter.')
const requiredOf = (name: string) => name.replace(/\.[a-z]+$/, '.required')
/** What it leads to may count only later: in a copy of the project, on another branch. */
const isConditionalInclude = (name: string) => name.startsWith('includeif.')
/** The files of the repository itself, in git's words. */
const REPOSITORY_SCOPES = ['--local', '--worktree']
const NOT_TO_BE_STOPPED = '仓库的 .git/config 里有无法停用的程序设置，已拒绝在其中运行 git'

export interface WithoutPrograms {
  args: string[]
  env: Record<string, string>
}

const known = new Map<string, { stamp: string; answer: Promise<WithoutPrograms> }>()

/** What to give git so that it runs none of them. */
export function withoutForeignPrograms(root: string, env: NodeJS.ProcessEnv): Promise<WithoutPrograms> {
  const stamp = configStamp(root)
  const before = known.get(root)
  if (stamp && before?.stamp === stamp) return before.answer
  const answer = lookUp(root, env)
  known.set(root, { stamp, answer })
  answer.catch(() => known.delete(root))
  return answer
}

function configStamp(root: string) {
  const gitDir = findGitDir(root)
  return gitDir ? fileState(join(gitDir, 'config')) : ''
}

async function lookUp(root: string, env: NodeJS.ProcessEnv): Promise<WithoutPrograms> {
  const all = await settingsIn(root, env)
  const suspects = all.filter((pair) => !HARMLESS_LINE.test(pair.join(' ')))
  const own = suspects.length ? await settingsIn(root, { ...env, ...NO_REPOSITORY }) : []
  const foreign = suspects.filter(([name, value]) => !own.some((pair) => pair[0] === name && pair[1] === value))
  if (!foreign.length) return { args: [], env: {} }

  const { names = [], includes = [] } = Object.groupBy(new Set(foreign.map(([name]) => name)), (name) =>
    isConditionalInclude(name) ? 'includes' : 'names',
  )
  const ofRepository = includes.length
    ? await Promise.all(REPOSITORY_SCOPES.map((scope) => settingsIn(root, env, scope, '--includes')))
    : []
  if (names.some((name) => name.includes('=')) || ofRepository.flat().some(([name]) => isConditionalInclude(name)))
    throw codedError('GIT_CONFIG_UNSAFE', NOT_TO_BE_STOPPED)
  const settings = names.flatMap((name) => {
    const value = own.findLast((pair) => pair[0] === name)?.[1] ?? ''
    return [`${name}=${value}`, ...(isFilter(name) && !value ? [`${requiredOf(name)}=false`] : [])]
  })
  return { args: settings.flatMap((setting) => ['-c', setting]), env: { GIT_ALLOW_PROTOCOL: '' } }
}

function settingsIn(cwd: string, env: NodeJS.ProcessEnv, ...options: string[]) {
  return new Promise<[string, string][]>((resolve, reject) => {
    execFile(
      'git',
      ['config', ...options, '-z', '--get-regexp', NAMES],
      { cwd, env, windowsHide: true },
      (error, stdout) => {
        const NOTHING_FOUND = 1
        if (error && error.code !== NOTHING_FOUND) return reject(error)
        const records = stdout.split('\0').filter(Boolean)
        resolve(records.map((record) => [record.split('\n', 1)[0]!, record.slice(record.indexOf('\n') + 1)]))
      },
    )
  })
}

const list = `git config --get-regexp ${shellQuoteSingle(NAMES)} 2> /dev/null`
const ownOnly = `GIT_DIR=${NO_REPOSITORY.GIT_DIR}`

/** The same for a shell on a host: afterwards `"$@"` holds the arguments. */
export const WITHOUT_FOREIGN_PROGRAMS = `set --
if programs=$(${list}) && suspects=$(printf '%s\\n' "$programs" | grep -vE ${shellQuoteSingle(HARMLESS)}) &&
  printf '%s\\n' "$suspects" | grep -qvxF "$(${ownOnly} ${list})"; then
  export GIT_ALLOW_PROTOCOL=
  refuse() { echo ${shellQuoteSingle(NOT_TO_BE_STOPPED)} >&2; exit 1; }
  while IFS= read -r name; do
    case $name in
      includeif.*)
        for scope in ${REPOSITORY_SCOPES.join(' ')}; do git config $scope --includes --get "$name" > /dev/null && refuse; done
        continue ;;
      *=*) refuse ;;
    esac
    value=$(${ownOnly} git config --get "$name")
    set -- "$@" -c "$name=$value"
    case $name$value in filter.*.clean|filter.*.smudge|filter.*.process) set -- "$@" -c "\${name%.*}.required=false" ;; esac
  done <<ZOLVAR_NAMES
$(${list.replace('config', 'config --name-only')})
ZOLVAR_NAMES
fi
`
