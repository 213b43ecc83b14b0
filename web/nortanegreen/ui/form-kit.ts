// `BM`: the one dialog of the footprint's screens, its confirmations, and forms from field descriptions.
import { html, nothing } from 'lit-html'
import { type Dialog, type DialogOptions, openDialog } from '#components/dialog'
import { markField, nameOf } from '#components/fields/field-marks'
import { readTyped, settleNumber, slipFrom, typedNumber } from '#components/fields/number-field'
import { valueOnEntry } from '#components/fields/retype'
import { drawNow } from '#components/screens'
import { publish } from '#utils/modules'
import { tools } from './tools'

export interface FormButton {
  nhan: string
  /** `chinh`: the main button; `nguy-hiem`: what it does cannot be taken back. */
  kieu?: 'chinh' | 'nguy-hiem' | ''
  id: string
}
export interface FormDialog {
  tieuDe: unknown
  phu?: unknown
  /** A template; a function is drawn again at every `redraw()`. */
  than?: unknown
  nut?: FormButton[]
  /** In the footer, before what the dialog says; drawn again like `than`. */
  footer?: () => unknown
  rong?: boolean
  sauKhiMo?: (dialog: HTMLElement) => void
  /** The main button of a form. With it the dialog asks before it drops what was typed. */
  save?: DialogOptions['save']
  /** After it was closed: frees what the dialog holds (a file's address, a timer, a listener). */
  khiDong?: () => void
}

export type FieldValue = string | number | null
/** Values by field name; a field that the form does not show is absent. */
export type FormValues = Record<string, FieldValue>

export interface FormField {
  /** Its key in the values. */
  ma: string
  /** Its label. */
  nhan: string
  /** `luong`: a quantity, where "1.500" is over a thousand; a `number` reads it as one and a half. */
  kieu?: 'text' | 'number' | 'luong' | 'select' | 'textarea' | 'cham'
  giaTri?: unknown
  batBuoc?: boolean
  goiY?: unknown
  goiYNhap?: string
  /** Over both columns. */
  rongHet?: boolean
  /** Options of a select: value and label. */
  chon?: readonly { gt: string | number | null; nhan: string }[]
  buoc?: number | string
  /** A hint for the person's keyboard; nobody checks it. */
  min?: number
  dong?: number
  /** What a text field suggests. */
  danhSach?: readonly string[]
  /** A text field that shows dots. */
  isPassword?: boolean
  /** What is wrong with a value, in words. */
  kiemTra?: (value: string | number, all: FormValues) => string | null | undefined | false
}
export interface FieldGroup {
  tieuDe: string
  truong: FormField[]
}

export interface FormDescription extends Omit<FormDialog, 'nut' | 'save' | 'khiDong'> {
  truong?: FormField[]
  nhomTruong?: FieldGroup[]
  /** After the fields: sub-tables. Enter moves inside them and does not save. */
  duoiForm?: unknown
  kiemTra?: (values: FormValues) => string | null | undefined | false
  luu: (values: FormValues) => unknown
  nhanLuu?: string
}

let openDescription: FormDialog | null = null
let opened: Dialog | undefined
/** What the open dialog says beside its buttons. What is wrong stands where all dialogs say it. */
let message = ''

const looks = { chinh: 'btn btn-primary', 'nguy-hiem': 'btn btn-danger', '': 'btn btn-outline-secondary' }
/** These leave the dialog. */
const LEAVING = ['ht-dong', 'bm-huy', 'xn-huy']

const button = ({ nhan, kieu = '', id }: FormButton) =>
  html`<button
    type="button"
    class=${looks[kieu]}
    id=${id}
    @click=${LEAVING.includes(id) ? () => void opened?.leave() : nothing}
  >
    ${nhan}
  </button>`

const drawn = (content: unknown) => (typeof content === 'function' ? (content as () => unknown)() : content)

const fieldId = (code: string) => `f-${code}`
const shownValue = (value: unknown) => (value == null ? '' : String(value))
const wrapper = (root: ParentNode, code: string) =>
  root.querySelector<HTMLElement>(`[data-truong="${CSS.escape(code)}"]`)

/** When the field is left the person sees what was understood. */
function settleAmount(field: HTMLInputElement) {
  const amount = tools.docSo(field.value)
  if (!Number.isNaN(amount)) field.value = tools.amountText(amount)
  markField(field, slipFrom(valueOnEntry(field) ?? '', field.value, { amount: true }, nameOf(field)))
}

function input(field: FormField) {
  const { ma, kieu = 'text', giaTri, batBuoc = false, chon = [] } = field
  const id = fieldId(ma)
  if (kieu === 'select') {
    const stored = shownValue(giaTri)
    // What an older program wrote stays to be chosen: else any save would put the first option in its place.
    const isOffered = !stored || chon.some(({ gt }) => shownValue(gt) === stored)
    return html`<select class="form-select" id=${id} ?required=${batBuoc}>
      ${[...chon, ...(isOffered ? [] : [{ gt: stored, nhan: stored }])].map(
        ({ gt, nhan }) => html`<option value=${shownValue(gt)} ?selected=${shownValue(gt) === stored}>${nhan}</option>`,
      )}
    </select>`
  }
  if (kieu === 'textarea')
    return html`<textarea
      class="form-control"
      id=${id}
      rows=${field.dong ?? 3}
      .defaultValue=${shownValue(giaTri)}
    ></textarea>`
  if (kieu === 'cham')
    return html`<span class="d-flex gap-3">
      ${[1, 2, 3, 4, 5].map(
        (mark) =>
          html`<label class="form-check"
            ><input
              class="form-check-input"
              type="radio"
              name=${ma}
              value=${mark}
              ?checked=${giaTri != null && giaTri !== '' && Number(giaTri) === mark}
            />
            ${mark}</label
          >`,
      )}
    </span>`
  // Browsers of another language drop the comma from their own number fields: "1,5" would become 15.
  if (kieu === 'number' || kieu === 'luong')
    return html`<input
      class="form-control"
      id=${id}
      inputmode="decimal"
      autocomplete="off"
      step=${field.buoc ?? 'any'}
      min=${field.min ?? nothing}
      ?required=${batBuoc}
      .defaultValue=${kieu === 'luong' ? tools.amountText(giaTri as number | null) : typedNumber(giaTri)}
      @change=${({ target }: Event) => (kieu === 'luong' ? settleAmount : settleNumber)(target as HTMLInputElement)}
    />`
  return html`<input
    class="form-control"
    id=${id}
    type=${field.isPassword ? 'password' : 'text'}
    autocomplete=${field.isPassword ? 'new-password' : 'off'}
    placeholder=${field.goiYNhap ?? nothing}
    list=${field.danhSach ? `dl-${ma}` : nothing}
    ?required=${batBuoc}
    .defaultValue=${shownValue(giaTri)}
  />`
}

function valueOf(root: ParentNode, { ma, kieu, isPassword }: FormField): FieldValue | undefined {
  if (kieu === 'cham') {
    const chosen = root.querySelector<HTMLInputElement>(`input[type="radio"][name="${CSS.escape(ma)}"]:checked`)
    return chosen ? Number(chosen.value) : null
  }
  const element = root.querySelector<HTMLInputElement>(`#${CSS.escape(fieldId(ma))}`)
  if (!element) return undefined
  const text = isPassword ? element.value : element.value.trim()
  if (!text) return null
  if (kieu === 'luong') return tools.docSo(text)
  return kieu === 'number' ? (readTyped(text) ?? NaN) : text
}

function mark(root: ParentNode, { ma }: FormField, problem: string) {
  const place = wrapper(root, ma)
  const line = document.createElement('span')
  line.className = 'loi-truong d-block text-danger'
  line.textContent = problem
  place?.classList.add('loi')
  place?.querySelector('.form-control, .form-select')?.classList.add('is-invalid')
  place?.append(line)
}

function problemOf({ kieu, batBuoc, kiemTra }: FormField, value: FieldValue, all: FormValues) {
  if (value === null || value === '') return batBuoc ? 'Bắt buộc nhập' : ''
  if ((kieu === 'number' || kieu === 'luong') && !Number.isFinite(value)) return 'Phải là số'
  return kiemTra?.(value, all) || ''
}

export const forms = {
  get dangMo() {
    return openDescription
  },

  /** In place of the open one, whose `khiDong` does not run: `dong` first where it holds something. */
  mo(dialog: FormDialog) {
    const { tieuDe, phu, than, nut = [{ nhan: 'Đóng', id: 'ht-dong' }], footer, rong, save } = dialog
    openDescription = dialog
    message = ''
    opened?.close()
    opened = openDialog({
      id: 'lop-phu',
      title: html`${tieuDe} ${phu ? html`<small class="text-secondary fw-normal">${phu}</small>` : nothing}`,
      size: rong ? 'xl' : 'lg',
      leaveOutside: true,
      guard: !!save,
      body: () => drawn(than),
      cancel: '',
      buttons: () =>
        html`${footer?.()}
          <span id="ht-thong-bao" class="me-auto text-secondary" role="status">${message}</span>
          ${nut.map(button)}`,
      save,
      closed() {
        if (openDescription !== dialog) return
        openDescription = null
        opened = undefined
        dialog.khiDong?.()
      },
    })
    dialog.sauKhiMo?.(opened.element)
    return opened.element
  },

  dong: () => opened?.close(),

  /** What the open dialog says beside its buttons. */
  thongBao(text?: string | null, kind?: 'loi' | '') {
    if (!opened) return
    message = kind === 'loi' ? '' : (text ?? '')
    opened.problem = kind === 'loi' ? `✕ ${text}` : ''
    drawNow()
  },

  /** True only for a press on the button that agrees. */
  xacNhan: (title: unknown, content: unknown, how: { nhanDongY?: string; nguyHiem?: boolean } = {}) =>
    new Promise<boolean>((answer) => {
      let sure = false
      const dialog = forms.mo({
        tieuDe: title,
        than: html`<p class="k-lines m-0">${content}</p>`,
        nut: [
          { nhan: 'Hủy', id: 'xn-huy' },
          { nhan: how.nhanDongY ?? 'Xác nhận', kieu: how.nguyHiem ? 'nguy-hiem' : 'chinh', id: 'xn-ok' },
        ],
        khiDong: () => answer(sure),
      })
      dialog.querySelector('#xn-ok')!.addEventListener('click', () => {
        sure = true
        forms.dong()
      })
    }),

  truong(field: FormField) {
    const { ma, nhan, kieu, batBuoc, goiY, rongHet, danhSach } = field
    const look = rongHet ? 'col-12' : 'col-12 col-md-6'
    const name = html`<span class="form-label d-block"
      >${nhan}${batBuoc ? html`<b class="text-danger"> *</b>` : nothing}</span
    >`
    const rest = html`${input(field)}${
      danhSach
        ? html`<datalist id="dl-${ma}">${danhSach.map((one) => html`<option value=${one}></option>`)}</datalist>`
        : nothing
    }${goiY ? html`<span class="form-text d-block">${goiY}</span>` : nothing}`
    // A label around radio buttons would choose the first of them.
    return kieu === 'cham'
      ? html`<div class=${look} data-truong=${ma} role="radiogroup" aria-label=${nhan}>${name}${rest}</div>`
      : html`<label class=${look} data-truong=${ma}>${name}${rest}</label>`
  },
  luoiForm: (fields: readonly FormField[]) =>
    html`<div class="row g-3">${fields.map((field) => forms.truong(field))}</div>`,
  nhomTruong: (title: string, fields: readonly FormField[]) =>
    html`<fieldset class="border rounded p-3 mb-3">
      <legend class="float-none w-auto px-2 fs-6 fw-semibold mb-0">${title}</legend>
      ${forms.luoiForm(fields)}
    </fieldset>`,

  docForm(root: ParentNode, fields: readonly FormField[]) {
    const values: FormValues = {}
    for (const field of fields) {
      const value = valueOf(root, field)
      if (value !== undefined) values[field.ma] = value
    }
    return values
  },

  /** One line for each field that is wrong; each is marked, too. */
  kiemTraForm(root: ParentNode, fields: readonly FormField[], values: FormValues) {
    for (const old of root.querySelectorAll('.loi-truong')) old.remove()
    for (const marked of root.querySelectorAll('[data-truong].loi')) {
      marked.classList.remove('loi')
      for (const field of marked.querySelectorAll('.is-invalid')) field.classList.remove('is-invalid')
    }
    return fields.flatMap((field) => {
      const problem = problemOf(field, values[field.ma] ?? null, values)
      if (!problem) return []
      mark(root, field, problem)
      return [`${field.nhan}: ${problem}`]
    })
  },

  /** True once it was saved. What fails is said in the form, which keeps everything typed. */
  moForm: (form: FormDescription) =>
    new Promise<boolean>((answer) => {
      const { nhomTruong: groups, truong = [], than, duoiForm, sauKhiMo, kiemTra, luu, nhanLuu = 'Lưu', ...rest } = form
      const fields = groups?.flatMap((group) => group.truong) ?? truong
      const body = groups ? groups.map((group) => forms.nhomTruong(group.tieuDe, group.truong)) : forms.luoiForm(truong)
      let saved = false

      async function save({ element }: Dialog) {
        const values = forms.docForm(element, fields)
        const wrong = forms.kiemTraForm(element, fields, values)
        const problem = wrong.length ? `Còn ${wrong.length} trường chưa hợp lệ` : kiemTra?.(values)
        if (problem) throw new Error(problem)
        await luu(values)
        saved = true
      }

      forms.mo({
        ...rest,
        than: () => html`${drawn(than)}${body}${drawn(duoiForm)}`,
        nut: [{ nhan: 'Hủy', id: 'bm-huy' }],
        save: { label: nhanLuu, id: 'bm-luu', run: save },
        sauKhiMo(dialog) {
          dialog.addEventListener('keydown', (event) => {
            if (event.key === 'Enter' && (event.target as Element).closest('td')) event.preventDefault()
          })
          sauKhiMo?.(dialog)
        },
        khiDong: () => answer(saved),
      })
    }),
}
publish({ BM: forms })
