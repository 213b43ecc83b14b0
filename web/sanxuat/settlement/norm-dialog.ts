// Norms of the materials: how each is reckoned, the amounts per tonne, and who signs the printed settlement.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { typed } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import type { MaterialNorms } from '#records/materials-settlement'
import { normBaseName, MATERIALS, type Material, SEC } from './core/catalogue'
import { readNumber } from '#utils/numbers'
import { dinhMucDong } from './core/table'
import { requireRight, heldText, keepDialog, maySettle, storeNorms, TabVatTu } from './settlement'

/**
 * Materials without amounts per tonne are left out, since dinhMucDong settles them as 'tt'
 * whatever is stored. The dialog draws its fields from this list and readNorms reads them back by
 * it, so both build the same ids.
 */
const withNorms = MATERIALS.filter(({ d }) => d?.length)
const methods = [
  ['dm', 'theo định mức'],
  ['tt', 'bằng thực tế'],
] as const

/**
 * Labels come from the material's own pairs, values from dinhMucDong by position: norm.d[at] fits
 * only while both hold the same pairs in the same order.
 */
function line({ id, t, dv, d = [] }: Material, shown: MaterialNorms, locked: boolean) {
  const norm = dinhMucDong(id, shown)
  return html`<tr>
    <td>${t}</td>
    <td style="width:10rem">
      <select
        class="form-select form-select-sm"
        id="vtC_${id}"
        aria-label="${t}, cách tính"
        ?disabled=${locked}
        .value=${unlessTyped(norm.cach === 'tt' ? 'tt' : 'dm')}
      >
        ${methods.map(([key, label]) => html`<option value=${key}>${label}</option>`)}
      </select>
    </td>
    <td>
      ${d.map(
        ([base], at) =>
          html`<label class="d-flex gap-2 align-items-center mb-1"
            ><span style="width:6rem"
              >${numberField({
                id: `vtN_${id}__${base}`,
                label: `${t}, ${dv}/tấn ${normBaseName(base)}`,
                value: norm.d[at]![1],
                disabled: locked,
              })}</span
            >${dv}/tấn ${normBaseName(base)}</label
          >`,
      )}
    </td>
  </tr>`
}

export function openNorms() {
  // Taken once on opening: saving hands over this object as what the user saw, even if
  // TabVatTu._ch has been replaced in the meantime.
  const shown = TabVatTu._ch
  // Without the edit right the dialog still opens for reading, with its fields disabled and
  // neither a save nor a restore button.
  const locked = !maySettle('edit')
  const signer = (id: string, label: string, value?: string) =>
    html`<div class="col-12 col-md-6">
      <label class="form-label" for=${id}>${label}</label>
      <input class="form-control" id=${id} autocomplete="off" ?disabled=${locked} .value=${unlessTyped(value)} />
    </div>`
  const dialog = openDialog({
    title: '⚙ Định mức vật tư – hoá chất',
    size: 'lg',
    cancel: 'Đóng',
    body: () =>
      html`<p class="text-secondary">
          Lượng dùng cho một tấn thành phẩm, mặc định theo QĐ 868. Thay đổi áp dụng cho mọi tháng, trừ ô định mức đã gõ
          tay hoặc nạp từ Excel.
        </p>
        <div class="k-scroll">
          <table class="table table-sm k-table k-edit k-stack">
            <tbody>
              ${SEC.map(({ k, t }) => {
                const items = withNorms.filter(({ s }) => s === k)
                return items.length
                  ? html`<tr class="table-active">
                        <th colspan="3">${t}</th>
                      </tr>
                      ${items.map((item) => line(item, shown, locked))}`
                  : nothing
              })}
            </tbody>
          </table>
        </div>
        <div class="row g-2">
          ${signer('vtKyQD', 'Quản đốc ký', shown.ky?.quanDoc)} ${signer('vtKyLB', 'Người lập bảng', shown.ky?.lapBang)}
        </div>`,
    buttons: () =>
      locked
        ? nothing
        : busyButton('Khôi phục QĐ 868', () => TabVatTu.khoiPhuc(), { look: 'btn btn-outline-secondary' }),
    save: locked ? undefined : { label: 'Lưu định mức', run: () => luuCauHinh(shown) },
  })
  keepDialog(dialog)
}

/** The fields of the dialog as only what differs from the catalogue; or the name of an item with a wrong number. */
function readNorms(
  read: (id: string) => string | null,
): { norms: Required<Pick<MaterialNorms, 'cach' | 'norm'>> } | { wrong: string } {
  // An amount typed as the usual one leaves no entry, so that dinhMucDong takes the catalogue's:
  // with a usual 2.5, typing 2.5 adds nothing and typing 3 adds 3.
  const norms: Required<Pick<MaterialNorms, 'cach' | 'norm'>> = { cach: {}, norm: {} }
  let wrong = ''
  for (const { id, t, d = [] } of withNorms) {
    const method = read(`vtC_${id}`)
    // No entry is written for 'dm', because dinhMucDong falls back to it when none is stored.
    if (method && method !== 'dm') norms.cach[id] = method
    for (const [base, usual] of d) {
      const text = read(`vtN_${id}__${base}`)
      // Null means that the field is not on the page, and the usual amount then holds. An emptied
      // field gives '' and goes on to the check.
      if (text === null) continue
      const value = readNumber(text)
      // With a usual amount of 0.5, values from 0 to 50 pass and 50.1 is refused. The loop runs
      // on, so of several wrong items the last is named.
      if (value === null || value < 0 || value > usual * 100) wrong = t
      else if (Math.abs(value - usual) > 1e-9) (norms.norm[id] ??= {})[base] = value
    }
  }
  // One wrong number holds back the whole set, so norms are not saved in part.
  return wrong ? { wrong } : { norms }
}

/** What others changed since the dialog was opened stays. */
export async function luuCauHinh(shown: MaterialNorms = TabVatTu._ch) {
  if (!requireRight('edit')) return false
  // Values are read from the page by id, so the dialog must still be open when this runs.
  const read = readNorms((id) => (document.getElementById(id) as HTMLInputElement | null)?.value ?? null)
  if ('wrong' in read) {
    showToast(`Định mức "${read.wrong}" không hợp lệ`, 'error')
    return false
  }
  // Unlike the norms, the two signers are sent as they stand in the fields, changed or not.
  const mine = { ...read.norms, ky: { quanDoc: typed('vtKyQD'), lapBang: typed('vtKyLB') } }
  try {
    // A falsy answer from storeNorms still counts as saved; the message then gets the text of
    // heldText added.
    showToast(`Đã lưu định mức${(await storeNorms(shown, mine)) ? '' : heldText()}`, 'success')
    return true
  } catch (error) {
    console.error('[VatTu]', error)
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
    return false
  }
}
