// Fields of both forms of minutes; their values are the form's own state.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { showConfirm } from '#components/dialog'
import { type NumberForm, settleNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { selectField as labelledSelect } from '#components/fields/select-field'
import { VISIT_RESULTS } from '#sanluong/visits/core/results'
import { today } from '#utils/dates'

/** Opened now, other minutes would lend the ones on their way their photos and place. */
export const STILL_SAVING = 'Biên bản trước đang được lưu. Chờ lưu xong rồi mở.'

/** Whether other minutes may take the form's place, in which new ones may be half written. */
export const mayReplaceForm = async (typed: readonly string[]) =>
  !typed.some((text) => text.trim()) || showConfirm('Biên bản đang nhập chưa lưu. Bỏ để mở biên bản này?')

const LOOK = 'col-12 col-sm-6 col-lg-4'

export const selectField = (
  id: string,
  label: string,
  options: Parameters<typeof choices>,
  change: (value: string) => unknown,
) => labelledSelect(id, label, choices(...options), change, { look: LOOK })

export interface TextField {
  id: string
  label: string
  value: string
  change: (text: string) => unknown
  /** When the field is left, the number is shown as it was understood. */
  number?: NumberForm
  whole?: boolean
  required?: boolean
  hint?: string
  suggested?: readonly string[]
  look?: string
}

export const textField = (field: TextField) => {
  const { id, label, value, change, number, whole, required, hint, suggested, look = LOOK } = field
  const typed = ({ target }: Event) => {
    change((target as HTMLInputElement).value)
    redraw()
  }
  return html`<div class=${look}>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    <input
      class=${number || whole ? 'form-control text-end' : 'form-control'}
      id=${id}
      autocomplete="off"
      inputmode=${whole ? 'numeric' : number ? 'decimal' : 'text'}
      list=${suggested ? `${id}List` : nothing}
      placeholder=${hint || nothing}
      .value=${live(value)}
      @input=${typed}
      @change=${(event: Event) => {
        if (number) settleNumber(event.target as HTMLInputElement, number)
        typed(event)
      }}
    />
    ${suggested ? html`<datalist id="${id}List">${suggestions(suggested)}</datalist>` : nothing}
  </div>`
}

interface Closing {
  ketLuan: string
  thanhVien: string
  ghiChu: string
}
const results = Object.entries(VISIT_RESULTS).map(([value, { n }]) => ({ value, label: n }))

/** What the party concludes, who was there, and its remarks; `prefix` begins the ids of the fields. */
export const closingFields = (prefix: string, form: Closing, remarks: string) =>
  html`<div class="row g-2 mb-3">
    ${selectField(`${prefix}Kl`, 'Kết luận', [results, form.ketLuan], (result) => (form.ketLuan = result))}
    ${textField({
      id: `${prefix}Tv`,
      label: 'Thành viên tổ giám sát',
      value: form.thanhVien,
      change: (names) => (form.thanhVien = names),
    })}
    ${textField({
      id: `${prefix}Gc`,
      label: remarks,
      value: form.ghiChu,
      change: (text) => (form.ghiChu = text),
      look: 'col-12 col-lg-4',
    })}
  </div>`

/** Until another day is chosen it is today's, also when the page stays open over midnight. */
export interface DayOfWork {
  ngay?: string
  /** On which somebody began to type: the next morning the minutes are still of that day. */
  begun?: string
}
export const dayOfWork = ({ ngay, begun }: DayOfWork) => ngay ?? begun ?? today()
export function keepDay(form: DayOfWork, typed: readonly string[]) {
  form.begun = typed.some((text) => text.trim()) ? (form.begun ?? today()) : undefined
}

/** The day of the work; `look`: how wide; `chosen`: what follows a new day. */
export const dayField = (id: string, label: string, form: DayOfWork, look = LOOK, chosen: () => unknown = redraw) =>
  html`<div class=${look}>
    <label class="form-label" for=${id}>${label}</label>
    ${dateField({
      id,
      value: dayOfWork(form),
      max: today(),
      change(day) {
        form.ngay = day === today() ? undefined : day
        form.begun = undefined
        chosen()
      },
    })}
  </div>`
