// The list of a register: what it serves, its filter, and a row for each record that opens it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { empty, skeleton } from '#components/screens'
import { longList } from '#components/tables/unroll'
import type { RegisterRecord } from '#records/laboratory-registers'
import { formNote } from '#chatluong/frame/form-templates'
import { daysBetween, showDay, today } from '#utils/dates'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { isComing } from '#chatluong/next-steps/next-steps-registry'
import type { Stored } from './register-book'
import type { Register } from './register-frame'

export type Kinds = readonly (readonly [key: string, label: string])[]
/** A kind in a colour of its own. */
export const kindTag = (kinds: Kinds, key: string | undefined) => {
  const look = tagLooks[kinds.findIndex(([one]) => one === key)] ?? tagLooks[4]
  return html`<span class=${look!}>${kindLabel(kinds, key)}</span>`
}
const tagLooks = [
  'badge fs-6 text-info-emphasis bg-info-subtle',
  'badge fs-6 text-warning-emphasis bg-warning-subtle',
  'badge fs-6 text-success-emphasis bg-success-subtle',
  'badge fs-6 text-danger-emphasis bg-danger-subtle',
  'badge fs-6 text-secondary-emphasis bg-secondary-subtle',
  'badge fs-6 text-primary-emphasis bg-primary-subtle',
]
export const kindLabel = (kinds: Kinds, key: string | undefined) => kinds.find(([one]) => one === key)?.[1] ?? ''

export interface RegisterList<Row extends RegisterRecord> {
  title: string
  /** The clause of ISO/IEC 17025 that the register serves, and why. */
  notice: unknown
  /** The code of its form. */
  form?: string
  kinds?: Kinds
  rows: readonly Stored<Row>[]
  columns: readonly { label: string; show: (row: Stored<Row>) => unknown; number?: boolean; wrap?: boolean }[]
  add: string
  empty: string
  /** Rows that need somebody now. */
  isWrong?: (row: Stored<Row>) => boolean
  /** Further controls in the bar. */
  tools?: unknown
  /** Between the bar and the list. */
  above?: unknown
  /** The kinds under which the steps after its records are followed, with what people call such records. */
  followed?: Readonly<Record<string, string>>
}

export const followUp = (kind: string, rows: readonly RegisterRecord[], noun: string) =>
  QlclBuoc.tomTatHtml(kind, rows, noun)
/** It stands with the record's name, at the beginning of the row: there people see it on a phone, too. */
export const followBadge = (kind: string, row: RegisterRecord) => QlclBuoc.nhan(kind, row)

interface ReadList {
  /** Why it could not be read. */
  problem: string
  /** Has the server answered? */
  fresh?: boolean
  rows: readonly unknown[]
  load: () => Promise<unknown>
}
/** Said above a list that the server did not give. */
export const oldCopy = ({ problem, rows, load }: ReadList) =>
  problem &&
  html`<div class="alert alert-warning py-2 k-bar align-items-center" role="status" data-again>
    ${rows.length ? 'Không đọc được máy chủ: đang hiện bản trên máy này.' : `Chưa đọc được danh sách này. ${problem}`}
    ${busyButton('↻ Thử lại', load, { look: 'btn btn-sm btn-outline-secondary k-push', busy: 'Đang đọc…' })}
  </div>`

/** Clause and form above a register. */
export const registerNotice = (notice: unknown, form?: string) =>
  html`<div class="text-secondary mb-2">${notice} ${form && formNote(form)}</div>`

/** A register, or what else opens its records by itself. */
export interface ListOwner extends Pick<Register<RegisterRecord>, 'may' | 'mo' | 'filter' | 'loc'> {
  options: { book: ReadList }
}

export function registerList<Row extends RegisterRecord>(register: ListOwner, list: RegisterList<Row>) {
  const { columns, rows, kinds } = list
  const followed = Object.entries(list.followed ?? {})
  const { book } = register.options
  const waits = followed.map(([kind]) => isComing(kind)).includes(true)
  const isUnread = waits || (book.fresh === false && !book.rows.length)
  return html`${registerNotice(list.notice, list.form)}
    <div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0">${list.title}</h2>
      <div class="d-flex flex-wrap gap-2 k-push align-items-center">
        ${list.tools}
        ${register.may() ? button(html`+ ${list.add}`, () => register.mo(), { look: 'btn btn-primary' }) : nothing}
      </div>
    </div>
    ${
      kinds
        ? html`<div class="btn-group btn-group-sm flex-wrap mb-2" role="group" aria-label="Loại">
            ${[['', 'Tất cả'] as const, ...kinds].map(
              ([key, label]) =>
                html`<button
                  type="button"
                  class=${register.filter === key ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
                  aria-pressed=${register.filter === key}
                  @click=${() => register.loc(key)}
                >
                  ${label}
                </button>`,
            )}
          </div>`
        : nothing
    }
    ${oldCopy(book)} ${list.above} ${followed.map(([kind, noun]) => followUp(kind, rows, noun))}
    ${
      rows.length && !waits
        ? html`<div class="card k-scroll">
            <table class="table table-hover k-table k-stack mb-0">
              <thead>
                <tr>
                  ${columns.map(({ label, number }) => html`<th class=${number ? 'k-num' : ''}>${label}</th>`)}
                </tr>
              </thead>
              <tbody>
                ${longList(
                  rows,
                  columns.length,
                  (row) =>
                    html`<tr
                      class=${list.isWrong?.(row) ? 'table-danger' : ''}
                      style="cursor:pointer"
                      @click=${(event: Event) => openFrom(event, register, row.id)}
                    >
                      ${columns.map(({ label, show, number, wrap }, at) => {
                        const value = show(row)
                        const look = number ? 'k-num' : wrap ? 'k-wrap' : ''
                        if (at)
                          return html`<td
                            class="${look} ${isBlank(value) ? 'k-off' : ''}"
                            data-label=${label || nothing}
                          >
                            ${value}
                          </td>`
                        return html`<td class=${look}>
                          ${button(value, () => register.mo(row.id), {
                            look: `btn btn-link m-0 p-0 text-start ${wrap ? 'text-wrap' : ''}`,
                          })}
                          ${followed.map(([kind]) => followBadge(kind, row))}
                        </td>`
                      })}
                    </tr>`,
                  ({ id }) => id,
                )}
              </tbody>
            </table>
          </div>`
        : !isUnread
          ? empty(list.empty)
          : book.problem
            ? nothing
            : skeleton()
    }`
}

const isBlank = (value: unknown) => value === nothing || value === '' || value === null || value === undefined

/** A press anywhere in the row, but not on a control of its own. */
function openFrom({ target }: Event, register: ListOwner, id: string) {
  if (!(target as Element).closest('button, a, input, select, label')) register.mo(id)
}

export interface DueTexts {
  /** Days before, from which it is marked. */
  soon?: number
  over?: string
}

/** A day on which something ends, marked when it is near or past. */
export function dueDay(day: string | undefined, { soon = 30, over = 'quá hạn' }: DueTexts = {}) {
  if (!day) return nothing
  const left = daysBetween(today(), day)
  if (left < 0) return html`<span class="k-st bad">${showDay(day)} · ${over} ${-left} ngày</span>`
  if (left <= soon) return html`<span class="k-st warn">${showDay(day)} · còn ${left} ngày</span>`
  return html`${showDay(day)}`
}
