// One day's tapping plan beside its weighings, worker by worker.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/date-field'
import { busyButton } from '#components/dialog'
import { empty, failure, skeleton } from '#components/screens'
import { searchField } from '#components/search-field'
import { selectField } from '#components/select-field'
import { tiles } from '#components/tiles'
import { capped } from '#components/unroll'
import { today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { notesOf, type PlanCheck, type PlanRow, type Status, STATUSES, statusName } from './core/plan-check'
import { check, chosen, loadCcKh, mayAll, pointName, shownRows, textsOf, units } from './plan-state'

const MOST = 400
const outline = 'btn btn-outline-secondary'

export const planOrder = (one: PlanRow, other: PlanRow) =>
  compareText(pointName(one.to), pointName(other.to)) ||
  STATUSES.indexOf(one.tt) - STATUSES.indexOf(other.tt) ||
  compareText(one.ten, other.ten)

export function planView() {
  const { data, loading, problem } = check
  return html`<div class="k-bar align-items-end" role="search">
      <div>
        <label class="form-label" for="ccKhDay">Ngày</label>
        ${dateField({
          id: 'ccKhDay',
          value: chosen.day,
          change(day) {
            chosen.day = day
            void loadCcKh()
          },
        })}
      </div>
      ${units.select('team', { id: 'ccKhDoi', first: mayAll() ? 'Mọi đội' : false })}
      ${units.select('point', { id: 'ccKhTo' })}
      ${selectField(
        'ccKhTt',
        'Trạng thái',
        choices(
          [
            ...STATUSES.map((value) => ({ value, label: statusName(value, chosen.day, today()) })),
            { value: 'choang', label: 'Cạo choàng' },
          ],
          chosen.status,
          'Mọi trạng thái',
        ),
        (value) => (chosen.status = value),
      )}
      ${searchField('ccKhSearch', '🔍 Tên, mã, phần cạo…', chosen.search, (text) => (chosen.search = text), 'Tìm kiếm')}
      <button type="button" class=${outline} @click=${loadCcKh}>🔄 Tải</button>
      ${busyButton('📥 Xuất Excel', async () => (await import('./plan-export')).ccExportKh(), {
        look: outline,
        busy: 'Đang xuất…',
      })}
    </div>
    ${problem ? failure(problem, '', () => void loadCcKh()) : nothing}
    ${
      loading
        ? html`<section class="card">${skeleton('Đang tải kế hoạch cạo và phiếu cân…')}</section>`
        : data
          ? result(data)
          : nothing
    }`
}

function result(data: PlanCheck) {
  const rows = shownRows().sort(planOrder)
  const all = shownRows('')
  const count = (status: Status) => all.filter(({ tt }) => tt === status).length
  const tile = (status: Status, colour?: string) => ({
    label: statusName(status, data.ngay, today()),
    value: count(status),
    decimals: 0,
    colour,
  })
  return html`${tiles([
      { label: 'Công nhân', value: all.length, decimals: 0 },
      tile('dacan'),
      tile('chuacan', '#c77700'),
      tile('nghi', '#a61b14'),
      tile('ngoaikh', '#2f6fb7'),
      { label: 'Cạo choàng', value: data.choang.length, decimals: 0, unit: 'cặp' },
    ])}
    <section class="card">
      ${
        rows.length
          ? table(rows, data)
          : empty(
              data.rows.length ? 'Không có công nhân nào khớp bộ lọc.' : 'Ngày này chưa có kế hoạch cạo và phiếu cân.',
            )
      }
    </section>
    <section class="card">
      <div class="card-body">
        <h2 class="h6">Phần cạo bỏ trống trong ngày (${data.bo.length})</h2>
        ${
          data.bo.length
            ? html`<div class="d-flex flex-wrap gap-2">
                ${data.bo.map(({ pc, ten }) => html`<span class="border rounded px-2">${pc} (${ten})</span>`)}
              </div>`
            : 'không có'
        }
      </div>
    </section>`
}

const looks: Record<Status, string> = { dacan: 'k-st ok', chuacan: 'k-st warn', nghi: 'k-st bad', ngoaikh: 'k-st info' }
const lines = (all: readonly string[]) => all.map((one) => html`<div>${one}</div>`)
const tsc = ({ nuoc, nt }: PlanRow) => (nt ? showNumber(nt / nuoc, 1) : '')

const table = (rows: readonly PlanRow[], data: PlanCheck) =>
  html`<div class="k-scroll">
    <table class="table table-hover k-table">
      <thead>
        <tr>
          <th>Mã NV</th>
          <th>Họ và tên</th>
          <th>Điểm tiếp nhận</th>
          <th>Phần cạo theo kế hoạch</th>
          <th>Trạng thái</th>
          <th>Cạo thay cho</th>
          <th>Được cạo thay bởi</th>
          <th class="k-num">Số phiếu</th>
          <th class="k-num">Nước (kg)</th>
          <th class="k-num">TSC %</th>
          <th class="k-num">Tạp (kg)</th>
          <th>Ghi chú</th>
        </tr>
      </thead>
      <tbody>
        ${capped(
          rows,
          MOST,
          12,
          (row) => {
            const { cho, boi } = textsOf(row)
            return html`<tr>
              <td>${row.id}</td>
              <td>${row.ten}</td>
              <td>${pointName(row.to)}</td>
              <td>${lines(row.pcs.map(({ ma, phien }) => (phien ? `${ma} (${phien})` : ma)))}</td>
              <td><span class=${looks[row.tt]}>${statusName(row.tt, data.ngay, today())}</span></td>
              <td class="k-wrap">${lines(cho)}</td>
              <td class="k-wrap">${lines(boi)}</td>
              <td class="k-num">${showNumber(row.phieu || null, 0)}</td>
              <td class="k-num">${showNumber(row.nuoc || null, 1)}</td>
              <td class="k-num">${tsc(row)}</td>
              <td class="k-num">${showNumber(row.tap || null, 1)}</td>
              <td class="k-wrap">${lines(notesOf(row, data))}</td>
            </tr>`
          },
          'CN',
        )}
      </tbody>
    </table>
  </div>`
