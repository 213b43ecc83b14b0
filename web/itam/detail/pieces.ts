// Pieces of the detail view: sections, tables, pairs of names and values.
import { html, nothing } from 'lit-html'
import { fmtBytes } from '#itam/devices/cells'
import { showDayTime, type StoredDate } from '#utils/dates'

/**
 * Rows are cut in the order given, so the caller's sort decides which ones stay.
 */
const MOST_ROWS = 500

/**
 * A format that gives null or undefined lets the raw value through; to leave a cell blank it has
 * to return an empty string.
 */
type Format = (value: unknown) => unknown

/** The first 500 rows; nothing for none. */
export function rowsTable<Row extends object>(
  rows: readonly Row[] | undefined,
  keys: (keyof Row & string)[],
  heads: string[],
  formats: Partial<Record<keyof Row & string, Format>> = {},
) {
  // Returning nothing, not an empty table, lets section() see that there is no content and print
  // its dash.
  if (!rows?.length) return nothing
  return html`<div class="k-scroll">
    <table class="table k-table">
      <thead>
        <tr>
          ${heads.map((head) => html`<th>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${rows.slice(0, MOST_ROWS).map(
          (row) =>
            html`<tr>
              ${keys.map((key) => html`<td class="text-wrap">${shown(formats[key]?.(row[key]) ?? row[key])}</td>`)}
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
}

/** Agents may report maps inside a value. */
const shown = (value: unknown) =>
  value && typeof value === 'object' && !('_$litType$' in value) ? JSON.stringify(value) : (value ?? '')

/**
 * Labels and values go in as they are, without shown(), so templates work here, and a caller with
 * plain objects has to turn them into text first.
 */
export const labelledFacts = (all: [label: unknown, value: unknown][]) =>
  html`<dl class="k-facts">
    ${all.map(
      ([label, value]) =>
        html`<dt>${label}</dt>
          <dd class="m-0">${value}</dd>`,
    )}
  </dl>`

/** What agents call by the names of their query engine; the rest stands as it was reported. */
const FACTS: Record<string, string> = {
  hostname: 'Tên máy',
  computer_name: 'Tên máy',
  cpu_brand: 'CPU',
  cpu_physical_cores: 'Số nhân',
  cpu_logical_cores: 'Số luồng',
  physical_memory: 'RAM',
  hardware_vendor: 'Hãng',
  hardware_model: 'Kiểu máy',
  hardware_serial: 'Số sê-ri',
  name: 'Tên',
  build: 'Bản dựng',
  arch: 'Kiến trúc',
  antivirus: 'Chống virus',
  firewall: 'Tường lửa',
  autoupdate: 'Tự động cập nhật',
}
/**
 * Memory is taken as bytes: 17179869184 comes out as 16 GB. Zero or text that is no number fails
 * the test and is shown as reported.
 */
const factOf = (key: string, value: unknown) =>
  key === 'physical_memory' && Number(value) > 0 ? fmtBytes(value) : shown(value)

/**
 * The sort runs on the raw keys before they are translated, so cpu_brand stands before hostname
 * whatever their labels say. Object.entries makes a new array, so sorting it leaves the caller's
 * object alone.
 */
export function kvObj(facts: Record<string, unknown> | undefined) {
  const all = Object.entries(facts ?? {})
  return all.length
    ? labelledFacts(
        all.sort(([a], [b]) => (a < b ? -1 : 1)).map(([key, value]) => [FACTS[key] ?? key, factOf(key, value)]),
      )
    : nothing
}

/**
 * The dash appears when all the content is nothing or an empty string. Other empty values, such as
 * undefined or an empty array, count as content, so pieces should return nothing when they have
 * none.
 */
export const section = (title: string, ...content: unknown[]) =>
  html`<section class="card mb-3">
    <h3 class="card-header h6 m-0">${title}</h3>
    <div class="card-body d-grid gap-2">${content.some((one) => one !== nothing && one !== '') ? content : '—'}</div>
  </section>`

export const fmtTime = (time: StoredDate) => showDayTime(time) || '—'

export function fmtDuration(seconds: unknown) {
  const all = Number(seconds)
  // Written as a negation so that NaN, which undefined or plain text turns into, ends here
  // together with zero and negative numbers.
  if (!(all > 0)) return '—'
  // Each unit is rounded down from the one before: 93784 seconds are 1563 minutes, 26 hours and 1
  // day, shown as 1 ngày 2 giờ. Minutes are dropped once there is a full day, and less than a
  // minute gives 0 phút.
  const minutes = Math.floor(all / 60)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (days) return `${days} ngày ${hours % 24} giờ`
  return hours ? `${hours} giờ ${minutes % 60} phút` : `${minutes} phút`
}
