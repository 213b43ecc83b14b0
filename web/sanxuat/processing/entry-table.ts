// The tables in which a shift enters a stage by keyboard: rolling, crumbing, drying. Enter and the arrows go from row to
// row, and what is typed stays until it is saved, whatever is redrawn meanwhile.
//
//   const typed = dayEntries('rolling', 'Cán kéo', 'Cán kéo') // of `day-entries`: one for each kind of table, at the top of its file
//   const rows = troughs.map(({ key, muong, thung }) => html`<tr>
//     <th scope="row" class="k-fix">M${muong}</th>
//     ${typed().cell(key, 'thung', thung, { kind: 'number', decimals: 0, label: `Số thùng, mương ${muong}`,
//        id: `thNum_MN1_${row}`, data: { muong } })}
//     <td>${shiftChip({ code: 'SX-1', crew: 'Kíp A' })}</td>
//   </tr>`)
//   entryTable({ label: 'Băm tinh, dây chuyền 1', columns: ['Mương', 'Số thùng', 'Ca'], rows })
//
// Saving: `typed().value(key, 'thung', stored)` is what a cell holds now, typed or stored. After the write say
// `typed().saved(sent)` with the cells that are stored (`changes()` gives all typed ones): others stay typed. Hidden rows
// (`<tr hidden>`) and read-only cells are passed over by the keys. A cell that is typed is marked until it is saved.
import { html, nothing } from 'lit-html'
import { sheetKeys } from '#components/forms/entry-sheet'
import { redraw } from '#components/screens'
import { shiftInfo } from './shift-windows'

export interface EntryTable {
  /** For people who hear the page. */
  label: string
  /** Heads of the columns; the first one stays in sight. */
  columns: readonly unknown[]
  rows: unknown
  /** Places of the columns that phones leave out; their cells have the class `d-none d-md-table-cell`. */
  deskOnly?: readonly number[]
  /** Element id of its rows, where other modules look for them. */
  body?: string
}

export const entryTable = ({ label, columns, rows, deskOnly, body }: EntryTable) =>
  html`<div class="k-scroll">
    <table class="k-sheet w-100" aria-label=${label} @keydown=${sheetKeys}>
      <thead>
        <tr>
          ${columns.map((column, at) => {
            const look = deskOnly?.includes(at) ? 'd-none d-md-table-cell' : at ? nothing : 'k-fix'
            return html`<th scope="col" class=${look}>${column}</th>`
          })}
        </tr>
      </thead>
      <tbody id=${body ?? nothing}>
        ${rows}
      </tbody>
    </table>
  </div>`

export interface ShiftChipOptions {
  id?: string
  /** Of the shift; null where there should be one and none was found, undefined where nothing is to be shown. */
  code: string | null | undefined
  /** Shown in place of the shift's name. */
  crew?: string
  /** Why there is no shift. */
  reason?: string
  /** In front of the crew: another day. */
  before?: string
  /** In place of the shift's name and crew, for the mouse. */
  title?: string
  /** The time only lies near the shift. */
  near?: boolean
}

/** Who worked, in the colours of the shift; "?" in red where that is not known. */
export function shiftChip({ id, code, crew, reason, before, title, near }: ShiftChipOptions) {
  if (code === undefined) return html`<span id=${id ?? nothing}></span>`
  if (code === null)
    return html`<span
      id=${id ?? nothing}
      class="k-ca"
      style="color:var(--k-bad);background:var(--k-bad-soft)"
      title=${reason ?? nothing}
      >?</span
    >`
  const { name, color, bg } = shiftInfo(code)
  return html`<span
    id=${id ?? nothing}
    class="k-ca"
    style="color:${color};background:${bg}${near ? ';border-style:dashed' : ''}"
    title=${title ?? (crew ? `${name} · ${crew}` : name)}
    >${near ? '~' : ''}${before}${crew || name}</span
  >`
}

/** Buttons between the ways in which a table can be seen. */
export const layoutSwitch = <Layout extends string>(
  label: string,
  layouts: Record<Layout, string>,
  current: Layout,
  choose: (layout: Layout) => void,
) =>
  html`<div>
    <div class="btn-group" role="group" aria-label=${label}>
      ${(Object.keys(layouts) as Layout[]).map(
        (layout) =>
          html`<button
            type="button"
            class=${layout === current ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
            aria-pressed=${layout === current}
            @click=${() => {
              choose(layout)
              redraw()
            }}
          >
            ${layouts[layout]}
          </button>`,
      )}
    </div>
  </div>`
