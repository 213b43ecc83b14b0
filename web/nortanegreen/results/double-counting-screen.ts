// The summary lines that stay out of the footprint, because detail lines already hold their quantity.
import { html } from 'lit-html'
import { COUNTED_IN_DETAIL } from '#nortanegreen/engine/double-counting'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'

/**
 * Only lists what the engine has found; taking a line out of the footprint has happened before, so
 * nothing shown here changes the result.
 */
export const chongTrung: Screen = {
  ve({ ketQua }) {
    if (!ketQua) return parts.trong('Chưa có kết quả')
    // An empty list is a good outcome and gets its own sentence in the table. The reason column
    // knows two cases: COUNTED_IN_DETAIL has its label, and whatever else comes is called "Tổng mồ
    // côi". A further reason in the engine would therefore need a label here, besides the one in
    // exclusion-labels.
    const warnings = ketQua.chong_trung
    return html`${parts.ghiChu(
      'Sổ vật tư thường có cả dòng tổng theo chứng từ và các dòng chi tiết đã gắn với sản phẩm; cộng cả hai là tính hai lần. Hệ thống nhận ra việc này và chuyển dòng tổng sang vai trò đối chiếu: số liệu vẫn nằm trong hồ sơ để đối chiếu với sổ sách, nhưng không cộng vào CFP.',
    )}
    ${parts.the(
      'Dòng đã chuyển sang vai trò đối chiếu',
      parts.bang(
        [
          { nhan: 'Địa điểm', lay: (one) => one.dia_diem },
          { nhan: 'Vật tư', lay: (one) => html`<b>${one.ten_vat_tu}</b>` },
          { nhan: 'Số lượng', so: true, lay: (one) => tools.soLuong(one.so_luong) },
          { nhan: 'ĐVT', lay: (one) => one.don_vi },
          { nhan: 'Mã EF', ma: true, nho: true, lay: (one) => one.ef_code },
          {
            nhan: 'Lý do',
            lay: (one) =>
              parts.nhan(one.ly_do === COUNTED_IN_DETAIL ? 'Trùng dòng chi tiết' : 'Tổng mồ côi', 'canh-bao'),
          },
          { nhan: 'Diễn giải', nho: true, lay: (one) => one.dien_giai },
        ],
        warnings,
        { cuon: false, trongText: 'Không phát hiện dòng nào có nguy cơ cộng trùng.' },
      ),
      { phu: `${warnings.length} dòng`, khit: true },
    )}`
  },
}
