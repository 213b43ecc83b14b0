// Tells above a form why its fields are locked, and how a true mistake is put right.
import { html, nothing } from 'lit-html'
import type { Settled } from '#utils/documents/settled'

export const settledNotice = (settled: Settled | undefined, free: string) =>
  settled
    ? html`<div class="alert alert-warning py-2" id="settledNotice">
        🔒 <b>Đã khoá — ${settled.by}</b><br />
        Thông tin đã khai báo, đã giao phải giữ nguyên. Nếu sai thật: xoá DDS (nếu có) ở tab <b>DDS</b>, chuyển
        container về “Đang đóng” và lưu, sửa, rồi lập lại DDS. DDS đã nộp thì người lập hoặc người duyệt xoá.<br />
        Vẫn đổi được: ${free}.
      </div>`
    : nothing
