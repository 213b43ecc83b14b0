// Beside the lines: what the checks find, and the payment sheet of each person.
import { html } from 'lit-html'
import { showToast } from '#components/toast'
import { tachTomTat } from '#hosomuasam/core/findings'
import { docSo } from '#hosomuasam/core/names'
import { dinhDangSo, lamTron } from '#hosomuasam/core/numbers'
import { statementIndexId } from '#hosomuasam/core/paid-twice'
import { on } from '#hosomuasam/events'
import { page } from '#hosomuasam/page'
import { otherStatements, kiemBangKe } from './core/clean-up'
import { dienGiaiNguoi, tenBk, tinhBangKe } from './core/statement'
import { statementPage } from './statements'

/** The same list as long as nothing in it has changed: it is looked through by number. */
let others: { from?: typeof page.packageIndex; id?: string; list: typeof page.packageIndex } = { list: [] }
/**
 * Gives the index entries without the open statement's own, so that it isn't reported as a repeat
 * of itself. The filtered array is kept until page.packageIndex is another array or another
 * statement is open. The index is compared by reference: an entry pushed into the same array would
 * go unnoticed here until the array is replaced.
 */
function otherEntries() {
  const id = statementIndexId(statementPage.statementId)
  if (others.from !== page.packageIndex || others.id !== id)
    others = { from: page.packageIndex, id, list: page.packageIndex.filter((one) => one.id !== id) }
  return others.list
}

/**
 * Runs on every draw of the pane and stores no result, so the findings follow the statement as it
 * stands, typed but unsaved values included.
 */
export function veKiemBk() {
  const findings = statementPage.statement
    ? kiemBangKe(
        statementPage.statement,
        otherStatements(statementPage.statements ?? [], statementPage.statementId, tenBk),
        otherEntries(),
      )
    : []
  if (!findings.length) return html`<p class="mb-0">✅ Không phát hiện sai sót.</p>`
  return html`<ul class="list-unstyled mb-0">
    ${findings.map(({ muc, noi }) => {
      const [fault, why] = tachTomTat(noi)
      return html`<li class="mb-1">
        <span class=${muc === 'loi' ? 'k-st bad' : 'k-st warn'}>${muc === 'loi' ? 'Lỗi' : 'Lưu ý'}</span>
        <b>${fault}</b>${why ? ` — ${why}` : ''}
      </li>`
    })}
  </ul>`
}

export function veGiayBk() {
  const { statement } = statementPage
  if (!statement?.dong.length) return html`<p class="mb-0">Chưa có dòng nào.</p>`
  // The text to copy travels in the data-bk-chep attribute; the click handler at the end reads it
  // from there, so no listener is tied to a row.
  const copy = (text: string, title: string) =>
    html`<button type="button" class="btn btn-link" data-bk-chep=${text} title=${title} aria-label=${title}>📋</button>`
  return tinhBangKe(statement).payees.map((group) => {
    // The check for a filled ten keeps lines without a payer from picking up the account of a
    // payer whose name is still blank.
    const payer = statement.nguoi.find(({ ten }) => ten && ten === group.name)
    // Rounded once and then used for the sum, the copied number and the words, so the three agree.
    // It comes from group.total, not from the rounded rows.
    const total = lamTron(group.total)
    return html`<h3 class="h5">Giấy thanh toán — ${group.name || '(chưa chọn người)'}</h3>
      <div class="k-scroll">
        <table class="table k-table k-stack mb-1">
          <tbody>
            ${dienGiaiNguoi(group, statement).map(
              ({ wording, amount }) =>
                html`<tr>
                  <td class="k-wrap">${wording}</td>
                  <td class="k-num">${dinhDangSo(lamTron(amount))}</td>
                  <td>${copy(wording, 'Chép diễn giải')}</td>
                </tr>`,
            )}
            <tr class="fw-bold">
              <td>Cộng</td>
              <td class="k-num">${dinhDangSo(total)}</td>
              <td>${copy(String(total), 'Chép số tiền')}</td>
            </tr>
          </tbody>
        </table>
      </div>
      <p class="mb-4">
        Bằng chữ: ${docSo(total)}<br />
        Người thụ hưởng: ${group.name || '…'} · TK ${payer?.tk || '…'} · ${payer?.nh || '…'}
      </p>`
  })
}

// The try also covers browsers that offer no clipboard on an insecure page: reading writeText then
// throws, and the person gets the same message as on a refusal.
on('click', '[data-bk-chep]', async ({ dataset }) => {
  try {
    await navigator.clipboard.writeText(dataset.bkChep!)
    showToast('Đã chép', 'info')
  } catch {
    showToast('Trình duyệt không cho chép — bôi đen rồi chép tay', 'error')
  }
})
