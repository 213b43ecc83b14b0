// The tasks of every lot, with what teams reported and which minutes accept them.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { capped } from '#components/tables/unroll'
import { showDay, showShortDay, today, thisYear } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { pointName, teamName } from '#sanluong/core/names'
import { taskFilter, farmingYear, mayReportTask, nameOf, taskRows, SanluongNongVu } from './calendar'
import { TASK_STATUSES } from './constants'
import { templateCode, isMilestone, type TaskRow } from './core/tasks'
import { taskList } from './task-list'

type Key = 'ma' | 'month' | 'status'
const select = (key: Key, label: string, options: Parameters<typeof choices>[0], none: string) =>
  filterSelect(`nvLoc_${key}`, label, choices(options, taskFilter[key], none), (value) =>
    Object.assign(taskFilter, { [key]: value }),
  )

/** In January the work at hand is still that of the old plan, also where the new one is there. */
const isJanuary = () => today().startsWith(`${farmingYear.nam}-01`)
const lastYear = () =>
  html`<button type="button" class="btn btn-link" @click=${() => SanluongNongVu.doiNam(farmingYear.nam - 1)}>
    Xem việc năm ${farmingYear.nam - 1}
  </button>`

const filters = () =>
  html`${select(
    'ma',
    'Công việc',
    farmingYear.templates
      .filter((template) => !template.an && !isMilestone(template))
      .map((template) => ({ value: templateCode(template), label: template.ten })),
    'Mọi công việc',
  )}
  ${select(
    'month',
    'Tháng',
    Array.from({ length: 12 }, (_, at) => ({ value: String(at + 1), label: `Tháng ${at + 1}` })),
    'Mọi tháng',
  )}
  ${select(
    'status',
    'Trạng thái',
    [
      { value: 'canlam', label: 'Cần làm (đến hạn, quá hạn)' },
      ...Object.entries(TASK_STATUSES)
        .filter(([key]) => key !== 'hoanthanh')
        .map(([value, { n }]) => ({ value, label: value === 'nt' ? 'Đã nghiệm thu / hoàn thành' : n })),
    ],
    'Mọi trạng thái',
  )}
  ${filterSearch('', 'Tìm lô', '🔍 Tìm mã lô…', taskFilter.text, (value) => (taskFilter.text = value))}`

/** What was said of a task: minutes, report, reason. */
export const answerParts = ({ minutes, report, task }: TaskRow) => [
  minutes ? html`<div>📋 ${showDay(minutes.ngay)} · ${minutes.createdByName}</div>` : nothing,
  report
    ? html`<div>✓ ${showDay(report.ngay)} · ${report.byName}${report.ghiChu ? ` — ${report.ghiChu}` : ''}</div>`
    : nothing,
  task.hoan ? html`<div>⏸ ${task.hoan.lyDo}</div>` : nothing,
]

function actions({ plan, task, status }: TaskRow) {
  if (!mayReportTask(plan) || status === 'nt') return nothing
  const button = (label: string, run: typeof SanluongNongVu.baoXong) =>
    html`<button type="button" class="btn btn-link" @click=${() => void run(plan.id, task.ma, task.lan)}>
      ${label}
    </button>`
  if (task.baoXong || task.hoan)
    return [
      task.baoXong ? nothing : button('✓ Báo xong', SanluongNongVu.baoXong),
      button(task.baoXong ? '↩ Bỏ báo xong' : '↩ Bỏ hoãn', SanluongNongVu.boBao),
    ]
  if (status === 'xong' || status === 'hoanthanh') return nothing // the fertiliser diary says so
  return [button('✓ Báo xong', SanluongNongVu.baoXong), button('⏸ Hoãn', SanluongNongVu.hoan)]
}

const line = (row: TaskRow) => {
  const { plan, task, template, status } = row
  const { look, n } = TASK_STATUSES[status]
  return html`<tr>
    <td>
      <b>${plan.loCode}</b>
      <div class="small text-secondary">
        ${[teamName(plan.idphongban), pointName(plan.idbophan)].filter(Boolean).join(' · ')}
      </div>
    </td>
    <td class="k-wrap">${nameOf(row)}${task.lan > 1 ? ` · lần ${task.lan}` : nothing}</td>
    <td data-label="Thời gian">${showShortDay(task.tu)} – ${showShortDay(task.den)}</td>
    <td class="k-num">${task.kl ? `${showNumber(task.kl, 2)} ${template?.dvt ?? ''}` : ''}</td>
    <td><span class=${look}>${n}</span></td>
    <td class="k-wrap">${answerParts(row)}</td>
    <td>${actions(row)}</td>
  </tr>`
}

const MAX_SHOWN = 300
export function taskView() {
  const tasks = taskList()
  const isPlanned = taskRows().length > 0
  return html`<div class="k-bar mb-2">
      ${filters()}
      <span class="k-push"
        >${busyButton('📥 Xuất Excel', SanluongNongVu.xuatExcel, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
      >
    </div>
    <p class="text-secondary mb-2">
      ${showNumber(tasks.length)} việc · ${showNumber(new Set(tasks.map(({ plan }) => plan.loKey)).size)} lô
      ${isJanuary() && isPlanned ? html` · việc tháng 12 chưa báo nằm ở năm trước: ${lastYear()}` : nothing}
    </p>
    ${
      tasks.length
        ? html`<div class="card">
            <div class="k-scroll">
              <table class="table table-hover k-table k-stack mb-0">
                <thead>
                  <tr>
                    <th>Lô</th>
                    <th>Công việc</th>
                    <th>Thời gian</th>
                    <th class="k-num">KL kế hoạch</th>
                    <th>Trạng thái</th>
                    <th>Chi tiết</th>
                    <th></th>
                  </tr>
                </thead>
                <tbody>
                  ${capped(tasks, MAX_SHOWN, 7, line, (rest) => `Hiển thị ${MAX_SHOWN}/${MAX_SHOWN + rest} việc — lọc thêm để xem phần còn lại`)}
                </tbody>
              </table>
            </div>
          </div>`
        : farmingYear.problem && !farmingYear.plans.length
          ? nothing
          : isPlanned
            ? empty('Không có việc nào khớp bộ lọc')
            : empty(
                `Chưa có kế hoạch theo lô năm ${farmingYear.nam}`,
                farmingYear.nam === thisYear() ? lastYear() : nothing,
              )
    }`
}
