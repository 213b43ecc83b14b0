// `TP`: the cards, tables, figure tiles, badges, notes and bars of the footprint's screens.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { empty } from '#components/screens'
import type { Unrolled } from '#components/tables/unroll'
import { tightClass } from '#components/tables/plain-table'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

/** Good, bad, warning, quiet, news. */
export type Tone = 'dat' | 'loi' | 'canh-bao' | 'mo' | 'tin' | ''

/**
 * A badge without a tone looks like `tin`; on a tile's edge the two differ.
 */
const BADGES = {
  dat: 'k-st ok',
  loi: 'k-st bad',
  'canh-bao': 'k-st warn',
  mo: 'k-st',
  tin: 'k-st info',
  '': 'k-st info',
}
const NOTES = { loi: 'alert alert-danger', 'canh-bao': 'alert alert-warning', '': 'alert alert-light border' }
const FIGURES = {
  dat: 'text-success',
  loi: 'text-danger',
  'canh-bao': 'text-warning-emphasis',
  mo: '',
  tin: '',
  '': '',
}
/**
 * Bare names of CSS variables: `oSo` puts them inside `var(…)`.
 */
const EDGES = {
  dat: '--k-ok',
  loi: '--k-bad',
  'canh-bao': '--k-warn',
  mo: '--k-edge',
  tin: '--k-info',
  '': '--k-green',
}

export interface TableColumn<Row> {
  /** Its heading. */
  nhan: unknown
  /** Numbers stand on the right. */
  so?: boolean
  /** Secondary: quieter, and long texts wrap. */
  nho?: boolean
  /** Codes and formulas. */
  ma?: boolean
  /** The row's buttons, which stay in sight. */
  cuoi?: boolean
  /** What a phone shows beside the row's name. */
  chinh?: boolean
  /** What a row's cell shows. */
  lay: (row: Row, at: number) => unknown
}
interface How {
  cuon?: boolean
  thap?: boolean
  trongText?: string
  unrolled?: Unrolled
}
/**
 * `gia_tri` sets the bar's length; `ty_trong` is only printed after it, times 100, so 0.125 stands
 * for 12.5 percent.
 */
export interface Bar {
  ten: unknown
  gia_tri: number
  /** A fraction. */
  ty_trong?: number
}

/**
 * The classes of a column's cells; flags add up, so `so` with `nho` gives 'k-num text-secondary'.
 * Text wraps unless the column holds numbers, codes or buttons. `never` lets columns of every row
 * type in, which works because only the flags are read and `lay` is not called.
 */
const cell = ({ so, nho, ma, cuoi, chinh }: TableColumn<never>) =>
  [
    chinh && 'k-lead',
    so && 'k-num',
    cuoi && 'k-end k-acts text-end no-print',
    nho && 'text-secondary',
    !so && !ma && !cuoi && 'text-wrap',
    ma && 'font-monospace',
  ]
    .filter(Boolean)
    .join(' ')

/**
 * These build templates or column descriptions from their arguments and keep nothing between
 * calls, so a screen shows new data by calling them again.
 */
export const parts = {
  the: (title: unknown, body: unknown, how: { phu?: unknown; hanhDong?: unknown; khit?: boolean } = {}) =>
    html`<section class="card mb-3">
      <div class="card-header k-bar align-items-center">
        <h2 class="h6 m-0">${title}</h2>
        ${how.phu ? html`<span class="text-secondary">${how.phu}</span>` : nothing}
        ${how.hanhDong ? html`<span class="k-bar k-push">${how.hanhDong}</span>` : nothing}
      </div>
      ${how.khit ? body : html`<div class="card-body">${body}</div>`}
    </section>`,

  /** `cuon`: scrolls by itself under its heads. `unrolled`: a long one is drawn as far as somebody scrolls. */
  bang<Row>(
    columns: readonly TableColumn<Row>[],
    rows: readonly Row[] | null | undefined,
    { cuon = true, thap = false, trongText = 'Chưa có dữ liệu.', unrolled }: How = {},
  ) {
    // Worked out once for the table and looked up by the column's place, not again for each row.
    const looks = columns.map((column) => cell(column as TableColumn<never>))
    // Draws one row, for the plain and the unrolled table alike. `data-label` repeats the heading
    // on the cell, but not in the first column, a `chinh` column or the buttons, nor where the
    // heading is a template, which cannot stand in an attribute as text.
    const line = (row: Row, at: number) =>
      html`<tr>
        ${columns.map(({ lay, nhan, cuoi, chinh }, place) => {
          const label = place && !cuoi && !chinh && typeof nhan === 'string' ? nhan : nothing
          return html`<td class=${looks[place]!} data-label=${label}>${lay(row, at)}</td>`
        })}
      </tr>`
    // Null, undefined and empty rows all end in one cell across the whole table with `trongText`.
    // Otherwise `unrolled`, if given, gets all rows, the number of columns and `line`, and decides
    // what to draw; without it every row is drawn at once. With `cuon` false the style is left out
    // and the table takes its full height.
    return html`<div class="k-scroll" style=${cuon ? 'max-height:70vh' : nothing}>
      <table
        class="table table-hover k-table ${thap ? 'table-sm' : ''} ${tightClass(columns)} ${columns.some(({ chinh }) => chinh) ? 'k-stack k-led' : 'k-stack'}"
      >
        <thead>
          <tr>
            ${columns.map(({ nhan, so, cuoi }) => html`<th class=${cuoi ? 'k-end k-acts no-print' : so ? 'k-num' : nothing}>${nhan}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${
            rows?.length
              ? unrolled
                ? unrolled(rows, columns.length, line)
                : rows.map(line)
              : html`<tr>
                  <td class="text-center text-secondary py-4" colspan=${columns.length}>${trongText}</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>`
  },

  /** Tiles stand in a row: `parts.tileRow(parts.oSo(…), parts.oSo(…))`. */
  oSo: (label: unknown, value: unknown, how: { mau?: Tone; chuThich?: unknown; donVi?: string } = {}) =>
    html`<div class="k-kpi" style="border-left-color:var(${EDGES[how.mau ?? '']})">
      ${label}<b class=${FIGURES[how.mau ?? '']}>${value}${how.donVi ? html`<small> ${how.donVi}</small>` : nothing}</b
      >${how.chuThich ? html`<span class="text-secondary">${how.chuThich}</span>` : nothing}
    </div>`,
  tileRow: (...tiles: unknown[]) => html`<div class="k-kpis mb-3">${tiles}</div>`,

  /** The column with the buttons of each row. `locked`: why it may not go. */
  editColumn: <Ctx, Id>(
    ctx: Ctx,
    edit: (ctx: Ctx, id: Id) => unknown,
    remove: (ctx: Ctx, id: Id) => unknown,
    locked = (_: Id) => '',
  ): TableColumn<{ id: Id }> => ({
    nhan: '',
    cuoi: true,
    // `locked` answers with a reason or an empty string. A reason both disables the delete button
    // and becomes its title; the edit button stays usable either way. `ctx` is the one given when
    // the column was made, while `id` comes from the row.
    lay: ({ id }) =>
      html`${button('Sửa', () => edit(ctx, id), { look: 'btn btn-link' })}${button('Xóa', () => remove(ctx, id), {
        look: 'btn btn-link text-danger',
        title: locked(id),
        disabled: !!locked(id),
      })}`,
  }),

  nhan: (text: unknown, kind: Tone = '', title?: string) =>
    html`<span class=${BADGES[kind]} title=${title ?? nothing}>${text}</span>`,
  // Knows fewer kinds than a badge: of the tones only `loi`, `canh-bao` and the plain one have a
  // look here.
  ghiChu: (content: unknown, kind: 'loi' | 'canh-bao' | '' = '') => html`<div class=${NOTES[kind]}>${content}</div>`,
  trong: (title: string, explanation?: unknown) =>
    empty(title, explanation ? html`<span>${explanation}</span>` : nothing),

  /** A list of bars; `day` fills the whole width, else the longest does. */
  cotNgang(
    items: readonly Bar[],
    how: { dinhDang?: (value: number) => string; donVi?: string; trongText?: string; day?: number } = {},
  ) {
    const { dinhDang = (value) => showNumber(value, 0), donVi } = how
    // The 0 keeps an empty list from giving -Infinity and a list of negative values from giving a
    // negative length. Values of 50 and 200 make bars of 25% and 100%; with `day` at 400 they make
    // 12.5% and 50%.
    const longest = how.day ?? Math.max(0, ...items.map(({ gia_tri }) => gia_tri))
    if (!items.length) return html`<p class="text-secondary m-0">${how.trongText ?? 'Chưa có dữ liệu.'}</p>`
    // Where the longest is 0 every bar has width 0, which avoids dividing by zero. A negative
    // value also gets an empty bar, but its number is still printed. The bars are hidden from
    // screen readers, since the text above each says the same.
    return html`<div class="d-grid gap-2">
      ${items.map(({ ten, gia_tri, ty_trong }) => {
        const width = longest > 0 ? Math.max(0, (100 * gia_tri) / longest) : 0
        return html`<div>
          <div class="d-flex justify-content-between gap-3">
            <span class="text-break">${ten}</span>
            <span class="text-nowrap"
              ><b>${dinhDang(gia_tri)}</b>${donVi ? ` ${donVi}` : nothing}${
                ty_trong === undefined || !Number.isFinite(ty_trong)
                  ? nothing
                  : html` <span class="text-secondary">· ${showNumber(ty_trong * 100, 1)}%</span>`
              }</span
            >
          </div>
          <div class="progress" style="height:.5rem" aria-hidden="true">
            <div class="progress-bar" style="width:${width}%"></div>
          </div>
        </div>`
      })}
    </div>`
  },
}
publish({ TP: parts })
