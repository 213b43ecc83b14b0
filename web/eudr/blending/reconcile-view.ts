// How the comparison of a compartment with its weigh records looks.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { tiles } from '#components/tables/tiles'
import { binLabel } from '#eudr/blending/core/compartments'
import type { DayTruck } from '#eudr/blending/core/fill-trucks'
import { SUBTYPE } from '#eudr/blending/core/fills'
import { type Counters, isWeighed, type Problem } from '#eudr/blending/core/reconcile-weights'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { normCode } from '#utils/text'
import { tripChoices, reconciliation, type Reconciliation, reconcileResult } from './reconcile'

const names: Record<keyof Counters, string> = {
  ok: 'chuyến khớp phiếu đã lưu',
  khopLai: 'khớp lại theo ngày và biển số',
  mat: 'không tìm thấy phiếu',
  trung: 'trùng biển số trong ngày',
  khacLoai: 'phiếu ghi loại mủ khác',
  khongTap: 'phiếu không có mủ tạp',
}

const kinds = [
  ['muChen', 'chén'],
  ['muDong', 'đông'],
  ['muDay', 'dây'],
] as const

function candidate({ key, xe }: Problem, id: string) {
  return (record: DayTruck) => {
    const current = tripChoices.get(key) === record.id
    const held = kinds.flatMap(([field, name]) =>
      record[field] > 0 ? [`${name} ${showNumber(record[field])} kg`] : [],
    )
    return html`<div class="k-bar align-items-center py-1 ${current ? 'border border-success rounded px-2' : ''}">
      <span class="flex-fill"
        ><strong>CT ${record.soCt || record.id.slice(0, 6)}</strong> · ${record.donVi || '—'}
        ${normCode(record.soXe) === normCode(xe) ? nothing : html`<span class="text-secondary">[${record.soXe}]</span>`}
        ·
        ${held.join(' · ') || 'không có mủ tạp'}${
          record.muNuoc > 0
            ? html`<span class="text-secondary"> · nước ${showNumber(record.muNuoc)} kg</span>`
            : nothing
        }</span
      >
      ${button(current ? '✓ Đang chọn' : 'Chọn', () => reconciliation.chonChuyen(key, record.id, id), {
        look: current ? 'btn btn-outline-secondary text-success' : 'btn btn-outline-secondary',
        writes: true,
      })}
    </div>`
  }
}

const problem = (id: string) => (row: Problem) =>
  html`<div class="border-bottom py-2">
    ${showDay(row.ngay)} · <strong>${row.xe}</strong>
    <span class="text-warning-emphasis">${row.ly}</span>
    ${row.cands.map(candidate(row, id))}
  </div>`

const change = (before: number, after: number) =>
  before === after
    ? 'không đổi'
    : `trước ${showNumber(before)} · ${after > before ? '+' : '−'}${showNumber(Math.abs(after - before))}`

const intakes = ({ from, fills }: Reconciliation) =>
  html`<div class="card k-scroll my-3" style="max-height:18rem">
    <table class="table k-table">
      <thead>
        <tr>
          <th>Đợt nhập</th>
          <th>Loại mủ</th>
          <th class="k-num">Số xe</th>
          <th class="k-num">Tươi đã lưu (kg)</th>
          <th class="k-num">Tươi tính lại (kg)</th>
          <th class="k-num">Khô đã lưu (kg)</th>
          <th class="k-num">Khô tính lại (kg)</th>
        </tr>
      </thead>
      <tbody>
        ${from.map((old, at) => {
          const now = fills[at]!
          const differs = Number(old.freshKg) !== now.freshKg || Number(old.dryKg) !== now.dryKg
          return html`<tr class=${differs ? 'table-warning' : ''}>
            <td>${showDay(old.date)}</td>
            <td>${SUBTYPE[old.subtype] ?? old.subtype}${isWeighed(old) ? '' : ' · giữ nguyên (không có phiếu cân)'}</td>
            <td class="k-num">${old.vehicleRefs?.length || ''}</td>
            <td class="k-num">${showNumber(old.freshKg)}</td>
            <td class="k-num">${showNumber(now.freshKg)}</td>
            <td class="k-num">${showNumber(old.dryKg)}</td>
            <td class="k-num">${showNumber(now.dryKg)}</td>
          </tr>`
        })}
      </tbody>
    </table>
  </div>`

export function reconcileView() {
  if (!reconcileResult) return nothing
  const { id, tank, before, after, counters, problems } = reconcileResult
  return html`<p class="mb-2"><strong>${binLabel(tank)}</strong> · ${tank.code}</p>
    ${tiles([
      { label: '⚖️ KL tươi tính lại', value: after.fresh, unit: 'kg', note: change(before.fresh, after.fresh) },
      { label: '🧱 Quy khô tính lại', value: after.dry, unit: 'kg', note: change(before.dry, after.dry) },
    ])}
    <p class="my-2">
      ${(Object.keys(names) as (keyof Counters)[])
        .filter((name) => counters[name])
        .map((name, at) => html`${at ? ' · ' : ''}<strong>${counters[name]}</strong> ${names[name]}`)}
    </p>
    ${intakes(reconcileResult)}
    ${
      problems.length
        ? html`<h3 class="h6">Chuyến cần xem lại</h3>
            ${problems.map(problem(id))}`
        : nothing
    }`
}
