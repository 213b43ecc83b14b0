// The receive book of block rubber. Its lines follow from the sample book; stored is only who brought and who took.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { tabBar } from '#components/page/frame'
import { dateRange, presets } from '#components/fields/date-range'
import { suggestions } from '#components/choices'
import { openDialog } from '#components/dialog'
import { failure, redraw } from '#components/screens'
import { hasBeenRead } from '#components/tables/server-list'
import { unroll } from '#components/tables/unroll'
import { RECEIVE_LOG } from '#records/laboratory'
import type { SampleDelivery } from '#records/laboratory-samples'
import {
  deliveryKey,
  factoriesReceived,
  lotsReceived,
  receiveBook,
  joinDeliveries,
  type ReceivedRange,
  type ReceiveLine,
} from '#chatluong/samples/core/receive-book'
import { labList } from '#chatluong/frame/lists'
import { factoryFullName, peopleNames } from '#chatluong/frame/organisation'
import { me } from '#utils/me'
import { bookTurn, sampleList, samples } from './samples'
import { instantOf, showDay } from '#utils/dates'
import { whenOthersRest } from '#utils/page/idle'
import { changedFields } from '#utils/together/merged-members'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { receiveFilter } from './sample-state'

const more = unroll()

/** Samples of a lot. */
const SAMPLES_PER_LOT = 14

/**
 * A record that was never updated counts by its creation. Without a readable time it gets 0 and
 * sorts as the oldest.
 */
const savedAt = ({ updatedAt, createdAt }: SampleDelivery) => instantOf(updatedAt ?? createdAt)?.getTime() ?? 0
/**
 * When the stored records change, `renewed` drops the finished lines, and the next `linesShown`
 * joins the names anew.
 */
const deliveries = labList<SampleDelivery>(RECEIVE_LOG, {
  order: (one: SampleDelivery, other: SampleDelivery) => savedAt(one) - savedAt(other), // of two for one day the newer holds what both say
  renewed: () => (lines = undefined),
  followed: true,
})
export const loadReceiveLog = () => deliveries.load()

let known: { book: number; factories: string[] } | undefined
/**
 * Goes through the samples only when `bookTurn` has changed since the last time. Otherwise the
 * list found before is handed out again.
 */
function factoriesKnown() {
  const book = bookTurn()
  if (known?.book !== book) known = { book, factories: factoriesReceived(samples) }
  return known.factories
}
// Ten years have to be gone through: not when somebody opens the book.
onChanged('samples', () => void whenOthersRest().then(factoriesKnown))

/**
 * Undefined means that the lines have to be built again. The list of deliveries and
 * `rebuildReceiveBook` both use this to void them.
 */
let lines: ReceiveLine[] | undefined
/** The sample book and the filter from which `lines` were made. */
let madeOf: { book?: number; shown?: string } = {}
/**
 * Keeps the built lines between redraws. They are made anew when they were dropped, when the
 * sample book has moved on, or when the filter differs from the one in `madeOf`.
 */
function linesShown() {
  const { factory: chosen, from, to } = receiveFilter
  const [book, shown] = [bookTurn(), [chosen, from, to].join('|')]
  const factories = factoriesKnown()
  // A chosen factory that has no samples in the book gives way to the first one that has, or to ''
  // if there is none. The filter itself is left alone, so the choice counts again once that
  // factory appears.
  const factory = factories.includes(chosen) ? chosen : (factories[0] ?? '')
  // The factory that stands in need not be compared: it follows from the book and the chosen code,
  // and both are.
  if (!lines || madeOf.book !== book || madeOf.shown !== shown)
    lines = receiveBook(samples, deliveries.rows, { factory, from, to })
  madeOf = { book, shown }
  return { factories, factory, lines }
}
export const receivedLots = () => lotsReceived(samples)

/**
 * Needed where neither the book's turn nor the filter has changed, since `linesShown` would
 * otherwise return the same lines.
 */
export function rebuildReceiveBook() {
  lines = undefined
  redraw()
}

// ---- the table

function selectRcvFactory(code: string) {
  receiveFilter.factory = code
  redraw()
}

/**
 * A range of one lot prints its number once: from 105 to 105 gives `105`, from 105 to 110 gives
 * `105 - 110`. An empty suffix adds no brackets.
 */
const chip = ({ grade, from, to, suffix }: ReceivedRange) =>
  html`<span class="badge bg-primary-subtle text-body fw-normal fs-6 me-1"
    ><b>${grade}</b>: ${from === to ? from : `${from} - ${to}`}${suffix && ` (${suffix})`}</span
  >`

/**
 * On wide screens only the first line of a day shows the date. The others keep it in the markup
 * for narrow screens, where each row stands on its own. The samples are calculated, not counted: 3
 * lots give 3 × 14 = 42. An empty name passes `nothing`, which leaves the label attribute out.
 */
const line = ({ id, receiveDate, gradeRows, totalLots, deliveredBy, receiveBy, note }: ReceiveLine, first: boolean) =>
  html`<tr>
    <td><span class=${first ? '' : 'd-lg-none'}>${showDay(receiveDate)}</span></td>
    <td class="k-wrap">${gradeRows.length ? gradeRows.map(chip) : '-'}</td>
    <td class="k-num k-lead" data-label="lô">${totalLots}</td>
    <td class="k-num" data-label="Số mẫu">${showNumber(totalLots * SAMPLES_PER_LOT)}</td>
    <td data-label=${deliveredBy ? 'Giao' : nothing}>${deliveredBy}</td>
    <td data-label=${receiveBy ? 'Nhận' : nothing} title=${note || nothing}>${receiveBy}</td>
    <td class="text-end no-print">
      ${
        me.writes
          ? button('✏️', () => openReceiveMetaModal(id), { look: 'btn btn-link', title: 'Cập nhật người giao/nhận' })
          : nothing
      }
    </td>
  </tr>`

/**
 * The table is drawn even when the deliveries could not be read, because its lines come from the
 * samples; only a notice is put above it. The date of a row is compared with the row before it in
 * the whole list, so the very first one always shows its date.
 */
export function receiveView() {
  const { factories, factory, lines: shown } = linesShown()
  const { from, to } = receiveFilter
  return html`<div class="d-flex flex-column gap-2">
    <div class="k-bar">
      ${dateRange({
        kept: true,
        from,
        to,
        fromId: 'rcvDateFrom',
        toId: 'rcvDateTo',
        label: 'Ngày nhận',
        presets: [presets.today, presets.week, presets.month],
        change(range) {
          Object.assign(receiveFilter, range)
          redraw()
        },
      })}
    </div>
    ${deliveries.problem && failure('Không đọc được người giao, người nhận.', 'Bảng dưới đây theo bản trên máy.', () => void loadReceiveLog())}
    <div class="card">
      ${
        factories.length
          ? tabBar(
              factories.map((key) => ({ key, label: factoryFullName(key) })),
              factory,
              selectRcvFactory,
              'Nhà máy',
            )
          : nothing
      }
      <div class="k-scroll">
        <table class="table table-hover k-table k-stack k-led">
          <thead>
            <tr>
              <th>Ngày nhận</th>
              <th>Hạng, số lô nhà máy</th>
              <th class="k-num">Tổng số lô</th>
              <th class="k-num">Số mẫu</th>
              <th>Người giao</th>
              <th>Người nhận</th>
              <th></th>
            </tr>
          </thead>
          <tbody id="receiveLogBody">
            ${
              shown.length
                ? more(shown, 7, (one, place) => line(one, one.receiveDate !== shown[place - 1]?.receiveDate))
                : html`<tr>
                    <td colspan="7" class="k-wrap">
                      ${hasBeenRead(sampleList) ? 'Chưa có dữ liệu nhận mẫu. Hãy soạn mẫu ở tab PL2.' : 'Chưa đọc được sổ soạn mẫu.'}
                    </td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>
    </div>
  </div>`
}

// ---- who brought them, who took them

export function openReceiveMetaModal(key: string) {
  // The key is day and factory, as in `2027-01-02|A4`, and must equal what `deliveryKey` makes of
  // a record. A missing part becomes ''.
  const [receiveDate = '', factory = ''] = key.split('|')
  // Reads the list at each call, so saving also reaches records that arrived while the dialog was
  // open.
  const stored = () => deliveries.rows.filter((one) => deliveryKey(one) === key)
  const shown = whoAndNote(joinDeliveries(stored()))
  // Of two records for one day each holds what one person wrote: the other's words are no news to it.
  const held = new Map(stored().map((one) => [one.id, whoAndNote(one)]))
  // The inputs write into this copy, while `shown` stays as it was at opening. Comparing the two
  // when saving tells what this person has changed.
  const typed = { ...shown }
  const field = (name: keyof typeof typed, label: string, list?: string) =>
    html`<div class="mb-2">
      <label class="form-label" for="rcv-${name}">${label}</label>
      <input
        class="form-control"
        id="rcv-${name}"
        autocomplete="off"
        list=${list ?? nothing}
        .value=${typed[name]}
        @input=${({ target }: Event) => (typed[name] = (target as HTMLInputElement).value)}
      />
    </div>`
  openDialog({
    id: 'receiveModal',
    title: 'Người giao, người nhận mẫu',
    body: () =>
      html`<p>Ngày: ${showDay(receiveDate)} | Nhà máy: ${factory}</p>
        ${field('deliveredBy', 'Người giao')} ${field('receiveBy', 'Người nhận', 'rcv-people')}
        ${field('note', 'Ghi chú')}
        <datalist id="rcv-people">${suggestions(peopleNames())}</datalist>`,
    save: {
      label: '💾 Lưu',
      async run() {
        const { deliveredBy, receiveBy, note } = typed
        const fields = { deliveredBy: deliveredBy.trim(), receiveBy: receiveBy.trim(), note: note.trim() }
        const updatedBy = me.id || null
        // This `more` is the remaining records of the same delivery and hides the module's `more`,
        // which unrolls the table.
        const [first, ...more] = stored()
        // Who brought them and who took them are often written by two people.
        const record = { receiveDate, factory, ...(first ? changedFields(fields, shown) : fields), updatedBy }
        // Every record of the delivery gets the correction, as the joined view could otherwise
        // bring the old name back. These go first and without a message, so the success text comes
        // with the last write.
        for (const { id } of more) await deliveries.save(record, id)
        // The last argument is what the record held at opening, the basis for telling others'
        // changes from one's own. A record that came later is not in `held` and is measured by the
        // joined view. With no record yet, there is neither an id nor a basis.
        await deliveries.save(record, first?.id, 'Cập nhật thành công!', first && (held.get(first.id) ?? shown))
      },
    },
  })
}
/**
 * Turns a missing record or missing fields into '', so the form can compare and trim without
 * asking first.
 */
const whoAndNote = ({ deliveredBy = '', receiveBy = '', note = '' }: Partial<SampleDelivery> = {}) => ({
  deliveredBy,
  receiveBy,
  note,
})

publish({ loadReceiveLog, _buildReceiveLogFromSamples: rebuildReceiveBook, selectRcvFactory, openReceiveMetaModal })
