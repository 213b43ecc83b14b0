// The months of a template as people type them: "3-4; 9-10", "12; 1-4", "*".
import type { MonthWindow } from '#records/farming-calendar'

export interface ReadMonths {
  dot: MonthWindow[]
  hangThang: boolean
  /** What is wrong. */
  loi: string
}

export function readMonths(typed: string): ReadMonths {
  const text = typed.trim().toLowerCase()
  if (['*', 'hằng tháng', 'hang thang'].includes(text)) return { dot: [], hangThang: true, loi: '' }
  const dot: MonthWindow[] = []
  let problem = ''
  // Semicolons and commas both separate windows, and a leading "t" is dropped: "T12; 1-4" gives 12
  // to 12 and 1 to 4. Empty parts are skipped, so a trailing separator does no harm.
  for (const part of text.split(/[;,]/).map((one) => one.trim().replace(/^t/, ''))) {
    if (!part) continue
    const [, first, last] = /^(\d{1,2})(?:\s*[-–]\s*t?\s*(\d{1,2}))?$/.exec(part) ?? []
    const window = { tu: Number(first), den: Number(last ?? first) }
    if (!first) problem = `Không hiểu "${part}"`
    else if (window.tu < 1 || window.den > 12 || window.tu > window.den)
      problem = `Đợt "${part}" sai: tháng 1–12, từ ≤ đến (đợt qua năm mới thì tách 2 đợt, vd "12; 1-4")`
    else dot.push(window)
  }
  // Readable windows are returned even beside a problem, so callers must look at `loi` first. With
  // several bad parts the last one is named.
  return { dot, hangThang: false, loi: problem || (dot.length ? '' : 'Nhập ít nhất một đợt tháng') }
}

export const showMonths = ({ dot = [], hangThang }: { dot?: readonly MonthWindow[]; hangThang?: boolean }) =>
  hangThang ? 'Hằng tháng' : dot.map(({ tu, den }) => (tu === den ? `${tu}` : `${tu}-${den}`)).join('; ')
