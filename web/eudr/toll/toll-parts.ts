// What the screens of the partners' rubber share.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { empty, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import type { TollPoint } from '#records/toll'
import { EudrToll } from './toll'
import { isRead, loadPartner } from './toll-delivery'
import { modules } from '#utils/modules'

const MOST_ROWS = 300

/** The partner chosen in the header; empty: none. */
export const partnerNow = () => modules.getTollPartner?.() ?? ''

export function chosenPartner() {
  const partner = partnerNow()
  if (!partner) showToast('Chọn đối tác gia công ở header trước', 'error')
  return partner
}

let reading = 0
/** At each opening: what the other side has recorded meanwhile belongs to it. */
export async function openPartner() {
  reading++
  try {
    await EudrToll.ensureLoaded()
    if (partnerNow()) await loadPartner(partnerNow())
  } finally {
    reading--
  }
}

/** For a form that offers points, receipts and trucks: before these have been read there seem to be none. */
export const formButton = (label: string, open: () => void, look = 'btn btn-primary') =>
  busyButton(
    label,
    async () => {
      if (partnerNow() && !isRead(partnerNow())) await openPartner()
      open()
    },
    { look, busy: 'Đang mở…' },
  )

/** Whose records stand below, and how many: not before they have been read. */
export const partnerLine = (facts: string, none = '') =>
  !partnerNow() ? none : isRead(partnerNow()) ? `Đối tác: ${EudrToll.nameOf(partnerNow())} · ${facts}` : ''

/** False, and a message, when it fails: the dialog stays open with all that was typed. */
export async function trySave(run: () => unknown, what = 'Lỗi lưu') {
  try {
    return await run()
  } catch (error) {
    console.error(error)
    showToast(`${what}: ${reasonOf(error)}`, 'error')
    return false
  }
}

/** In place of the rows of a table. */
export const messageRow = (text: unknown, columns: number) =>
  html`<tr>
    <td colspan=${columns} class="text-center text-secondary py-3">${text}</td>
  </tr>`

interface PartnerTable<Row> {
  columns: readonly PlainColumn<Row>[]
  found: readonly Row[]
  key?: (row: Row) => unknown
  /** Cards also without a first figure. */
  stack?: boolean
  /** What a row is called: "… và 12 phiếu nữa". */
  unit: string
  none: string
  noPartner?: string
}

/** What the chosen partner has of one kind, newest first. On a phone each row is a card. */
export function partnerTable<Row>({ found, none, unit, noPartner = 'Chọn đối tác.', ...more }: PartnerTable<Row>) {
  // Says that there are none only when they have been read; of a failure the tab tells.
  const words = !partnerNow() ? noPartner : isRead(partnerNow()) ? none : ''
  return html`<div class="card">
    ${table({ ...more, rows: partnerNow() ? found : [], most: MOST_ROWS, rest: unit, none: words ? empty(words) : reading ? skeleton() : nothing })}
  </div>`
}

export const tableHead = (...names: string[]) =>
  html`<thead>
    <tr>
      ${names.map((name) => html`<th class=${/\(kg\)|%/.test(name) ? 'k-num' : nothing}>${name}</th>`)}
    </tr>
  </thead>`

export const rowButton = (icon: string, label: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${label} aria-label=${label} @click=${run}>${icon}</button>`

export const pointLabel = ({ code, name, active }: TollPoint) =>
  `${code ? `${code} · ` : ''}${name}${active === false ? ' (ẩn)' : ''}`

export interface Chip {
  code: string
  hint?: string
}

/** Plots to tick; `toggle` hears the code. */
export const plotChips = (plots: readonly Chip[], ticked: ReadonlySet<string>, toggle?: (code: string) => void) =>
  html`<div class="d-flex flex-wrap gap-1 k-scroll" style="max-height:15rem">
    ${repeat(
      plots,
      (plot) => plot,
      ({ code, hint }) =>
        toggle
          ? html`<button
              type="button"
              class=${ticked.has(code) ? 'btn btn-sm btn-outline-primary active' : 'btn btn-sm btn-outline-secondary'}
              aria-pressed=${ticked.has(code)}
              title=${hint || nothing}
              @click=${() => toggle(code)}
            >
              ${ticked.has(code) ? '✓ ' : ''}${code}
            </button>`
          : html`<span class="badge text-bg-light border fw-normal">${code}</span>`,
    )}
  </div>`
