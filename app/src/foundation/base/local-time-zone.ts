// The time zone of this machine's clock, by which every time is told and every plan runs.

/** Such as America/New_York. `Intl` would tell it too, but takes a process 15 ms to load. */
export const localTimeZone = () => Temporal.Now.timeZoneId()

/** The runtime keeps the zone that it started in until it is made to look again; the user may have travelled since. */
export function noticeNewTimeZone() {
  if (!process.env['TZ']) delete process.env['TZ']
}
