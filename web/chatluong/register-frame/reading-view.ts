// An open sheet of readings: its head, what was read in the order of time, and what needs somebody's eye.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { usageNote, narrow } from '#components/page/narrow'
import { showDay } from '#utils/dates'
import { registerNotice } from './register-list'

/** The two screens of such a register, below the clause that it serves. */
export function readingScreens<Key extends string>(
  notice: unknown,
  form: string | undefined,
  screens: Readonly<Record<Key, string>>,
  chosen: Key,
  choose: (key: Key) => void,
) {
  return html`${usageNote(registerNotice(notice, form))}
    <div class=${narrow.matches ? 'btn-group flex-wrap mb-2' : 'd-flex flex-wrap gap-2 mb-3'}>
      ${(Object.keys(screens) as Key[]).map(
        (key) =>
          html`<button
            type="button"
            class=${key === chosen ? 'btn btn-primary' : 'btn btn-outline-secondary'}
            aria-pressed=${key === chosen}
            @click=${() => choose(key)}
          >
            ${screens[key]}
          </button>`,
      )}
    </div>`
}

export interface ReadingColumn<Judged> {
  label: string
  show: (one: Judged) => unknown
  number?: boolean
  wrap?: boolean
}

interface Read {
  d: { ngay: string; ghiLuc: string }
  /** Its place in the order of time. */
  i: number
}

interface OpenSheet<Judged extends Read> {
  name: string
  head: readonly (readonly [name: string, value: string])[]
  /** What one reading is called: "lần ghi". */
  noun: string
  readings: readonly Judged[]
  /** When in the day it was, where a day has several. */
  slotOf?: (reading: Judged['d']) => string
  columns: readonly ReadingColumn<Judged>[]
  /** Moments that have more than one. */
  doubled: readonly string[]
  notes: unknown
  /** For those who may write. */
  write?: { label: string; add: () => void; removal: string; remove: (at: number) => void }
  /** A phone shows the latest readings, until somebody asks for all. */
  whole: boolean
  showWhole: () => void
}

const MAX_READINGS = 8
/** The element in which the readings scroll. */
export const READINGS_ID = 'readings'

export function openSheetView<Judged extends Read>(sheet: OpenSheet<Judged>) {
  const { name, head, noun, readings, write, whole } = sheet
  const facts = html`<div class="row row-cols-1 row-cols-lg-2 g-2">
    ${[head.slice(0, 5), head.slice(5)].map(
      (half) =>
        html`<dl class="k-facts col">
          ${half.map(
            ([name, value]) =>
              html`<dt>${name}</dt>
                <dd>${value}</dd>`,
          )}
        </dl>`,
    )}
  </div>`
  // A phone has room for the last ones only: they come first there.
  const shown = narrow.matches ? readings.slice(whole ? 0 : -MAX_READINGS).reverse() : readings
  return html`${
      narrow.matches
        ? html`<details>
            <summary><b>${name}</b></summary>
            ${facts}
          </details>`
        : facts
    }
    <div class="k-bar align-items-center my-3">
      <h3 class="h6 m-0">${readings.length} ${noun}</h3>
      ${write ? button(write.label, write.add, { look: 'btn btn-primary k-push' }) : nothing}
    </div>
    ${sheet.doubled.map(
      (moment) =>
        html`<div class="alert alert-danger py-2" role="alert">Ghi trùng ${moment}: xóa dòng không đúng.</div>`,
    )}
    ${readings.length ? table(sheet, shown) : html`<p class="text-secondary">Phiếu chưa có ${noun} nào.</p>`}
    ${
      shown.length < readings.length
        ? button(`Xem cả ${readings.length} ${noun}`, sheet.showWhole, { look: 'btn btn-link' })
        : nothing
    }
    ${sheet.notes}`
}

function table<Judged extends Read>({ columns, slotOf, write }: OpenSheet<Judged>, rows: readonly Judged[]) {
  const slots: ReadingColumn<Judged>[] = slotOf ? [{ label: 'Buổi', show: ({ d }) => slotOf(d) }] : []
  const all = [...slots, ...columns]
  return html`<div class="card k-scroll" id=${READINGS_ID} style=${narrow.matches ? nothing : 'max-height:50vh'}>
    <table class="table k-table k-stack mb-0">
      <thead class="sticky-top bg-white">
        <tr>
          <th>Ngày</th>
          ${all.map(({ label, number }) => html`<th class=${number ? 'k-num' : ''}>${label}</th>`)}
          ${write ? html`<th></th>` : nothing}
        </tr>
      </thead>
      <tbody>
        ${repeat(
          rows,
          ({ d }) => d.ngay + d.ghiLuc,
          (one) => {
            const day = showDay(one.d.ngay)
            return html`<tr>
              <td>${day}</td>
              ${all.map(({ label, show, number, wrap }) => {
                const value = show(one)
                const look = number ? 'k-num' : wrap ? 'k-wrap' : ''
                return html`<td class="${look} ${value ? '' : 'k-off'}" data-label=${label}>${value}</td>`
              })}
              ${
                write
                  ? html`<td>
                      <button
                        type="button"
                        class="btn btn-link"
                        aria-label="${write.removal} ${day}"
                        title="Xóa"
                        @click=${() => write.remove(one.i)}
                      >
                        🗑️
                      </button>
                    </td>`
                  : nothing
              }
            </tr>`
          },
        )}
      </tbody>
    </table>
  </div>`
}
