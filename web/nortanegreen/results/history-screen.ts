// The period's saved runs, and who changed what.
import { html } from 'lit-html'
import { api } from '#nortanegreen/api/api'
import { TP } from '#nortanegreen/ui/parts'
import type { ManHinh } from '#nortanegreen/ui/screen'
import { TI } from '#nortanegreen/ui/tools'
import { nhanQA } from './checks-screen'

export const lichSu: ManHinh = {
  async nap(ctx) {
    const [runs, log] = await Promise.all([api.danhMuc.lanTinh(ctx.duAnId!), api.danhMuc.nhatKy(ctx.duAnId!)])
    ctx.lichSuDS = runs
    ctx.nhatKyDS = log
  },
  ve: ({ lichSuDS, nhatKyDS }) =>
    html`${TP.the(
      'Các lần tính đã lưu',
      TP.bang(
        [
          { nhan: '#', so: true, lay: (one) => one.id },
          { nhan: 'Thời điểm', lay: (one) => TI.ngay(one.tinh_luc) },
          { nhan: 'Engine', ma: true, nho: true, lay: (one) => one.phien_ban_engine },
          { nhan: 'Dòng nguồn', so: true, lay: (one) => TI.so(one.so_dong_nguon) },
          { nhan: 'Dòng phân bổ', so: true, lay: (one) => TI.so(one.so_dong_phan_bo) },
          { nhan: 'Tổng phát thải', so: true, lay: (one) => TI.so(one.tong_phat_thai) },
          {
            nhan: 'CFP bình quân',
            so: true,
            chinh: true,
            lay: (one) =>
              html`<b>${TI.cfp(one.cfp_binh_quan)}</b>
                ${one.ghi_chu ? html`<div title=${one.ghi_chu}>${TP.nhan('khác số liệu kỳ', 'canh-bao')}</div>` : ''}`,
          },
          { nhan: 'Kết luận QA', lay: (one) => (one.ket_luan_qa ? nhanQA(one.ket_luan_qa) : '—') },
        ],
        lichSuDS,
        { thap: true, trongText: 'Chưa lưu lần tính nào.' },
      ),
      { phu: 'So sánh được giữa các kỳ và sau mỗi lần sửa dữ liệu', khit: true },
    )}
    ${TP.the(
      'Nhật ký thay đổi',
      TP.bang(
        [
          { nhan: 'Thời điểm', lay: (one) => TI.ngay(one.luc) },
          { nhan: 'Bảng', ma: true, nho: true, lay: (one) => one.bang },
          { nhan: 'Hành động', lay: (one) => TP.nhan(one.hanh_dong, 'mo') },
          { nhan: 'Người thực hiện', lay: (one) => one.nguoi || '—' },
          { nhan: 'Ghi chú', nho: true, lay: (one) => one.ghi_chu },
        ],
        nhatKyDS,
        { thap: true, trongText: 'Chưa có thay đổi nào.' },
      ),
      { khit: true },
    )}`,
}
