// The text of a recurrence rule, as the scheduler and the schedule form both read it.

/** By upper-case name. */
export type RuleParts = Partial<Record<string, string>>

const normalizeRruleText = (rule: string) =>
  rule
    .trim()
    .replace(/^RRULE:/i, '')
    .trim()

export function parseRruleParts(rule: string): RuleParts {
  const parts: RuleParts = {}
  for (const piece of normalizeRruleText(rule).toUpperCase().split(';')) {
    const at = piece.indexOf('=')
    if (at > 0) parts[piece.slice(0, at).trim()] = piece.slice(at + 1).trim()
  }
  return parts
}

/** Such a rule counts hours, wherever the clock has been: it names no day, and no time that anybody waits for. */
export const countsHours = (rule: string) => /^(?:HOUR|MINUTE|SECOND)LY$/.test(parseRruleParts(rule).FREQ ?? '')

/** A time is local unless it ends with Z; a bare date ends with the local day. Invalid when it can't be read. */
export function untilInstant(until: string): Date {
  const match = /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d))?(Z)?$/.exec(until)
  if (!match) return new Date(until)
  const [, year, month, day, hour = '23', minute = '59', second = '59', zone] = match
  const fields = [Number(year), Number(month) - 1, Number(day), Number(hour), Number(minute), Number(second)] as const
  return zone ? new Date(Date.UTC(...fields)) : new Date(...fields)
}

/** 20250131T155959Z */
export const ruleTimeText = (time: number | Date) => new Date(time).toISOString().replace(/[-:]|\.\d+/g, '')

const START = /\bDTSTART(?:;TZID=[^:;\s]+)?[:=](\d{4})-?(\d\d)-?(\d\d)(?:T(\d\d):?(\d\d)(?::?(\d\d))?(Z)?)?;?/i

/** The day from which "every other week" counts stands before the rule; a plan has a field for it. Null when none is named. */
export function splitRuleStart(rrule: string): { rrule: string; dtstart: string } | null {
  const match = START.exec(rrule)
  if (!match) return null
  const [text, year, month, day, hour = '00', minute = '00', second = '00', zone = ''] = match
  const start = new Date(`${year}-${month}-${day}T${hour}:${minute}:${second}${zone}`)
  return Number.isNaN(start.getTime()) ? null : { rrule: rrule.replace(text, '').trim(), dtstart: start.toISOString() }
}
