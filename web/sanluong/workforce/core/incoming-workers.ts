// People of a workbook beside those of the register: who works here already, and whose days cannot be.
import { hasLeft, type Worker, WORKER_DAYS_FIELDS } from '#records/workers'
import { faultsOf } from '#utils/documents/declared'
import { plainCode } from '#utils/text'
import type { ImportRow } from './worker-sheet'

type Newcomer = Pick<ImportRow, 'ten' | 'ngaySinh' | 'ngayVao'> & { idphongban?: string }
/**
 * Who of the workbook works here already, by name and birthday; without a birthday by name and unit: that of his row, else
 * `unit`. Seasonal workers who have left come back under a new code.
 */
export function alreadyHere<Row extends Newcomer>(
  rows: readonly Row[],
  unit: string,
  register: readonly Worker[],
  day: string,
) {
  const nameOf = (name: string | undefined) => plainCode(name).toLowerCase()
  const namesakes = new Map(rows.map(({ ten }): [string, Worker[]] => [nameOf(ten), []]))
  for (const one of register) namesakes.get(nameOf(one.ten_nhanvien))?.push(one)
  return rows.filter(({ ten, ngaySinh, ngayVao, idphongban = unit }) =>
    namesakes
      .get(nameOf(ten))!
      .some(
        (one) =>
          !hasLeft(one, ngayVao || day) &&
          (ngaySinh && one.ngay_sinh ? ngaySinh === one.ngay_sinh.slice(0, 10) : one.idphongban === idphongban),
      ),
  )
}

interface Incoming {
  now: Partial<Worker>
  /** What is stored of him stays, right or not. */
  known?: Worker
}
const daysOf = (workers: readonly Incoming[], doubts: boolean) =>
  workers.flatMap(({ now, known }) => {
    const changes = Object.fromEntries(
      Object.entries(now).filter(([key, value]) => value !== (known as Record<string, unknown> | undefined)?.[key]),
    )
    return faultsOf(WORKER_DAYS_FIELDS, changes, undefined, { ...known, ...now })
      .filter(({ unlikely }) => !!unlikely === doubts)
      .map(({ text }) => `${now.ten_nhanvien || now.idnhanvien || '?'}: ${text}`)
  })

/** What the server would refuse of a workbook, by person; '' for none. */
export const impossibleDays = (workers: readonly Incoming[]) => refusalOf(daysOf(workers, false))
/** What hardly can be, to be asked about once. */
export function unlikelyDays(workers: readonly Incoming[]): string[] {
  const doubts = daysOf(workers, true)
  return doubts.length ? [firstLines(doubts)] : []
}

/** Lines for a person to read, the first eight of them. */
export const firstLines = (lines: readonly string[]) =>
  lines.slice(0, 8).join('\n') + (lines.length > 8 ? `\n… và ${lines.length - 8} chỗ nữa` : '')

function refusalOf(faults: readonly string[]): string {
  if (!faults.length) return ''
  return `Chưa ghi gì. Sửa trong file rồi nhập lại:\n${firstLines(faults)}`
}
