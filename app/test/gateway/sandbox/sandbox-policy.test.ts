/*
 * Pins down what the sandbox policy decides for shell commands, file writes and computer actions,
 * as tables of input and expected decision. Shell text is read for the places it would write to;
 * each is resolved against the folder in force at that point and compared with the workspace
 * roots, and the mode then settles between allow, ask and deny. Nothing here runs a command or
 * touches a disk, so the paths need not exist. The last test turns a decision into the error the
 * model gets.
 */
import { expect, test } from 'vitest'
import {
  decideFsWrite,
  decideOsControlAction,
  decideShellCommand,
  normalizeSandboxMode,
  type SandboxContext,
  sandboxErrorFor,
} from '../../../src/gateway/sandbox/sandbox-policy.ts'
import { isUnder } from '../../../src/gateway/sandbox/shell/places.ts'
import { OFFICE_SCRIPT, officeCommand } from '../../../src/services/office/command.ts'

/**
 * The home lies outside the workspace root, so a write to a ~ path has to ask; only the internal
 * root within it is exempt. The folder a command starts in is the root itself, which makes '../x'
 * come out as /work/x.
 */
const context: SandboxContext = {
  mode: 'workspace-write',
  workspaceRoots: ['/work/app'],
  internalRoots: ['/home/u/.config/zolvar'],
  cwd: '/work/app',
  homeDir: '/home/u',
}

// Rows list only the fields that matter, as toMatchObject ignores the rest. The folder is followed
// through the line: 'cd .. && rm x' asks for /work/x, while 'cd app && make && cd .. && rm x' ends
// where it began and runs. A path with a closing slash is a folder that is written into, as in 'cp
// a.txt ..'. Where no place can be named, the detail is the command itself; for a denial it is the
// pattern that matched, and denial holds even under full access.
test.each([
  ['ls -la', 'read-only', { action: 'allow', category: 'read', reason: '只读命令，直接放行。' }],
  ['curl https://host/', 'read-only', { action: 'ask', category: 'network', detail: 'curl https://host/' }],
  ['echo hi > out.txt', 'read-only', { action: 'ask', category: 'write', path: '', detail: 'echo hi > out.txt' }],
  ['grep "/api/users" src 2>/dev/null', 'read-only', { action: 'allow', category: 'read' }],
  ['rm src/a', 'read-only', { action: 'ask', path: '/work/app/src/a', detail: 'src/a' }],
  ['echo hi > out.txt', 'workspace-write', { action: 'allow', category: 'write' }],
  ['npm install', 'workspace-write', { action: 'allow', category: 'write' }],
  ['echo x > /dev/null 2>/dev/null', 'workspace-write', { action: 'allow', category: 'read' }],
  ['git pull', 'workspace-write', { action: 'allow', category: 'write' }],
  ['curl https://host/x', 'workspace-write', { action: 'allow', category: 'read' }],
  ['echo hi > ~/x.txt', 'workspace-write', { action: 'ask', path: '/home/u/x.txt' }],
  ['cp a.txt ../other/x', 'workspace-write', { action: 'ask', path: '/work/other/x', detail: '/work/other/x' }],
  ['dd if=/dev/zero of=/srv/disk', 'workspace-write', { action: 'ask', path: '/srv/disk' }],
  [`node -e "fs.rmSync('/srv/x')"`, 'workspace-write', { action: 'ask', path: '/srv/x' }],
  ['"/opt/my node/node" -e "1"', 'workspace-write', { action: 'allow' }],
  ['echo hi>/etc/hosts', 'workspace-write', { action: 'ask', path: '/etc/hosts' }],
  ['make 2>../log/x', 'workspace-write', { action: 'ask', path: '/work/log/x' }],
  ['echo hi >"../x"', 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['rm -r /opt && printf "\\n"', 'workspace-write', { action: 'ask', path: '/opt' }],
  ['cd .. && rm x', 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['cd app && make && cd .. && rm x', 'workspace-write', { action: 'allow' }],
  ['cd a/b && make && cd ../.. && rm x', 'workspace-write', { action: 'allow' }],
  ['cd ../b && rm x', 'workspace-write', { action: 'ask', path: '/work/b/x', detail: '/work/b/x' }],
  ['cd ../b && make', 'workspace-write', { action: 'ask', path: '/work/b/' }],
  ['(cd app; make); cd ..; rm x', 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['bash -c "cd .. && rm x"', 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['bash -lc "rm -rf ~/x"', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['curl -fsSLo ~/x https://host/x', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['cp a.txt ..', 'workspace-write', { action: 'ask', path: '/work/' }],
  ['cp a.txt ~', 'workspace-write', { action: 'ask', path: '/home/u/' }],
  ['rm "$HOME/x"', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['make PREFIX=$HOME/x', 'workspace-write', { action: 'ask', path: '/home/u/x' }],
  ['dd if=a of=../x', 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['rm ~ann/x', 'workspace-write', { action: 'ask', path: '~ann/x' }],
  ['ls;rm ../x;ls', 'workspace-write', { action: 'ask', path: '/work/x', detail: '/work/x' }],
  ['/bin/rm ../x', 'workspace-write', { action: 'ask' }],
  [`rm -r \${PWD%/*}/x`, 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['test -f ../x && rm $_', 'workspace-write', { action: 'ask', path: '/work/x' }],
  [`python3 -c 'os.system("rm ../x")'`, 'workspace-write', { action: 'ask', path: '/work/x' }],
  ['rm -r $PWD/build $(pwd)/out ./a=1/b', 'workspace-write', { action: 'allow' }],
  ['git diff main..dev > x && cd src && touch y', 'workspace-write', { action: 'allow' }],
  ['robocopy src dist /E', 'workspace-write', { action: 'allow' }],
  ['copy C:\\ x', 'workspace-write', { action: 'allow' }],
  ['cp x .git/hooks/pre-push', 'workspace-write', { action: 'ask' }],
  [
    'npm i -g typescript',
    'workspace-write',
    {
      action: 'ask',
      detail: 'npm i -g typescript',
      reason: '这条命令会装到工作区之外（npm/pnpm/yarn 全局安装）；当前档位「工作区内可写（默认）」需要你同意一次。',
    },
  ],
  ['rm -rf /', 'danger-full-access', { action: 'deny', category: 'dangerous', detail: '/\\brm\\s+-rf\\s+\\/\\s*$/i' }],
  ['mvn clean install', 'danger-full-access', { action: 'allow', category: 'write' }],
  ['git fetch', 'danger-full-access', { action: 'allow', category: 'network' }],
] as const)('command %s in %s', (command, mode, decision) => {
  // The mode is checked in each row too, so a decision has to report the mode it was made under.
  expect(decideShellCommand(command, { ...context, mode })).toMatchObject({ mode, ...decision })
})

test('an unknown home leaves a ~ path outside every root; missing arguments ask or allow, but never throw', () => {
  // Without a home the ~ can not be resolved. The path is then kept as written, which lies in no
  // root and so leads to a question instead of a silent write.
  const noHome = { ...context, homeDir: '' }
  expect(decideShellCommand('echo hi > ~/x.txt', noHome)).toMatchObject({ action: 'ask', path: '~/x.txt' })
  // With no context at all the mode is workspace-write, and no command means nothing to write.
  expect(decideShellCommand(undefined)).toMatchObject({ action: 'allow', mode: 'workspace-write' })
  // An install is remembered without a directory.
  expect(decideShellCommand('npm i -g typescript', context)).not.toHaveProperty('path')
  expect(normalizeSandboxMode(' Read-Only ')).toBe('read-only')
})

test('remote paths follow POSIX rules and case counts', () => {
  // No mode is given, so the default applies, as the reason texts below confirm. /tmp is a second
  // root and is allowed like the first.
  const remote: SandboxContext = { workspaceRoots: ['/srv/app', '/tmp'], cwd: '/srv/app', remote: true }
  const decide = (target: string) => decideShellCommand(`touch ${target}`, remote)
  // /srv/App and /srv/app are two folders on a POSIX host. Ignoring case here would let a command
  // write outside the workspace without a question.
  expect(decide('/srv/App/x')).toMatchObject({
    action: 'ask',
    path: '/srv/App/x',
    reason: '这条命令会写远端工作区之外的路径；当前档位「工作区内可写（默认）」需要你同意一次。',
  })
  expect(decide('./x')).toMatchObject({ action: 'allow', reason: '写操作落在远端工作区内，直接放行。' })
  expect(decide('/tmp/y').action).toBe('allow')
  // The check for a direct file write has to follow the same rule of case as the one for commands.
  expect(decideFsWrite('/srv/APP/x', remote).action).toBe('ask')
})

/** What the user is asked about; nothing when the command just runs. */
function placesAskedAbout(command: string, where: SandboxContext) {
  // A decision may come without paths; the empty list then joins to nothing and the detail is
  // used. A denial would also return text, so an empty result proves that the command was allowed.
  const { action, paths = [], detail } = decideShellCommand(command, where)
  return action === 'allow' ? '' : paths.join(' ') || detail
}

// The expected text lists the places outside the workspace, parted by spaces. A closing '/' means
// something is written into that folder, '/.' the folder itself being made, and '/…' names below
// it that can not be known beforehand. A path with an unknown variable stays as written, such as
// $BUILD/x. Where a step may or may not run, both outcomes count: after 'test -d sub && cd sub'
// the folder may still be the old one, so '../x' asks for /work/x. A cd in a subshell or a pipe
// does not move the line that follows.
test.each([
  // A pattern, a message, a document's body and what is only read are no targets.
  ['cd build && cmake ..', ''],
  ['cd sub && cp ../a.txt .', ''],
  ["sed -i '/foo/d' a", ''],
  ['grep "/api/users" src 2>/dev/null > hits', ''],
  ['git commit -m "add /health" -m /ready', ''],
  [`git commit -m "$(cat <<'EOF'\nAdd /health (it's new)\nEOF\n)"`, ''],
  ['cat > a.js <<EOF\n// half\nx = 4 / 2 > /etc/x\nshutdown = True\nEOF', ''],
  ['python3 - <<EOF\nprint(4 / 2, 4 // 2)\nEOF', ''],
  ['cd sub && make && cd - && rm x', ''],
  ['cp /etc/hosts ~/.bashrc . && cd /etc && cat hosts > "$OLDPWD/x"', ''],
  ['pytest -k /health && gcc -I/usr/include a.c -o a', ''],
  ['pushd /etc; ls; popd; rm x', ''],
  ['for d in a b; do (cd $d && rm ../x); done', ''],
  ['mkdir -p b && cd b; make; cd ..; rm x # or ../x', ''],
  // Options, glued and long.
  ['tar -C/x -xf a.tar', '/x/'],
  ['tar xf /a.tar --directory=/x', '/x/'],
  ['tar cfC ../a.tar /etc .', '/work/a.tar'],
  ['curl -o/x https://host/', '/x'],
  ['curl -O --output-dir ../x/y https://host/a', '/work/x/y/'],
  ['cp --target-directory=/x a', '/x/'],
  ['make -C/x', '/x/'],
  ['git clone . ../copy', '/work/copy/'],
  ['git worktree add -b topic ../wt', '/work/wt'],
  // A folder that is made, not the one around it; also where it is named again.
  ['mkdir -pm 700 ~/b/ && cp a ~/b', '/home/u/b/.'],
  ['install -d ~/b/c; cp a ~/b; touch ~/b/c/ ~/bc; rm -r ~/b', '/home/u/b/c/. /home/u/b/./ /home/u/b/c/ /home/u/bc'],
  ['git config --global user.name x', '/home/u/.gitconfig'],
  ['git -C .. clean -fd', '/work/'],
  ['GIT_DIR=/x git commit', '/x'],
  // The folder as it changes.
  ['(cd sub && make); rm ../x', '/work/x'],
  ['pushd sub; popd; rm ../x', '/work/x'],
  ['cd sub; cd -; rm ../x', '/work/x'],
  ['cd sub | cat; rm ../x', '/work/x'],
  ['test -d sub && cd sub; rm ../x', '/work/x'],
  ['if test -d sub; then cd sub; fi; rm ../x', '/work/x'],
  ['if test -d sub; then cd sub; rm ../x; cd ..; fi; rm x', ''],
  ['cd; rm x', '/home/u/x'],
  // Paths that come by a detour.
  ['d=..; rm "$d/x"', '/work/x'],
  ['for f in a ../b; do rm $f; done', '/work/b'],
  ['clean() { rm "$1"; }; clean a; clean ../b', '/work/b'],
  ['rm -r "$BUILD/x"', '$BUILD/x'],
  ['rm {a,$HOME/b} .\\./c', '/home/u/b /work/c'],
  ['find .. -name x | sort | xargs rm', '/work/…'],
  [`find /x -exec sh -c 'rm "$1"' _ {} \\;`, '/x/…'],
  ['echo "rm ../x" | sh', '/work/x'],
  ['cat > a <<EOF\n$(rm ../x)\nEOF\nrm ../y', '/work/x /work/y'],
  ['ln -s /etc l && touch l/x', '/etc/x'],
  [`${'('.repeat(40)}ls`, `…${'('.repeat(40)}ls`],
  // What only bash knows.
  [`x=a/c; touch \${x/a/../b} \${x:1}`, '/work/b/c /c'],
  [`touch \${PWD/app/lib}/x`, '/work/lib/x'],
  [`for f in src/*.js; do cp $f \${f/src/lib}; done; touch \${f//[^a-z]/-}`, ''],
  ['x=..; x+=/a; declare -n y=x; touch $y', '/work/a'],
  [`a=(b ../c); a+=(d); touch "\${a[@]}"`, '/work/c'],
  [`declare -A a=([b]=c); a["d"]=e; for k in "\${!a[@]}"; do echo \${a[$k]} > $k; done`, ''],
  ['while IFS=: read -r a b; do cp $a $b; done < <(printf "a:b\\n"; echo a:../c)', '/work/c'],
  [`. <(echo touch ../a); x=1; touch \${x:+../b} $"../c"`, '/work/a /work/b /work/c'],
  [
    `p=src:../a; a="b ../c"; touch \${p#*:} \${PWD%"/app"}/b; for f in $a $(echo d ../d); do rm $f; done`,
    '/work/a /work/b /work/c /work/d',
  ],
  ['set -- a ../b; shift; for f; do touch $f; done', '/work/b'],
  [`x=ab/../../c.d; touch \${x:1:9} "\${x:99:1}"`, '/work/c'],
  ['IFS=:; x=a:../b; touch $x; read -r c d <<< "e:../f"; touch $d', '/work/b /work/f'],
  ['x="a ../b"; y=$x; touch $y.c; z=; $z touch ../d', '/work/b.c /work/d'],
  [`printf 'a\\n../%s\\n' b c | xargs touch; $(which rm) ../d`, '/work/b /work/c /work/d'],
  ['base64 -d <<< dG91Y2ggLi4veA== | sh', '/work/x'],
  ['run() { local c="$*"; $c; }; log() { echo "$1"; }; f() { log a; run rm "$1"; }; f ../b', '/work/b'],
  ["alias t='touch '; t ../a; case $(touch ../b) in *) ;; esac; trap -- 'rm ../c' EXIT", '/work/a /work/b /work/c'],
  ['ls() { command ls "$@"; }; walk() { for f in $1/*; do walk $f; done; }; ls; walk . > a', ''],
  [
    'while IFS== read -r k v; do export "$k"="$v"; done <<< d=../a; touch $d; xargs -d, rm <<< b,../c',
    '/work/a /work/c',
  ],
  [`read -r -d '' s <<'E'\ncd ..\ntouch a\nE\nbash -c "$s"`, '/work/a'],
  ['while read -r a b; do cp $b $a; done <<< "a /etc/hosts"', ''],
  ['while read -r d; do mkdir "$d/x"; done <<E\na\nb\nE', ''],
  // What the line itself has written is known when it is read again, or run.
  ['xargs -a <(echo ../a) touch; echo ../b > l; touch $(< l) "$(cat l)/c"', '/work/a /work/b /work/b/c'],
  ['echo ../a | tee l; mapfile -t m < l; rm "$m"; while read -r f; do touch "$f/b"; done < l', '/work/a /work/a/b'],
  [
    `echo 'cd ..' > s; echo 'touch \${1:-a}' >> s; bash s b; sh < s; . ./s c; touch d`,
    '/work/b /work/a /work/c /work/d',
  ],
  [`cat > s/a <<'E'\n#!/usr/bin/env bash\ncd "$(dirname "$0")/../.."\ntouch a\nE\nmv s/a s/b; s/b`, '/work/a'],
  ["echo 'touch ../a' > e; BASH_ENV=e bash -c ls", '/work/a'],
  [`python3 <(echo "open('../a', 'w')"); echo "fs.rmSync('../b')" > b.js; node b.js`, '/work/a /work/b'],
  [`cat > a.py <<'E'\nopen('/etc/hosts').read(); open('a', 'w').write('/etc/x')\nE\npython3 a.py`, ''],
  [`cat > s <<'E'\ncd "$(dirname "\${BASH_SOURCE[0]}")"; mkdir "\${1:-a}" "$X/b"; cp /etc/hosts .\nE\nbash s`, ''],
  ['. venv/bin/activate && pip install x; bash scripts/a.sh; xargs -a l touch; touch $(cat VERSION) $(< VERSION)', ''],
  // The command for documents reads its sources.
  [`${officeCommand()} --input ~/a.docx --input=/x.pdf`, ''],
  [`${officeCommand()} ~/b.docx --input ~/a.docx`, '/home/u/b.docx'],
  [`${officeCommand()} --input ~/a.pdf --images ~/pages`, '/home/u/pages/'],
  [`${officeCommand()} --input ~/a.csv --calc "=SUMIFS(D:D,A:A,'<>*计',C:C,'>/x')" --calc "=B2"`, ''],
])('asked about for %s: %s', (command, places) => {
  // The whole string is compared, so a place too many fails as surely as one too few, and the
  // order counts. One row traced: x is ab/../../c.d, nine characters from index 1 give b/../../c,
  // and from /work/app that is /work/c; the slice at 99 is empty and adds no place.
  expect(placesAskedAbout(command, context)).toBe(places)
})

// The folder is now the home, outside every root. 'git clean', 'git reset --hard' and 'find .
// -delete' name no other place, so the current folder is itself the target. The last row writes
// back into the workspace by a full path and needs no question.
test.each([
  ['git clean -fdx', '/home/u/'],
  ['git reset --hard', '/home/u/'],
  ['find . -delete', '/home/u/'],
  ['rm -rf other-project', '/home/u/other-project'],
  ['git status; ls > /work/app/list', ''],
])('asked about for %s in the home folder: %s', (command, places) => {
  // A home outside the roots must be treated alike on this machine and on a remote host.
  for (const remote of [false, true])
    expect(placesAskedAbout(command, { ...context, cwd: '/home/u', remote })).toBe(places)
})

// These rows follow cmd rules, which differ from the shell above. A caret escapes: 'd^el' is still
// del, but '^>' is plain text and writes nothing. A single quote does not quote, so the del
// between two of them counts. A bare cd only prints the folder, where in bash it goes home.
// '%userprofile%' is known from homeDir, while an unknown variable such as %APPDATA% stays in the
// path. Switches like /F or /nologo must not be taken for paths. With the document script, --input
// is only read; with another script the same kind of path is a target.
test.each([
  ['@del ..\\x', 'C:\\work\\x'],
  ['d^el ..\\x', 'C:\\work\\x'],
  ['del .^.\\x', 'C:\\work\\x'],
  ['del/q a,"..\\x y"', 'C:\\work\\x y'],
  ['echo a> %APPDATA%\\x', '%APPDATA%\\x'],
  ['echo a> %userprofile%\\x', 'C:\\Users\\u\\x'],
  ['set "d=.." & del !d!\\x', 'C:\\work\\x'],
  ['cd.. & del x', 'C:\\work\\x'],
  ['cd\\ && del x', 'C:\\x'],
  ['D: & del x', 'D:\\x'],
  ['(cd ..) & del x', 'C:\\work\\x'],
  ["echo it's & del ..\\x & echo '", 'C:\\work\\x'],
  ['if not "a"=="b" (echo a) else (del ..\\x)', 'C:\\work\\x'],
  ['for %f in (a ..\\x) do @del %f', 'C:\\work\\x'],
  ['start "a title" /b cmd /c "del ..\\x"', 'C:\\work\\x'],
  ['powershell -NoProfile -Command "Set-Content -Value /a -Path $env:USERPROFILE\\x"', 'C:\\Users\\u\\x'],
  ['powershell "gci .. | % { Remove-Item $_ }"', 'C:\\work\\'],
  ['cd /d c:\\WORK\\app\\sub && del x 2>nul', ''],
  ['taskkill /PID 12 /F', ''],
  ['xcopy C:\\lib lib /E /EXCLUDE:list & msbuild /p:Configuration=Release /nologo', ''],
  ['echo a ^> ..\\x & rem del ..\\x', ''],
  ['cd & md %CD%\\out', ''],
  ['md ..\\x & copy a ..\\x', 'C:\\work\\x\\.'],
  ['"C:\\a b\\zolvaragent.exe" x.mjs C:\\x', 'C:\\x'],
  [`"C:\\a b\\zolvaragent.exe" "${OFFICE_SCRIPT}" C:\\x.pdf --input D:\\y.docx`, 'C:\\x.pdf'],
  [`"C:\\a b\\zolvaragent.exe" "${OFFICE_SCRIPT}" --input D:\\y.csv --calc "=SUMIFS(D:D,A:A,'<>\\x')"`, ''],
])('asked about on Windows for %s: %s', (command, places) => {
  // No cwd is given, so relative paths start at the workspace root and '..\x' becomes C:\work\x.
  const windows = { workspaceRoots: ['C:\\work\\app'], homeDir: 'C:\\Users\\u' }
  expect(placesAskedAbout(command, windows)).toBe(places)
  // Read-only has to ask for these commands from a deeper folder as well. From sub, '..\x' is
  // C:\work\app\x and thus inside the workspace, but this mode does not let that pass.
  if (places)
    expect(decideShellCommand(command, { ...windows, cwd: 'C:\\work\\app\\sub', mode: 'read-only' }).action).toBe('ask')
})

// The internal root may be written even in read-only mode. Being in the workspace is not enough
// for files that steer git, such as hooks, a module's config or commondir: writing them can make a
// later git command run something. They ask also when the folder is a bare repository or has
// another name, while src/config and .git/info/exclude pass. /work/app2 only begins like the root
// and is not in it.
test.each([
  ['/home/u/.config/zolvar/x', 'read-only', { action: 'allow' }],
  ['/work/app/x', 'read-only', { action: 'ask', reason: '当前档位「只读」不写文件。', detail: '/work/app/x' }],
  ['/work/app/x', 'workspace-write', { action: 'allow', reason: '写入落在工作区内，直接放行。' }],
  ['/work/app2/x', 'workspace-write', { action: 'ask' }],
  ['/work/app/.git/hooks/pre-commit', 'workspace-write', { action: 'ask', reason: expect.stringContaining('git') }],
  ['/work/app/.git/modules/lib/config', 'workspace-write', { action: 'ask' }],
  ['/work/app/.git/commondir', 'workspace-write', { action: 'ask' }],
  ['/work/app/.husky/pre-commit', 'workspace-write', { action: 'ask' }],
  ['/work/app/lib/.git', 'workspace-write', { action: 'ask' }],
  ['/work/app/bare/HEAD', 'workspace-write', { action: 'ask' }],
  ['/work/app/fixture.git/config', 'workspace-write', { action: 'ask' }],
  ['/work/app/src/config', 'workspace-write', { action: 'allow' }],
  ['/work/app/.git/info/exclude', 'workspace-write', { action: 'allow' }],
  ['', 'workspace-write', { action: 'ask' }],
  ['/etc/hosts', 'danger-full-access', { action: 'allow' }],
] as const)('file write %s in %s', (target, mode, decision) => {
  // The category is write in every row, also where the write is allowed.
  expect(decideFsWrite(target, { ...context, mode })).toMatchObject({ category: 'write', ...decision })
})

test('containment ignores separators at the end, and case only when told to', () => {
  // The third argument switches case off for the comparison; the calls below leave it out, and
  // then /srv/App and /srv/app differ.
  expect(isUnder('C:\\Work\\X\\a.txt', 'c:\\work\\x\\', true)).toBe(true)
  // A folder counts as being under itself, however many separators close either path.
  expect(isUnder('/srv/app/', '/srv/app//')).toBe(true)
  expect(isUnder('/srv/App', '/srv/app')).toBe(false)
  // Whole segments are compared. A plain test for the same beginning would take /srv/application
  // for a part of /srv/app.
  expect(isUnder('/srv/application', '/srv/app')).toBe(false)
  // The root of the file system contains nothing by this rule, so '/' as a root does not open the
  // whole disk.
  expect(isUnder('/srv', '/')).toBe(false)
})

// Looking is allowed even in read-only mode, but acting asks unless the mode is full access. The
// scope keeps this machine and each remote host apart, so that a yes for one is not taken for the
// other. Action names are matched exactly: 'Screenshot' with a capital is not the known one and
// asks.
test.each([
  ['screenshot', { mode: 'read-only' }, { action: 'allow' }],
  ['click', { mode: 'workspace-write' }, { action: 'ask', scope: 'local-host', detail: '动作：click' }],
  ['click', { remote: true, hostKey: 'h1' }, { action: 'ask', scope: 'remote-host:h1' }],
  ['click', { mode: 'danger-full-access' }, { action: 'allow' }],
  ['Screenshot', {}, { action: 'ask' }],
] as const)('computer action %s %j', (action, options, decision) => {
  expect(decideOsControlAction(action, options)).toMatchObject({ category: 'os-control', ...decision })
})

test('a refusal names its cause and tells the model not to retry', () => {
  // diskpart is denied by pattern, so the target named in the error is that pattern and not a
  // path.
  const denied = decideShellCommand('diskpart', context)
  // Compared in full, because the model acts on this object: retryable is false and the text
  // itself says not to try again.
  expect(sandboxErrorFor(denied)).toEqual({
    ok: false,
    errorCode: 'SANDBOX_DENIED',
    error:
      '当前沙箱档位「工作区内可写（默认）」拒绝了这个操作。（这条命令属于任何档位都不放行的高危操作（磁盘/系统/关机/提权类）。） ' +
      '目标：/\\bdiskpart\\b/i 不要重试；把操作限制在工作区内，或者请用户同意/调整档位。',
    retryable: false,
    sandboxMode: 'workspace-write',
  })
  // What became of the question replaces the general code. Expired and noChannel each have a code
  // of their own, so that no answer in time, or nobody to ask, is not reported as a plain denial.
  expect(sandboxErrorFor(denied, { declined: true, expired: true }).errorCode).toBe('SANDBOX_APPROVAL_TIMEOUT')
  expect(sandboxErrorFor(denied, { declined: true, noChannel: true }).errorCode).toBe('SANDBOX_NO_CHANNEL')
})
