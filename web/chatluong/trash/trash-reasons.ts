// Nobody but an administrator changes a stored test value without saying why.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type CellEdit, TEST_CHANGES, type TestChange } from '#records/laboratory-audit'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { SHIPPING_ORDERS, type ShippingOrder } from '#records/quality-shipping'
import { editKey, editsOf, fieldLabel, valueText } from '#chatluong/sheets/core/edits'
import { labLots } from '#chatluong/samples/samples'
import { thisMoment } from '#utils/dates'
import { collection, db, doc, getDocs, query, serverTimestamp, type Transaction, where } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { getDocSoon } from '#utils/lists/read-soon'

/** By the place of the change in the list. */
export type Reasons = Record<number, string>

/** By their cells. */
export const byCell = (edits: readonly CellEdit[], reasons: Reasons): CellReasons =>
  Object.fromEntries(edits.map((edit, at) => [editKey(edit), reasons[at] ?? '']))

/** Certificates that were issued by the old values, in words; '' when there are none, or the server does not answer. */
async function certifiedBy(changes: readonly CellEdit[], testDate: string) {
  const numbers = [...new Set(changes.map(({ lot }) => String(lot)))]
  // Lots of latex are named by their numbers, those of rubber with the year of their production, which a sheet of January
  // does not tell.
  const keys = numbers.flatMap((number) => [number, labLots().keyOfRow(testDate, number)]).slice(0, 30)
  try {
    const named = where('selectedLots', 'array-contains-any', keys)
    const found = await getDocs(query(collection(db, SHIPPING_ORDERS), named))
    const orders = found.docs.map((one) => one.data() as ShippingOrder).filter(({ certDate }) => certDate)
    return orders.map(({ certNo, orderNo }) => certNo || `của chỉ thị ${orderNo}`).join(', ')
  } catch (error) {
    console.warn('Audit: không đọc được chỉ thị giao hàng:', (error as Error).message)
    return ''
  }
}

/** Nothing when the person leaves. */
export function askReasons(changes: readonly CellEdit[], indicator = '', testDate = '') {
  return new Promise<{ reasons: Reasons } | undefined>((answer) => {
    let certificates = ''
    void certifiedBy(changes, testDate).then((found) => {
      certificates = found
      redraw()
    })
    let common = ''
    let result: { reasons: Reasons } | undefined
    const own = changes.map(() => '')
    const applyToAll = () => {
      if (!common.trim()) return showToast('Nhập "Lý do chung" trước khi áp dụng', 'warning')
      own.fill(common.trim())
      redraw()
    }
    const line = ({ lot, sampleNo, field, oldValue, newValue }: CellEdit, at: number) =>
      html`<tr>
        <td>${lot}</td>
        <td class="k-num">${sampleNo}</td>
        <td title=${field}>${fieldLabel(indicator, field)}</td>
        <td class="k-num"><s class="text-danger">${valueText(oldValue)}</s></td>
        <td class="k-num"><b class="text-success">${valueText(newValue)}</b></td>
        <td>
          <input
            class="form-control form-control-sm"
            style="min-width:12rem"
            placeholder="Lý do..."
            aria-label="Lý do, dòng ${at + 1}"
            .value=${own[at]!}
            @input=${({ target }: Event) => (own[at] = (target as HTMLInputElement).value)}
          />
        </td>
      </tr>`
    openDialog({
      id: 'auditReasonModal',
      title: 'Lý do sửa số liệu đã lưu',
      size: 'lg',
      body: () =>
        html`${
            certificates
              ? html`<div class="alert alert-warning" role="alert">
                  Đã cấp chứng chỉ ${certificates} theo số cũ. Giấy đã cấp giữ nguyên: nếu kết luận đổi, báo trưởng
                  phòng và khách hàng.
                </div>`
              : nothing
          }
          <label class="form-label" for="auditCommonReason">Lý do chung</label>
          <div class="input-group mb-3">
            <input
              class="form-control"
              id="auditCommonReason"
              autocomplete="off"
              @input=${({ target }: Event) => (common = (target as HTMLInputElement).value)}
            />
            ${button('Áp dụng cho tất cả', applyToAll, { id: 'auditApplyAllBtn' })}
          </div>
          <div class="k-scroll" style="max-height:50vh">
            <table class="table k-table k-edit">
              <thead>
                <tr>
                  <th>Lô</th>
                  <th class="k-num">Mẫu</th>
                  <th>Số liệu</th>
                  <th class="k-num">Cũ</th>
                  <th class="k-num">Mới</th>
                  <th>Lý do</th>
                </tr>
              </thead>
              <tbody>
                ${changes.map(line)}
              </tbody>
            </table>
          </div>`,
      cancel: '',
      buttons: (dialog) => button('Hủy', dialog.close, { id: 'auditCancelBtn' }),
      save: {
        id: 'auditConfirmBtn',
        label: 'Xác nhận, lưu phiếu',
        run(dialog) {
          const reasons = own.map((reason) => reason.trim() || common.trim())
          const missing = reasons.indexOf('')
          if (missing >= 0) {
            dialog.problem = `✕ Thiếu lý do ở dòng ${missing + 1} (hoặc nhập "Lý do chung")`
            return false
          }
          result = { reasons: Object.fromEntries(reasons.entries()) }
        },
      },
      closed: () => answer(result),
    })
  })
}

/** By cell, as `editKey` names it. */
export type CellReasons = Record<string, string>

/** A value that somebody else has stored since the person gave the reasons. */
const UNSAID = 'Sửa cùng lúc với người khác, chưa nêu lý do'

/**
 * Into the commit that changes the sheet: nothing changes without its entry, and the server takes it from nobody but
 * administrators.
 */
export function logReadingChanges(
  target: Pick<Transaction, 'set'>,
  sheet: Pick<TestChange, 'collection' | 'docId' | 'indicator' | 'testDate'>,
  edits: readonly CellEdit[],
  reasons: CellReasons = {},
) {
  const { id = null, email = '' } = me.record ?? {}
  const timestampLocal = thisMoment().toISOString()
  for (const edit of edits)
    target.set(doc(collection(db, TEST_CHANGES)), {
      timestamp: serverTimestamp(),
      timestampLocal,
      userId: id,
      userName: me.name,
      userEmail: email,
      ...sheet,
      ...edit,
      action: 'update',
      reason: reasons[editKey(edit)] || Object.values(reasons)[0] || UNSAID,
    })
}

/** What changes in a row of latex by itself when the solids of its lot do. */
const solidsFields = ['TSC', 'DRC', 'result']

/** What people have said for the saves at work, by sheet. */
const said = new Map<string, CellReasons>()

/**
 * Before a sheet is saved: asks for the reasons. False: the save is abandoned. `newRows` may say what becomes of the rows
 * that are stored by now, so that nobody answers for what others have typed meanwhile. `known`: the rows as the device has
 * them, for when the server does not answer. `because`: why lots changed of which only the solids are others now; nobody is
 * asked again for these.
 */
export async function reasonsForChanges(
  name: string,
  docId: string | null | undefined,
  indicator: string,
  testDate: string,
  newRows: readonly TestRow[] | ((stored: readonly TestRow[]) => readonly TestRow[]),
  known: readonly TestRow[] = [],
  because = '',
): Promise<boolean> {
  if (!docId || me.isAdmin) return true
  said.delete(docId)
  let stored: readonly TestRow[]
  try {
    const late = new Promise<never>((_, fail) => {
      setTimeout(() => fail(new Error('máy chủ không trả lời')), navigator.onLine === false ? 0 : 5000)
    })
    const sheet = await Promise.race([getDocSoon(doc(db, name, docId)), late])
    stored = (sheet.data() as TestSheet | undefined)?.rows ?? []
  } catch (error) {
    console.warn('Audit: không đọc được phiếu đã lưu:', (error as Error).message)
    stored = known
  }
  const rows = typeof newRows === 'function' ? newRows(stored) : newRows
  const changes = editsOf(stored, rows, indicator)
  if (!changes.length) return true
  const typed = new Set(changes.flatMap(({ lot, field }) => (because && solidsFields.includes(field) ? [] : lot)))
  const asked = changes.filter(({ lot }) => typed.has(lot))
  const answer = asked.length ? await askReasons(asked, indicator, testDate) : { reasons: {} }
  if (!answer) return false
  const followed = Object.fromEntries(changes.map((edit) => [editKey(edit), because]))
  said.set(docId, { ...followed, ...byCell(asked, answer.reasons) })
  return true
}

/** The reasons that were given for this sheet; they go with its save. */
export function takeReasons(docId: string | undefined) {
  const reasons = said.get(docId ?? '')
  said.delete(docId ?? '')
  return reasons
}

publish({ _runAuditFlow: reasonsForChanges, _showAuditReasonModal: askReasons, _writeAuditLog: logReadingChanges })
