// The period's saved runs, and who changed what.
import { html } from 'lit-html'
import { carbonApi } from '#nortanegreen/api/api'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { checkBadge } from './checks-screen'

/**
 * nap has to finish before ve has anything to show: the two share nothing but the context's
 * runHistory and changeLog.
 */
export const lichSu: Screen = {
  async nap(ctx) {
    // Neither request needs the other's answer, so they run at the same time. If one fails, nap
    // fails as a whole and neither list is replaced, which keeps the two from different moments
    // apart. The id is taken for granted: the screen needs an open period.
    const [runs, log] = await Promise.all([
      carbonApi.danhMuc.lanTinh(ctx.duAnId!),
      carbonApi.danhMuc.nhatKy(ctx.duAnId!),
    ])
    ctx.runHistory = runs
    ctx.changeLog = log
  },
  // Draws from the context alone and without waiting. A run that carries a note gets a warning
  // badge beside its footprint, with the note as the tooltip, since its figure should not be read
  // like the others; a run without a conclusion shows a dash.
  ve: ({ runHistory, changeLog }) =>
    html`${parts.the(
      'Các lần tính đã lưu',
      parts.bang(
        [
          { nhan: '#', so: true, lay: (one) => one.id },
          { nhan: 'Thời điểm', lay: (one) => tools.ngay(one.tinh_luc) },
          { nhan: 'Engine', ma: true, nho: true, lay: (one) => one.phien_ban_engine },
          { nhan: 'Dòng nguồn', so: true, lay: (one) => tools.so(one.so_dong_nguon) },
          { nhan: 'Dòng phân bổ', so: true, lay: (one) => tools.so(one.so_dong_phan_bo) },
          { nhan: 'Tổng phát thải', so: true, lay: (one) => tools.so(one.tong_phat_thai) },
          {
            nhan: 'CFP bình quân',
            so: true,
            chinh: true,
            lay: (one) =>
              html`<b>${tools.cfp(one.cfp_binh_quan)}</b>
                ${one.ghi_chu ? html`<div title=${one.ghi_chu}>${parts.nhan('khác số liệu kỳ', 'canh-bao')}</div>` : ''}`,
          },
          { nhan: 'Kết luận QA', lay: (one) => (one.ket_luan_qa ? checkBadge(one.ket_luan_qa) : '—') },
        ],
        runHistory,
        { thap: true, trongText: 'Chưa lưu lần tính nào.' },
      ),
      { phu: 'So sánh được giữa các kỳ và sau mỗi lần sửa dữ liệu', khit: true },
    )}
    ${parts.the(
      'Nhật ký thay đổi',
      parts.bang(
        [
          { nhan: 'Thời điểm', lay: (one) => tools.ngay(one.luc) },
          { nhan: 'Bảng', ma: true, nho: true, lay: (one) => one.bang },
          { nhan: 'Hành động', lay: (one) => parts.nhan(one.hanh_dong, 'mo') },
          { nhan: 'Người thực hiện', lay: (one) => one.nguoi || '—' },
          { nhan: 'Ghi chú', nho: true, lay: (one) => one.ghi_chu },
        ],
        changeLog,
        { thap: true, trongText: 'Chưa có thay đổi nào.' },
      ),
      { khit: true },
    )}`,
}
