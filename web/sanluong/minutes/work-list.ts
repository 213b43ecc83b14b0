// The minutes of a month and kind: chips, table with sums, Excel and the printed minutes.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { showAlert } from '#components/dialog'
import { printInFrame } from '#components/print/print-frame'
import { redraw } from '#components/screens'
import type { WorkMinutes } from '#records/field-minutes'
import { resultOf } from '#sanluong/visits/core/results'
import { showDay, thisMoment } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'
import { settings } from '#utils/settings'
import {
  kindOfWork,
  shownAmount,
  WORK_KINDS,
  excelKind,
  withRates,
  workTotals,
  type WorkField,
} from './core/work-kinds'
import { workPaper } from './core/work-paper'
import { bareTeam, mayWriteMinutes, pointName, teamName } from './host'
import { changeButtons, conclusion, proofOf, searchField, teamFilter } from './list-parts'
import { chonLoai, editWorkMinutes, deleteWorkMinutes } from './work-form'
import {
  workedArea,
  asStored,
  countOfKind,
  workFilter,
  workData,
  listedWork,
  loadWorkMinutes,
  distinctLots,
  shownMonth,
} from './work-state'

const nameOfTeam = ({ doi, idphongban }: WorkMinutes) => doi || teamName(idphongban)
const monthText = () => shownMonth().split('-').reverse().join('/')
const hasArea = (fields: readonly WorkField[]) => fields.some(({ key }) => key === 'dt')

/** Both sides sign it: it says what is stored, not what this page read in the morning. */
export async function inBB(id: string) {
  const known = workData.minutes.find((one) => one.id === id)
  if (!known) return undefined
  const minutes = await asStored(known)
  if (!minutes) return showAlert(`Biên bản lô ${known.loCode} vừa được xoá trên máy khác, nên không in nữa.`)
  const names = {
    company: settings.companyName,
    team: bareTeam(nameOfTeam(minutes)),
    point: pointName(minutes.idbophan),
  }
  return printInFrame('nvgsPrint', workPaper(minutes, names))
}

export async function xuatExcel(): Promise<void> {
  const report = await import('#utils/papers/excel-report').catch(() => undefined)
  if (!report) return showAlert('Chưa tải xong bộ xuất Excel — chờ vài giây rồi thử lại.')
  await loadWorkMinutes() // people sign it: with what others have corrected meanwhile
  const minutes = listedWork()
  if (!minutes.length) return showAlert('Không có biên bản nào để xuất (theo tháng / đội / ô tìm đang chọn).')
  const { key, title, fields } = kindOfWork(workFilter.kind)
  const month = shownMonth()
  const ownArea = !hasArea(fields)
  const rates = fields.some((field) => field.computed)
  const value = (field: WorkField, values: Record<string, unknown>) =>
    field.type === 'chu' ? shownAmount(field, values[field.key]) : (readNumber(values[field.key]) ?? '')
  const sums = workTotals(key, minutes)
  const place = workFilter.team ? `Đội sản xuất ${bareTeam(teamName(workFilter.team))}` : 'Toàn công ty'
  await report.BaoCaoExcel.xuat({
    tenTep: `Nong_vu_${key}_${month}${workFilter.team && `_${workFilter.team}`}.xlsx`,
    sheet: `${key}_${month.replace('-', '')}`,
    huong: 'ngang',
    tieuDe: `BẢNG TỔNG HỢP ${title} THÁNG ${monthText()}`,
    phuDe: `${place} · ${minutes.length} biên bản · ${distinctLots(minutes).length} lô`,
    donVi: '',
    ky: ['ĐẠI DIỆN ĐỘI SẢN XUẤT', 'TỔ GIÁM SÁT', 'NGƯỜI LẬP BIỂU'],
    ngay: thisMoment(),
    ghiChu: rates ? ['Tỉ lệ ở dòng tổng cộng tính lại từ các số đã cộng, không cộng các tỉ lệ từng lô.'] : [],
    cot: [
      { ten: 'TT', rong: 5, kieu: 'stt' },
      { ten: 'Ngày', rong: 10, kieu: 'ma' },
      { ten: 'Đội', rong: 12, kieu: 'chu' },
      { ten: 'Điểm tiếp nhận', rong: 9, kieu: 'chu' },
      { ten: 'Lô', rong: 10, kieu: 'ma' },
      { ten: 'Năm trồng', rong: 7, kieu: 'ma' },
      { ten: 'Giống', rong: 11, kieu: 'chu' },
      ...(ownArea ? [{ ten: 'DT lô (ha)', rong: 9, kieu: 'so2' as const }] : []),
      ...fields.map((field) => ({
        ten: field.label,
        rong: field.type === 'chu' ? 16 : 9,
        kieu: excelKind(field),
        ...(field.group && { nhom: field.group }),
      })),
      { ten: 'Kết luận', rong: 9, kieu: 'ma' },
      { ten: 'Nhận xét', rong: 26, kieu: 'chu', xuong: true },
    ],
    dong: minutes.map((one, at) => {
      const values = withRates(key, one.so)
      return [
        at + 1,
        showDay(one.ngay),
        nameOfTeam(one),
        pointName(one.idbophan),
        one.loCode,
        one.namTrong,
        one.giong,
        ...(ownArea ? [Number(one.dtLo) || 0] : []),
        ...fields.map((field) => value(field, values)),
        resultOf(one.ketLuan).n,
        one.ghiChu,
      ]
    }),
    tong: {
      nhan: 'TỔNG CỘNG',
      gia: [
        ...Array.from({ length: 7 }, () => ''),
        ...(ownArea ? [workedArea(minutes)] : []),
        ...fields.map((field) => (field.summed || field.computed ? value(field, sums) : '')),
        '',
        '',
      ],
    },
  })
}

export const kindChips = () =>
  html`<div id="nvgsChips" class="k-strip mb-3" role="group" aria-label="Loại công việc">
    ${WORK_KINDS.map(({ key, icon, name }) => {
      const count = countOfKind(key)
      return html`<button
        type="button"
        class=${key === workFilter.kind ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
        aria-pressed=${key === workFilter.kind}
        @click=${() => chonLoai(key)}
      >
        ${icon} ${name} ${count ? html`<span class="badge text-bg-secondary">${count}</span>` : nothing}
      </button>`
    })}
  </div>`

function row(minutes: WorkMinutes, fields: readonly WorkField[]) {
  const values = withRates(minutes.loaiNV, minutes.so)
  return html`<tr>
    <td><span class="d-lg-none no-print fw-bold">${minutes.loCode} · </span>${showDay(minutes.ngay)}</td>
    <td>${nameOfTeam(minutes)}</td>
    <td>${pointName(minutes.idbophan)}</td>
    <td class="k-off"><b>${minutes.loCode}</b></td>
    <td data-label="Trồng">${minutes.namTrong}</td>
    <td>${minutes.giong}</td>
    ${hasArea(fields) ? nothing : html`<td class="k-num" data-label="DT lô">${showNumber(minutes.dtLo, 2)}</td>`}
    ${fields.map(
      (field) =>
        html`<td class=${field.type === 'chu' ? '' : 'k-num'} data-label=${field.label}>
          ${shownAmount(field, values[field.key])}
        </td>`,
    )}
    <td>${conclusion(minutes.ketLuan)}</td>
    <td>${proofOf(minutes)}</td>
    <td>${minutes.createdByName}</td>
    <td class="k-end">
      <button
        type="button"
        class="btn btn-link"
        title="In biên bản"
        aria-label="In biên bản lô ${minutes.loCode}"
        @click=${() => inBB(minutes.id)}
      >
        🖨</button
      >${changeButtons(minutes, editWorkMinutes, deleteWorkMinutes)}
    </td>
  </tr>`
}

function totals(minutes: readonly WorkMinutes[], fields: readonly WorkField[]) {
  const sums = workTotals(workFilter.kind, minutes)
  return html`<tr class="fw-bold">
    <td colspan="6">TỔNG CỘNG (${distinctLots(minutes).length} lô)</td>
    ${hasArea(fields) ? nothing : html`<td class="k-num" data-label="DT lô">${showNumber(workedArea(minutes), 2)}</td>`}
    ${fields.map((field) => {
      const text = (field.summed || field.computed) && sums[field.key] ? shownAmount(field, sums[field.key]) : ''
      return html`<td class="k-num" data-label=${text ? field.label : nothing}>${text}</td>`
    })}
    <td colspan="3"></td>
    <td class="k-end"></td>
  </tr>`
}

function table(minutes: readonly WorkMinutes[]) {
  const { fields } = kindOfWork(workFilter.kind)
  const conclusions = minutes.map(({ ketLuan }) => resultOf(ketLuan).n)
  const count = (key: string) => conclusions.filter((name) => name === resultOf(key).n).length
  return html`<p class="card-body py-2 m-0">
      Kết luận: ${count('dat')} đạt · ${count('nhacnho')} nhắc nhở · ${count('viham')} vi
      phạm${fields.some((field) => field.computed) ? ' · tỉ lệ ở dòng tổng tính lại từ số cộng, không cộng các tỉ lệ' : nothing}
    </p>
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack">
        <thead>
          <tr>
            <th>Ngày</th>
            <th>Đội</th>
            <th>Điểm tiếp nhận</th>
            <th>Lô</th>
            <th>Năm trồng</th>
            <th>Giống</th>
            ${hasArea(fields) ? nothing : html`<th class="k-num">DT lô (ha)</th>`}
            ${fields.map(({ label, type }) => html`<th class=${type === 'chu' ? '' : 'k-num'}>${label}</th>`)}
            <th>Kết luận</th>
            <th>Bằng chứng</th>
            <th>Người lập</th>
            <th class="k-end"></th>
          </tr>
        </thead>
        <tbody>
          ${minutes.map((one) => row(one, fields))} ${totals(minutes, fields)}
        </tbody>
      </table>
    </div>`
}

export function workList(reload: () => unknown) {
  const minutes = listedWork()
  const { icon, name } = kindOfWork(workFilter.kind)
  const team = workFilter.team && ` của ${teamName(workFilter.team)}`
  const searched = workFilter.text.trim() && ' khớp ô tìm'
  const first = mayWriteMinutes() ? ' Lập biên bản ở form phía trên.' : ''
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h5 m-0" id="nvgsDsTit">${icon} ${name} — tháng ${monthText()} (${minutes.length} biên bản)</h2>
      <span class="k-push"
        >${busyButton('↻', reload, { look: 'btn btn-outline-secondary', busy: '', title: 'Tải lại biên bản và danh mục lô' })}
        ${busyButton('📥 Xuất Excel', xuatExcel, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
      >
    </div>
    <div class="card-body k-bar pb-0">
      <div>
        ${dateField({
          id: 'nvgsThang',
          month: true,
          label: 'Tháng',
          value: workFilter.month,
          change(month) {
            workFilter.month = month
            redraw()
          },
        })}
      </div>
      ${teamFilter('nvgsLDoi', workFilter)} ${searchField('nvgsTim', workFilter)}
    </div>
    <div id="nvgsDs">
      ${
        minutes.length
          ? table(minutes)
          : html`<p class="card-body m-0">
              Chưa có biên bản ${name.toLowerCase()} nào trong tháng ${monthText()}${team}${searched}.${first}
            </p>`
      }
    </div>
  </section>`
}
