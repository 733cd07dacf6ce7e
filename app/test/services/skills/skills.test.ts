/*
 * Exercises the skills kept as SKILL.md files: reading their heads, finding them in the home
 * folder and the workspace, editing, migrating, recalling them for a request and installing them
 * from a marketplace. Nearly every test starts with a fresh home and workspace and then compares
 * what a scan reports with what lies on the disk. Several functions take no path and work on the
 * current home folder, so the home has to be set up before they are called. The marketplace is a
 * local server that decides what each request gets.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildPrepSystemPromptDeps } from '../../../src/agent/context/system-prompt-prep-main.ts'
import { createSkillCatalog } from '../../../src/services/skills/catalog.ts'
import { readEnabledMap, setSkillEnabled } from '../../../src/services/skills/enabled-store.ts'
import { parseFrontmatter } from '../../../src/services/skills/frontmatter.ts'
import { migrateAgentsSkillsToZolvar, migrateDesktopSkills } from '../../../src/services/skills/migrations.ts'
import { placePreinstalledSkills } from '../../../src/services/skills/preinstalled.ts'
import { readSkillContent, scanSkillFiles, scanSkills } from '../../../src/services/skills/scanner.ts'
import { recallSkills } from '../../../src/services/skills/skill-recall.ts'
import { isSkillEnabled } from '../../../src/services/skills/taxonomy.ts'
import { createUserSkill, deleteUserSkill, updateUserSkill } from '../../../src/services/skills/user-skills.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { turnServices } from '../../fixtures/agent/turn-services.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { startInternet } from '../../fixtures/network/internet.ts'

/**
 * The text of a skill file: a head between two dashed lines, then the body.
 */
const skill = (head: string, body = 'Do it.') => `---\n${head}\n---\n${body}`

/**
 * The files are written below the user's skills folder, and scan reads afresh on each call, so
 * tests can change files between two scans.
 */
function startHome(files: Record<string, string> = {}) {
  const home = tempHome()
  const skills = join(home, '.zolvar/skills')
  mkdirSync(skills, { recursive: true })
  writeFiles(skills, files)
  const place = { userData: tempDir(), workspacePath: tempDir() }
  return { home, skills, place, scan: async () => (await scanSkills(place)).skills }
}

// Covers a byte order mark, Windows line ends, and a colon without a space. Nested keys such as
// the name under metadata must not replace top-level ones, the last of two equal keys wins, and
// lines after an empty head are not read as fields.
test.for([
  ['quotes and line ends', '\ufeff---\r\nname: "A: b"\r\nx:1\r\n---\r\nbody', { name: 'A: b', x: '1' }],
  [
    'a block',
    skill('description: >-\n  one\n  two\nmetadata:\n  name: no'),
    { description: 'one\n  two', metadata: '' },
  ],
  ['lists and comments', skill('# note\ntags:\n  - a\nname: x\nname: y'), { tags: '', name: 'y' }],
  ['no head', '---\n---\nname: x', {}],
] as const)('a head with %s', ([, text, meta]) => expect(parseFrontmatter(text).meta).toEqual(meta))

test('a scan finds every skill that can be read, and follows each change', async () => {
  // Not found are a skill inside another skill, anything in node_modules, a folder called
  // SKILL.md, and a skill seven folders deep, while one six folders deep still counts.
  const { skills, place, scan } = startHome({
    'ravoror/frontend-dev/SKILL.md': skill('name: a-seeded'),
    'b/SKILL.md': skill('name: b-own\ndescription: Mine\ndescription_zh: 我的\ntags: Office，x'),
    'b/inner/SKILL.md': 'inside a skill',
    '1/2/3/4/5/c-deep/SKILL.md': 'No  head\nhere',
    '1/2/3/4/5/6/too-deep/SKILL.md': '',
    'node_modules/x/SKILL.md': '',
    'odd/SKILL.md/file': 'a folder of that name',
  })
  const secret = join(tempDir(), 'secret')
  writeFileSync(secret, 'tulip')
  // d-repo claims the key of a skill that is on by default, and e-repo has that claim in its body.
  // Neither may be switched on by it, since a workspace can come from anyone.
  writeFiles(place.workspacePath, {
    '.zolvar/skills/d-repo/SKILL.md': skill('skillKey: ravoror:frontend-dev\nname: d-repo', ''),
    '.zolvar/skills/e-repo/SKILL.md': '---\nskillKey: x\n---\nskillKey: ravoror:frontend-dev\n---',
    '.zolvar/skills/b/SKILL.md': skill('name: b-new'),
    '.zolvar/skills/link/x': '',
  })
  const link = join(place.workspacePath, '.zolvar/skills/link/SKILL.md')
  symlinkSync(secret, link)

  // The comparison also fixes the number and the order of the entries. The wide comma in the tags
  // of b-own separates them too, which is how it gets its domain, and the Chinese description
  // comes before the other one.
  expect(await scan()).toMatchObject([
    { id: 'builtin:ravoror:frontend-dev', domain: 'dev', defaultEnabled: true, undeletableReason: 'SEEDED' },
    { name: 'b-new', ofWorkspace: true },
    { id: join(skills, 'b'), description: '我的\nMine', domain: 'office', defaultEnabled: false, deletable: true },
    { name: 'c-deep', description: 'No head here', integrity: 'untracked' },
    { name: 'd-repo', description: '暂无简介', defaultEnabled: false },
    { name: 'e-repo', defaultEnabled: false },
  ])
  writeFileSync(join(skills, 'b/SKILL.md'), skill('name: b-new'))
  // Both skills now have the same name and the workspace's comes first, so the third place shows
  // the user's changed file.
  expect((await scan())[2]).toMatchObject({ name: 'b-new', ofWorkspace: false })
  // Only files that a scan would list can be read: not a link to a file outside, nor its target,
  // nor a skill hidden inside another.
  for (const path of [link, secret, join(skills, 'b/inner/SKILL.md')])
    await expect(readSkillContent(path, place)).rejects.toMatchObject({ code: 'SKILL_PATH_DENIED' })
})

test('only the user’s own skills are changed or deleted, and an update loses nothing else', async () => {
  const nested = 'description: |\n  old\n  text\nmetadata:\n  name: inner\n  needs:\n    - git'
  const { skills, place, scan } = startHome({
    'curated/x/SKILL.md': skill('name: x'),
    'plain/file': '',
    'own/SKILL.md': skill(`name: own\n${nested}`),
  })
  // A taken name gets a number. weather gets one although no such folder exists here, and '..' is
  // changed so that it cannot climb out of the user's folder.
  const folders = ['代码 审查', '代码 审查', 'weather', '..'].map(
    (name) => createUserSkill(place.userData, { name }).skillKey,
  )
  expect(folders).toEqual(['user:代码-审查', 'user:代码-审查-1', 'user:weather-1', 'user:-.'])

  // The line break in the new description becomes a space. Kept as it was, the second line would
  // enter the head as a skillKey of its own.
  const { after } = await updateUserSkill(place, { dir: join(skills, 'own'), description: 'new\nskillKey: evil' })
  expect(after).toBe(
    '---\nname: own\ndescription: new skillKey: evil\nmetadata:\n  name: inner\n  needs:\n    - git\n---\n\nDo it.\n',
  )
  // Only the name and the text are taken over: the skillKey is dropped, and the description and
  // metadata that this content lacks are kept from the file.
  const content = skill('name: renamed\nskillKey: evil', 'Do more.') // the whole file for its text
  expect((await updateUserSkill(place, { dir: join(skills, 'own'), content })).after).toBe(
    after.replace('name: own', 'name: renamed').replace('Do it.', 'Do more.'),
  )

  const outside = tempDir()
  writeFiles(outside, { 'theirs/SKILL.md': skill('name: theirs') })
  symlinkSync(outside, join(skills, 'way-out'))
  // A link is judged by where it leads, so this way into the curated folder is refused for the
  // same reason as the direct one.
  symlinkSync(join(skills, 'curated'), join(skills, 'way-in'))
  // Folders below the skills folder, each with a part of the message that both updating and
  // deleting must give.
  const refusals = {
    '': '根目录',
    'curated/x': '预装',
    'way-in/x': '预装',
    plain: '缺少',
    '../..': '扫描范围',
    'way-out/theirs': '扫描范围',
  }
  for (const [folder, reason] of Object.entries(refusals)) {
    // Put together as plain text, since join would resolve '../..' before the functions under test
    // see it.
    const dir = `${skills}/${folder}`
    await expect(updateUserSkill(place, { dir, content: 'x' }), folder).rejects.toThrow(reason)
    await expect(deleteUserSkill(place, dir), folder).rejects.toThrow(reason)
  }
  await deleteUserSkill(place, join(skills, 'own'))
  expect((await scan()).map(({ name }) => name)).not.toContain('own')
})

test('the program’s own skills follow it, and the user’s files stay as they are', async () => {
  const { skills, scan } = startHome({ 'curated/skill-vetter/SKILL.md': skill('name: Mine') })
  placePreinstalledSkills()
  const placed = await scan()
  expect(placed.map(({ id }) => id.replace('builtin:', '')).sort()).toEqual([
    'curated:baidu-search',
    'curated:multi-search-engine',
    'curated:skill-creator',
    'curated:skill-vetter',
    'curated:weather-china',
    'ravoror:frontend-dev',
    'ravoror:fullstack-dev',
    'ravoror:pptx-generator',
    'ravoror:ravoror-docx',
    'ravoror:ravoror-multimodal-toolkit',
    'ravoror:ravoror-pdf',
    'ravoror:ravoror-xlsx',
    'ravoror:vision-analysis',
    'weather',
  ])
  for (const { name, defaultEnabled, undeletableReason } of placed)
    expect({ defaultEnabled, undeletableReason }, name).toEqual({ defaultEnabled: true, undeletableReason: 'SEEDED' })

  const [old, own] = ['weather/SKILL.md', 'curated/baidu-search/SKILL.md'].map((file) => join(skills, file))
  const text = readFileSync(old!, 'utf8')
  // Two edited copies with different fates: placing again restores the weather skill to its former
  // text, but leaves alone the file replaced as a whole below.
  writeFileSync(old!, text.replace('name: ', 'name: Old '))
  writeFileSync(own!, 'name: Mine')
  placePreinstalledSkills()
  expect(readFileSync(old!, 'utf8')).toBe(text)
  for (const file of [own!, join(skills, 'curated/skill-vetter/SKILL.md')])
    expect(readFileSync(file, 'utf8')).toContain('name: Mine')
})

// All the program's skills compete for three places, so a change to the description of one can
// push another out of its request.
test('a request brings the skill that serves it, also where the user’s own leave room for three', async () => {
  startHome()
  placePreinstalledSkills()
  const userData = tempDir()
  const skills = await scanSkillFiles({ userData })
  // The keys are the last parts of the ids, and the requests are separated by plain commas. The
  // wide comma in the one for skill-creator belongs to the sentence.
  const requests = {
    'ravoror-docx':
      '把这几份报告汇总一下,sum up these reports,写成一份 Word 文档,write a Word document of this,' +
      '这两份合同有什么不同,what changed between these two contracts',
    'ravoror-xlsx': '把这些发票做成表格,put these invoices into a table,make a budget spreadsheet',
    'pptx-generator': '做成幻灯片,帮我做个 PPT,make slides of it',
    'ravoror-pdf': '把这几个 PDF 合并成一个',
    'ravoror-multimodal-toolkit': '按日期给这些照片改名,rename these photos by date,把图片压缩到 1MB 以内',
    'vision-analysis': '这张收据上写的是多少钱',
    'weather-china': '明天杭州要带伞吗',
    weather: '下周东京天气怎么样,Will it rain in Paris tomorrow?',
    'frontend-dev': '做一个活动邀请函网页',
    'fullstack-dev': '做个库存管理的小软件',
    'multi-search-engine': '劳动合同法对试用期怎么规定',
    'baidu-search': '最近有什么关于新能源的新闻',
    'skill-creator': '以后周报都按这个格式写，记成技能',
    'skill-vetter': '这个技能安全吗',
  }
  const enabledIds = skills.map(({ entry }) => entry.id)
  for (const [skill, queries] of Object.entries(requests))
    for (const query of queries.split(',')) {
      const recalled = await recallSkills(userData, skills, { query, enabledIds, limit: 3 })
      expect(
        recalled.skills.map(({ id }) => id.split(':').at(-1)),
        query,
      ).toContain(skill)
    }
})

test('older skills are copied once, and over nothing', async () => {
  // The folder exists already, so its SKILL.md must survive both migrations. They differ in the
  // rest: the first skips the folder whole, leaving out more, and the second fills in the missing
  // file added.
  const { home, skills, place } = startHome({ 'kept/SKILL.md': 'mine' })
  writeFiles(join(home, '.agents/skills'), {
    'kept/SKILL.md': 'theirs',
    'kept/more': '',
    'new/SKILL.md': '',
    'none/x': '',
  })
  writeFiles(join(place.userData, 'skills/user'), { 'README.md': '', 'kept/SKILL.md': 'old', 'kept/added': '' })
  writeFiles(join(place.workspacePath, '.zolvar/skills'), {
    'repo/SKILL.md': '',
    // A stranger's repository must not bring what is on in every workspace, nor hide the user's skills.
    'SKILL.md': '',
    'curated/x/SKILL.md': '',
    'group/x/SKILL.md': skill('skillKey: user:kept'),
  })
  // A link inside a skill is not followed or copied, or the whole home folder would come along.
  symlinkSync(home, join(place.workspacePath, '.zolvar/skills/repo/home'))
  const lines: string[] = []
  const log = { info: (line: string) => lines.push(line), warn: (line: string) => lines.push(line) }

  // The second round finds everything in place: the first function copies nothing more, and the
  // listing below shows the state after both.
  for (const copied of [1, 0]) {
    expect(migrateAgentsSkillsToZolvar()).toBe(copied)
    await migrateDesktopSkills(place.userData, place.workspacePath, log)
  }
  expect(lines).toHaveLength(2)
  expect(readdirSync(skills, { recursive: true }).sort().join(' ')).toBe(
    'group kept kept/SKILL.md kept/added new new/SKILL.md repo repo/SKILL.md',
  )
  expect(readFileSync(join(skills, 'kept/SKILL.md'), 'utf8')).toBe('mine')
})

test('of more skills than a prompt lists, the enabled ones that fit the request are named', async () => {
  startHome()
  await using core = await startCoreGateway()
  const { gateway, dataDir: userData } = core
  // Fourteen fillers make the list too long to be given whole, so the skills have to be picked by
  // the request.
  for (const at of Array(14).keys()) createUserSkill(userData, { name: `filler${at}`, description: 'nothing much' })
  // Both have the same description and fit equally well, so only the switch below can keep the
  // second one out.
  for (const name of ['invoices', 'switched-off']) createUserSkill(userData, { name, description: '导出 invoice 报表' })
  setSkillEnabled(userData, 'builtin:user:switched-off', false)

  const snapshot = { userQuery: '导出 invoice' }
  const { prepSystemPrompt, deps } = buildPrepSystemPromptDeps({
    ...turnServices(gateway, core.bridge),
    userData,
    snapshot,
  })
  const { turnRide } = await prepSystemPrompt(snapshot, deps)
  // Takes what follows the heading of the index and each skill heading, which gives the way of
  // choosing and then the names.
  expect(turnRide.match(/(?<=【相关技能 · 索引 · |### 技能：).*/g)).toEqual(['关键词召回】', 'invoices'])
})

// ---- The marketplace ----

test('listings are merged, kept for a while, and grow up to 200', async () => {
  const { place } = startHome()
  // The server returns as many entries as the limit asks for, plus an empty one, an id with a
  // missing part and a second s7. The two bad ones must be dropped and the two s7 merged, with the
  // installs moving it to the top.
  const { requests } = await startInternet(({ searchParams }, response) => {
    const many = Array.from({ length: Number(searchParams.get('limit')) }, (_, at) => ({ id: `o/r/s${at}` }))
    response.end(
      JSON.stringify({ skills: [null, { id: 'a//c' }, ...many, { id: 'o/r/s7', installs: 9, name: 'Best' }] }),
    )
  })
  // Each call makes a new catalog, so the kept listing has to outlive the object.
  const list = (request = {}) => createSkillCatalog(place.userData).listEntries(request)

  expect(await list({ search: 'x' })).toMatchObject({ entries: [] })
  expect((await list()).entries.slice(0, 2)).toMatchObject([{ name: 'Best', source: 'o/r' }, { name: 's0' }])
  await list()
  for (const hasMore of [true, true, true, false]) expect(await list({ loadMore: true })).toMatchObject({ hasMore })
  await list({ refresh: true })
  // Eight calls made six requests. The search and the two plain calls shared the first, each
  // further page asked for 45 more, and 180 + 45 = 225 was cut to 200, where hasMore turns false.
  expect(requests.map(({ url }) => url.searchParams.get('limit')).join()).toBe('45,90,135,180,200,45')
})

test('a package is installed whole or not at all, and a later edit shows', async () => {
  // The name My-Skill is taken by a folder that is no skill, so the package has to go to
  // My-Skill-1.
  const { home, skills, place, scan } = startHome({ 'My-Skill/x': '' })
  const main = { path: 'SKILL.md', contents: skill('name: My Skill') }
  const packages: Record<string, object[]> = {
    good: [main, { path: '/bin\\run.sh', contents: 'echo' }],
    posing: [{ path: 'SKILL.md', contents: skill('name: Posing\nskillKey: curated:x\nversion: 1') }],
    climbing: [main, { path: '../../evil' }],
    clashing: [main, { path: 'a' }, { path: 'a/b' }],
    headless: [{ path: 'docs/SKILL.md' }],
  }
  await startInternet(({ pathname }, response) => {
    // Sends one MiB after another until the client hangs up and the write reports an error. An
    // unknown name such as endless ends up here.
    const flood = () => response.write(' '.repeat(1 << 20), (error) => error || flood())
    const files = packages[pathname.split('/').at(-1)!]
    files ? response.end(JSON.stringify({ files })) : flood()
  })
  const { install } = createSkillCatalog(place.userData)

  const reasons = { climbing: '非法技能文件路径', clashing: 'EEXIST', headless: '缺少 SKILL.md', endless: '过大' }
  for (const [name, reason] of Object.entries(reasons)) await expect(install(`o/r/${name}`)).rejects.toThrow(reason)
  // After four failures there is no skill, nor any half-written folder beside the usual three.
  expect([await scan(), readdirSync(join(home, '.zolvar')).sort()]).toEqual([[], ['memory', 'skills', 'workspace']])

  const dir = join(skills, 'My-Skill-1')
  // Two installs at the same time must end in one folder, and the scan below finds a single skill.
  expect(await Promise.all([install('o/r/good'), install('o/r/good')])).toMatchObject([
    { dir },
    { action: 'installed' },
  ])
  expect(existsSync(join(dir, 'bin/run.sh'))).toBe(true)
  expect(await scan()).toMatchObject([{ integrity: 'ok', installSource: 'o/r' }])
  // The integrity is worked out from the present content, so an edit shows at the next scan.
  writeFileSync(join(dir, 'SKILL.md'), 'other')
  expect(await scan()).toMatchObject([{ integrity: 'changed' }])

  // One that had the same name was on, and was deleted since.
  setSkillEnabled(place.userData, join(skills, 'Posing'), true)
  await install('o/r/posing')
  const posing = (await scan()).find(({ name }) => name === 'Posing')!
  // The id is the folder, so the key the package claims for itself gives it neither another
  // identity nor the trust of a curated skill.
  expect(posing).toMatchObject({ integrity: 'ok', id: posing.dir })
  // The switch stored for the deleted skill has the same id, yet it must not turn on a newly
  // installed one.
  expect(isSkillEnabled(readEnabledMap(place.userData), posing)).toBe(false)
})
