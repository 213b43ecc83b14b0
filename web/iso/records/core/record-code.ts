// Codes of records: the annex, the month, a running number, as BM-05_202609_003.
import { today } from '#utils/dates'

/** A slip with more digits leads nobody on. */
const RUNNING = /^\d{1,5}$/

/** The next one of this month. Records that the person may not read do not count, so two may come to share a code. */
export function generateRecordCode(
  annexCode: string,
  records: readonly { recordCode?: string | null }[],
  day = today(),
): string {
  if (!annexCode) return ''
  const start = `${annexCode}_${day.slice(0, 7).replace('-', '')}_`
  const numbers = records
    .map(({ recordCode }) => recordCode ?? '') // a restored file may hold null
    .filter((code) => code.startsWith(start) && RUNNING.test(code.slice(start.length)))
    .map((code) => Number(code.slice(start.length)))
  return start + String(Math.max(0, ...numbers) + 1).padStart(3, '0')
}
