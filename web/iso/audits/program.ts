// The year's audit programme: the departments against the months, and as a report.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { uprightScreen } from '#components/page/narrow'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { STANDARD_LABELS } from '#iso/constants'
import { getDeptName, getPersonName } from '#iso/names'
import { allAuditPlans, allDepartments, isIsoAdmin } from '#iso/page'
import type { AuditPlan } from '#records/iso-audits'
import { showDay, showShortDay, today, thisYear } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { byText } from '#utils/text'
import { planStyle, countsOf } from './core/audits'
import { openAuditPlanModal } from './plan-dialog'
import { openAuditChecklistEditor } from './question-editor'
import { openAuditExecute } from './run-dialog'

/**
 * Draws one year's audit plans as a screen and exports the same plans to Excel. Screen and export
 * both read them through plansOfYear, which filters the page's shared list by shown.year, so the
 * year chosen with the arrows also decides what is exported. Changing that year draws nothing by
 * itself; a redraw has to follow. From the screen, a plan's chip opens the audit itself, while an
 * administrator's "+" opens the plan dialog prefilled with department, date and name.
 */
const shown = { year: thisYear() }
keepPresent(shown, 'year', thisYear, { read: redraw })

/**
 * Months count from 1. The 15th exists in every month, and the padding keeps the date in the form
 * that plansOfYear and the grid cut apart as text: month 3 of 2025 gives 2025-03-15.
 */
function openAuditPlanFor(department: string, month: number) {
  openAuditPlanModal(null, {
    department,
    plannedDate: `${shown.year}-${String(month).padStart(2, '0')}-15`,
    name: `Đánh giá nội bộ ${getDeptName(department)} — T${month}/${shown.year}`,
  })
}

/**
 * Year-first dates sort correctly as plain text. A plan without a date counts as '' and falls out
 * at the year prefix, so it is neither drawn nor exported. The filter makes a new array, which
 * keeps the sort from reordering the shared list.
 */
const plansOfYear = () =>
  allAuditPlans
    .filter(({ plannedDate = '' }) => plannedDate.startsWith(`${shown.year}-`))
    .sort(({ plannedDate: a = '' }, { plannedDate: b = '' }) => (a < b ? -1 : a > b ? 1 : 0))

async function exportAuditProgram() {
  const [plans, day] = [plansOfYear(), today()]
  if (!plans.length) return showToast(`Năm ${shown.year} chưa có kế hoạch nào`, 'warning')
  const nhom = 'KẾT QUẢ'
  try {
    await BaoCaoExcel.xuat({
      tenTep: `Chuong-trinh-danh-gia-noi-bo-${shown.year}.xlsx`,
      sheet: `Chuong trinh ${shown.year}`,
      huong: 'ngang',
      tieuDe: `CHƯƠNG TRÌNH ĐÁNH GIÁ NỘI BỘ NĂM ${shown.year}`,
      phuDe: `${plans.length} buổi đánh giá`,
      ghiChu: ['Phát hiện: số câu hỏi đánh giá kết luận không phù hợp (nhẹ hoặc nặng).'],
      cot: [
        { ten: 'STT', rong: 5, kieu: 'stt' },
        { ten: 'Ngày', rong: 10, kieu: 'ma' },
        { ten: 'Phòng ban', rong: 18, kieu: 'chu', xuong: true },
        { ten: 'Tiêu chuẩn', rong: 14, kieu: 'ma' },
        { ten: 'Tên buổi đánh giá', rong: 26, kieu: 'chu', xuong: true },
        { ten: 'Người đánh giá', rong: 16, kieu: 'chu', xuong: true },
        { ten: 'Phạm vi', rong: 22, kieu: 'chu', xuong: true },
        { ten: 'Trạng thái', rong: 12, kieu: 'ma' },
        { ten: 'Đạt / tổng câu', rong: 9, kieu: 'ma', nhom },
        { ten: 'Phát hiện', rong: 8, kieu: 'so', nhom },
        { ten: 'Kết luận', rong: 24, kieu: 'chu', nhom, xuong: true },
      ],
      dong: plans.map((plan, at) => {
        const items = plan.checklist ?? []
        const { passed, findings } = countsOf(items)
        // These eleven values answer to the eleven columns by position, so a column added, moved
        // or removed above needs the same change here. With 9 of 12 questions passed the cell
        // reads 9/12; a plan without questions leaves it blank instead of 0/0.
        return [
          at + 1,
          showDay(plan.plannedDate),
          getDeptName(plan.department),
          STANDARD_LABELS[plan.standard ?? ''] ?? plan.standard ?? '',
          plan.name ?? '',
          getPersonName(plan.auditorUid),
          plan.scope ?? '',
          planStyle(plan, day).label,
          items.length ? `${passed}/${items.length}` : '',
          findings,
          plan.conclusion ?? '',
        ]
      }),
    })
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Plans, rights and today's date are read once per drawing and shared by the helpers below, so the
 * chips, the counts and the rows agree with each other.
 */
export function renderAuditProgram() {
  const day = today()
  const plans = plansOfYear()
  const admin = isIsoAdmin()
  // Shifts and other parts of a factory are audited with it; they stand here when they have a plan of their own.
  const rows = allDepartments
    .filter(({ id, type }) => !type || plans.some(({ department }) => department === id))
    .sort(byText(({ id }) => getDeptName(id)))
  // Rows that have a type are listed only because they have a plan, so they can't end up here: the
  // count covers plain departments alone.
  const unplanned = rows.filter(({ id }) => !plans.some(({ department }) => department === id))
  // Returns a handler instead of acting, because turn(-1) is evaluated while drawing; the year
  // moves only on the click.
  const turn = (by: number) => () => {
    shown.year += by
    redraw()
  }
  const chip = (plan: AuditPlan) => {
    const { bg, color, label } = planStyle(plan, day)
    return html`<button
      type="button"
      class="btn btn-sm text-start text-wrap"
      style="background:${bg};color:${color}"
      title="${plan.name} · ${showDay(plan.plannedDate)} · ${label}"
      @click=${() => openAuditExecute(plan.id)}
    >
      <b>${showShortDay(plan.plannedDate)}</b> ${label}
    </button>`
  }
  const none = html`<small class="text-danger">✕ chưa có kế hoạch</small>`
  const months = Array.from({ length: 12 }, (_, at) => at + 1)
  // Without administrator rights this gives nothing, so an empty month stays blank. The grid uses
  // the short "+", the cards pass a longer text.
  const add = (id: string, month: number, label: unknown = '+') =>
    admin
      ? html`<button
          type="button"
          class="btn btn-sm btn-link"
          aria-label="Lập kế hoạch ${getDeptName(id)} tháng ${month}"
          @click=${() => openAuditPlanFor(id, month)}
        >
          ${label}
        </button>`
      : nothing
  // A card has no months to click, so one is proposed: January when a later year is shown,
  // otherwise the current month's number, 8 when today is 2025-08-20. The button also stands on
  // cards that already have plans.
  const cards = () =>
    rows.map(({ id }) => {
      const own = plans.filter(({ department }) => department === id)
      return html`<div class="border-bottom p-3 d-grid gap-2">
        <b>${getDeptName(id)}</b
        >${own.length ? own.map(chip) : none}${add(id, shown.year > thisYear() ? 1 : +day.slice(5, 7), '+ Lập kế hoạch')}
      </div>`
    })
  // The month is cut from the date text: 2025-03-15 gives "03", which becomes 3. Several plans in
  // one month stack in its cell, and only a cell without plans offers the "+".
  const grid = () =>
    html`<div class="k-scroll">
      <table class="table k-table align-middle">
        <thead>
          <tr>
            <th>Phòng ban</th>
            ${months.map((month) => html`<th class="text-center">T${month}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rows.map(({ id }) => {
            const own = plans.filter(({ department }) => department === id)
            return html`<tr>
              <td>${getDeptName(id)} ${own.length ? nothing : none}</td>
              ${months.map((month) => {
                const here = own.filter(({ plannedDate = '' }) => +plannedDate.slice(5, 7) === month)
                return html`<td class="text-center px-1">
                  ${here.length ? html`<div class="d-grid gap-1">${here.map(chip)}</div>` : add(id, month)}
                </td>`
              })}
            </tr>`
          })}
        </tbody>
      </table>
    </div>`
  // The screen's shape is read at each drawing, and only the layout that fits is built.
  return html`<div class="k-bar align-items-center">
      <button type="button" class="btn btn-outline-secondary" aria-label="Năm trước" @click=${turn(-1)}>←</button>
      <b>Năm ${shown.year}</b>
      <button type="button" class="btn btn-outline-secondary" aria-label="Năm sau" @click=${turn(1)}>→</button>
      <span class="text-secondary">${plans.length} buổi đánh giá · ${unplanned.length} phòng ban chưa có kế hoạch</span>
      <div class="k-push d-flex flex-wrap gap-2">
        <button type="button" class="btn btn-outline-secondary" @click=${exportAuditProgram}>📊 Xuất Excel</button>
        ${admin ? button('📝 Bộ câu hỏi', openAuditChecklistEditor) : nothing}
      </div>
    </div>
    <div class="card">${uprightScreen.matches ? cards() : grid()}</div>`
}

publish({ openAuditPlanFor, exportAuditProgram })
