// Is the quality of results controlled often enough? At least every three months, four times a year, for each indicator.
import { html } from 'lit-html'
import type { Evaluation, PtRound } from '#records/laboratory-assurance'
import type { ControlSheet } from '#records/laboratory-registers'
import { type AssuredIndicator, INDICATORS } from '#chatluong/assurance/core/assured'
import { congThang } from '#chatluong/frame/core/month-rule'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { controlSheetBook as controlSheets } from '#chatluong/registers/stability/stability-store'
import { evaluations, proficiencyRounds } from './assurance-books'
import { registerRecords } from '#chatluong/next-steps/next-steps-shared'

export interface Controls {
  evaluations: readonly Partial<Evaluation>[]
  rounds: readonly Partial<PtRound>[]
  sheets: readonly Partial<ControlSheet>[]
}

export interface TooRare extends AssuredIndicator {
  /** '' without any. */
  last: string
  /** More than three months ago. */
  late: boolean
  /** Quarters of the last twelve months with a control: a chart with a reading each day has as many as one each quarter. */
  quarters: number
}

/**
 * The only charts that count, by the sheet's chiTieu. undefined is in the type so that a sheet
 * without one can be asked for, and is simply not found.
 */
const CHARTS: readonly (string | undefined)[] = ['ML', 'Po']

/**
 * Gathers the days of control per indicator from evaluations, proficiency rounds and charts,
 * leaves out deleted records, and returns the indicators that fail either measure. Days are
 * yyyy-mm-dd text, so comparing and sorting them as text follows the calendar.
 */
export function tooRare({ evaluations, rounds, sheets }: Controls, now = today()): TooRare[] {
  const days = new Map<string, string[]>()
  const add = (key: string | undefined, day: string | undefined) => {
    if (key && day) days.set(key, [...(days.get(key) ?? []), day.slice(0, 10)])
  }
  for (const { deleted, indicator, evalDate } of evaluations) if (!deleted) add(indicator, evalDate)
  // A proficiency round counts for each of its indicators, on its last day or, without one, its
  // first.
  for (const { deleted, chiTieu = [], denNgay, tuNgay } of rounds)
    if (!deleted) for (const { ma } of chiTieu) add(ma, denNgay || tuNgay)
  for (const { deleted, ts, dongDo = [] } of sheets)
    if (!deleted && CHARTS.includes(ts?.chiTieu)) for (const { ngay } of dongDo) add(ts!.chiTieu, ngay)
  const [threeMonths, year] = [congThang(now, -3), congThang(now, -12)]
  return INDICATORS.flatMap((indicator) => {
    // Days after now do not count yet. With now 2025-05-20 the limits are 2025-02-20 and
    // 2024-05-20: a last control on 2025-02-20 is already late, and one on 2024-05-20 no longer
    // falls in the year.
    const past = (days.get(indicator.key) ?? []).filter((day) => day <= now).sort()
    const last = past.at(-1) ?? ''
    const recent = past.filter((day) => day > year)
    // 2025-05-20 gives ceil(5 / 3) = 2, so '2025Q2'; the Set counts a quarter once, however many
    // readings it has.
    const quarters = new Set(recent.map((day) => `${day.slice(0, 4)}Q${Math.ceil(+day.slice(5, 7) / 3)}`)).size
    // Without a control last is '', which sorts before each day, so the indicator is late.
    const late = last <= threeMonths
    return late || quarters < 4 ? [{ ...indicator, last, late, quarters }] : []
  })
}

const readSheets = registerRecords(
  async () => (await import('#chatluong/registers/stability/stability')).QlclOnDinh,
  () => controlSheets.rows,
)

/** The warning above the evaluations; '' when every indicator is controlled often enough. */
export function QlclBuocQC(): unknown {
  const sheets = readSheets()
  // Until the sheets are there nothing is shown: judged without them, the charted indicators could
  // seem uncontrolled.
  if (!sheets) return ''
  const found = tooRare({ evaluations: evaluations.rows, rounds: proficiencyRounds.rows, sheets })
  if (!found.length) return ''
  return html`<div class="alert alert-warning py-2 mb-2">
    ⚠
    <strong
      >${found.length}/${INDICATORS.length} chỉ tiêu chưa đạt tần suất kiểm soát chất lượng tối thiểu của ARL 05 mục
      7.7(2)</strong
    >
    — ít nhất 4 lần/năm, 3 tháng/lần (tính cả phiên đánh giá, đợt PT và biểu đồ kiểm soát hằng ngày Mooney / Po). ARL áp
    dụng cho chỉ tiêu được công nhận.
    <details>
      <summary>Xem danh sách</summary>
      <ul class="mb-0">
        ${found.map(
          ({ label, group, last, late, quarters }) =>
            html`<li>
              <b>${label}</b> (${group}):
              ${
                last
                  ? `lần gần nhất ${showDay(last)}${late ? ' — đã quá 3 tháng' : ''}`
                  : html`<span class="text-danger">chưa có hoạt động kiểm soát nào</span>`
              }
              · 12 tháng qua có hoạt động ở ${quarters}/4 quý
            </li>`,
        )}
      </ul>
    </details>
  </div>`
}

publish({ QlclBuocQC })
