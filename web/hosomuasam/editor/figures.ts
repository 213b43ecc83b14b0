// The open package's figures, and the procedure that its price allows.
import { html, nothing } from 'lit-html'
import { tiles } from '#components/tables/tiles'
import { PROCEDURE_NAMES } from '#hosomuasam/constants'
import { countInstalments, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { dinhDangSo } from '#hosomuasam/core/numbers'
import { hasContractPrices, tinhDuToan, tinhHopDong } from '#hosomuasam/core/prices'
import { quyTrinhGoi } from '#hosomuasam/core/procedure'
import { on } from '#hosomuasam/events'
import { tienDo } from '#hosomuasam/packages/progress'
import { isLocked, henLuu, page } from '#hosomuasam/page'
import { redraw } from '#components/screens'
import type { Finding, ProcurementPackage, ProcedureForm } from '#records/procurement'
import { goToButton } from './steps'

/**
 * Turns the estimate, the contract price, the findings and the progress of the documents into four
 * tiles. A price of 0 counts as not known yet: its tile shows a dash, and the note below says what
 * is still to be entered.
 */
export function veKpi(pack: ProcurementPackage, findings: Finding[] = []) {
  const estimate = tinhDuToan(pack.items, pack.vat_pct)
  // The sum counts as 0 until hasContractPrices holds, so that a contract with unpriced lines does
  // not look cheap. While it is 0, saved equals the whole estimate, which is why the third tile
  // tests both prices before it shows a value.
  const contract = hasContractPrices(pack) ? tinhHopDong(pack.items, pack.vat_pct).gia : 0
  // Below zero when the contract costs more than the estimate, which turns the third tile red.
  const saved = estimate.tc - contract
  const rates = estimate.vats.map(({ pct }) => `${dinhDangSo(pct)}%`).join(' + ')
  // Keeps one decimal: 12,345 saved of 100,000 gives 123.45, rounded to 123, and so 12.3. With an
  // estimate of 0 the quotient is NaN or infinite, but the tile leaves the share out then.
  const share = dinhDangSo(Math.round((saved / estimate.tc) * 1000) / 10)
  const errors = findings.filter(({ muc }) => muc === 'loi').length
  const progress = tienDo(pack)
  const red = 'var(--bs-danger)'
  return tiles([
    {
      label: 'Giá dự toán',
      value: estimate.tc ? dinhDangSo(estimate.tc) : '—',
      note: estimate.tc ? `đồng · đã gồm VAT ${rates}` : `${pack.items.length} mặt hàng — chưa đủ báo giá`,
    },
    {
      label: 'Giá hợp đồng',
      value: contract ? dinhDangSo(contract) : '—',
      note: contract ? `đồng · ${pack.ncc.ten_thuong}` : 'chưa nhập đơn giá nhà thầu',
    },
    {
      label: 'Tiết kiệm so dự toán',
      value: estimate.tc && contract ? dinhDangSo(saved) : '—',
      note: estimate.tc && contract ? `${share}%` : '',
      colour: estimate.tc && saved < 0 ? red : undefined,
    },
    {
      label: pack.tap ? 'Văn bản đã có ngày' : 'Văn bản đã ký hợp lệ',
      value: `${progress.doneCount}/${progress.documentCount}`,
      note: errors ? html`<b class="text-danger d-inline fs-6">${errors}</b> lỗi cần sửa` : 'không có lỗi',
      colour: errors ? red : undefined,
    },
  ])
}

/**
 * Classes by the level that quyTrinhGoi returns. A level added there needs a key here too, or its
 * problem is drawn without a look of its own.
 */
const looks = { ok: 'k-st ok', chua_gia: 'k-st', loi: 'k-st bad', luuy: 'k-st warn' }

export function veNhanQuyTrinh(pack: ProcurementPackage) {
  const check = quyTrinhGoi(pack)
  const instalments = pack.hinh_thuc === 'duoi_50' ? 1 : countInstalments(pack.hd) // the short path has no contract
  // Filled only when the level is loi and the suggestion is nho_le or chi_dinh; a suggested
  // chi_dinh at level luuy gives ''. The empty string hides the button for switching, and the link
  // to the field hinh_thuc remains.
  const other =
    check.level === 'loi' && (check.suggested === 'nho_le' || check.suggested === 'chi_dinh') ? check.suggested : ''
  return html`<div id="nhanQT" class="k-bar align-items-center mt-1">
    <span
      ><b>Quy trình: ${check.name}</b> · ${vanBanCuaGoi(pack).length} văn bản ·
      ${instalments > 1 ? `thanh toán ${instalments} đợt (có tạm ứng)` : 'thanh toán một lần'}</span
    >
    ${
      check.problem
        ? html`<span class="${looks[check.level]} text-wrap"
            >${check.level === 'luuy' ? '' : '⚠ '}${check.problem}</span
          >`
        : nothing
    }
    ${
      other && !isLocked()
        ? html`<button type="button" class="btn btn-primary btn-sm" data-doi-ht=${other}>
            Đổi sang ${PROCEDURE_NAMES[other]}
          </button>`
        : nothing
    }
    ${goToButton({ tab: 'chung', path: 'hinh_thuc' }, 'Đổi hình thức…', 'btn btn-link btn-sm px-0 py-md-0')}
  </div>`
}

on('click', '[data-doi-ht]', ({ dataset }) => {
  // The lock is tested again on the click, since it may have come after the button was drawn. The
  // new form is set before henLuu and redraw, so that both work with it.
  if (!page.package || isLocked()) return
  page.package.hinh_thuc = dataset.doiHt as ProcedureForm
  henLuu()
  redraw()
})
