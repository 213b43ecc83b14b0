// The year's quality of block rubber in tonnes by factory, month and grade, with the test results of each month.
import { areas } from '#records/factories'
import { html } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import {
  joinMonths,
  testResultsSheet,
  canonicalGrade,
  qualitySheet,
  addLot,
  type FactorySheet,
  type FactoryYear,
  type MonthRow,
} from '#chatluong/statistics/core/company-report'
import { hasResults } from '#chatluong/verdicts/core/evaluate'
import { GRADE_VALUE_ORDER } from '#chatluong/verdicts/verdict-recommendation'
import { loadLibrary } from '#chatluong/frame/libraries'
import { showReportPreview } from '#chatluong/frame/preview'
import { today, yearsBack, thisYear } from '#utils/dates'
import { BaoCaoExcel, type ReportSheet } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { round, sum } from '#utils/numbers'
import { type CountedLot, countedLots, reportedFactory, remarks } from './statistics-period'
import { printedReport } from './statistics-printed'

/**
 * Brought to the same spelling as the grades of the lots, or `byValue` would not find them.
 */
const order = GRADE_VALUE_ORDER.map(canonicalGrade)
/** The most valuable grade first, those outside the list last. */
export const byValue = (one: string, other: string) => {
  const place = (grade: string) => (order.includes(grade) ? order.indexOf(grade) : order.length)
  // Grades outside the list share one place after it, so the comparison of names decides between
  // them; it reads digits as numbers and puts 5 before 10.
  return place(one) - place(other) || one.localeCompare(other, 'vi', { numeric: true })
}

const tonnes = (lots: readonly CountedLot[]) => round(sum(lots.map(({ tons }) => tons)), 2)
/**
 * One decimal, and 0 when there is nothing to divide by: 2 of 3 tonnes give 66.7.
 */
const percent = (part: number, whole: number) => (whole ? round((100 * part) / whole, 1) : 0)

/** The tonnes of one factory by month; `last`: the last month that has begun. */
export function factorySheet(fName: string, counted: readonly CountedLot[], last: number): FactorySheet {
  // Only these two outcomes have columns by grade. Exceptions go into one column of their own, and
  // a lot with another outcome enters no sum at all.
  const graded = counted.filter(({ outcome }) => outcome === 'pass' || outcome === 'rh')
  const cols = [...new Set(graded.map(({ grade }) => grade))].sort(byValue)
  // Used for one month and for the whole year alike, so both follow the same rules.
  const summed = (lots: readonly CountedLot[]) => {
    const of = (outcome: string, grade?: string) =>
      tonnes(lots.filter((one) => one.outcome === outcome && (!grade || one.grade === grade)))
    const [totalPass, rh, nl] = [of('pass'), of('rh'), of('nl')]
    // Added from the rounded parts, so that the total agrees with the figures printed beside it.
    const total = round(totalPass + rh + nl, 2)
    const grades = Object.fromEntries(cols.map((grade) => [grade, { pass: of('pass', grade), rh: of('rh', grade) }]))
    return { grades, nl, totalPass, rh, total, pct: percent(totalPass, total) }
  }
  let cumTotal = 0
  // Every month up to `last` gets a row, even one without lots: its tonnes are 0 and the running
  // total is carried on.
  const dataRows = Array.from({ length: last }, (_, at): MonthRow => {
    // `total` is taken out because a row shows only the running sum.
    const { total, ...row } = summed(counted.filter(({ month }) => month === at + 1))
    cumTotal = round(cumTotal + total, 2)
    return { month: at + 1, ...row, cumTotal }
  })
  // Summed from the lots again, not from the rounded rows.
  const { grades, nl, totalPass, pct, rh, total } = summed(counted)
  return {
    fName,
    cols,
    dataRows,
    tcGrades: grades,
    grandNL: nl,
    grandPass: totalPass,
    grandPct: pct,
    grandRH: rh,
    grandTotal: total,
  }
}

/** The year of each factory, then the results of its months and of all of them together. */
function sheetsOf(counted: readonly CountedLot[], year: number) {
  const names = [...new Set(counted.map(({ factory }) => factory))].sort().reverse()
  // In the current year the rows stop at today's month; another year gets all twelve.
  const last = String(year) === today().slice(0, 4) ? Number(today().slice(5, 7)) : 12
  const yearly: ReportSheet[] = []
  const monthly: ReportSheet[] = []
  for (const name of names) {
    const own = counted.filter(({ factory }) => factory === name)
    yearly.push(qualitySheet({ ...factorySheet(name, own, last), notes: remarks(own) }, year))
    const months: FactoryYear = new Map()
    // A lot without results counts in the tonnes above but not here, so a month with only such
    // lots gets no sheet of test results.
    for (const { lot, month, grade } of own) if (hasResults(lot)) addLot(months, month, grade, lot.key!, lot)
    const add = (label: string | number, from: number, to: number) => {
      const sheet = testResultsSheet(name, label, year, joinMonths(months, from, to))
      // With several factories the name is added, as in "T3 Veloa": a workbook cannot hold two
      // sheets of one name.
      monthly.push(names.length > 1 ? { ...sheet, sheet: `${sheet.sheet} ${name}` } : sheet)
    }
    // The keys of a map come in the order in which lots were added, which need not be that of the
    // year.
    const begun = [...months.keys()].sort((a, b) => a - b)
    for (const month of begun) add(month, month, month)
    // The label names the first and last month with results, while 1 to 12 simply takes in all
    // there are. One month alone would only repeat its own sheet.
    if (begun.length > 1) add(`Tháng ${begun[0]}-${begun[begun.length - 1]}`, 1, 12)
  }
  return [...yearly, ...monthly]
}

export type Format = 'excel' | 'pdf'

/**
 * An empty `factory` stays empty and adds nothing to the name of the file. The Excel library is
 * loaded only once there are lots and a PDF was not asked for.
 */
async function exportYear(year: number, format: Format, factory = '') {
  const name = factory && reportedFactory(factory)
  const counted = await countedLots(`${year}-01-01`, `${year}-12-31`, name)
  if (!counted.length) return showToast(`Không có lô SVR nào trong năm ${year}`, 'warning')
  const sheets = sheetsOf(counted, year)
  if (format === 'pdf') return showReportPreview(printedReport(sheets))
  await loadLibrary('excel')
  const tenTep = `TH_ChatLuongMu_SVR_${year}${name && `_${name}`}.xlsx`
  if (await BaoCaoExcel.xuatNhieu({ tenTep, trang: sheets })) showToast('Đã xuất Excel!', 'success')
}

/** What fails is said: the dialog that asked for the report is gone. */
export const tellFailure = (work: Promise<unknown>) =>
  work.catch((error) => {
    console.error(error)
    showToast(`Không lập được báo cáo: ${reasonOf(error)}`, 'error')
  })

/**
 * The open dialog, if there is one. Opening again closes it first, and `closed` forgets it.
 */
let box: Dialog | undefined

export function exportTHChatLuongMu() {
  box?.close()
  const now = thisYear()
  // Made anew at each opening. The fields write into it, and `build` reads it when a button is
  // pressed.
  const asked = { factory: '', year: String(now) }
  const build = (format: Format) => void tellFailure(exportYear(Number(asked.year), format, asked.factory))
  const select = (id: string, label: string, field: keyof typeof asked, options: unknown) =>
    selectField(id, label, options, (value) => (asked[field] = value), { look: 'mb-2' })
  const sites = [
    { value: 'NMMO', label: areas.A02 },
    { value: 'NMVALT', label: areas.A01 },
  ]
  box = openDialog({
    title: 'TH Chất Lượng Mủ SVR',
    leaveOutside: true,
    guard: false,
    cancel: 'Hủy',
    body: () =>
      html`${select('thFactory', 'Nhà máy', 'factory', choices(sites, asked.factory, 'Tất cả'))}
      ${select('thYear', 'Năm', 'year', choices(yearsBack(), asked.year))}`,
    buttons: (dialog) =>
      button('📄 Xem PDF', () => {
        // This button is not the dialog's own save, so it has to close the dialog itself before
        // the preview comes.
        dialog.close()
        build('pdf')
      }),
    save: { label: '📥 Xuất Excel', run: () => build('excel') },
    closed: () => (box = undefined),
  })
}

publish({ exportTHChatLuongMu, _doExportTHChatLuongMu: exportYear })
