// The lines of the life-cycle inventory: what the footprint is computed from.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import type { ListedLine } from '#nortanegreen/api/contract'
import type { TrailEntry } from '#nortanegreen/engine/footprint'
import { chuanHoaTrangThai, duocTinh } from '#nortanegreen/engine/line-states'
import { nhanLyDo } from '#nortanegreen/results/exclusion-labels'
import { type TableColumn, parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { type CsvColumn, tools } from '#nortanegreen/ui/tools'
import { LAYER_LABELS } from './layer-labels'
import { moFormLCI } from './line-form'
import { loadInventory, deleteRecord } from './records'

/** More rows make old computers slow. */
const MAX_SHOWN = 3000
const unrolled = unroll()

export async function xoaDong(ctx: ScreenContext, id: number) {
  const line = ctx.lciDS.find((one) => one.id === id)
  if (!line) return
  await deleteRecord(ctx, 'dong_lci', id, () => ({
    tieuDe: 'Xóa dòng LCI',
    // Line breaks of the template would show.
    noiDung: [
      'Xóa dòng ',
      html`<b>${line.ten_vat_tu}</b>`,
      ` (${[tools.soLuong(line.so_luong), line.don_vi].filter(Boolean).join(' ')}) khỏi kỳ báo cáo? `,
      'Nội dung dòng vẫn được lưu trong nhật ký nên có thể dựng lại nếu cần.',
    ],
    nhanDongY: 'Xóa dòng',
  }))
}

/** Each line's fate in the last result: counted where a part of it was. */
function ketQuaDong({ ketQua }: ScreenContext) {
  const found = new Map<string, TrailEntry>()
  for (const entry of ketQua?.vet_kiem_toan ?? []) {
    const id = String(entry.id_dong_nguon)
    if (!found.has(id) || entry.duoc_tinh) found.set(id, entry)
  }
  return (line: ListedLine) => {
    const entry = found.get(String(line.id))
    return {
      tinh: entry?.duoc_tinh ?? duocTinh(chuanHoaTrangThai(line.trang_thai)),
      lyDo: entry?.ly_do_loai,
      /** It came after the result. */
      moi: !!ketQua && !entry,
    }
  }
}
type Fate = ReturnType<typeof ketQuaDong>

export function filterLines(
  lines: readonly ListedLine[],
  by: { text: string; layer: string; site: string; state: string },
  fate: Fate,
) {
  return tools
    .loc(lines, by.text, ['ten_vat_tu', 'dia_diem_ten', 'ef_code', 'nhom'])
    .filter(
      (line) =>
        (!by.layer || line.lop === by.layer) &&
        (!by.site || line.dia_diem_ten === by.site) &&
        (by.state !== 'OK' || fate(line).tinh) &&
        (by.state !== '!OK' || !fate(line).tinh) &&
        (by.state !== '!EF' || !line.ef_code),
    )
}

const columns = (ctx: ScreenContext, fate: Fate): TableColumn<ListedLine>[] => [
  { nhan: 'Vật tư / hoạt động', lay: (one) => html`<b>${one.ten_vat_tu}</b>` },
  { nhan: 'Địa điểm', lay: (one) => one.dia_diem_ten || '—' },
  { nhan: 'Số lượng', so: true, lay: (one) => tools.soLuong(one.so_luong) },
  { nhan: 'ĐVT', lay: (one) => one.don_vi },
  {
    nhan: 'Mã EF',
    ma: true,
    nho: true,
    lay: (one) => one.ef_code || (one.loai_dong === 'THAM_CHIEU' ? '—' : parts.nhan('thiếu EF', 'canh-bao')),
  },
  {
    nhan: 'Vào CFP',
    lay(one) {
      const { tinh, lyDo, moi } = fate(one)
      if (moi) return parts.nhan('Chưa tính lại', 'canh-bao')
      return tinh ? parts.nhan('TÍNH', 'dat') : parts.nhan(lyDo ? nhanLyDo(lyDo) : 'Bị loại', 'mo')
    },
  },
  { nhan: 'Sản phẩm', lay: (one) => one.san_pham_ma ?? 'dùng chung' },
  { nhan: 'Nhóm', nho: true, lay: (one) => one.nhom },
  { nhan: 'Lớp nguồn', nho: true, lay: (one) => LAYER_LABELS[one.lop ?? ''] ?? one.lop },
  {
    nhan: '',
    cuoi: true,
    lay: ({ id }) =>
      html`<button type="button" class="btn btn-link" data-sua=${id} @click=${() => void moFormLCI(ctx, id)}>Sửa</button
        ><button type="button" class="btn btn-link" data-chep=${id} @click=${() => void moFormLCI(ctx, id, true)}>
          Chép</button
        ><button type="button" class="btn btn-link text-danger" data-xoa=${id} @click=${() => void xoaDong(ctx, id)}>
          Xóa
        </button>`,
  },
]

const file: CsvColumn<ListedLine>[] = [
  { nhan: 'Lớp nguồn', lay: (one) => LAYER_LABELS[one.lop ?? ''] ?? one.lop },
  { nhan: 'Địa điểm', lay: (one) => one.dia_diem_ten },
  { nhan: 'Nhóm', lay: (one) => one.nhom },
  { nhan: 'Vật tư / hoạt động', lay: (one) => one.ten_vat_tu },
  { nhan: 'Số lượng', lay: (one) => one.so_luong },
  { nhan: 'Đơn vị', lay: (one) => one.don_vi },
  { nhan: 'Mã EF', lay: (one) => one.ef_code },
  { nhan: 'Sản phẩm', lay: (one) => one.san_pham_ma },
  { nhan: 'Quy tắc phân bổ', lay: (one) => one.quy_tac_phan_bo },
  { nhan: 'Trạng thái', lay: (one) => one.trang_thai },
  { nhan: 'Mã bằng chứng', lay: (one) => one.evidence_id },
  { nhan: 'Chứng từ', lay: (one) => one.chung_tu },
  { nhan: 'Chủ dữ liệu', lay: (one) => one.chu_du_lieu },
  { nhan: 'Ngày cập nhật', lay: (one) => one.ngay_cap_nhat },
  { nhan: 'Ghi chú', lay: (one) => one.ghi_chu },
]

export const duLieuLCI: Screen = {
  nap: loadInventory,
  ve(ctx) {
    const lines = ctx.lciDS
    const fate = ketQuaDong(ctx)
    const by = {
      text: typed('tim-lci'),
      layer: typed('loc-lop'),
      site: typed('loc-dia-diem'),
      state: typed('loc-trang-thai'),
    }
    const found = filterLines(lines, by, fate)
    const layers = [...new Set(lines.map(({ lop }) => lop ?? ''))].filter(Boolean)
    return html`${parts.ghiChu(
      html`Sửa số lượng hoặc trạng thái ở đây rồi bấm <b>Tính lại</b> để cập nhật CFP. Mọi thay đổi được ghi nhật ký kèm
        giá trị trước và sau, phục vụ truy vết khi thẩm tra.`,
    )}${parts.the(
      'Kiểm kê vòng đời – dòng dữ liệu nguồn',
      html`<div class="k-bar align-items-center p-3">
          ${filterSearch('tim-lci', 'Tìm dòng LCI', 'Tìm vật tư, địa điểm, mã EF…', undefined, undefined, 'flex-grow-1')}
          ${filterSelect(
            'loc-lop',
            'Lớp nguồn',
            choices(
              layers.map((code) => ({ value: code, label: LAYER_LABELS[code] ?? code })),
              undefined,
              'Tất cả lớp nguồn',
            ),
          )}
          ${filterSelect(
            'loc-dia-diem',
            'Địa điểm',
            choices([...new Set(ctx.sites?.map(({ ten }) => ten))], undefined, 'Mọi địa điểm'),
          )}
          ${filterSelect(
            'loc-trang-thai',
            'Trạng thái',
            choices([
              { value: '', label: 'Mọi trạng thái' },
              { value: 'OK', label: 'Chỉ dòng được tính' },
              { value: '!OK', label: 'Chỉ dòng bị loại' },
              { value: '!EF', label: 'Thiếu mã EF' },
            ]),
          )}
          <span class="text-secondary" id="dem-lci"
            >${found.length}/${lines.length}
            dòng${found.length > MAX_SHOWN ? ' (hiển thị 3.000 dòng đầu)' : nothing}</span
          >
          ${button('Xuất CSV', () => tools.taiXuong('du-lieu-lci.csv', tools.sangCSV(found, file)), {
            look: 'btn btn-outline-secondary k-push',
            id: 'xuat-lci',
          })}
        </div>
        <div id="bang-lci">
          ${parts.bang(columns(ctx, fate), found.slice(0, MAX_SHOWN), {
            thap: true,
            unrolled,
            trongText: lines.length ? 'Không có dòng nào khớp bộ lọc.' : 'Kỳ báo cáo chưa có dòng nào.',
          })}
        </div>`,
      {
        phu: `${lines.length} dòng nguồn`,
        khit: true,
        hanhDong: button('Thêm dòng', () => void moFormLCI(ctx, null), {
          look: 'btn btn-sm btn-primary',
          id: 'them-lci',
        }),
      },
    )}`
  },
}
