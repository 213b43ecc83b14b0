// Two lists beside the yield of the lots: what was accepted and reached no lot, and lots whose area is missing.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { empty, redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { pointName, teamName } from '#sanluong/core/names'
import { lotKeyOf } from '#sanluong/core/lot-key'
import type { ShownLot } from '#sanluong/yield/core/lot-table'
import { LOS } from '#sanluong/page'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { callTab } from '#sanluong/frame'
import { goLoMap } from '#sanluong/ways'
import { exportUnalloc, kindName } from './yield-files'
import { unallocatedRubber, shownLots, yieldTab, waitingKg } from './yield-state'

/**
 * Draws a dialog of accepted kilograms that reached no lot, and a card, closed at first, of lots
 * that have rubber but no area. The dialog takes its rows once, when it opens; the card works its
 * rows out at each drawing from the lots shown. Whether the card is open and how far its table is
 * unrolled are kept in this module and so outlast a redraw. From the card a person goes on to the
 * lot's form or to the map.
 */
const more = unroll()

// ---- accepted, but no lot's

export function showUnallocList() {
  // Sorted as a copy, because `sort` works in place and the array comes from the tab's state. Days
  // compare as text, and rows of one day go by team.
  const rows = [...unallocatedRubber()].sort((a, b) => a.ngay.localeCompare(b.ngay) || a.doi.localeCompare(b.doi))
  const total = rows.reduce((sum, { kg }) => sum + kg, 0)
  // A figure apart from `total`: the total adds up the rows listed here, while this one is told
  // for the whole company. It is therefore shown under an empty list too.
  const waiting = waitingKg()
  const later = waiting
    ? `Toàn công ty còn ${showNumber(waiting, 0)} kg chờ TSC của điểm tiếp nhận. Ghi TSC ở phiếu cân rồi tính lại.`
    : nothing
  openDialog({
    title: '📋 Nghiệm thu chưa qui trả',
    size: 'xl',
    guard: false,
    // A function, like the body, but `rows` is fixed at opening: the button is there exactly when
    // the body shows the table.
    buttons: () =>
      rows.length
        ? busyButton('📥 Xuất Excel', exportUnalloc, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })
        : nothing,
    // An empty list has two meanings. With `yieldTab.base` set, the year's table does not bring
    // this list along; without it, nothing is left over within the filter.
    body: () =>
      rows.length
        ? html`<p class="mb-2">
              ${showNumber(rows.length)} dòng · tổng <strong>${showNumber(total, 0)} kg</strong> chưa qui trả
            </p>
            ${waiting ? html`<p class="mb-2">${later}</p>` : nothing}
            ${table({
              columns: [
                { label: 'Ngày', show: ({ ngay }) => showDay(ngay) },
                { label: 'Đội', phone: 'bare', show: ({ doi }) => teamName(doi) },
                { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ to }) => (to ? pointName(to) : '(theo đội)') },
                { label: 'Loại mủ', phone: 'bare', show: ({ loai }) => kindName(loai) },
                { label: 'Biển số', show: ({ soXe }) => soXe },
                { label: 'Lý do', show: ({ reason }) => reason, long: true, phone: 'bare' },
                { label: 'KG', show: ({ kg }) => `${showNumber(kg, 0)} kg`, number: true, phone: 'first' },
              ],
              rows,
              most: 500,
              height: '60vh',
            })}`
        : yieldTab.base
          ? empty('Bảng lũy kế năm không kèm danh sách này.', 'Chọn khoảng ngày rồi bấm Xem.')
          : empty('🎉 Không còn nghiệm thu chưa qui trả (trong phạm vi lọc).', later, ''),
  })
}

// ---- no area, so no yield per hectare

let open = false

export function toggleNoArea() {
  open = !open
  // `open` is a plain variable that nothing watches, so the change shows only after a redraw.
  redraw()
}

/**
 * Takes lots whose area is 0 or missing, if they have rubber, the heaviest first. Of 300 kg on 0
 * ha, 900 kg on 2.5 ha and 500 kg on no area, it gives 500 and 300. `filter` makes a new array, so
 * sorting leaves the caller's list as it was.
 */
export const lotsWithoutArea = (lots: readonly ShownLot[]) =>
  lots.filter(({ dienTich, qk }) => !dienTich && qk > 0).sort((a, b) => b.qk - a.qk)

/**
 * `noAreaWays` can be named here before it appears because function declarations are hoisted; as a
 * `const` arrow below it would fail when the module loads.
 */
const noAreaColumns: PlainColumn<ShownLot>[] = [
  { label: 'Mã lô', show: ({ code }) => code },
  { label: 'Tên lô', phone: 'bare', show: ({ ten_lo }) => ten_lo },
  { label: 'Đội', phone: 'bare', show: ({ idphongban }) => teamName(idphongban) },
  { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ idbophan }) => pointName(idbophan) },
  { label: 'QK (kg)', number: true, phone: 'first', show: ({ qk }) => showNumber(qk, 0) },
  { label: '', end: true, show: noAreaWays },
]

/**
 * A lot in the list of LOS gets the edit button if the person may edit; without that right the
 * place stays empty. A lot that is not in the list gets a remark instead. The map button is there
 * in all three cases.
 */
function noAreaWays({ code, ten_lo }: ShownLot) {
  const key = lotKeyOf(code)
  // Both sides go through `lotKeyOf`, so they are compared in the same form. A record without
  // `idvc_danhmuc_lo` is matched by its own id, and the form is opened with that id in either
  // case.
  const lot = LOS.find((one) => lotKeyOf(one.idvc_danhmuc_lo || one.id) === key)
  return html`${
      lot
        ? me.may('garden.edit')
          ? button('✎ Sửa', () => callTab('lo', 'openLoForm', lot.id), {
              look: 'btn btn-link',
              title: 'Bổ sung diện tích',
            })
          : nothing
        : html`<span class="text-secondary" title="Lô chưa có trong danh mục cansanluong_lo">chỉ trên bản đồ</span>`
    }
    <button
      type="button"
      class="btn btn-link"
      title="Xem trên bản đồ"
      aria-label="Xem lô ${ten_lo} trên bản đồ"
      @click=${() => goLoMap(code)}
    >
      🗺
    </button>`
}

export function lotsWithoutAreaList() {
  // Leaves before the lots are worked out, so a closed card costs nothing at a redraw.
  if (!open) return nothing
  const lots = lotsWithoutArea(shownLots().lots)
  return html`<section class="card" id="ylNoArea">
    <h2 class="card-header h5 m-0">Lô chưa có diện tích</h2>
    ${table({
      columns: noAreaColumns,
      rows: lots,
      more,
      rest: 'lô',
      height: '24rem',
      none: empty('Lô nào có sản lượng cũng có diện tích.', nothing, '✅'),
    })}
    <p class="card-footer form-text m-0">
      Bổ sung diện tích ở <strong>Danh mục lô</strong> (nút ✎) hoặc đồng bộ từ bản đồ. Sau đó bấm ♻️ Tính lại SL/lô để
      cập nhật năng suất.
    </p>
  </section>`
}

publish({ showUnallocList, toggleNoArea })
