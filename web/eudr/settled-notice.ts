// Tells above a form why its fields are locked, and how a true mistake is put right.
import { html, nothing } from 'lit-html'
import type { Settled } from '#utils/documents/settled'

export const settledNotice = (settled: Settled | undefined, free: string) =>
  settled
    ? html`<div class="alert alert-warning py-2" id="settledNotice">
        🔒 <b>Đã khoá — ${settled.by}</b><br />
        Thông tin đã khai báo, đã giao phải giữ nguyên. ${settled.way}<br />
        Vẫn đổi được: ${free}.
      </div>`
    : nothing
