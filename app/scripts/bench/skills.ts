// What many skills cost each turn: looking at their files, and picking those that fit.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { scanSkillFiles } from '../../src/services/skills/scanner.ts'
import { recallSkills } from '../../src/services/skills/skill-recall.ts'
import { writeFiles } from '../../test/fixtures/files/write-files.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { medianTime } from '../measure.ts'

/**
 * Writes 500 generated skill files into a fresh folder and times either a repeated scan of them or
 * a recall among them. One scan runs before the clock in both cases: it supplies the recall's
 * input, and the timed scans then meet files already scanned once.
 */
const TOPICS = ['导出 invoice 报表', '审查代码 review', '整理会议纪要 notes', '翻译文档 translate']

/**
 * The topics go round by the remainder: skill5 gets TOPICS[1], and of 500 skills 125 share each
 * topic.
 */
const textOf = (at: number) =>
  `---\nname: skill${at}\ndescription: ${TOPICS[at % TOPICS.length]}\n---\n` +
  Array.from({ length: 150 }, (_, step) => `第 ${step} 步：run tool${at + step} on file${step}`).join('\n')

async function measure(withRecall: boolean) {
  const userData = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  try {
    const files = Array.from({ length: 500 }, (_, at) => [`skill${at}/SKILL.md`, textOf(at)])
    writeFiles(path.join(userData, 'skills/user'), Object.fromEntries(files))
    const scanned = await scanSkillFiles({ userData })
    // All skills are enabled, so none drops out beforehand, and the 125 on the query's topic
    // exceed the limit of 12.
    const request = { query: '导出上个月的 invoice 报表', enabledIds: scanned.map(({ entry }) => entry.id), limit: 12 }
    const run = withRecall ? () => recallSkills(userData, scanned, request) : () => scanSkillFiles({ userData })
    return { value: await medianTime(30, run) }
  } finally {
    rmSync(userData, { recursive: true })
  }
}

export const rows: BenchRow[] = [
  { name: 'a scan of 500 unchanged skills', unit: 'ms', measure: () => measure(false) },
  { name: 'recall among 500 skills by words', unit: 'ms', goal: under(20), measure: () => measure(true) },
]
