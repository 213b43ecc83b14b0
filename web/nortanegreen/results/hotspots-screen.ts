// What emits most: by layer, group and factor, and how each product's footprint is made up.
import type { ManHinh } from '#nortanegreen/ui/screen'
import { TI } from '#nortanegreen/ui/tools'
import { TP } from '#nortanegreen/ui/parts'
import { html } from 'lit-html'

const bars = (records: { ten: string; phat_thai: number }[], total: number) =>
  TP.cotNgang(
    records.slice(0, 12).map(({ ten, phat_thai }) => ({ ten, gia_tri: phat_thai, ty_trong: phat_thai / total })),
    { donVi: 'kgCO₂e' },
  )

export const diemNong: ManHinh = {
  ve({ ketQua }) {
    if (!ketQua) return TP.trong('Chưa có kết quả')
    const { diem_nong, tong_hop, san_pham } = ketQua
    const total = tong_hop.tong_phat_thai
    const groups = diem_nong.theo_nhom.slice(0, 6)
    return html`<div class="row g-3">
        <div class="col-md-6">${TP.the('Theo lớp nguồn', bars(diem_nong.theo_lop, total))}</div>
        <div class="col-md-6">${TP.the('Theo nhóm vật tư/hoạt động', bars(diem_nong.theo_nhom, total))}</div>
      </div>
      ${TP.the('Theo mã hệ số phát thải', bars(diem_nong.theo_ef, total))}
      ${TP.the(
        'Cơ cấu điểm nóng theo từng sản phẩm',
        TP.bang(
          [
            { nhan: 'Sản phẩm', lay: (one) => html`<b>${one.nhan}</b>` },
            ...groups.map(({ ten }) => ({
              nhan: ten,
              so: true,
              lay: (one: (typeof san_pham)[number]) =>
                one.tong_phat_thai > 0 ? TI.pct((one.theo_nhom[ten] ?? 0) / one.tong_phat_thai, 1) : '—',
            })),
            { nhan: 'CFP', so: true, chinh: true, lay: (one) => html`<b>${TI.cfp(one.cfp)}</b>` },
          ],
          san_pham,
          { cuon: false },
        ),
        { phu: 'Tỷ trọng trong tổng phát thải của chính sản phẩm đó', khit: true },
      )}`
  },
}
