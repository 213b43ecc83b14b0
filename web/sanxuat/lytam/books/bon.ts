// The storage tanks: one lot in each, from the first filling until it has left.
import { button } from '#components/button'
import { usageNote } from '#components/page/narrow'
import { html, nothing } from 'lit-html'
import type { AmmoniaKind, StorageLot } from '#records/latex-workbook'
import { exportCheck } from '#sanxuat/lytam/core/lot-tests'
import { fmtKg, showRounded } from '#sanxuat/lytam/core/numbers'
import { firstDayOf, tonLo } from '#sanxuat/lytam/core/stock'
import { showDay } from '#utils/dates'
import { printButton, bookHeading } from '#sanxuat/lytam/cells'
import { notKnown } from '#sanxuat/lytam/parts'
import { N_BON, TOLERANCE } from '#sanxuat/lytam/specification'
import { checkStateToday, addToWorkbook, chonBuoc, loById, TabLyTam } from '#sanxuat/lytam/workbook'
import { sum } from '#utils/numbers'
import { lotView, statusTag } from './bon-lo'

/**
 * The table of finished lots holds at most this many rows. Its heading still counts every finished
 * lot, so with 250 of them it says 250 above 200 rows.
 */
const MAX_SHOWN = 200

/**
 * Chooses the lot first and changes the step last, so that view() already finds the id in _loChon
 * when the step is drawn. An id that no lot has still changes the step, and view() then falls back
 * to the grid.
 */
export function moLo(id: string) {
  TabLyTam._loChon = id
  const lot = loById(id)
  // Not awaited, so the lot opens without waiting for this call. The optional call skips it while
  // nothing is registered under that name.
  if (lot) void TabLyTam._taiQLCL?.(lot)
  chonBuoc('bon')
}

/**
 * One tank of the grid. With a lot it is a button that opens the lot through moLo; without one it
 * is a plain box, as there is nothing to open.
 */
function card(tank: number, lot?: StorageLot) {
  if (!lot) return html`<div class="card card-body p-2 text-secondary"><b>Bồn ${tank}</b>Trống</div>`
  // The overdue flag is looked at only when there is a day for the next check (ke). A lot without
  // that day shows neither the warning nor the plan.
  const { sn, ke, tre, tuoi } = checkStateToday(lot)
  // The result has four outcomes, tried in this order: a null verdict shows the test's day alone,
  // a pass that isOld asks for a new test, a fail says so even when it is old, and a pass may lack
  // indicators. With two entries in thieu it reads "đạt, thiếu 2 chỉ tiêu".
  const check = exportCheck(lot)
  // A balance slightly below zero is tolerated. The warning comes only once it is lower than minus
  // TOLERANCE.
  const { ton } = tonLo(lot)
  return html`<button
    type="button"
    class="card card-body p-2 text-start gap-1"
    style="align-items:flex-start"
    @click=${() => moLo(lot.id)}
  >
    <span class="d-flex flex-wrap w-100 align-items-center gap-2"
      ><b>Bồn ${tank}</b> ${lot.loai} <span class="ms-auto">${statusTag(lot.status)}</span></span
    >
    <span>Lô ${lot.code} · <b>${fmtKg(ton)}</b> kg</span>
    ${ton < -TOLERANCE ? html`<span class="k-st bad text-wrap">⚠ tồn âm: kiểm lại số nạp và phiếu xuất</span>` : nothing}
    ${sn ? html`<span>SN ${showDay(sn)} · ${tuoi} ngày</span>` : nothing}
    ${
      ke
        ? tre
          ? html`<span class="k-st bad text-wrap">⚠ quá hạn kiểm ${showDay(ke)}</span>`
          : html`<span>Kiểm kế ${showDay(ke)}</span>`
        : nothing
    }
    ${
      check
        ? html`<span
            >KN ${showDay(check.test.ngay)}
            ${
              check.verdict.dat === null
                ? nothing
                : check.verdict.dat && check.isOld
                  ? html`<span class="k-st warn text-wrap">nhận thêm mủ: kiểm lại</span>`
                  : html`<span class=${check.verdict.dat ? 'text-success fw-semibold' : 'text-danger fw-semibold'}
                      >${!check.verdict.dat ? 'chưa đạt' : check.thieu.length ? `đạt, thiếu ${check.thieu.length} chỉ tiêu` : 'đạt TCVN'}</span
                    >`
            }</span
          >`
        : nothing
    }
  </button>`
}

/**
 * An adjustment of zero is passed on as null and its cell is marked k-off, so it stands apart from
 * a real adjustment, which may also be negative.
 */
const finishedLine = (lot: StorageLot) => {
  const { nhap, xuat, dieuChinh } = tonLo(lot)
  return html`<tr>
    <td>${lot.code}</td>
    <td class="k-num" data-label="Bồn">${lot.bon}</td>
    <td>${lot.loai}</td>
    <td data-label="Bắt đầu nạp">${showDay(firstDayOf(lot))}</td>
    <td data-label="Sinh nhật">${showDay(checkStateToday(lot).sn)}</td>
    <td class="k-num" data-label="Nhập (kg)">${showRounded(nhap)}</td>
    <td class="k-num k-lead" data-label="kg xuất">${showRounded(xuat)}</td>
    <td class=${dieuChinh ? 'k-num' : 'k-num k-off'} data-label="Điều chỉnh">${showRounded(dieuChinh || null)}</td>
    <td class="text-end no-print">${button('Xem', () => moLo(lot.id), { look: 'btn btn-link' })}</td>
  </tr>`
}

function finished() {
  // The exact opposite of the filter in grid(), so a lot is either in this table or among the
  // tanks, never in both.
  const all = TabLyTam._lots.filter(({ status }) => status === 'het')
  if (!all.length) return nothing
  // The latest start comes first; year-first days compare correctly as text. The slice gives sort
  // an array of its own, so the order of _lots is not touched.
  const lots = all.slice(0, MAX_SHOWN).sort((a, b) => (a.ngayBatDau < b.ngayBatDau ? 1 : -1))
  return html`<details class="card">
    <summary class="card-body">Lô đã kết thúc (${all.length})</summary>
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack k-led">
        <thead>
          <tr>
            <th>Lô</th>
            <th class="k-num">Bồn</th>
            <th>Loại</th>
            <th>Bắt đầu nạp</th>
            <th>Sinh nhật</th>
            <th class="k-num">Nhập (kg)</th>
            <th class="k-num">Xuất (kg)</th>
            <th class="k-num">Điều chỉnh</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${lots.map(finishedLine)}
        </tbody>
      </table>
    </div>
  </details>`
}

function grid() {
  // The totals, the overdue count and the cards share this one list. Two HA lots with 1,200 kg and
  // -50 kg give a stock of 1,200, not 1,150.
  const open = TabLyTam._lots.filter(({ status }) => status !== 'het')
  // A lot that shipped more than it got takes nothing from the others.
  const stock = (kind: AmmoniaKind) =>
    fmtKg(sum(open.filter(({ loai }) => loai === kind).map((lot) => Math.max(0, tonLo(lot).ton))))
  const late = open.filter((lot) => checkStateToday(lot).tre).length
  return html`${bookHeading('🏺 Bồn tồn trữ — 1 bồn = 1 lô', 'Phụ lục 3f · 3j · 3i', [
      printButton('inSN', '🖨 Sổ lấy mẫu sinh nhật (3j)'),
      printButton('inKQ', '🖨 Bảng tổng hợp KQ KN (3a15)'),
    ])}
    ${usageNote(
      html`<p class="text-secondary m-0">
        Lô = số bồn + loại sản phẩm + ngày sinh nhật (ngày SX bình quân gia quyền theo KL nạp) + KL thực tế. Sau khi
        <b>chốt đầy bồn</b>, cứ ~7 ngày kiểm sinh nhật 1 lần (khuấy 1 giờ, lắng 15–30 phút, lấy mẫu 3 vị trí sâu ¼ – ½ –
        ¾). Đầy bồn mỗi ngày khuấy 5–10 phút. Đạt TCVN 6314:2013 mới được xuất.
      </p>`,
    )}
    <p class="m-0">
      Tồn: HA <b>${stock('HA')}</b> kg · LA <b>${stock('LA')}</b> kg
      ${late ? html` · <span class="text-danger fw-semibold">${late} bồn quá hạn kiểm sinh nhật</span>` : nothing}
    </p>
    <div class="d-grid gap-2" style="grid-template-columns:repeat(auto-fill,minmax(min(13.5rem,48%),1fr))">
      ${Array.from({ length: N_BON }, (_, at) => {
        const here = open.filter(({ bon }) => bon === at + 1) // two where latex came back to a finished one
        return here.length ? here.map((lot) => card(at + 1, lot)) : card(at + 1)
      })}
    </div>
    ${finished()}`
}

export function view() {
  const lot = loById(TabLyTam._loChon)
  // Whatever notKnown returns takes the place of the whole screen; only null or undefined lets the
  // lots through. Otherwise lots that are not known yet would look like empty tanks.
  return notKnown('lots') ?? (lot ? lotView(lot) : grid())
}

addToWorkbook({ moLo })
