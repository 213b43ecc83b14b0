// Fields that are bound to a path of the open statement: what is typed goes straight into it and is saved by itself.
import { html, nothing } from 'lit-html'
import { type Choice, choices } from '#components/choices'
import { ask } from '#components/dialog'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import { dayFirst, docNgayGanNhat } from '#hosomuasam/core/dates'
import { dinhDangSo } from '#hosomuasam/core/numbers'
import { setAtPath } from '#hosomuasam/core/package'
import { amountSoFar, settleAmount } from '#hosomuasam/typed-amounts'
import { on } from '#hosomuasam/events'
import type { Statement } from '#records/payment-statements'
import { PAPER_DAY } from '#records/procurement-fields'
import { faultOf } from '#utils/documents/declared'
import { fieldAt } from '#utils/documents/field-at'
import { me } from '#utils/me'
import { changeRateKind, changeDayOrCurrency, splitList } from './core/statement'
import { ganNguoiTheoThe } from './core/vouchers'
import { statementPage, henLuuBk } from './statements'

/** "ds": a list, shown with commas; "ma": a code in capitals; "nguoi": a payer's name, which lines point to. */
type Kind = 'text' | 'so' | 'ngay' | 'ds' | 'ma' | 'nguoi'
interface Options {
  /** Where no label stands beside it. */
  name?: string
  id?: string
  placeholder?: string
  /** Suggestions: the id of a datalist. */
  list?: string
  /** In a table. */
  small?: boolean
}

function shown(path: string, kind: Kind) {
  const value = fieldAt(statementPage.statement, path) ?? ''
  if (value === '') return ''
  if (kind === 'so') return dinhDangSo(value)
  if (kind === 'ngay') return dayFirst(String(value))
  return Array.isArray(value) ? value.join(', ') : String(value)
}

export const statementField = (
  path: string,
  kind: Kind = 'text',
  { name, id, placeholder, list, small }: Options = {},
) =>
  html`<input
    class=${`form-control${small ? ' form-control-sm' : ''}${kind === 'so' ? ' text-end' : ''}`}
    id=${id ?? nothing}
    data-bk=${path}
    data-kieu=${kind}
    inputmode=${kind === 'so' ? 'decimal' : kind === 'ngay' ? 'numeric' : nothing}
    placeholder=${kind === 'ngay' ? 'dd/mm/yyyy' : (placeholder ?? nothing)}
    aria-label=${name ?? nothing}
    list=${list ?? nothing}
    autocomplete="off"
    ?readonly=${!me.writes}
    .value=${unlessTyped(shown(path, kind))}
  />`

export const statementSelect = (path: string, items: Choice[], { name, id, small }: Options = {}) =>
  html`<select
    class=${small ? 'form-select form-select-sm' : 'form-select'}
    id=${id ?? nothing}
    data-bk=${path}
    aria-label=${name ?? nothing}
    ?disabled=${!me.writes}
  >
    ${choices(items, String(fieldAt(statementPage.statement, path) ?? ''))}
  </select>`

function take(path: string, value: unknown) {
  const statement = statementPage.statement!
  const line = statement.dong[Number(/^dong\.(\d+)\.(?:ngay_tt|tien_te)$/.exec(path)?.[1])]
  const write = () => setAtPath(statement, path, value)
  if (line) changeDayOrCurrency(statement, line, write)
  else if (path === 'loai_ty_gia') changeRateKind(statement, write)
  else write()
  henLuuBk()
  redraw()
}

type Field = HTMLInputElement | HTMLSelectElement

on<Field>('input', '[data-bk]', (field) => {
  const { bk: path, kieu } = field.dataset
  if (!statementPage.statement || !me.writes || field instanceof HTMLSelectElement || field.type === 'checkbox') return
  if (kieu === 'ngay') return field.classList.remove('is-invalid') // taken when the field is left
  if (kieu === 'nguoi') return // the same
  const { value } = field
  if (kieu === 'so') return take(path!, amountSoFar(field, fieldAt(statementPage.statement, path!)))
  if (kieu === 'ds') take(path!, splitList(value, /,/))
  else take(path!, kieu === 'ma' ? value.trim().toUpperCase() : value)
})

on<Field>('change', '[data-bk]', (field) => {
  const { bk: path, kieu } = field.dataset
  if (!statementPage.statement || !me.writes) return
  if (field instanceof HTMLSelectElement) return take(path!, field.value)
  if (field.type === 'checkbox') return take(path!, field.checked)
  if (kieu === 'nguoi') return rename(field, path!, field.value.trim())
  const statement = statementPage.statement
  if (kieu === 'so')
    settleAmount(field, (stored) => {
      if (statementPage.statement !== statement) return
      take(path!, stored)
      field.value = shown(path!, 'so')
      field.focus()
    })
  if (kieu === 'ma') field.value = field.value.trim().toUpperCase()
  if (path!.endsWith('.the4')) return giveLines()
  if (kieu !== 'ngay') return // what was typed is there already
  const day = docNgayGanNhat(field.value)
  const fault = day === null ? undefined : faultOf(PAPER_DAY, 'day', day)
  if (day === null || (fault && !fault.unlikely)) {
    field.classList.add('is-invalid')
    return showToast(fault?.text ?? `“${field.value}” không phải ngày hợp lệ — gõ kiểu 05/10/2026 hoặc 5/10`, 'error')
  }
  field.value = dayFirst(day)
  take(path!, day)
})

/** Lines that a payer's card has paid, and that have no payer yet. */
function giveLines() {
  if (!ganNguoiTheoThe(statementPage.statement!)) return
  henLuuBk()
  redraw()
}

/** The lines of a payer go with the name. Two of one name would be paid together, to the account of the first. */
function rename(field: Field, path: string, name: string) {
  const statement = statementPage.statement!
  const before = String(fieldAt(statement, path) ?? '')
  if (name && name !== before && statement.nguoi.some(({ ten }) => ten === name)) {
    field.value = before
    return showToast(
      `Đã có người chi hộ tên “${name}”. Người khác trùng họ tên thì ghi thêm một chữ, như “${name} B”.`,
      'error',
    )
  }
  if (before && statement.nguoi.filter(({ ten }) => ten === before).length === 1) {
    for (const line of statement.dong) if (line.nguoi === before) line.nguoi = name
    if (statement.nguoi_nhan_gop === before) statement.nguoi_nhan_gop = name
  }
  take(path, name)
  giveLines()
}

/** Changes the open statement by a button. */
export const onStatementButton = (selector: string, change: (bk: Statement, at: number) => void) =>
  on('click', selector, ({ dataset }) => {
    if (!statementPage.statement || !me.writes) return
    change(statementPage.statement, Number(dataset.at))
    henLuuBk()
    redraw()
  })

/** Takes a row out of the open statement: one tap beside it would else lose what was typed there. `said`: what it holds. */
export const onRemoveRow = <Row>(
  selector: string,
  rowsOf: (bk: Statement) => Row[],
  said: (row: Row) => string,
  gone?: (bk: Statement, row: Row) => void,
) =>
  on('click', selector, async ({ dataset, title }) => {
    const { statement } = statementPage
    const row = statement && rowsOf(statement)[Number(dataset.at)]
    if (!row || !me.writes) return
    const text = said(row)
    if (text && !(await ask({ title: `${title}?`, text, yes: title, no: 'Giữ lại', danger: true }))) return
    const at = rowsOf(statement).indexOf(row)
    if (statementPage.statement !== statement || at < 0) return
    rowsOf(statement).splice(at, 1)
    gone?.(statement, row)
    henLuuBk()
    redraw()
  })
