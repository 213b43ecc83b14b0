// Settings of the wallets: who manages the station, who sees all wallets, and from when fills are charged.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { withProgress } from '#components/page/progress'
import { redraw, typed } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { FUEL_CATALOGS, WALLET_SETTINGS_FIELDS, type WalletSettings } from '#records/fuel'
import { askBeforeLeaving } from '#utils/page/leaving'
import { tellOfBoth } from '#utils/together/merged-members'
import { toldApart } from '#utils/lists/namesakes'
import { today } from '#utils/dates'
import { db, doc, getDocFromServer, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { readAmount, round } from '#utils/numbers'
import { shortYearDay } from '#nhienlieu/core/format'
import { firstStart } from '#nhienlieu/core/wallets'
import { page } from '#nhienlieu/page'
import { type Colleague, dsNhanSu, loadPeople } from '#nhienlieu/people'
import { personFinder } from '#nhienlieu/person-finder'
import { merge, isEqual } from '#utils/together/merge'

const place = () => doc(db, FUEL_CATALOGS, 'vi')
type List = 'quanLy' | 'xem'

/**
 * The settings with their gaps filled for editing: no start day is an empty string, while a limit
 * that was never stored stays undefined.
 */
interface Form {
  quanLy: string[]
  xem: string[]
  ngayBatDau: string
  hanMuc: number | undefined
}
/**
 * The lists are copied, so the form shares no array with the settings kept in `page`.
 */
const formOf = ({ quanLy = [], xem = [], ngayBatDau, hanMucUngMacDinh }: WalletSettings): Form => {
  return { quanLy: [...quanLy], xem: [...xem], ngayBatDau: ngayBatDau ?? '', hanMuc: hanMucUngMacDinh }
}

/** As they were read for the form, and the lists as they are edited. */
let before: Form | undefined
/**
 * Edits replace these arrays, while `before` keeps its own copies as the base that merging and the
 * check for unsaved changes compare with.
 */
let lists: Record<List, string[]> = { quanLy: [], xem: [] }
/**
 * Counts the forms begun; `view` uses it as the key of the drawn form.
 */
let shown = 0

/**
 * Runs after each read and each successful save. It also hands the settings to `page`, from where
 * other screens take them, and starts a new base for the next comparison.
 */
function begin(settings: WalletSettings) {
  page.cfgVi = settings
  page.cfgViHong = false
  before = formOf(settings)
  lists = { quanLy: [...before.quanLy], xem: [...before.xem] }
  shown++
}

// True means there is something unsaved. Without a form that was read, or with its limit field
// gone from the page, there is nothing to lose.
askBeforeLeaving(() => {
  if (!before || !document.getElementById('tlHanMuc')) return false
  const { quanLy, xem, ngayBatDau, hanMuc } = before
  // An unset limit counts as 0 on both sides, so a field nobody touched is not taken for a change.
  const now = [lists, typed('tlNgayBatDau'), readAmount(typed('tlHanMuc')) ?? 0]
  return !isEqual(now, [{ quanLy, xem }, ngayBatDau, hanMuc ?? 0])
})

export async function open() {
  // Clears the old form first, so nobody edits outdated values while the read is under way.
  before = undefined
  void loadPeople()
  // Read from the server and not from a cache, since these values become the base for merging. A
  // document that does not exist yet gives an empty form.
  begin(((await getDocFromServer(place())).data() as WalletSettings | undefined) ?? {})
}

const agreed = (text: string, rest = '') => ask({ title: text, text: rest })

/**
 * Resolves to whether saving may go on. The unchanged day is let through first, because a start
 * stored long ago may lie before the earliest day that can be chosen. Days are compared as text,
 * which needs the year-month-day form.
 */
async function startAgreed(start: string, stored: string) {
  if (start === stored) return true
  if (!start) return agreed('Tắt trừ ví tự động?', 'Các lượt đổ mới sẽ không trừ vào ví nữa (số đã trừ giữ nguyên).')
  if (start < firstStart(stored, today())) {
    showToast('Chỉ chọn được từ hôm kia trở đi (hệ thống quét lại 3 ngày gần nhất).', 'error')
    return false
  }
  if (stored && start > stored)
    return agreed(
      `Dời ngày trừ ví sang ${shortYearDay(start)}?`,
      'Lượt đổ trước ngày này mà chưa đồng bộ về sẽ không trừ ví nữa. Nên dời sau khi các lượt đó đã về: không lùi lại quá hai ngày được.',
    )
  // What is left is a first start, or one moved back within the allowed days.
  return agreed(
    `Bật trừ ví tự động từ ngày ${shortYearDay(start)}?`,
    'Mọi lượt đổ từ ngày này sẽ trừ vào ví của chủ thẻ ở lần đồng bộ kế tiếp (mỗi giờ 5–22h). Thẻ chưa gắn ví sẽ vào danh sách "chờ gán".\n\nNên phát thẻ và nạp số dư đầu kỳ trước khi bật.',
  )
}

/** Writes what was changed here; what a colleague changed meanwhile stays. */
export async function luuThietLap() {
  if (!before) return
  const was = before
  // Changes `before` too, as it is the same object. An unset limit then equals an empty field,
  // which is read as 0, and does not count as an edit.
  was.hanMuc ??= 0
  const [start, limit] = [typed('tlNgayBatDau'), typed('tlHanMuc')]
  const litres = limit ? readAmount(limit) : 0
  // Text that cannot be read as an amount gives null and is refused together with negative
  // numbers.
  if (litres === null || litres < 0) return showToast('Hạn mức ứng trước phải ≥ 0.', 'error')
  // Asked before the transaction starts, so no dialog holds it open.
  if (!(await startAgreed(start, was.ngayBatDau))) return
  const hanMuc = round(litres, 1)
  try {
    // A transaction may run this again when the document changes meanwhile, so each pass reads the
    // stored settings afresh and works from them.
    const store = async (transaction: Transaction) => {
      const stored = ((await transaction.get(place())).data() as WalletSettings | undefined) ?? {}
      const now = { ngayBatDau: stored.ngayBatDau ?? '', hanMuc: stored.hanMucUngMacDinh ?? 0 }
      tellOfBoth({ shown: was, mine: { ngayBatDau: start, hanMuc }, stored: now })
      // A field not touched here keeps its stored value: shown 50, typed 50, stored 80 stays 80,
      // while typed 60 becomes 60. An emptied day is stored as null, which `formOf` turns back
      // into an empty string.
      const next = {
        ngayBatDau: start === was.ngayBatDau ? (stored.ngayBatDau ?? null) : start || null,
        hanMucUngMacDinh: hanMuc === was.hanMuc ? (stored.hanMucUngMacDinh ?? 0) : hanMuc,
        quanLy: merge({ shown: was.quanLy, mine: lists.quanLy, stored: stored.quanLy ?? [] }),
        xem: merge({ shown: was.xem, mine: lists.xem, stored: stored.xem ?? [] }),
        nguoiSua: me.name,
      }
      // `merge` leaves other fields of the document alone. The time is not part of the returned
      // value, since it is only a marker until the server fills it in.
      transaction.set(place(), { ...next, capNhat: serverTimestamp() }, { merge: true })
      return { ...stored, ...next }
    }
    // What is stored takes the place of the form: nobody is added or removed meanwhile.
    begin(await withProgress('Đang lưu…', () => runTransaction(db, store)))
    showToast('Đã lưu thiết lập ví.', 'success')
  } catch (error) {
    showToast(`Không lưu được: ${reasonOf(error)}`, 'error')
  }
  // After a failure too: `before` and `lists` are then unchanged, so the save can be tried again.
  redraw()
}

function people(list: List, id: string, label: string, hint: string) {
  const called = toldApart(dsNhanSu, ({ hoTen, maNV }) => ({ name: hoTen, code: maNV }))
  // Falls back to the bare id when the person is not in the list, for instance before the people
  // are loaded.
  const nameOf = (uid: string) => {
    const person = dsNhanSu.find((one) => one.id === uid)
    return person ? called(person) : uid
  }
  const chon = (person: Colleague, input: HTMLInputElement) => {
    // The set keeps somebody who is picked twice from standing in the list twice.
    lists[list] = [...new Set([...lists[list], person.id])]
    input.value = ''
  }
  return html`<div>
    <label class="form-label" for=${id}>${label}</label>
    ${personFinder({ id, nguon: () => dsNhanSu, chon })}
    <div class="form-text">${hint}</div>
    <div class="d-flex flex-wrap gap-2 mt-2">
      ${repeat(
        lists[list],
        (uid) => uid,
        (uid) =>
          html`<span class="border rounded bg-light ps-2 d-inline-flex align-items-center"
            >${nameOf(uid)}
            <button
              type="button"
              class="btn btn-link"
              aria-label="Bỏ ${nameOf(uid)}"
              @click=${() => {
                lists[list] = lists[list].filter((one) => one !== uid)
                redraw()
              }}
            >
              ✕
            </button></span
          >`,
      )}
    </div>
  </div>`
}

/**
 * A list of one, keyed by `shown`: redraws under the same key keep the inputs and what was typed,
 * while a new key builds the form anew with the stored values.
 */
export const view = () =>
  before
    ? repeat(
        [shown],
        (turn) => turn,
        () => form(before!),
      )
    : []

/**
 * Day and limit are drawn from `before` and live in their inputs until saving reads them by id;
 * the two lists come from `lists`. The earliest day offered follows the same rule that
 * `startAgreed` checks.
 */
const form = ({ ngayBatDau, hanMuc }: Form) =>
  html`<section class="card" id="veThietLap">
    <div class="card-header"><h2 class="h6 m-0">Thiết lập ví nhiên liệu</h2></div>
    <div class="card-body d-grid gap-4" style="max-width:44rem">
      ${people('quanLy', 'tlQuanLy', 'Quản lý trạm', 'Cấp nhiên liệu, điều chỉnh, mở ví và gắn thẻ.')}
      ${people('xem', 'tlXem', 'Người xem mọi ví', 'Xem ví, sổ cái và lượt chờ gán, không sửa.')}
      <div class="row g-3">
        <div class="col-12 col-sm-6">
          <label class="form-label" for="tlNgayBatDau">Trừ ví tự động từ ngày</label>
          ${dateField({ id: 'tlNgayBatDau', value: ngayBatDau, min: firstStart(ngayBatDau, today()), ...bounds(WALLET_SETTINGS_FIELDS, 'ngayBatDau') })}
          <div class="form-text">Để trống = chưa trừ ví.</div>
        </div>
        <div class="col-12 col-sm-6">
          <label class="form-label" for="tlHanMuc">Hạn mức ứng trước mặc định</label>
          ${numberField({ id: 'tlHanMuc', value: hanMuc, unit: 'L', amount: true, ...bounds(WALLET_SETTINGS_FIELDS, 'hanMucUngMacDinh') })}
        </div>
      </div>
      <div class="k-bar">${busyButton('💾 Lưu thiết lập', luuThietLap, { id: 'btLuuTL' })}</div>
    </div>
  </section>`
