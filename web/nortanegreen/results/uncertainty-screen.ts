// How far the published footprint may be off, and where that comes from.
import { html } from 'lit-html'
import { unroll } from '#components/tables/unroll'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { nhanTheoMa } from './product-names'

/**
 * Made once when the module loads, so that the same object goes to the table at each drawing;
 * inside ve every redraw would start with a new one. The sources table alone uses it.
 */
const unrolled = unroll()

/**
 * The two ways of combining differ as the note on the screen says. Take two lines of 100 with 10%
 * each: independently, √(10² + 10²) / 200 is about 7.1%; under the same factor code the errors add
 * up first, (10 + 10) / 200 = 10%. The figures themselves arrive ready in the result; nothing is
 * combined here.
 */
export const batDinh: Screen = {
  ve({ ketQua }) {
    // Everything below reads bat_dinh from the result, so the screen ends here while nothing has
    // been calculated.
    if (!ketQua) return parts.trong('Chưa có kết quả')
    const { bat_dinh } = ketQua
    // Mind the two units: fields ending in _pct are printed as they are with a % sign behind them,
    // the others go through tools.pct. Of the three tiles just the first is coloured, by the flag
    // dat that comes with the result, not by comparing with nguong here.
    return html`${parts.tileRow(
      parts.oSo('Gộp độc lập theo dòng', tools.pct(bat_dinh.bat_dinh_doc_lap, 2), {
        mau: bat_dinh.dat ? 'dat' : 'loi',
        chuThich: `Giá trị công bố · ngưỡng ${tools.pct(bat_dinh.nguong, 0)}`,
      }),
      parts.oSo('Gộp theo nhóm tương quan', tools.pct(bat_dinh.bat_dinh_tuong_quan, 2), {
        chuThich: 'Kịch bản bảo thủ, dùng cho đánh giá rủi ro',
      }),
      parts.oSo('Bất định mặc định', `${tools.so(bat_dinh.mac_dinh_pct)}%`, {
        chuThich: 'Áp dụng khi EF chưa khai báo mức bất định',
      }),
    )}
    ${parts.ghiChu(
      html`Lan truyền theo căn bậc hai tổng bình phương: <span class="font-monospace">u = √(Σ(Eᵢ·uᵢ)²) / ΣEᵢ</span>.
        Cách gộp độc lập coi các dòng dữ liệu không tương quan với nhau; cách gộp theo nhóm cộng thẳng sai số của các
        dòng cùng một mã hệ số, rồi mới lấy căn bậc hai tổng bình phương giữa các nhóm.`,
    )}
    ${parts.the(
      'Khoảng tin cậy CFP theo sản phẩm',
      parts.bang(
        [
          { nhan: 'Sản phẩm', lay: (one) => html`<b>${nhanTheoMa(ketQua, one.ma)}</b>` },
          { nhan: 'CFP', so: true, chinh: true, lay: (one) => tools.cfp(one.cfp) },
          { nhan: 'Độ không đảm bảo', so: true, lay: (one) => tools.pct(one.bat_dinh, 2) },
          { nhan: 'Cận dưới', so: true, lay: (one) => tools.cfp(one.cfp_can_duoi) },
          { nhan: 'Cận trên', so: true, lay: (one) => tools.cfp(one.cfp_can_tren) },
          { nhan: 'Khoảng công bố', ma: true, lay: (one) => `${tools.cfp(one.cfp)} ± ${tools.pct(one.bat_dinh, 2)}` },
        ],
        bat_dinh.theo_san_pham,
        { cuon: false },
      ),
      { khit: true },
    )}
    ${parts.the(
      'Đóng góp bất định theo nguồn',
      parts.bang(
        [
          { nhan: 'Nguồn (mã EF)', ma: true, nho: true, lay: (one) => one.khoa },
          { nhan: 'Phát thải', so: true, lay: (one) => tools.so(one.phat_thai) },
          { nhan: 'Tỷ trọng', so: true, lay: (one) => tools.pct(one.ty_trong) },
          { nhan: 'Bất định EF', so: true, lay: (one) => `${tools.so(one.bat_dinh_pct, 2)}%` },
          { nhan: 'Sai số tuyệt đối', so: true, lay: (one) => tools.so(one.sai_so) },
          { nhan: 'Đóng góp vào tổng', so: true, lay: (one) => tools.pct(one.dong_gop_sai_so, 3) },
        ],
        bat_dinh.nhom,
        { thap: true, unrolled },
      ),
      { khit: true },
    )}`
  },
}
