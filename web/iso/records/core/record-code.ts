// Codes of records: the annex, the month, a running number, as BM-05_202609_003.
import { today } from '#utils/dates'

/** The next one of this month. Records that the person may not read do not count, so two may come to share a code. */
export function generateRecordCode(
  annexCode: string,
  records: readonly { recordCode?: string }[],
  day = today(),
): string {
  if (!annexCode) return ''
  const start = `${annexCode}_${day.slice(0, 7).replace('-', '')}_`
  const numbers = records
    .filter(({ recordCode = '' }) => recordCode.startsWith(start) && /^\d+$/.test(recordCode.slice(start.length)))
    .map(({ recordCode = '' }) => Number(recordCode.slice(start.length)))
  return start + String(Math.max(0, ...numbers) + 1).padStart(3, '0')
}
