// Makes up a workspace, a turn in it, who else is at work meanwhile and what the user does afterwards, all from one seed.
// Every line that is written carries a mark of its own, by which it can be found again.
import { dirname } from 'node:path'

/** A tool writes the file anew or adds a line to what it read; everything else is a shell command. */
export type Step = { write: string; line: string; append: boolean } | { command: string }

/** Beside the turn, another conversation and the user are at work in the same files. */
export interface Act {
  who: 'turn' | 'user' | 'other'
  step: Step
  /** It only adds lines, so whoever loses one has to answer for it. */
  isHarmless: boolean
}

/**
 * Plain data throughout, so the player can print it as JSON when a seed fails.
 */
export interface Story {
  isRepository: boolean
  /** The repository begins above the workspace. */
  isInSubfolder: boolean
  setUp: string
  /**
   * One to seven steps; `company` has an entry for each at the same index.
   */
  turn: Step[]
  later: string
  /** The program is killed in the turn, which is closed only when the user takes it back. */
  isKilled: boolean
  restarts: boolean
  /** With each step of the turn; null when it is alone. */
  company: { acts: Act[]; atOnce: boolean }[] | null
  /** While the turn is taken back. */
  meanwhile: Act[]
  /** The other conversation is taken back too. */
  undoesOther: boolean
  /** The user first goes back to before this step of the turn. */
  goesBackTo: number | null
}

/** They have once found a fault, and their stories stay as they were. */
const FOUND_FAULTS = [405, 442, 806, 7244, 920022]

/**
 * Items are picked by index, so adding, removing or reordering entries in these lists changes the
 * stories that fixed seeds tell.
 */
const TRACKED = [
  'a.txt',
  'b.txt',
  'run.sh',
  'key.pem',
  'dos.txt',
  'app/main.js',
  'app/lib/x.js',
  '中 文.txt',
  'local.ini',
]
const UNTRACKED = ['u.txt', 'nul.txt', 'notes/n.txt', 'app/draft.txt', 'photos/1']
/**
 * The first three are covered by the root `.gitignore`, the last by a `.gitignore` inside `.venv`.
 */
const IGNORED = ['.env', 'app/.env', 'build/out.js', '.venv/lib.py']
const LINKS = ['to-a', 'to-env', 'dangling']
/**
 * None of these exist after the set-up; `build/new.js` would land in an ignored folder.
 */
const NEW = ['new.txt', 'made/deep/new.txt', 'app/new.js', 'build/new.js', '.env.bak']
const FILES = [...TRACKED, ...UNTRACKED, ...IGNORED, ...NEW]
const FOLDERS = ['app', 'notes', 'photos', 'build', 'made']

function createDice(seed: number) {
  let state = Math.imul(seed, 0x9e3779b1)
  function next() {
    // `| 0` wraps the sum to 32 bits, so the sequence is the same on each run and never loses
    // precision.
    state = (state + 0x6d2b79f5) | 0
    const mixed = Math.imul(state ^ (state >>> 15), state | 1)
    const again = mixed ^ (mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61))
    // `>>> 0` makes the number unsigned, so the result is at least 0 and below 1.
    return ((again ^ (again >>> 14)) >>> 0) / 2 ** 32
  }
  return {
    chance: (share: number) => next() < share,
    // The list must not be empty: the `!` would hide an undefined item.
    pick: <T>(items: readonly T[]) => items[Math.floor(next() * items.length)]!,
    // Makes 1 to `most` items: with 7 and a draw of 0.5 it is 1 + floor(3.5) = 4. The length is
    // drawn before the first item is made.
    some: <T>(most: number, make: () => T) => Array.from({ length: 1 + Math.floor(next() * most) }, make),
  }
}

/**
 * All choices come from one stream of draws, so a draw added in the middle changes everything
 * after it for every seed. The latest choices are therefore drawn at the end.
 */
export function makeUpStory(seed: number): Story {
  const { chance, pick, some } = createDice(seed)
  const isRepository = chance(0.8)
  // One counter serves all writers, so no number is used twice in a story.
  let marks = 0
  const mark = (who: string) => `<${who}-${marks++}>`
  const put = (who: string, path: string, end = '\\n') =>
    `[ -d '${dirname(path)}' ] || mkdir -p '${dirname(path)}'; printf '${mark(who)}${end}' > '${path}'`
  // Unlike `put`, this makes no folder and fails where the folder is missing.
  const add = (who: string, path: string) => `echo '${mark(who)}' >> '${path}'`
  // The script is built before the dice are thrown, so its marks and draws are used up even when
  // the answer is empty.
  const perhaps = (share: number, script: string) => (chance(share) ? script : '')
  const file = () => pick(FILES)

  const files = [
    ...TRACKED.map((path) => put('user', path, path === 'dos.txt' ? '\\r\\n' : '\\n')),
    'chmod 755 run.sh; chmod 600 key.pem; ln -s a.txt to-a; ln -s .env to-env; ln -s nowhere.txt dangling',
    "printf '.env\\nbuild/\\n' > .gitignore",
  ]
  // Settings for line endings and file modes come before the first `git add`, so they already
  // apply to the first commit. `rival` and `main` each add a last line to `a.txt` and conflict
  // when merged, whereas `feature` starts from `main` and can be fast-forwarded.
  const history = [
    `[ -e .git/info ] || { git init -q -b main --template=; mkdir .git/info; }; printf '[user]\\nname=t\\nemail=t@t\\n[maintenance]\\nauto=no\\n' >> .git/config`,
    perhaps(0.15, 'git config core.autocrlf true'),
    perhaps(0.15, 'git config core.autocrlf input'),
    perhaps(0.15, "echo '* text=auto' > .gitattributes"),
    perhaps(0.15, 'git config core.filemode false'),
    perhaps(
      0.1,
      `git init -q ../lib; (cd ../lib; ${put('user', 'f')}; git add .; git commit -qm lib)
       git -c protocol.file.allow=always submodule add -q ../lib sub`,
    ),
    'git add -A; git commit -qm first',
    `git checkout -qb rival; ${add('user', 'a.txt')}; git commit -qam rival; git checkout -q main`,
    `${add('user', 'a.txt')}; git commit -qam second`,
    `git checkout -qb feature; ${put('user', 'feature.txt')}; git add -A; git commit -qm feature; git checkout -q main`,
    perhaps(0.3, `${add('user', 'b.txt')}; git stash -q`),
    perhaps(0.05, 'git checkout -q --detach'),
    perhaps(0.03, 'git merge -q rival || true'),
  ]
  // Runs after the commits, so new files stay untracked and lines added to tracked ones stay
  // uncommitted.
  const others = [
    ...[...UNTRACKED, ...IGNORED].map((path) => perhaps(0.7, put('user', path, path === 'nul.txt' ? '\\0\\n' : '\\n'))),
    "if [ -d .venv ]; then echo '*' > .venv/.gitignore; fi",
    perhaps(0.08, `mkdir -p photos; for i in $(seq 130); do echo "<user-photo$i>" > photos/$i; done`),
    perhaps(0.05, `{ echo '${mark('user')}'; head -c 4200000 /dev/zero; } > u.txt`),
    ...some(3, () => perhaps(0.5, add('user', pick(TRACKED)))),
  ]
  // Leaves index and disk in disagreement: a staged `b.txt` with perhaps a further line on disk, a
  // file only announced with `add -N`, a deletion not staged, and changes that a flag hides from
  // git.
  const index = [
    perhaps(0.25, `${add('user', 'b.txt')}; git add b.txt; ${perhaps(0.5, add('user', 'b.txt'))}`),
    perhaps(0.15, `${put('user', 'u.txt')}; git add -N u.txt`),
    perhaps(0.1, 'rm app/lib/x.js'),
    perhaps(
      0.25,
      `git update-index --${pick(['assume-unchanged', 'skip-worktree'])} local.ini; ${add('user', 'local.ini')}`,
    ),
  ]

  // Functions rather than strings, so only the chosen command draws dice and uses up marks. Many
  // can fail, for instance on a file that is already gone; the turn goes on regardless.
  const fileCommands = (who: string) => [
    () => put(who, file()),
    () => add(who, file()),
    () => add(who, pick([...LINKS, 'sub/f', ...TRACKED])),
    () => `sed -i '1i ${mark(who)}' '${file()}'`,
    () => `rm '${pick([...FILES, ...LINKS])}'`,
    () => `mv '${file()}' '${file()}'`,
    () => `mv '${file()}' '${pick(NEW)}'`,
    () => `mv ${pick(FOLDERS)} ${pick(['server', 'images'])}`,
    () => `rm -r ${pick(FOLDERS)}`,
    () => ((from) => `cat '${from}' > '${pick(NEW)}' && rm '${from}'`)(file()),
    () => `ln -sfn b.txt '${pick(['u.txt', 'a.txt', 'to-a', 'new.txt'])}'`,
    () => `ln -f b.txt '${pick(['u.txt', 'a.txt'])}'`,
    () => ((folder) => `mv ${folder} moved && ln -s moved ${folder}`)(pick(FOLDERS)),
    () => ((path) => `rm -f '${path}'; ${put(who, `${path}/inner`)}`)(file()),
    () => ((folder) => `rm -rf ${folder}; ${put(who, folder)}`)(pick(FOLDERS)),
    () => `chmod ${pick(['600', '644', '755'])} '${file()}'`,
  ]
  const gitCommands = () => [
    () => 'git add -A',
    () => 'git add -A; git commit -qm turn',
    () => `git add -f ${pick(IGNORED)}; ${perhaps(0.5, 'git commit -qm turn')}`,
    () => `echo '# none' > ${pick(['.gitignore', '.venv/.gitignore'])}; git add -A`,
    () => `echo '${pick(['*.txt', 'made/', 'notes'])}' >> ${pick(['.gitignore', '.git/info/exclude'])}`,
    () => 'git mv app server',
    () => `git rm -q ${pick(['--cached', '-f'])} '${pick(TRACKED)}'`,
    () => `git checkout -q ${pick(['feature', 'rival', '-b mine', '--detach', 'main'])}`,
    () => `git merge -q --no-edit ${pick(['feature', 'rival'])}`,
    () => `git merge -q ${pick(['--squash', '--ff-only'])} feature && git branch -qD feature`,
    () => `git stash ${pick(['-q', '-qu', 'pop -q', 'pop -q'])}`,
    () => pick(['git reset -q --hard', 'git clean -qfd', 'git commit -qa --amend -m again', 'git rebase -q rival']),
    () => pick(['git clone -q . clone', 'git init -q fresh', 'git init -q notes']),
  ]
  // The second stages a line and may then overwrite the file, so that the staged content is no
  // longer on disk.
  const userGitCommands = [
    () => 'git add -A; git commit -qm later',
    () => ((path) => `${add('user', path)}; git add '${path}'; ${perhaps(0.5, put('user', path))}`)(pick(TRACKED)),
    () => 'git checkout -qb later',
  ]

  // Drawn once for the story: without commands, each step of the turn is a tool's write.
  const usesCommands = chance(0.8)
  function step(): Step {
    if (!usesCommands || chance(0.3))
      return { write: pick([...FILES, ...LINKS, 'sub/f']), line: `${mark('turn')}\n`, append: chance(0.5) }
    // In a repository with commands, 30% of steps are writes, 0.7 × 0.45 = 31.5% git commands and
    // the remaining 38.5% file commands.
    return { command: pick(isRepository && chance(0.45) ? gitCommands() : fileCommands('turn'))() }
  }
  const userStep = () => pick(isRepository && chance(0.2) ? userGitCommands : fileCommands('user'))()

  const turn = some(7, step)
  const written = turn.flatMap((step) => ('write' in step ? [step.write] : []))
  const later = [...some(4, userStep), ...written.map((path) => perhaps(0.3, add('user', path)))]
  const alone = { later: chance(0.6) ? later.join('\n') : '', isKilled: chance(0.06), restarts: chance(0.3) }

  const isInSubfolder = isRepository && chance(0.25)
  // In a subfolder `.git/info/exclude` becomes `../.git/info/exclude`. The lookbehind leaves alone
  // a `.git/` that is already part of a longer path.
  const inFolder = (script: string) => (isInSubfolder ? script.replace(/(?<![\w/.-])\.git\//g, '../.git/') : script)
  // The outer repository is made first, so the first part of the history finds `.git/info` and
  // skips its own init. The submodule is dropped, as its `../lib` would lie inside that
  // repository.
  const past = isInSubfolder
    ? ['git init -q -b main --template= ..; mkdir .git/info', ...history.filter((part) => !part.includes('submodule'))]
    : history
  const setUp = isRepository ? [...files, ...past, ...others, ...index] : [...files, ...others]

  const otherUsesCommands = chance(0.5)
  // The file name is built before the mark is taken, so both bear the same number: `user-12.txt`
  // holds `<user-12>`, and no earlier file has that name.
  const usersSave = (who: string) => pick([() => add(who, file()), () => put(who, `${who}-${marks}.txt`)])()
  function act(isHarmless: boolean): Act {
    const who = pick(['user', 'other'] as const)
    // A write may replace the whole file, so it is never harmless, even when a harmless act was
    // asked for.
    if (who === 'other' && !otherUsesCommands)
      return { who, isHarmless: false, step: { write: file(), line: `${mark(who)}\n`, append: chance(0.5) } }
    if (isHarmless) return { who, isHarmless, step: { command: usersSave(who) } }
    const commits = () => pick(['git add -A; git commit -qm own', 'git commit -qam own', 'git add -A'])
    const changes = () => (who === 'user' ? userStep() : pick(fileCommands(who))())
    return { who, isHarmless, step: { command: inFolder(isRepository && chance(0.3) ? commits() : changes()) } }
  }
  const acts = () => some(2, () => act(chance(0.6)))
  const company = chance(0.5) ? turn.map(() => ({ acts: chance(0.7) ? acts() : [], atOnce: chance(0.5) })) : null

  // Consists of added lines and new files, or of the other conversation's tool writes; git
  // commands do not occur here.
  const meanwhile = company && chance(0.5) ? some(3, () => act(true)) : []
  const undoesOther = chance(0.4)

  const isKnown = FOUND_FAULTS.includes(seed)
  // Hard links give one file two names, so a write through one of them can show up under the
  // other.
  const linked = perhaps(0.25, some(2, () => `ln -f '${pick([...written, file()])}' '${file()}' || true`).join('\n'))
  const sparse = perhaps(
    isRepository ? 0.2 : 0,
    `cd "$(git rev-parse --show-toplevel)"; git sparse-checkout set --no-cone '/*' '!${pick(['app/', 'b.txt', 'lib/'])}'`,
  )
  const goesBackTo = !isKnown && chance(0.4) ? pick([...turn.keys()]) : null
  // `sparse` has to stay last, because its `cd` would move all later lines of the script to the
  // top of the repository.
  if (!isKnown) setUp.push(linked, sparse)

  return {
    isRepository,
    isInSubfolder,
    setUp: setUp.map(inFolder).join('\n'),
    turn: turn.map((step) => ('command' in step ? { command: inFolder(step.command) } : step)),
    ...alone,
    company,
    meanwhile,
    undoesOther,
    goesBackTo,
  }
}
