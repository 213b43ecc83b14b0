// "Thanh toán": the invoice, the papers of the short path, the lines of the payment request, and whether it is paid.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { dongGiayThanhToan, type PaymentPart } from '#hosomuasam/core/payment-request'
import { countInstalments } from '#hosomuasam/core/document-sets'
import { checkInvoices } from '#hosomuasam/core/independence'
import { dinhDangSo } from '#hosomuasam/core/numbers'
import { hasContractPrices } from '#hosomuasam/core/prices'
import { earlierPayments } from '#hosomuasam/core/signed-status'
import { hasHandler, on } from '#hosomuasam/events'
import { henLuu, luuGoi, packageDraft, page } from '#hosomuasam/page'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import type { ProcurementPackage } from '#records/procurement'
import { packageTick, packageField } from './fields'
import { parts } from './parts'

/**
 * Puts the papers and the invoice on the left, the payment lines to be copied on the right.
 * Amounts show only when isPriced holds. For the short path, duoi_50, a total above 0 is enough;
 * the others need contract prices. Warnings about the signed contract stand above the tables, so
 * they are read before the sums.
 */
export function paymentTab(pack: ProcurementPackage) {
  const request = dongGiayThanhToan(pack)
  // With a single instalment there is no advance to show, whatever the request contains, and the
  // comparison in notDeducted is skipped as well.
  const advance = countInstalments(pack.hd) > 1 ? request.tamUng : null
  // A sum of some lines is no contract price.
  const isPriced = pack.hinh_thuc === 'duoi_50' ? request.thanhToan.total > 0 : hasContractPrices(pack)
  return html`<div class="row g-4">
    <div class="col-lg-5">
      ${
        pack.hinh_thuc === 'duoi_50'
          ? html`<h3 class="h5">Chứng từ</h3>
              ${packageTick('chung_tu.dn_duyet', 'Giấy đề nghị đã được lãnh đạo Công ty duyệt (ký)')}
              ${packageTick('chung_tu.hoa_don', 'Đã nhận hoá đơn VAT hợp lệ của nhà cung cấp')}`
          : nothing
      }
      <h3 class="h5">Hoá đơn</h3>
      <div class="row gx-2">
        <div class="col-sm-4">${packageField('hoa_don.so', 'Số hoá đơn')}</div>
        <div class="col-sm-4">${packageField('hoa_don.kyhieu', 'Ký hiệu')}</div>
        <div class="col-sm-4">${packageField('hoa_don.ngay', 'Ngày hoá đơn', 'date')}</div>
      </div>
      ${pack.tap ? nothing : checkInvoices(pack, page.packageId, page.packageIndex).map(({ noi }) => html`<p class="text-danger" role="alert">${noi}</p>`)}
      ${parts.dsTep?.('hd')}
      ${
        hasHandler('#tepHoaDon') && me.writes
          ? html`<button type="button" class="btn btn-outline-secondary" id="btnTepHoaDon">📎 Lưu file hoá đơn</button>
              <input
                type="file"
                id="tepHoaDon"
                accept=".pdf,application/pdf,image/*"
                multiple
                hidden
                aria-label="File hoá đơn"
              />`
          : nothing
      }
      <h3 class="h5 mt-4">Đã trả tiền?</h3>
      ${packageTick('thanh_toan.xong', 'Đã thanh toán xong')}
      ${pack.thanh_toan?.xong || pack.thanh_toan?.ngay ? packageField('thanh_toan.ngay', 'Ngày thanh toán', 'date') : nothing}
    </div>
    <div class="col-lg-7">
      <h3 class="h5">Dòng ghi vào Giấy thanh toán</h3>
      ${againstContract(pack)}
      ${isPriced ? nothing : html`<p class="text-secondary">Số tiền hiện ra khi mọi dòng hàng có đơn giá.</p>`}
      ${advance ? part(advance, isPriced) : nothing} ${part(request.thanhToan, isPriced)}
      ${advance && isPriced ? notDeducted(pack, request.thanhToan, advance) : nothing}
    </div>
  </div>`
}

/** Whoever copies the sums below must know that they are not those that were signed. */
const againstContract = (pack: ProcurementPackage) =>
  parts
    .kiemGoi?.(pack)
    .filter(({ nhom }) => nhom === 'Bản ký')
    .map(({ noi }) => html`<p class="text-danger" role="alert">${noi}</p>`)

/** The request gives back one advance alone, reckoned from today's price: what else was paid would be paid again. */
function notDeducted(pack: ProcurementPackage, { total }: PaymentPart, advance: PaymentPart) {
  // Compares the advance reckoned today with what earlierPayments finds, and returns nothing if
  // the two agree and there is no other instalment. Otherwise it works out what is left. With a
  // total of 70, an advance of 30 today, 25 as signed and 10 in other instalments, that is 70 + 30
  // - 25 - 10 = 65.
  const { tamUng, khac } = earlierPayments(pack)
  // No advance found counts as 0, which differs from any advance above 0 and so brings up the
  // warning.
  const paid = tamUng?.tien ?? 0
  const isOther = paid !== advance.total
  if (!isOther && !khac.length) return nothing
  // Starts from 0, so an empty list adds nothing to the deduction.
  const others = khac.reduce((sum, { tien }) => sum + tien, 0)
  return html`<p class="text-danger">
    ${isOther ? `Tạm ứng theo hợp đồng đã ký là ${dinhDangSo(paid)} đ, không phải ${dinhDangSo(advance.total)} đ.` : ''}
    ${khac.length ? `Số trên chưa trừ đợt ${khac.map((one) => one.so).join(', ')} (${dinhDangSo(others)} đ).` : ''} Nếu
    đã trả thì chỉ còn phải trả <b>${dinhDangSo(total + advance.total - paid - others)} đ</b>.
  </p>`
}

/**
 * Without prices the wording of the lines still shows, but amounts, total and the sum in words
 * stay blank, so that no partial sum is copied.
 */
const part = ({ title, lines, total, inWords }: PaymentPart, isPriced: boolean) =>
  html`<table class="table k-table">
    <caption class="caption-top fw-bold text-body">
      ${title}
    </caption>
    <thead>
      <tr>
        <th>Diễn giải</th>
        <th class="k-num">Số tiền (đ)</th>
      </tr>
    </thead>
    <tbody>
      ${lines.map(
        ({ wording, amount }) =>
          html`<tr>
            <td class="k-wrap" style="min-width:9rem">${wording}</td>
            <td class="k-num">${isPriced ? dinhDangSo(amount) : ''}</td>
          </tr>`,
      )}
      <tr class="fw-bold">
        <td class="k-wrap" style="min-width:9rem">Cộng${isPriced ? `: ${inWords}` : ''}</td>
        <td class="k-num">${isPriced ? dinhDangSo(total) : ''}</td>
      </tr>
    </tbody>
  </table>`

// The file input is hidden, and this button opens its dialog. The handler is bound to the
// document's events, not to the element, so the input is looked up on each click and may be
// absent.
on('click', '#btnTepHoaDon', () => document.getElementById('tepHoaDon')?.click())

/** Only the server knows for how long the mark may be taken back. Refused, it would keep all else from being saved. */
on<HTMLInputElement>('change', '[data-k="thanh_toan.xong"]', async ({ checked }) => {
  // Held before the first save, so that the code after it can tell whether the same package is
  // still open.
  const pack = page.package
  // Read from left to right: setting the mark, a package without a payment record and a user who
  // may not write all end here without a save. Only then does luuGoi run, and a truthy result
  // means that taking the mark back was accepted.
  if (checked || !pack?.thanh_toan || !me.writes || (await luuGoi())) return
  // Only a failed save of this same package is put right. In another state, or with another
  // package open, setting the mark again would change something that was not refused.
  if (page.package !== pack || packageDraft.state !== 'failed') return
  // Read before the second save, so that the message tells why the first one was refused.
  const why = reasonOf(packageDraft.failure)
  // The mark returns to the package first; henLuu and redraw then work with the restored value,
  // and the box is ticked again. The message waits for the second save, so it is the last thing to
  // appear.
  pack.thanh_toan.xong = true
  henLuu()
  redraw()
  await luuGoi() // which takes back that something was not saved
  showToast(`Dấu “Đã thanh toán xong” giữ nguyên: ${why}`, 'error')
})
