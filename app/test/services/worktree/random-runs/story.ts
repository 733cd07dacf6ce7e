// What workers and a user might do in a checkout, as shell commands. Every text that is written is unlike all others.
import { shellQuoteSingle as quote } from '../../../../src/foundation/workspace/remote-path.ts'
import { seededChoice } from '../../../fixtures/seeds.ts'

/**
 * setUp creates and commits these. The quote, the space, the leading dash and the Chinese names
 * show where a path is not quoted or is taken for an option.
 */
const FILES = ['a.txt', 'manifest.json', 'src/b.ts', 'src/deep/c.ts', "it's here.md", '文档/说明.md', '-dash', 'run.sh']
/**
 * src and a.txt/inner make a file and a folder claim the same path.
 */
const PLACES = [
  ...FILES,
  'new.txt',
  ' lead',
  'src',
  'a.txt/inner',
  'fresh/dir/n.txt',
  'back\\slash',
  'st*r',
  'two\nlines',
]

export function createStoryteller(seed: number) {
  const pick = seededChoice(seed)
  const choose = (count: number) => pick([...Array(count).keys()])
  let texts = 0
  // The leading ./ keeps -dash from being read as an option, and the quotes keep the star and the
  // line break literal.
  const place = () => quote(`./${pick(PLACES)}`)
  // The counter makes each content unique, so its id in judge.ts can't be found by way of another
  // file. path is drawn once, so all three commands meet the same place.
  const write = (path = place()) => `mkdir -p "$(dirname ${path})" && rm -rf ${path} && echo text-${++texts} > ${path}`
  const commit = () => `git add -A && git commit -qm commit-${++texts}`

  const edits = [
    () => write(),
    () => write(),
    () => write(),
    () => `echo text-${++texts} >> ${quote(`./${pick(FILES)}`)}`,
    () => `rm -rf ${place()}`,
    () => `git mv ${place()} moved-${++texts}`,
    () => `chmod +x ${place()}`,
    () => `rm -f a.txt; mkdir a.txt; ${write('a.txt/inner')}`,
    () => `ln -sfT ${pick(['a.txt', 'src', '..', 'nowhere'])} ${pick(['link', 'fresh', 'run.sh'])}`,
    () => `printf '\\0\\377-${++texts}' > blob.bin`,
    () => `${write()}; git add -A`,
    () => `${write()}; ${commit()}`,
    () => `git rm -q --cached ${place()}`,
  ]
  // The tag is numbered once and then read: starting from 10, the parts are commit-11, text-12,
  // commit-13 and side-14, and tag=side-14 follows. The last write edits run.sh after the merge
  // has stopped on it.
  const conflict = () =>
    `${commit()}; git checkout -q --detach && ${write('run.sh')} && ${commit()} && git tag side-${++texts} && ` +
    `git checkout -q - ; tag=side-${texts}; ${write('run.sh')}; ${commit()}; git merge $tag; ${write('run.sh')}`
  const ofWorker = [
    () => `git checkout -q --detach; ${write()}; ${commit()}`,
    () => `${write()}; ${commit()}; git checkout -q --detach HEAD~1`,
    () => `git checkout -q -b own-${++texts}; ${write()}`,
    () => `${write('secret.log')}; git add -f secret.log`,
    conflict,
  ]
  const ofUser = [() => write('secret.log'), conflict]
  const accidents = [
    () => 'rm -f .git',
    () => 'rm -rf "$(git rev-parse --absolute-git-dir)"',
    () => ': > "$(git rev-parse --git-path index.lock)"',
    () => `git init -q inner && ${write('inner/file')} && cd inner && ${commit()}`,
  ]

  /** A step may fail, as it may for a worker; the others run all the same. */
  const some = (count: number, rare: (() => string)[]) =>
    Array.from({ length: count }, () => `(${pick(choose(5) ? edits : rare)()}) > /dev/null 2>&1 || true`).join('\n')

  return {
    choose,
    pick,
    setUp: `git init -q -b main; echo '*.log' > .gitignore; ${FILES.map((file) => write(quote(`./${file}`))).join('; ')}; ${commit()}`,
    // One to five steps, against none to three for the user; about four in five come from edits.
    worker: () => some(1 + choose(5), ofWorker),
    user: () => some(choose(4), ofUser),
    /** Leaves a copy in a state that git itself would not. */
    accident: () => `(${pick(accidents)()}) > /dev/null 2>&1 || true`,
  }
}
