// The audit trail of the last run, entry by entry, with filters and a CSV file of all of it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import type { TrailEntry } from '#nortanegreen/engine/footprint'
import { type TableColumn, parts } from '#nortanegreen/ui/parts'
import type { Screen } from '#nortanegreen/ui/screen'
import { type CsvColumn, tools } from '#nortanegreen/ui/tools'
import { nhanLyDo } from './exclusion-labels'

/** More rows make old computers slow. */
const MAX_SHOWN = 3000
/**
 * Made once outside ve, so that every redraw hands the table the same object instead of starting
 * with a new one.
 */
const unrolled = unroll()

/**
 * What the table shows, formatted for reading. A missing factor is a dash, and so is the emission
 * of a line that is not counted, whatever number the entry holds; the file below writes that
 * number as it is.
 */
const columns: TableColumn<TrailEntry>[] = [
  { nhan: 'Mã', ma: true, nho: true, lay: (one) => one.audit_id },
  { nhan: 'Sản phẩm', lay: (one) => one.ma_san_pham ?? '—' },
  { nhan: 'Lớp nguồn', nho: true, lay: (one) => one.ten_lop },
  { nhan: 'Địa điểm', nho: true, lay: (one) => one.dia_diem || '—' },
  { nhan: 'Vật tư', lay: (one) => one.ten_vat_tu },
  { nhan: 'SL nguồn', so: true, lay: (one) => tools.soLuong(one.so_luong_nguon, 2) },
  { nhan: 'Tỷ lệ', so: true, lay: (one) => tools.pct(one.ty_le_phan_bo, 3) },
  { nhan: 'SL phân bổ', so: true, lay: (one) => tools.soLuong(one.so_luong_phan_bo) },
  { nhan: 'ĐVT', lay: (one) => one.don_vi },
  { nhan: 'EF', so: true, lay: (one) => (one.ef === null ? '—' : tools.so(one.ef, 6)) },
  { nhan: 'Phát thải', so: true, lay: (one) => (one.duoc_tinh ? html`<b>${tools.so(one.phat_thai, 2)}</b>` : '—') },
  { nhan: 'Phạm vi', nho: true, lay: (one) => one.pham_vi },
  {
    nhan: 'Kết quả',
    // A line left out shows its reason in words, and the bare code goes along as the third
    // argument. Without a code nhanLyDo says that the quantity is missing, and null becomes
    // undefined for the badge.
    lay: (one) =>
      one.duoc_tinh
        ? parts.nhan('TÍNH', 'dat')
        : parts.nhan(nhanLyDo(one.ly_do_loai), 'mo', one.ly_do_loai ?? undefined),
  },
]

/**
 * Values go into the file without the screen's formatting, so that no digits are lost. Lines that
 * are not counted are written too, with their emission: whoever adds up that column has to heed
 * "Được tính".
 */
const file: CsvColumn<TrailEntry>[] = [
  { nhan: 'Audit ID', lay: (one) => one.audit_id },
  { nhan: 'Sản phẩm', lay: (one) => one.ma_san_pham },
  { nhan: 'Lớp nguồn', lay: (one) => one.ten_lop },
  { nhan: 'Địa điểm', lay: (one) => one.dia_diem },
  { nhan: 'Nhóm', lay: (one) => one.nhom },
  { nhan: 'Vật tư', lay: (one) => one.ten_vat_tu },
  { nhan: 'SL nguồn', lay: (one) => one.so_luong_nguon },
  { nhan: 'Tỷ lệ phân bổ', lay: (one) => one.ty_le_phan_bo },
  { nhan: 'SL phân bổ', lay: (one) => one.so_luong_phan_bo },
  { nhan: 'Đơn vị', lay: (one) => one.don_vi },
  { nhan: 'Mã EF', lay: (one) => one.ef_code },
  { nhan: 'EF', lay: (one) => one.ef },
  { nhan: 'Phát thải kgCO2e', lay: (one) => one.phat_thai },
  { nhan: 'Phạm vi', lay: (one) => one.pham_vi },
  { nhan: 'Được tính', lay: (one) => (one.duoc_tinh ? 'CÓ' : 'KHÔNG') },
  { nhan: 'Lý do loại', lay: (one) => one.ly_do_loai },
  { nhan: 'Evidence ID', lay: (one) => one.evidence_id },
]

/**
 * An entry has to pass all three filters, and an empty string switches its filter off. For
 * counted, '1' keeps the counted lines and '0' the excluded ones. With 5000 entries of which the
 * first ten belong to product A and every second one is counted, product 'A' with counted '0'
 * leaves 5.
 */
export function filterTrail(trail: readonly TrailEntry[], by: { text: string; product: string; counted: string }) {
  // The text is looked for in these four fields only, so a product code typed there finds nothing
  // by the product's field; the select is there for that.
  return tools
    .loc(trail, by.text, ['ten_vat_tu', 'dia_diem', 'ef_code', 'audit_id'])
    .filter(
      (one) =>
        (!by.product || one.ma_san_pham === by.product) && (!by.counted || one.duoc_tinh === (by.counted === '1')),
    )
}

export const vetKiemToan: Screen = {
  // Keeps no filter state of its own: each draw reads the fields on the page, filters the trail
  // again and builds the table from what is left.
  ve({ ketQua }) {
    if (!ketQua) return parts.trong('Chưa có kết quả')
    const { vet_kiem_toan: trail, san_pham } = ketQua
    // The ids have to be the same as those given to the three filters below, otherwise a filter
    // would be shown without having an effect.
    const found = filterTrail(trail, { text: typed('tim-vet'), product: typed('loc-sp'), counted: typed('loc-tinh') })
    // The count tells how many entries match, even if fewer are drawn: 5000 matches read 5000/5000
    // with 3000 in the table. The 3.000 in that text is written out and has to change together
    // with MAX_SHOWN. The export takes the whole trail and ignores the filters.
    return html`<div class="k-bar align-items-center mb-3">
        ${filterSearch('tim-vet', 'Tìm trong vết kiểm toán', 'Tìm vật tư, địa điểm, mã EF…', undefined, undefined, 'flex-grow-1')}
        ${filterSelect(
          'loc-sp',
          'Sản phẩm',
          choices(
            san_pham.map(({ ma, nhan }) => ({ value: ma, label: nhan })),
            undefined,
            'Tất cả sản phẩm',
          ),
        )}
        ${filterSelect(
          'loc-tinh',
          'Được tính hay bị loại',
          choices([
            { value: '', label: 'Tất cả dòng' },
            { value: '1', label: 'Được tính' },
            { value: '0', label: 'Bị loại' },
          ]),
        )}
        <span class="text-secondary" id="dem-vet"
          >${found.length}/${trail.length}
          dòng${found.length > MAX_SHOWN ? ' (hiển thị 3.000 dòng đầu)' : nothing}</span
        >
        ${button('Xuất CSV', () => tools.taiXuong('vet-kiem-toan.csv', tools.sangCSV(trail, file)), {
          look: 'btn btn-outline-secondary k-push',
          id: 'xuat-vet',
        })}
      </div>
      <div class="card" id="bang-vet">
        ${parts.bang(columns, found.slice(0, MAX_SHOWN), { thap: true, unrolled, trongText: 'Không có dòng nào khớp bộ lọc.' })}
      </div>`
  },
}
