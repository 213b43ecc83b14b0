// Goods lines pasted from a spreadsheet or a Word table.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { readPastedGoods, unreadableNumbers } from '#hosomuasam/core/contractors'
import { on } from '#hosomuasam/events'
import { showDialog } from '#hosomuasam/messages'
import { henLuu, page } from '#hosomuasam/page'

/**
 * The package is remembered when the dialog opens, and the pasted lines are meant for that one
 * alone.
 */
function moDanExcel() {
  const pack = page.package
  if (!pack) return
  const body = html`<p class="mb-1">Chép các dòng hàng (không cần dòng tiêu đề) rồi dán vào ô dưới. Thứ tự cột:</p>
    <p class="mb-1">
      <b>Tên hàng</b> <span class="text-danger">●</span> · <b>ĐVT</b> <span class="text-danger">●</span> ·
      <b>Số lượng</b> <span class="text-danger">●</span> · Báo giá 1 · Báo giá 2 · Báo giá 3 · Đơn giá nhà thầu · Yêu
      cầu kỹ thuật · VAT %
    </p>
    <p class="text-secondary">Chỉ 3 cột đầu là bắt buộc. Cột STT ở đầu (nếu có) tự bỏ.</p>
    <textarea
      class="form-control text-nowrap"
      rows="10"
      placeholder="Dán vào đây (Ctrl+V)"
      aria-label="Các dòng hàng"
    ></textarea>
    <div class="form-check mt-2">
      <input class="form-check-input" type="checkbox" id="danThayHet" />
      <label class="form-check-label" for="danThayHet">Thay toàn bộ danh sách hiện có (bỏ chọn = thêm vào cuối)</label>
    </div>`
  // Checks everything before it touches the package, so a refused paste leaves the goods as they
  // were.
  const add = (element: HTMLElement) => {
    const pasted = element.querySelector('textarea')!.value
    // One unreadable number refuses the whole paste, rather than letting a line in with a wrong or
    // missing amount. The message quotes at most five of them.
    const unread = unreadableNumbers(pasted)
    if (unread.length) {
      showToast(`Không đọc được số: ${unread.slice(0, 5).join('; ')}. Sửa trong ô dán, hoặc để trống.`, 'error')
      return false
    }
    const lines = readPastedGoods(pasted)
    if (!lines.length) {
      showToast('Không đọc được dòng nào — kiểm tra đã chép từ bảng (các cột cách nhau bằng Tab).', 'error')
      return false
    }
    // Another package may have been opened while the dialog stood there; adding now would change
    // one that is no longer on screen.
    if (page.package !== pack) return showToast('Đã chuyển sang gói khác — chưa thêm dòng nào', 'error')
    const replaces = element.querySelector<HTMLInputElement>('#danThayHet')!.checked
    // Unless the box is ticked, the new lines go to the end: 3 existing and 2 pasted make 5, or 2
    // when ticked. A new array is assigned in both cases.
    pack.items = replaces ? lines : [...pack.items, ...lines]
    henLuu()
    redraw()
    return showToast(`Đã thêm ${lines.length} dòng`, 'info')
  }
  // The cancel button has no action, so nothing is read from the box.
  showDialog(
    'Dán bảng hàng hoá từ Excel / Word',
    body,
    [{ label: 'Thêm vào bảng', look: 'main', run: add }, { label: 'Huỷ' }],
    undefined,
    'lg',
  )
}

on('click', '#btnDanExcel', moDanExcel)
