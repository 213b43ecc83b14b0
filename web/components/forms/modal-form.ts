// A dialog form from a list of field descriptions: `const form = ModalForm.create('testForm', { fields, onSave })`,
// then `form.open()` for a new record or `form.open(record)`.
import { html, nothing, type TemplateResult } from 'lit-html'
import type { Declaration } from '#records/declaration'
import { completeTime, dayOf, type StoredDate } from '#utils/dates'
import { codeIn, faultOf } from '#utils/documents/declared'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { choiceGroup, choices, type Choice } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { reasonOf } from '#utils/reason'
import { confirmDoubts, openDialog, type Dialog } from '#components/dialog'
import { formsOpenBy, openFieldForm } from './field-form'
import { refusalOf } from '#components/fields/field-marks'
import { numberField, readTyped, typedNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds, passesDeclaration } from './stands'
import { starred } from '#components/fields/starred'
import { timeField } from '#components/fields/time-cell'
import { unlessTyped } from '#components/fields/unless-typed'

type Data = Record<string, any>
type Title = string | TemplateResult

export interface ChoiceGroup {
  group: string
  items: readonly Choice[]
}

export interface FormField {
  key: string
  /** Element id of the input, where others know it by name. */
  id?: string
  label?: unknown
  type?:
    | 'text'
    | 'number'
    | 'date'
    | 'time'
    | 'select'
    | 'textarea'
    | 'password'
    | 'tel'
    | 'checkbox'
    | 'hidden'
    /** A heading, without a value. */
    | 'section'
    /** A row of your own: `html`. */
    | 'custom'
  required?: boolean
  readonly?: boolean
  disabled?: boolean
  placeholder?: string
  hint?: unknown
  /** The whole width of a grid. */
  full?: boolean
  html?: TemplateResult
  /** Out of sight for what the form holds now; its value stays. */
  hidden?: (data: Data) => boolean
  min?: number
  max?: number
  /** Numbers: fixed decimals, the unit, and whether "1.500" is 1500 (see `numberField`). */
  decimals?: number
  unit?: string
  amount?: boolean
  signed?: boolean
  /** Numbers beyond it are asked about once. */
  usual?: readonly [least: number, most: number]
  /** Days: what has happened. */
  past?: boolean
  options?: readonly (Choice | ChoiceGroup)[]
  /** A stored value that the options lack goes with the next save; others stay to be chosen by their own text. */
  offeredOnly?: boolean
  rows?: number
  checkboxLabel?: unknown
  /** For a new record; a function is asked at each opening. */
  defaultValue?: unknown
  /** Prefix of the code that a new record gets. */
  autoGenerate?: string
  /** True or nothing when the value is good, else what is wrong. */
  validate?: (value: any, data: Data) => unknown
  onChange?: (value: any, data: Data, form: Form) => void
}

export interface FormConfig<Saved extends object = Data> {
  fields: FormField[]
  titleConfig: { create: Title | (() => Title); edit: Title | ((record: Saved) => Title) }
  idField?: string
  /** What the collection may hold. */
  holds?: Declaration
  maxWidth?: string
  /** Two columns where there is room. */
  useGrid?: boolean
  customBodyHtml?: TemplateResult
  footerExtra?: TemplateResult
  cancelLabel?: string
  saveLabel?: string
  /** Said in a toast as well when something required is missing. */
  missing?: string
  /** A click beside the form leaves it, unless this is false. */
  leaveOutside?: boolean
  /** Before the reason when saving fails. */
  failed?: string
  /** The dialog closes when this is done, and stays with all that was typed when it answers false or fails. */
  onSave?: (data: Data, id: string | undefined, record: Saved | undefined) => unknown
  onOpen?: (record: Saved | undefined, id: string | undefined, form: Form) => void
  onClose?: () => void
  /** The page's own way to open it, '' for a new record: a refused entry is corrected there (`field-form`). */
  reopen?: (id: string) => unknown
  onChange?: (key: string, value: any, data: Data) => void
}

export interface Form<Saved extends object = any> {
  open: (record?: Saved) => void
  close: () => void
  /** What its main button does. */
  save: () => Promise<void>
  /** A function is asked at every redraw: for a list that may still be on its way. */
  setFieldOptions: (key: string, options: readonly Choice[] | (() => readonly Choice[])) => void
  setFieldError: (key: string, message: string) => void
  /** What the open form holds. */
  data: () => Data
  setValue: (key: string, value: unknown) => void
}

const hasInput = ({ type }: FormField) => type !== 'section' && type !== 'custom'
const ask = (given: unknown, ...args: unknown[]) =>
  typeof given === 'function' ? (given as (...args: unknown[]) => unknown)(...args) : given

function create<Saved extends object = Data>(containerId: string, config: FormConfig<Saved>): Form<Saved> {
  const { fields, useGrid = true, idField = 'id', maxWidth } = config
  const options = new Map<string, readonly Choice[] | (() => readonly Choice[])>()
  const inputs = fields.filter(hasInput)
  /** What the fields got at the opening, and how that reads in them. */
  let start: Data = {}
  let errors = new Map<string, string>()
  /** What somebody typed, or the form for him. */
  let touched = new Set<string>()
  let isStored = false
  let dialog: Dialog | undefined

  const idOf = (key: string) => inputs.find((field) => field.key === key)?.id ?? `${containerId}_${key}`
  const inputOf = (key: string) => document.getElementById(idOf(key)) as HTMLInputElement | null

  /** The text that a value has in its field. */
  function textOf(value: unknown, field: FormField) {
    if (field.type === 'number') return typedNumber(value, field)
    return field.type === 'date' ? dayOf(value as StoredDate) : String(value ?? '')
  }

  function valueOf(field: FormField) {
    const input = inputOf(field.key)
    if (field.type === 'checkbox') return input ? input.checked : !!start[field.key]
    const text = input?.value ?? textOf(start[field.key], field)
    if (field.type === 'date') {
      const stored = start[field.key]
      // "tháng 5/2021" has no day to show: it stays until somebody gives one.
      return text || (!field.required && stored && typeof stored === 'string' && !textOf(stored, field) ? stored : null)
    }
    if (field.type === 'time') return completeTime(text)
    if (field.type !== 'number') return config.holds ? codeIn(config.holds, field.key, text, start[field.key]) : text
    // Untouched numbers stay as they are stored, also where the field shows fewer decimals.
    const stored = start[field.key]
    if (typeof stored === 'number' && text === textOf(stored, field)) return stored
    return readTyped(text, field)
  }

  const data = () => Object.fromEntries(inputs.map((field) => [field.key, valueOf(field)])) as Data

  function changed(field: FormField) {
    const [value, all] = [valueOf(field), data()]
    config.onChange?.(field.key, value, all)
    field.onChange?.(value, all, form)
  }

  function problemOf(field: FormField, all: Data) {
    const value = all[field.key]
    const missing = value === null || value === ''
    const refusal = refusalOf(inputOf(field.key))
    if (missing && refusal) return refusal
    if (field.required && missing) return `${String(field.label ?? field.key)} là bắt buộc`
    if (missing || (value === start[field.key] && config.holds)) return '' // an old value never keeps the rest from being saved
    const fault = config.holds && faultOf(config.holds, field.key, value)
    if (fault && !fault.unlikely) return fault.text
    if (field.type === 'number') {
      if (field.max !== undefined && value > field.max) return `Giá trị tối đa: ${field.max}`
      if (field.min !== undefined && value < field.min) return `Giá trị tối thiểu: ${field.min}`
    }
    const answer = field.validate?.(value, all)
    return answer && answer !== true ? String(answer) : refusal
  }

  function check() {
    const all = data()
    const wrong = inputs.flatMap((field) => {
      const problem = field.type === 'hidden' ? '' : problemOf(field, all)
      return problem ? [[field.key, problem] as const] : []
    })
    errors = new Map(wrong)
    dialog!.problem = wrong.length > 1 ? `Còn ${wrong.length} chỗ cần sửa` : ''
    const isEmpty = ({ key, required }: FormField) =>
      required && !refusalOf(inputOf(key)) && [null, ''].includes(all[key])
    if (config.missing && inputs.some((field) => isEmpty(field) && wrong.some(([key]) => key === field.key)))
      notify(config.missing, 'error')
    if (wrong[0]) inputOf(wrong[0][0])?.focus()
    return wrong.length ? undefined : all
  }

  const input = (field: FormField) => {
    const { key, type, disabled, readonly, placeholder, past } = field
    const id = idOf(key)
    const value = start[key]
    const declared = config.holds && key in config.holds.holds ? bounds(config.holds, key) : {}
    if (type === 'number') return numberField({ ...field, ...declared, id, value, label: undefined })
    if (type === 'date') return dateField({ id, value: textOf(value, field), disabled, past, ...declared })
    if (type === 'time') return timeField({ id, value: textOf(value, field), disabled, readonly, placeholder })
    if (type === 'textarea')
      return html`<textarea
        class="mf-textarea form-control"
        id=${id}
        rows=${field.rows ?? 3}
        placeholder=${placeholder ?? nothing}
        ?disabled=${disabled}
        .value=${unlessTyped(value)}
      ></textarea>`
    if (type === 'select')
      return html`<select
        class="mf-select form-select"
        id=${id}
        ?disabled=${disabled}
        .value=${unlessTyped(value, !isStored || field.offeredOnly)}
      >
        ${placeholder === undefined ? nothing : html`<option value="">${placeholder}</option>`}
        ${optionsOf((ask(options.get(key)) as readonly Choice[] | undefined) ?? field.options ?? [])}
      </select>`
    return html`<input
      class=${readonly ? 'mf-input mf-readonly form-control' : 'mf-input form-control'}
      id=${id}
      type=${type === 'password' || type === 'tel' ? type : 'text'}
      autocomplete=${type === 'password' ? 'new-password' : 'off'}
      placeholder=${placeholder ?? nothing}
      ?disabled=${disabled}
      ?readonly=${readonly}
      .value=${unlessTyped(value)}
    />`
  }

  const row = (field: FormField) => {
    const { key, type, label, full } = field
    const away = !!field.hidden?.(data())
    const wide = useGrid ? (full || type === 'section' ? 'col-12' : 'col-12 col-md-6') : 'col-12'
    if (type === 'section') return html`<h3 class="mf-section h6 col-12 mb-0 mt-4">${label}</h3>`
    if (type === 'custom')
      return html`<div class="mf-form-row ${full === false ? wide : 'mf-full col-12'}" ?hidden=${away}>
        ${field.html}
      </div>`
    if (type === 'hidden') return html`<input type="hidden" id=${idOf(key)} .value=${unlessTyped(start[key])} />`
    const error = errors.get(key)
    const notice = (event: Event) => {
      touched.add(key)
      const late = type === 'select' || type === 'checkbox'
      if ((event.type === 'change') === late) changed(field)
      // What is wrong is said when the field is left, and gone with the first key: a press on the button that saves
      // must not find it moved.
      const refusal = !late && event.type === 'change' && refusalOf(inputOf(key)) ? problemOf(field, data()) : ''
      if (refusal) errors.set(key, refusal)
      else if (!errors.has(key) || (event.type === 'change') !== late) return
      else errors.delete(key)
      redraw()
    }
    const below = html`${field.hint ? html`<div class="mf-hint form-text">${field.hint}</div>` : nothing}
      <div class="mf-error-msg invalid-feedback d-block" id="${idOf(key)}_error" role="alert" ?hidden=${!error}>
        ${error ? `✕ ${error}` : nothing}
      </div>`
    if (type === 'checkbox')
      return html`<div class="mf-form-row mf-checkbox-row ${wide}" ?hidden=${away} @change=${notice}>
        <label class="mf-checkbox-label form-check">
          <input
            class="form-check-input"
            type="checkbox"
            id=${idOf(key)}
            ?disabled=${field.disabled}
            .checked=${unlessTyped(!!start[key])}
          />
          <span class="form-check-label">${field.checkboxLabel ?? label}</span>
        </label>
        ${below}
      </div>`
    return html`<div
      class="mf-form-row ${wide} ${full ? 'mf-full' : ''} ${error ? 'mf-error' : ''}"
      ?hidden=${away}
      @input=${notice}
      @change=${notice}
    >
      <label class=${field.required ? 'mf-label mf-required form-label k-req' : 'mf-label form-label'} for=${idOf(key)}
        >${starred(label)}</label
      >
      ${input(field)} ${below}
    </div>`
  }

  /**
   * As the fields show it, also what cannot be read: it comes back when the page was closed with the form open. Of a stored
   * record only what was typed: others may have corrected the rest by then.
   */
  const texts = (all = !isStored) =>
    Object.fromEntries(
      inputs.flatMap(({ key, type }) => {
        const input = type === 'hidden' || !(all || touched.has(key)) ? null : inputOf(key)
        return input ? [[key, type === 'checkbox' ? input.checked : input.value]] : []
      }),
    )
  function putTexts(kept: ReturnType<typeof texts>) {
    const changes = Object.entries(texts(true)).filter(([key, now]) => kept[key] !== undefined && kept[key] !== now)
    const put = () => {
      for (const [key] of changes) {
        const input = inputOf(key)!
        if (input.type === 'checkbox') input.checked = !!kept[key]
        else input.value = String(kept[key])
      }
    }
    put()
    for (const [key] of changes)
      for (const type of ['input', 'change']) inputOf(key)!.dispatchEvent(new Event(type, { bubbles: true }))
    put() // one field may have reckoned another one
  }
  if (config.reopen) formsOpenBy(`form/${containerId}/`, config.reopen)
  const isSecret = inputs.some(({ type }) => type === 'password')
  const open: typeof openFieldForm = (typed, settings) =>
    isSecret ? openDialog(settings) : openFieldForm(typed, settings)

  const form: Form<Saved> = {
    open(record) {
      dialog?.close()
      const id = (record as Data | undefined)?.[idField] as string | undefined
      errors = new Map()
      touched = new Set()
      isStored = !!id
      start = Object.fromEntries(
        inputs.map((field) => {
          if (record) return [field.key, (record as Data)[field.key]]
          if (field.autoGenerate) return [field.key, newNumber(field.autoGenerate)]
          return [field.key, ask(field.defaultValue)]
        }),
      )
      const typed = { name: `form/${containerId}/${id ?? ''}`, read: () => texts(), restore: putTexts }
      const mine = open(typed, {
        id: `${containerId}_overlay`,
        title: id ? ask(config.titleConfig.edit, record) : ask(config.titleConfig.create),
        size: useGrid && fields.length > 3 ? 'lg' : undefined,
        cancel: config.cancelLabel,
        body: () =>
          html`${config.customBodyHtml ?? nothing}
            <div class="mf-form-grid row g-3">${fields.map(row)}</div>`,
        buttons: () => config.footerExtra ?? nothing,
        save: {
          label: config.saveLabel ?? '💾 Lưu',
          checks: true,
          async run() {
            const all = check()
            if (!all || !(await confirmDoubts(mine.element, mine))) return false
            const changes = Object.fromEntries(Object.entries(all).filter(([key, value]) => value !== start[key]))
            if (config.holds && !(await passesDeclaration(mine, config.holds, changes, idOf))) return false
            try {
              if ((await config.onSave?.(all, id, record)) === false) return false
            } catch (error) {
              console.error('ModalForm save error:', error)
              notify(`${config.failed ?? 'Lỗi lưu dữ liệu:'} ${reasonOf(error)}`, 'error')
              return false
            }
          },
        },
        closed() {
          if (dialog === mine) dialog = undefined
          config.onClose?.()
        },
      })
      dialog = mine
      if (maxWidth) mine.element.querySelector<HTMLElement>('.modal-dialog')!.style.maxWidth = maxWidth
      if (config.leaveOutside !== false) leaveBeside(mine)
      config.onOpen?.(record, id, form)
    },
    close: () => dialog?.close(),
    save: async () => dialog?.save(),
    setFieldOptions(key, list) {
      options.set(key, list)
      redraw()
    },
    setFieldError(key, message) {
      if (message) errors.set(key, message)
      else errors.delete(key)
      redraw()
    },
    data,
    setValue(key, value) {
      const field = inputs.find((one) => one.key === key)
      const input = inputOf(key)
      if (!field || !input) return
      touched.add(key)
      if (field.type === 'checkbox') input.checked = !!value
      else input.value = textOf(value, field)
      if (field.type === 'select') input.dispatchEvent(new Event('change')) // a choice, which outlives the next drawing
      if (dialog) dialog.changed = true
    },
  }
  return form
}

const optionsOf = (list: readonly (Choice | ChoiceGroup)[]) =>
  list.some((one) => 'group' in one)
    ? list.map((one) => ('group' in one ? choiceGroup(one.group, one.items) : choices([one])))
    : choices(list as readonly Choice[])

const newNumber = (prefix: string) => modules.generateCode?.(prefix) ?? `${prefix}${Date.now()}`

/** A click beside the form leaves it, as Esc does; marking text with the pointer must not. */
function leaveBeside({ element, leave }: Dialog) {
  let began: EventTarget | null = null
  const isBeside = (target: EventTarget | null) => target instanceof Element && target.matches('.modal, .modal-dialog')
  element.addEventListener('pointerdown', ({ target }) => (began = target))
  element.addEventListener('click', ({ target }) => {
    if (isBeside(target) && isBeside(began)) void leave()
  })
}

export const ModalForm = { create }

publish({ ModalForm })
