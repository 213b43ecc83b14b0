// The year of the templates: a row of months for each work, with how far the lots are.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import type { FarmingTemplate } from '#records/farming-calendar'
import { today, thisYear } from '#utils/dates'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { drawLater } from '#components/tables/behind'
import { empty } from '#components/screens'
import { pointName, teamName } from '#sanluong/core/names'
import { farmingYear, taskRows, SanluongNongVu, calendarView } from './calendar'
import { GROUP_COLOURS, MINUTES_NAMES, NO_GROUP_COLOUR, TASK_TRIGGERS } from './constants'
import { showMonths } from './core/months'
import { templateCode, isMilestone, type TaskRow, monthWindows } from './core/tasks'

const MONTHS = Array.from({ length: 12 }, (_, at) => at + 1)

export const noTemplates = () =>
  empty(
    'Danh mục việc đang trống',
    me.may('garden.manage')
      ? button('Nạp bộ mẫu đề xuất', () => void SanluongNongVu.napMau(), { look: 'btn btn-primary' })
      : 'Admin / phòng KTNN nạp danh mục việc trước.',
    '🌱',
  )
export const ageRange = ({ tuoiTu, tuoiDen }: FarmingTemplate) =>
  tuoiTu || tuoiDen ? `năm ${tuoiTu || 1}–${tuoiDen || '…'}` : ''
export const triggerText = ({ kichHoat }: FarmingTemplate) => {
  const { i, n } = TASK_TRIGGERS[kichHoat || 'thang'] ?? { i: '📌', n: kichHoat }
  return `${i} ${n}`
}

function cells(template: FarmingTemplate) {
  const colour = GROUP_COLOURS[template.nhom ?? ''] ?? NO_GROUP_COLOUR
  const striped = `repeating-linear-gradient(135deg, ${colour} 0 5px, transparent 5px 10px)`
  const now = farmingYear.nam === thisYear() ? Number(today().slice(5, 7)) : 0
  return MONTHS.map((month) => {
    const window = monthWindows(template)
      .filter(({ tu, den }) => tu <= month && month <= den)
      .pop()
    const [left, right] = [window?.tu === month ? '.5rem' : '0', window?.den === month ? '.5rem' : '0']
    const times = window?.tu === month && (template.lap ?? 1) > 1 ? `×${template.lap}` : ''
    return html`<td class="px-0 k-off" style=${month === now ? 'background:var(--k-green-soft)' : ''}>
      ${
        window
          ? html`<div
              class="text-white text-center small fw-bold"
              style="height:1.35rem;background:${isMilestone(template) ? striped : colour};border-radius:${left} ${right} ${right} ${left}"
            >
              ${times}
            </div>`
          : nothing
      }
    </td>`
  })
}

function progress(template: FarmingTemplate, own: readonly TaskRow[]) {
  if (isMilestone(template)) return html`<small class="text-secondary">mốc tham khảo</small>`
  if (!own.length)
    return html`<small class="text-secondary"
      >${farmingYear.plans.length ? 'không lô nào áp dụng' : 'chưa sinh kế hoạch'}</small
    >`
  const count = (...keys: string[]) => own.filter(({ status }) => keys.includes(status)).length
  const [accepted, reported, late] = [count('nt', 'hoanthanh'), count('xong'), count('quahan')]
  const part = (many: number, look: string) =>
    html`<div class=${look} style="width:${(many / own.length) * 100}%"></div>`
  return html`<div class="progress" style="height:.6rem">
      ${part(accepted, 'progress-bar bg-success')} ${part(reported, 'progress-bar bg-info')}
      ${part(late, 'progress-bar bg-danger')}
    </div>
    <small
      >${showNumber(accepted)}/${showNumber(own.length)} việc ·
      ${showNumber(new Set(own.map(({ plan }) => plan.loKey)).size)}
      lô${late ? html` · <b class="text-danger">${showNumber(late)} quá hạn</b>` : nothing}</small
    >`
}

export function yearView() {
  if (!farmingYear.templates.length) return farmingYear.problem ? nothing : noTemplates()
  const tasks = new Map<string, TaskRow[]>()
  for (const row of taskRows()) {
    const own = tasks.get(row.task.ma)
    if (own) own.push(row)
    else tasks.set(row.task.ma, [row])
  }
  const place = calendarView.doi
    ? `của ${teamName(calendarView.doi)}${calendarView.to && ` · ${pointName(calendarView.to)}`}`
    : 'toàn công ty'
  const groups = [
    ['Vườn kinh doanh', 'KD'],
    ['Vườn kiến thiết cơ bản', 'KTCB'],
    ['Chung KD + KTCB', 'TAT_CA'],
  ] as const
  const now = farmingYear.nam === thisYear() ? Number(today().slice(5, 7)) : 0
  return html`<p class="text-secondary">
      Mỗi thanh là một đợt việc; số trên thanh = số lần trong đợt. Thanh sọc = mốc tham khảo (không giao theo lô). Cột
      phải = tiến độ ${place} (xanh lá: đã nghiệm thu/hoàn thành · xanh dương: đội báo xong · đỏ: quá hạn). Bấm một dòng
      để xem từng lô.
    </p>
    <div class="card">
      <div class="k-scroll">
        <table class="table table-hover k-table k-stack mb-0">
          <thead>
            <tr>
              <th>Công việc</th>
              ${MONTHS.map(
                (month) =>
                  html`<th
                    class="text-center px-1 k-off"
                    style="min-width:2.6rem;${month === now ? 'background:var(--k-green-soft)' : ''}"
                  >
                    T${month}
                  </th>`,
              )}
              <th style="min-width:14rem">Tiến độ</th>
            </tr>
          </thead>
          <tbody>
            ${groups.map(([title, key]) =>
              drawLater(() => {
                const own = farmingYear.templates.filter(({ an, apDung }) => !an && (apDung || 'TAT_CA') === key)
                return own.length
                  ? html`<tr class="table-light">
                        <th colspan="14" class="w-100">${title}</th>
                      </tr>
                      ${own.map(
                        (template) =>
                          html`<tr style="cursor:pointer" @click=${() => SanluongNongVu.moViec(templateCode(template))}>
                            <td class="k-wrap">
                              <button type="button" class="btn btn-link fw-bold text-start text-wrap p-0">
                                ${template.ten}
                              </button>
                              <div class="small text-secondary w-100">
                                <b class="d-lg-none no-print"
                                  >${template.hangThang ? '' : 'Tháng '}${showMonths(template)} ·
                                </b>
                                ${[
                                  triggerText(template),
                                  ageRange(template),
                                  template.loaiBB && `📋 ${MINUTES_NAMES[template.loaiBB] ?? template.loaiBB}`,
                                ]
                                  .filter(Boolean)
                                  .join(' · ')}${template.suKien ? html`<br />${template.suKien}` : nothing}
                              </div>
                            </td>
                            ${cells(template)}
                            <td style="min-width:14rem">
                              <div class="w-100">${progress(template, tasks.get(templateCode(template)) ?? [])}</div>
                            </td>
                          </tr>`,
                      )}`
                  : nothing
              }),
            )}
          </tbody>
        </table>
      </div>
    </div>
    ${
      farmingYear.plans.length || farmingYear.problem
        ? nothing
        : html`<div class="alert alert-warning mt-3">
            Chưa có kế hoạch theo lô năm ${farmingYear.nam}.
            ${
              me.may('garden.manage')
                ? html`Bấm <b>⚙ Sinh kế hoạch ${farmingYear.nam}</b> để app tạo việc cho từng lô từ danh mục.`
                : 'Admin / phòng KTNN bấm "Sinh kế hoạch" để tạo.'
            }
          </div>`
    }`
}
