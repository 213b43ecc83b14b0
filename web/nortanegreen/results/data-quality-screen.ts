// The scores of the data behind the result.
import { html } from 'lit-html'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'

/**
 * Shows scores that the engine has already worked out; nothing is weighted or averaged here. A
 * change to the scoring belongs there, and only its presentation here.
 */
export const chatLuong: Screen = {
  ve({ ketQua }) {
    if (!ketQua) return parts.trong('Chưa có kết quả')
    const { chat_luong } = ketQua
    // The weighted and the simple average stand side by side because their gap tells something. If
    // a data set with 90 % of the emissions scores 2 and another with 10 % scores 4, the simple
    // average is 3, but the weighted one is 2.2: the data that matter most are the weaker ones.
    // The tone follows the weighted score itself, not its formatted text; exactly 4 is good
    // already, and anything below gets the warning. The criteria are drawn against 5, the top of
    // the same scale as the "/5" in the texts.
    return html`${parts.tileRow(
      parts.oSo('Điểm chất lượng gia quyền', tools.so(chat_luong.diem_trung_binh, 2), {
        donVi: '/5',
        chuThich: chat_luong.ket_luan,
        mau: chat_luong.diem_trung_binh >= 4 ? 'dat' : 'canh-bao',
      }),
      parts.oSo('Điểm trung bình đơn giản', tools.so(chat_luong.diem_don_gian, 2), {
        donVi: '/5',
        chuThich: 'Không tính trọng số phát thải',
      }),
      parts.oSo('Tỷ lệ đạt', tools.pct(chat_luong.ty_le_dat), { chuThich: 'So với thang điểm tối đa' }),
    )}
    ${parts.the(
      'Điểm theo từng tiêu chí',
      parts.cotNgang(
        chat_luong.theo_tieu_chi.map(({ nhan, diem }) => ({ ten: nhan, gia_tri: diem })),
        { dinhDang: (score) => `${tools.so(score, 2)}/5`, day: 5 },
      ),
    )}
    ${parts.ghiChu(
      html`Điểm được gia quyền theo tỷ trọng phát thải, để bộ dữ liệu lớn có sức nặng tương xứng. Bộ dữ liệu chưa chấm
        thủ công lấy điểm suy từ cấp DQI của hệ số phát thải, theo mức <b>thấp nhất</b> trong nhóm để bảo thủ.`,
    )}
    ${parts.the(
      'Chi tiết theo bộ dữ liệu',
      parts.bang(
        [
          { nhan: 'Bộ dữ liệu', lay: (one) => html`<b>${one.bo_du_lieu}</b>` },
          { nhan: 'Số dòng', so: true, lay: (one) => tools.so(one.so_dong) },
          { nhan: 'Phát thải', so: true, lay: (one) => tools.so(one.phat_thai) },
          { nhan: 'Tỷ trọng', so: true, lay: (one) => tools.pct(one.ty_trong) },
          { nhan: 'Thời gian', so: true, lay: (one) => one.thoi_gian },
          { nhan: 'Địa lý', so: true, lay: (one) => one.dia_ly },
          { nhan: 'Công nghệ', so: true, lay: (one) => one.cong_nghe },
          { nhan: 'Đầy đủ', so: true, lay: (one) => one.day_du },
          { nhan: 'Tin cậy', so: true, lay: (one) => one.tin_cay },
          { nhan: 'Điểm TB', so: true, lay: (one) => html`<b>${tools.so(one.diem_trung_binh, 2)}</b>` },
          { nhan: 'Nguồn chấm', nho: true, lay: (one) => one.nguon_cham },
        ],
        chat_luong.bo_du_lieu,
        { cuon: false },
      ),
      { khit: true },
    )}`
  },
}
