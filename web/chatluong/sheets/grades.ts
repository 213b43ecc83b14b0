// A lot has the grade that the sample book gives it. Rows of test sheets carry a copy, which follows the book.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { TestRow } from '#records/laboratory-sheets'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { slicePause } from '#utils/page/slices'
import { bookGrade, gradeOfLot, labLots, samples } from '#chatluong/samples/samples'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { changeSheet } from './sheet-changes'
import { readDaySheets, testsSVR } from './sheets'

/** By the lot's key, "2026/57"; a number alone means its latest lot. '' when the book names no grade, or two. */
function gradeOfNumber(lot: string) {
  const latest = lot.includes('/') ? undefined : labLots().latest(lot)
  return gradeOfLot(latest ? lotKey(latest) : lot)
}

/** Answers how many rows of this day's sheet had another grade. They are changed in memory only. */
function _dongBoHangDongPhieu(rows: readonly TestRow[], testDate: string) {
  let count = 0
  let lot: unknown
  let grade: string | undefined
  for (const row of rows) {
    // The rows of a lot stand together.
    if (row.lot !== lot) grade = bookGrade(testDate, (lot = row.lot))
    if (!grade || row.grade === grade) continue
    row.grade = grade
    count++
  }
  return count
}

let turn = 0
/** In slices: ten years of sheets have half a million rows. */
export async function updateSheetGrades() {
  const mine = ++turn
  if (!samples.length) return 0
  const pause = slicePause()
  let sum = 0
  const sheets = testsSVR.slice() // the list may be read anew meanwhile
  for (const { rows = [], testDate } of sheets) {
    sum += _dongBoHangDongPhieu(rows, testDate)
    await pause()
    if (mine !== turn) break // the later run goes through all of them
  }
  if (sum) {
    console.info(`[Hạng lô] Đã chỉnh ${sum} dòng phiếu SVR theo hạng ở Sổ soạn mẫu.`)
    redraw()
  }
  return sum
}
for (const topic of ['samplesRead', 'sheetsRead'] as const)
  onChanged(topic, (kind) => kind === 'SVR' && updateSheetGrades())

/** Writes the grade of a lot into the sheets of the days on which its rows can stand. */
export async function writeGradeToSheets(lot: string, grade: string, days: readonly (string | undefined)[]) {
  let total = 0
  const isOld = (row: TestRow) => String(row.lot) === lot && row.grade !== grade
  try {
    for (const day of new Set(days)) {
      if (!day) continue
      const before = total
      for (const sheet of await readDaySheets('SVR', day)) {
        // A closed sheet is its administrators' alone; on the page its rows follow the book all the same.
        if (!sheet.rows?.some(isOld) || (sheet.submittedBy && !me.isAdmin)) continue
        let count = 0
        await changeSheet('SVR', sheet.id, ({ rows = [] }) => {
          count = rows.filter(isOld).length
          return count ? { rows: rows.map((row) => (isOld(row) ? { ...row, grade } : row)) } : undefined
        })
        total += count
      }
      if (total === before) changed('sheets', { kind: 'SVR', days: [day] }) // else each written sheet has told it
    }
  } catch (error) {
    console.warn(`[Hạng lô] chưa ghi được hạng xuống phiếu lô ${lot}:`, (error as Error).message)
  }
  if (total) showToast(`Đã cập nhật hạng ${grade} cho ${total} dòng kết quả của lô ${lot}`, 'info')
}

publish({
  _gradeTheoSoMau: gradeOfNumber,
  _dongBoHangDongPhieu,
  _dongBoHangTestsSVR: updateSheetGrades,
  _ghiHangXuongPhieuSVR: writeGradeToSheets,
})
