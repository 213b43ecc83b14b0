// What emits most: by layer, group and factor, and how each product's footprint is made up.
import type { Screen } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { parts } from '#nortanegreen/ui/parts'
import { html } from 'lit-html'

/**
 * Takes the first 12 records as they come, without sorting. The share refers to the total handed
 * in, not to the bars drawn: 300 of 1200 is 0.25, and the shares need not add up to 1 when records
 * are cut off.
 */
const bars = (records: { ten: string; phat_thai: number }[], total: number) =>
  parts.cotNgang(
    records.slice(0, 12).map(({ ten, phat_thai }) => ({ ten, gia_tri: phat_thai, ty_trong: phat_thai / total })),
    { donVi: 'kgCO₂e' },
  )

export const diemNong: Screen = {
  ve({ ketQua }) {
    if (!ketQua) return parts.trong('Chưa có kết quả')
    const { diem_nong, tong_hop, san_pham } = ketQua
    const total = tong_hop.tong_phat_thai
    // The first six groups overall become the columns, the same for each product, so that rows can
    // be compared. A product without a group shows a share of 0, one without emissions a dash, as
    // there is nothing to divide by; 50 out of a product's own 200 is 25 %.
    const groups = diem_nong.theo_nhom.slice(0, 6)
    return html`<div class="row g-3">
        <div class="col-md-6">${parts.the('Theo lớp nguồn', bars(diem_nong.theo_lop, total))}</div>
        <div class="col-md-6">${parts.the('Theo nhóm vật tư/hoạt động', bars(diem_nong.theo_nhom, total))}</div>
      </div>
      ${parts.the('Theo mã hệ số phát thải', bars(diem_nong.theo_ef, total))}
      ${parts.the(
        'Cơ cấu điểm nóng theo từng sản phẩm',
        parts.bang(
          [
            { nhan: 'Sản phẩm', lay: (one) => html`<b>${one.nhan}</b>` },
            ...groups.map(({ ten }) => ({
              nhan: ten,
              so: true,
              lay: (one: (typeof san_pham)[number]) =>
                one.tong_phat_thai > 0 ? tools.pct((one.theo_nhom[ten] ?? 0) / one.tong_phat_thai, 1) : '—',
            })),
            { nhan: 'CFP', so: true, chinh: true, lay: (one) => html`<b>${tools.cfp(one.cfp)}</b>` },
          ],
          san_pham,
          { cuon: false },
        ),
        { phu: 'Tỷ trọng trong tổng phát thải của chính sản phẩm đó', khit: true },
      )}`
  },
}
