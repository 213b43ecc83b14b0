// Dialogs, messages and empty places, to be tried without an application around them.
import { html } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { ask, askReason, openDialog, showAlert, showConfirm } from '#components/dialog'
import { lbOpen } from '#components/pictures/lightbox'
import { openMenu } from '#components/page/menu'
import { withProgress } from '#components/page/progress'
import { empty, failure, skeleton } from '#components/screens'
import { showToast } from '#components/toast'

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms))
/**
 * The colours are written with %23, because a bare # would start the URL's fragment and cut the
 * picture short.
 */
const photo =
  'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="800" height="500"><rect width="800" height="500" fill="%238cc79f"/><circle cx="560" cy="180" r="90" fill="%23ffd564"/></svg>'

/**
 * Nothing is stored: the fields start from fixed values, and saving only waits and shows a toast.
 * `remove` is declared further down, which works because this runs on a click, after the module
 * has been evaluated.
 */
const form = () =>
  openDialog({
    title: '📦 Sửa phiếu nhập kho NK-0131',
    size: 'lg',
    body: () =>
      html`<div class="row g-3">
        <div class="col-md-6">
          <label class="form-label k-req" for="supplier">Nhà cung cấp</label>
          <input class="form-control" id="supplier" value="Hóa chất Tân Khê" />
        </div>
        <div class="col-md-6">
          <label class="form-label" for="invoice">Số hóa đơn</label>
          <input class="form-control" id="invoice" placeholder="“lỗi” để thử một lần lưu hỏng" />
        </div>
        <div class="col-12">
          <label class="form-label" for="note">Ghi chú</label><textarea class="form-control" id="note"></textarea>
        </div>
      </div>`,
    buttons: () => html`<button type="button" class="btn btn-outline-danger" @click=${remove}>Xóa phiếu</button>`,
    save: {
      label: '💾 Lưu phiếu',
      // Throwing is how a save reports failure here. Typing exactly "lỗi" as the invoice number
      // takes that path, and the success toast is then never reached.
      async run({ element }) {
        // Long enough for the dialog's state during a save to be seen.
        await wait(900)
        if (element.querySelector<HTMLInputElement>('#invoice')!.value === 'lỗi') throw new Error('Số hóa đơn đã có.')
        showToast('Đã lưu phiếu nhập NK-0131.', 'success')
      },
    },
  })

/**
 * Used by three callers: the "Xóa" button, the form's delete button and the menu. None of them
 * acts on the answer, so confirming deletes nothing.
 */
const remove = () =>
  ask({
    title: '🗑️ Xóa phiếu nhập NK-0131?',
    text: html`Phiếu có 3 mặt hàng, nhập ngày 14/10/2025. Tồn kho sẽ giảm theo. Việc này
      <strong>không hoàn tác được</strong>.`,
    yes: 'Xóa phiếu',
    no: 'Giữ lại',
    danger: true,
  })

/**
 * The toast waits for the answer, since the await sits inside its text; if askReason rejected, no
 * toast would appear.
 */
const reason = async () =>
  showToast(`Lý do: ${await askReason('Trả lại phiếu PC-0421', { yes: 'Trả lại phiếu' })}`, 'info')
/**
 * A pretend export for trying the progress display and its stop button.
 */
const long = () =>
  withProgress(
    'Đang xuất Excel…',
    async (progress) => {
      // Runs from 0 to 12 inclusive, so the display starts at 0 of 12 and ends at 12 of 12: 13
      // steps of 250 ms, a little over three seconds. Stopping is cooperative: the flag is read
      // before each step, so a stop takes effect after the current wait, at most about 250 ms
      // later.
      for (let at = 0; at <= 12 && !progress.stopped; at++) {
        progress.say('Đang xuất Excel…', at, 12)
        await wait(250)
      }
    },
    { stoppable: true },
  )

/**
 * Each button drives a shared component directly, so its look and behaviour can be judged alone.
 * The two busy buttons show both outcomes: one resolves after 1200 ms, the other rejects after 600
 * ms with a message. The cards at the bottom hold the empty, loading and failed states side by
 * side; the retry handler of the failed one does nothing, and the button in the empty one has no
 * handler.
 */
export const view = () =>
  html`<section class="card">
      <h2 class="card-header h5 m-0">Hộp thoại</h2>
      <div class="card-body k-bar">
        ${button('Phiếu', form)} ${button('Xóa', remove)} ${button('Lý do', reason)}
        ${button('showConfirm', () => showConfirm('Xóa chuyến xe này?\n(các phiếu trong xe được giải phóng)'))}
        ${button('showAlert', () => showAlert('Chưa chọn nhà máy.'))} ${button('Tiến độ', long)}
        ${button('Ảnh', () => lbOpen(photo))}
        ${button('Trình đơn ⋯', (event) =>
          openMenu(event, [
            { label: '🖨️ In phiếu', run: () => showToast('In', 'success') },
            { label: '📋 Sao chép', run: () => showToast('Chép', 'success'), disabled: true },
            { label: '🗑️ Xóa phiếu', run: remove, danger: true },
          ]),
        )}
        ${busyButton('💾 Lưu phiếu', () => wait(1200))}
        ${busyButton('Lưu hỏng', () => wait(600).then(() => Promise.reject(new Error('Số phiếu đã có.'))), {
          look: 'btn btn-outline-danger',
        })}
      </div>
    </section>
    <section class="card">
      <h2 class="card-header h5 m-0">Thông báo</h2>
      <div class="card-body k-bar">
        ${button('success', () => showToast('Đã lưu phiếu nhập NK-0130.', 'success'))}
        ${button('error', () => showToast('Không lưu được phiếu NK-0131. Kiểm tra mạng rồi bấm Lưu lại.', 'error'))}
        ${button('warning', () => showToast('Tồn kho axit foocmic chỉ còn đủ 2 ngày.', 'warning'))}
        ${button('info', () => showToast('Có cập nhật mới từ thủ kho.', 'info'))}
      </div>
    </section>
    <div class="row g-3">
      <div class="col-lg-4">
        <section class="card h-100">
          ${empty(
            'Không có phiếu nào trong ngày 14/10/2025',
            html`Thử chọn khoảng ngày dài hơn. <button class="btn btn-outline-secondary mt-2">Xóa lọc</button>`,
          )}
        </section>
      </div>
      <div class="col-lg-4"><section class="card h-100">${skeleton('Đang tải phiếu cân…')}</section></div>
      <div class="col-lg-4">
        <section class="card h-100">
          <div class="card-body">${failure('Không tải được số liệu.', 'Máy chủ không trả lời.', () => {})}</div>
        </section>
      </div>
    </div>`
