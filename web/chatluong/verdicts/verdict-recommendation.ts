// For a lot that failed its grade, or only just met it: which other grades it would reach.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import type { Check, SvrLot } from '#chatluong/verdicts/core/evaluate'
import { gradeTable } from './standards'
import { verdictOf, lotStatus, type LotStatus } from './verdict'
import { publish } from '#utils/modules'

/** The most valuable first. */
export const GRADE_VALUE_ORDER: readonly string[] = [
  'SVR CV50',
  'SVR CV60',
  'SVR L',
  'SVR 3L',
  'SVR 5',
  'SVR 10CV',
  'SVR 10',
  'SVR 20CV',
  'SVR 20',
]
/**
 * Alternatives are listed in this order, so a grade the lot would fail still comes before one that
 * cannot be decided yet.
 */
const statusOrder: readonly LotStatus[] = ['A', 'B', 'RH', 'pending']
/**
 * Gives an item's rank for sorting. An item missing from the list ranks after all the known ones:
 * a grade that GRADE_VALUE_ORDER lacks gets 9, where the bare -1 of indexOf would put it first.
 */
const place = <Item>(list: readonly Item[], item: Item) => {
  const at = list.indexOf(item)
  return at < 0 ? list.length : at
}

export interface Alternative {
  grade: string
  status: LotStatus
  details: Check[]
}

const analyzeIndicators = (lot: SvrLot, grade: string) => verdictOf(lot, grade).items

/**
 * Judges the same results against every other grade of the active table. Returns null unless the
 * lot is 'RH' or 'B' in its own grade.
 */
function getGradeRecommendation(lot: SvrLot) {
  const currentStatus = lotStatus(lot)
  if (currentStatus !== 'RH' && currentStatus !== 'B') return null
  // Status decides the order before value does: an 'A' for SVR 10 (rank 6) comes before a 'B' for
  // SVR 3L (rank 3).
  const alternatives = Object.keys(gradeTable())
    .filter((grade) => grade !== lot.grade)
    .map((grade): Alternative => {
      const details = analyzeIndicators(lot, grade)
      // Nobody has tested what the grade asks for besides.
      const untested = details.some(({ status }) => status === 'no_data')
      // The grade is swapped on a copy, so the lot keeps its own. An untested indicator then turns
      // 'A' or 'B' into 'pending', while 'RH' stands, since one failure is enough.
      const status = lotStatus({ ...lot, grade })
      return { grade, status: untested && status !== 'RH' ? 'pending' : status, details }
    })
    .sort(
      (one, other) =>
        place(statusOrder, one.status) - place(statusOrder, other.status) ||
        place(GRADE_VALUE_ORDER, one.grade) - place(GRADE_VALUE_ORDER, other.grade),
    )
  // failReasons holds all checks of the current grade, passed ones too; showRecommendation narrows
  // them to 'RH' and 'B'.
  return { currentGrade: lot.grade, currentStatus, failReasons: analyzeIndicators(lot, lot.grade), alternatives }
}

/**
 * Keyed by the status of a check, not of a lot; 'skip' needs no sign because analysisTable leaves
 * those rows out.
 */
const signs = { A: '✅', B: '⚠️', RH: '❌', no_data: '➖', skip: '' }

const analysisTable = (items: readonly Check[]) =>
  html`<table class="table k-table mb-2">
    <thead>
      <tr>
        <th>Chỉ tiêu</th>
        <th class="k-num">Giá trị</th>
        <th class="k-num">Giới hạn</th>
        <th></th>
      </tr>
    </thead>
    <tbody>
      ${items
        .filter(({ status }) => status !== 'skip')
        .map(
          ({ name, display, limit, status }) =>
            html`<tr class=${status === 'RH' ? 'table-danger' : ''}>
              <td>${name}</td>
              <td class="k-num">${display}</td>
              <td class="k-num">${limit}</td>
              <td>${signs[status]}</td>
            </tr>`,
        )}
    </tbody>
  </table>`

const texts: Record<LotStatus, string> = { A: 'Đạt (A)', B: 'Đạt có cảnh báo (B)', RH: 'Rớt hạng', pending: 'Chờ KN' }
const looks: Record<LotStatus, string> = { A: 'k-st ok', B: 'k-st warn', RH: 'k-st bad', pending: 'k-st' }

export function showRecommendation(lot: SvrLot) {
  const found = getGradeRecommendation(lot)
  if (!found) return
  openDialog({
    title: `💡 Đề xuất chuyển hạng — lô ${lot.lot}`,
    size: 'lg',
    guard: false,
    // Draws from the result found before the dialog opened, so a redraw of the body does not judge
    // the lot again.
    body: () =>
      html`<p>
          Hạng hiện tại: <b>${found.currentGrade}</b>
          <span class=${looks[found.currentStatus]}>${texts[found.currentStatus]}</span>
        </p>
        ${analysisTable(found.failReasons.filter(({ status }) => status === 'RH' || status === 'B'))}
        <h3 class="h6">Các hạng khác</h3>
        ${found.alternatives.map(
          ({ grade, status, details }) =>
            html`<details class="border rounded px-2 py-1 mb-1">
              <summary><b>${grade}</b> <span class=${looks[status]}>${texts[status]}</span></summary>
              ${analysisTable(details)}
            </details>`,
        )}`,
  })
}

publish({ getGradeRecommendation, analyzeIndicators })
