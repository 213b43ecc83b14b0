// How far the published footprint may be off, and where that comes from.
import { html } from 'lit-html'
import { unroll } from '#components/tables/unroll'
import { TP } from '#nortanegreen/ui/parts'
import type { ManHinh } from '#nortanegreen/ui/screen'
import { TI } from '#nortanegreen/ui/tools'
import { nhanTheoMa } from './product-names'

const dan = unroll()

export const batDinh: ManHinh = {
  ve({ ketQua }) {
    if (!ketQua) return TP.trong('Chưa có kết quả')
    const { bat_dinh } = ketQua
    return html`${TP.hangSo(
      TP.oSo('Gộp độc lập theo dòng', TI.pct(bat_dinh.bat_dinh_doc_lap, 2), {
        mau: bat_dinh.dat ? 'dat' : 'loi',
        chuThich: `Giá trị công bố · ngưỡng ${TI.pct(bat_dinh.nguong, 0)}`,
      }),
      TP.oSo('Gộp theo nhóm tương quan', TI.pct(bat_dinh.bat_dinh_tuong_quan, 2), {
        chuThich: 'Kịch bản bảo thủ, dùng cho đánh giá rủi ro',
      }),
      TP.oSo('Bất định mặc định', `${TI.so(bat_dinh.mac_dinh_pct)}%`, {
        chuThich: 'Áp dụng khi EF chưa khai báo mức bất định',
      }),
    )}
    ${TP.ghiChu(
      html`Lan truyền theo căn bậc hai tổng bình phương: <span class="font-monospace">u = √(Σ(Eᵢ·uᵢ)²) / ΣEᵢ</span>.
        Cách gộp độc lập coi các dòng dữ liệu không tương quan với nhau; cách gộp theo nhóm cộng thẳng sai số của các
        dòng cùng một mã hệ số, rồi mới lấy căn bậc hai tổng bình phương giữa các nhóm.`,
    )}
    ${TP.the(
      'Khoảng tin cậy CFP theo sản phẩm',
      TP.bang(
        [
          { nhan: 'Sản phẩm', lay: (one) => html`<b>${nhanTheoMa(ketQua, one.ma)}</b>` },
          { nhan: 'CFP', so: true, chinh: true, lay: (one) => TI.cfp(one.cfp) },
          { nhan: 'Độ không đảm bảo', so: true, lay: (one) => TI.pct(one.bat_dinh, 2) },
          { nhan: 'Cận dưới', so: true, lay: (one) => TI.cfp(one.cfp_can_duoi) },
          { nhan: 'Cận trên', so: true, lay: (one) => TI.cfp(one.cfp_can_tren) },
          { nhan: 'Khoảng công bố', ma: true, lay: (one) => `${TI.cfp(one.cfp)} ± ${TI.pct(one.bat_dinh, 2)}` },
        ],
        bat_dinh.theo_san_pham,
        { cuon: false },
      ),
      { khit: true },
    )}
    ${TP.the(
      'Đóng góp bất định theo nguồn',
      TP.bang(
        [
          { nhan: 'Nguồn (mã EF)', ma: true, nho: true, lay: (one) => one.khoa },
          { nhan: 'Phát thải', so: true, lay: (one) => TI.so(one.phat_thai) },
          { nhan: 'Tỷ trọng', so: true, lay: (one) => TI.pct(one.ty_trong) },
          { nhan: 'Bất định EF', so: true, lay: (one) => `${TI.so(one.bat_dinh_pct, 2)}%` },
          { nhan: 'Sai số tuyệt đối', so: true, lay: (one) => TI.so(one.sai_so) },
          { nhan: 'Đóng góp vào tổng', so: true, lay: (one) => TI.pct(one.dong_gop_sai_so, 3) },
        ],
        bat_dinh.nhom,
        { thap: true, dan },
      ),
      { khit: true },
    )}`
  },
}
