// The factor by which the dry rubber of field latex follows from its total solids. The weighing stations download it.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { saveForm } from '#components/forms/save-form'
import { redraw } from '#components/screens'
import { DEFAULT_TSC_FACTOR, type TscFactor } from '#records/coefficients'
import { COL } from '#records/garden'
import { thisMoment } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { readNumber, showNumber } from '#utils/numbers'
import { askBeforeLeaving } from '#utils/page/leaving'
import { reasonOf } from '#utils/reason'

export const ADMINS_ONLY = 'Chỉ admin được sửa hệ số TSC/DRC'

/**
 * With 0.85 read and 0.9 typed, `value` is 0.9, `shown` stays 0.85 and `isTyped` is true until the
 * save succeeds.
 */
const tsc = {
  /** In the field. */
  value: DEFAULT_TSC_FACTOR as number | null,
  /** As it was read. */
  shown: DEFAULT_TSC_FACTOR,
  isStored: false,
  /** Typed and not saved yet: a new reading leaves that alone. */
  isTyped: false,
}
// Handed over as a function, so the answer is the state at the moment of leaving.
askBeforeLeaving(() => tsc.isTyped)
const ref = () => doc(db, COL.config, 'heso_tsc_drc')

export async function loadTscFactor() {
  const { value } = ((await getDocFromServer(ref())).data() ?? {}) as TscFactor
  tsc.isStored = value !== undefined && value !== null
  // While something typed is unsaved, `shown` stays too: it is the value from which the typing
  // started, and the save hands it over as such. A missing or unreadable factor gives the default.
  if (!tsc.isTyped) tsc.value = tsc.shown = readNumber(value) || DEFAULT_TSC_FACTOR
}

export async function saveHsTscFactor() {
  // Tested here too, since the function is also published and can be called without the button of
  // the card.
  if (!me.may('garden.manage')) return notify(`${ADMINS_ONLY} (nguồn chuẩn).`, 'warning')
  // Taken once: the field can change during the waits below, while question, write and check must
  // concern the same number.
  const value = tsc.value
  // An empty field and 0 are refused as well; 1.5 itself is still accepted.
  if (!value || value <= 0 || value > 1.5) return notify('Hệ số nước không hợp lệ (khoảng 0–1.5)', 'warning')
  // Other factors hold from a day on, this one for all weighings there are.
  const text = `Hệ số này không có ngày hiệu lực: quy khô dự kiến, qui trả và tiền quỹ của các tháng trước cũng tính lại theo ${showNumber(value)}. Tháng nào chưa in bảng lương và quỹ thì in trước khi đổi.`
  // The question comes when a stored factor gets another value. The first save, or saving the same
  // number again, goes through without it.
  const isNew = tsc.isStored && value !== tsc.shown
  if (isNew && !(await ask({ title: 'Đổi hệ số của cả những ngày đã qua?', text, yes: 'Đổi hệ số' }))) return
  try {
    await saveForm<TscFactor>({
      at: ref(),
      settings: true,
      shown: { value: tsc.shown },
      mine: { value },
      stamps: { updatedAt: thisMoment().toISOString(), updatedBy: me.id },
      idOf: () => 'hsTscFactor',
    })
    // Announced before the check below, so it is sent even if reading back fails or gives another
    // number.
    changed('yield')
    // Read back from the server to confirm the write. If the numbers differ, the state stays
    // untouched and what was typed still counts as unsaved.
    const stored = (await getDocFromServer(ref())).data() as TscFactor | undefined
    if (stored?.value !== value)
      return notify('⚠️ Lưu xong nhưng đọc lại KHÔNG khớp. Kiểm tra quyền/kết nối rồi lưu lại.', 'warning')
  } catch (error) {
    return notify(`Lỗi lưu hệ số nước: ${reasonOf(error)}`, 'error')
  }
  // If another number was typed while the save was running, it still counts as unsaved: a new
  // reading leaves it alone and leaving the page asks.
  Object.assign(tsc, { isStored: true, shown: value, isTyped: tsc.value !== value })
  redraw()
  notify(`✅ Đã lưu hệ số TSC→DRC nước = ${showNumber(value)}.\nZid Oze sẽ tự đồng bộ.`, 'success')
}

function typeTsc(value: number | null) {
  tsc.value = value
  tsc.isTyped = true
  redraw()
}

/**
 * Without the right the field is disabled and the button missing. The warning about the default
 * stays until a factor is stored.
 */
export const tscCard = (may: boolean) =>
  html`<section class="card" id="hsTscCard">
    <h2 class="card-header h5 m-0">Hệ số TSC → DRC của mủ nước</h2>
    <div class="card-body">
      <div class="k-bar">
        <div>
          <label class="form-label" for="hsTscFactor">DRC = TSC ×</label>
          ${numberField({ id: 'hsTscFactor', value: tsc.value, disabled: !may, min: 0.01, max: 1.5, usual: [0.7, 1], change: typeTsc })}
        </div>
        ${may ? busyButton('💾 Lưu hệ số TSC', saveHsTscFactor) : nothing}
      </div>
      <p class="alert alert-warning py-2 mt-2 mb-0" id="hsFactorWarn" ?hidden=${tsc.isStored}>
        Chưa lưu hệ số nào: đang dùng mặc định ${showNumber(DEFAULT_TSC_FACTOR)}.
      </p>
    </div>
  </section>`

publish({ saveHsTscFactor })
