// The DRC that the field wrote on its delivery notes beside the one that the factory found, truck by truck, for a month.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { DELIVERY_NOTES, type DeliveryNote } from '#records/delivery-notes'
import { FACTORY_RECEIPTS, type FactoryReceipt } from '#records/factory-receipts'
import { HARVEST, type HarvestRecord, weighedPlate } from '#records/harvest'
import { drcGap, drcMeans, type DrcPair, drcPairs, receiptsOf } from '#sanxuat/reception/core/receipts'
import { SanxuatFactories } from '#sanxuat/page'
import { answered, collection, db, getDocs, orderBy, query, type QueryConstraint, where } from '#utils/db'
import { addMonths, instantOf, monthRange, showDay, showMonth, thisMonth } from '#utils/dates'
import { ExportService } from '#utils/papers/export-service'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

/**
 * Counts the current month too: the choices are this month and the five before it.
 */
const MONTHS_BACK = 6

/**
 * An empty string stands for no month chosen. The panel, the loader and the export file name all
 * read this variable, so it has to be set before loadDiscrepancyData is called.
 */
let month = ''
let state: 'quiet' | 'loading' | 'failed' = 'quiet'
/** Undefined until a month was read. */
let pairs: DrcPair[] | undefined

/**
 * The id is spread last, so the document's own id wins over a field called id in its data. Data is
 * only asserted by the cast; nothing checks the fields at run time.
 */
async function read<Data>(name: string, ...conditions: QueryConstraint[]) {
  const { docs } = answered(await getDocs(query(collection(db, name), ...conditions)))
  return docs.map((found) => ({ ...(found.data() as Data), id: found.id }))
}

/**
 * Groups items under the text that dayOf gives, keeping their order within a day. Days without
 * items have no entry, which is why the callers fall back to an empty list.
 */
const byDay = <Item extends object>(items: readonly Item[], dayOf: (item: Item) => string) => {
  const days = new Map<string, Item[]>()
  for (const item of items) days.set(dayOf(item), [...(days.get(dayOf(item)) ?? []), item])
  return days
}

/**
 * Reads the month's notes, harvest records and typed receipts side by side, joins the last two
 * into receipts day by day, and lets drcPairs set the notes against them. If one of the three
 * reads fails the whole call fails, so a month is never compared with a part of its data.
 */
async function pairsOf(wanted: string, factory: string) {
  const { from, to } = monthRange(wanted)
  // Notes are stamped with an instant, so their range runs up to but not including the start of
  // the next month; a bound at the start of the last day would lose that day's notes. The other
  // two collections carry a plain day and can include the month's last day itself.
  const next = monthRange(addMonths(wanted, 1)).from
  const [notes, harvest, typed] = await Promise.all([
    read<DeliveryNote>(
      DELIVERY_NOTES,
      where('createdAt', '>=', instantOf(from)),
      where('createdAt', '<', instantOf(next)),
      orderBy('createdAt', 'desc'),
    ),
    read<HarvestRecord>(HARVEST, where('importDate', '>=', from), where('importDate', '<=', to)),
    read<FactoryReceipt>(
      FACTORY_RECEIPTS,
      where('factory', '==', factory),
      where('date', '>=', from),
      where('date', '<=', to),
    ),
  ])
  const trucks = byDay(harvest, ({ importDate }) => importDate)
  const receipts = byDay(typed, ({ date }) => date)
  const isHere = (record: Pick<HarvestRecord, 'wexDvcs'>) => SanxuatFactories.harvestAreaMatches(record, factory)
  // The days of both sources are merged, since a day may have typed receipts but no harvest
  // record, or the reverse. The Set keeps a day that occurs in both from being worked out twice.
  const all = [...new Set([...trucks.keys(), ...receipts.keys()])].flatMap((day) =>
    receiptsOf(day, trucks.get(day) ?? [], receipts.get(day) ?? [], isHere),
  )
  // A load that another factory weighed is nothing to look for here.
  const elsewhere = new Set(harvest.flatMap((one) => (isHere(one) ? [] : `${one.importDate} ${weighedPlate(one)}`)))
  // Only pairs without a factory figure can be dropped. If a note's truck has no receipt here, but
  // the harvest shows the same plate on the same day in another factory's area, the pair goes;
  // with no such record it stays and shows as not yet matched. A pair that has a factory figure
  // stays even if the truck also went elsewhere that day.
  return drcPairs(notes, all, wanted).filter(
    ({ factory: found, day, vehicle }) => found !== null || !elsewhere.has(`${day} ${vehicle}`),
  )
}

/** Without a month the panel keeps what it shows. */
export async function loadDiscrepancyData() {
  // Month and factory are noted before the first wait, because the user can change either while
  // the reads run; the answer is later held against these two values.
  const [wanted, factory] = [month, modules.currentFactory ?? '']
  if (!wanted) return redraw()
  state = 'loading'
  redraw()
  // A failure becomes undefined here, so callers need no catch of their own. An empty month gives
  // an empty array, which is truthy and therefore counts as a successful read below.
  const found = await pairsOf(wanted, factory).catch((error: Error) => {
    console.error('[drc]', error)
    return undefined
  })
  if (wanted !== month || factory !== modules.currentFactory) return // meanwhile something else was chosen
  state = found ? 'quiet' : 'failed'
  // When the same month is read again and fails, the rows from before stay under the error
  // message. After a change of month there are none to keep, as the selector has already cleared
  // them.
  pairs = found ?? pairs
  redraw()
}

/** Offers the last months, with none chosen. */
export function initDiscrepancyMonths() {
  // Clearing the month also disowns a read still under way: its month no longer equals the empty
  // one, so its answer is dropped when it arrives.
  month = ''
  pairs = undefined
  state = 'quiet'
  redraw()
}

/**
 * Exports every pair of the month, however many rows the table has unrolled. The day and status
 * written after the spread give the sheet the texts seen on screen, while the DRC figures and the
 * difference go out as raw values without the table's rounding.
 */
function exportDiscrepancy() {
  if (!pairs?.length) return showToast('Không có dữ liệu', 'warning')
  return ExportService.toExcel({
    data: pairs.map((pair) => ({
      ...pair,
      day: showDay(pair.day),
      status: looks[drcGap(pair.difference)].text,
    })),
    columns: [
      { key: 'day', header: 'Ngày', width: 12 },
      { key: 'vehicle', header: 'Xe', width: 16 },
      { key: 'team', header: 'Đội', width: 18 },
      { key: 'field', header: 'DRC vườn (%)', width: 14 },
      { key: 'factory', header: 'DRC nhà máy (%)', width: 16 },
      { key: 'difference', header: 'Chênh lệch (%)', width: 14 },
      { key: 'status', header: 'Tình trạng', width: 14 },
    ],
    fileName: `SaiLechDRC_${month}`,
    sheetName: 'Sai lệch DRC',
  })
}

/**
 * Zero and NaN both come out as a bare 0%, whatever decimals are asked for, so a mean of 0 reads
 * "0%" and not "0.00%".
 */
const percent = (value: number, decimals = 1) => `${value ? showNumber(value, decimals) : 0}%`

/**
 * Keyed by what drcGap returns, so a new result there needs an entry here, or the table and the
 * export fail on the lookup. 'some' and 'close' share a status and a text and differ only in the
 * colour of the figure.
 */
const looks = {
  none: { colour: 'text-success', status: 'k-st', text: 'Chưa match' },
  wide: { colour: 'text-danger fw-bold', status: 'k-st bad', text: 'Cần kiểm tra' },
  some: { colour: 'text-warning-emphasis', status: 'k-st ok', text: 'Bình thường' },
  close: { colour: 'text-success', status: 'k-st ok', text: 'Bình thường' },
}

const columns: PlainColumn<DrcPair>[] = [
  { label: 'Ngày', phone: 'bare', show: ({ day }) => showDay(day) },
  { label: 'Xe', phone: 'name', show: ({ vehicle }) => vehicle },
  { label: 'Đội', phone: 'bare', show: ({ team }) => team },
  { label: 'DRC vườn', number: true, show: ({ field }) => html`<strong>${showNumber(field)}%</strong>` },
  {
    label: 'DRC nhà máy',
    number: true,
    // Null means that no factory figure was found; a factory figure of 0 would still be shown as a
    // percentage.
    show: ({ factory }) =>
      factory === null ? html`<em class="text-secondary">Chưa có</em>` : html`<strong>${showNumber(factory)}%</strong>`,
  },
  {
    label: 'Chênh lệch',
    number: true,
    phone: 'first',
    // The plus is added by hand so that a positive difference shows its direction: 1.5 gets a
    // leading plus, while 0 stays without a sign.
    show: ({ difference }) =>
      difference === null
        ? '-'
        : html`<span class=${looks[drcGap(difference)].colour}
            >${difference > 0 ? '+' : ''}${showNumber(difference, 1)}%</span
          >`,
  },
  {
    label: 'Tình trạng',
    phone: 'bare',
    // Unlike the column before it, this one also passes a null difference to drcGap, so an
    // unmatched truck still gets a status.
    show({ difference }) {
      const { status, text } = looks[drcGap(difference)]
      return html`<span class=${status}>${text}</span>`
    },
  },
]
const more = unroll()

export function discrepancyPanel() {
  // Until a month is read the means are taken over an empty list merely to have values; isUnread
  // then puts a dash in their place, so that an unread month does not look like one with zeros.
  const means = drcMeans(pairs ?? [])
  const isUnread = !pairs
  const tile = (label: string, id: string, value: string | number) =>
    html`<div class="k-kpi">${label}<b id=${id}>${isUnread ? '–' : value}</b></div>`
  // The sign is ignored and the limit itself still passes: a mean of -2.3 marks the card as
  // danger, one of exactly 2 does not. This limit applies to the monthly mean only; single rows
  // are judged by drcGap.
  const far = Math.abs(means.difference) > 2
  return html`<div class="k-bar">
      ${filterSelect(
        'discrepancyMonth',
        'Tháng',
        choices(
          Array.from({ length: MONTHS_BACK }, (_, ago) => addMonths(thisMonth(), -ago)).map((value) => ({
            value,
            label: showMonth(value),
          })),
          month,
          '-- Chọn tháng --',
        ),
        (value) => {
          month = value
          pairs = undefined // those of the former month are not the new one's
          void loadDiscrepancyData()
        },
      )}
      <button type="button" class="btn btn-outline-secondary k-push" @click=${exportDiscrepancy}>📥 Xuất Excel</button>
    </div>
    ${state === 'failed' ? failure('Không tải được số liệu.', 'Kiểm tra mạng rồi thử lại.', loadDiscrepancyData) : nothing}
    <section class="k-kpis" aria-label="Trung bình tháng">
      ${tile('Số xe đối chiếu', 'discrepancyCount', means.matched)}
      ${tile('DRC vườn', 'avgFieldDRC', percent(means.field))}
      ${tile('DRC nhà máy', 'avgFactoryDRC', percent(means.factory))}
      <div class=${far ? 'k-kpi summary-card danger' : 'k-kpi summary-card success'} id="discrepancyCard">
        Chênh lệch TB<b id="avgDiscrepancy" class=${far ? 'text-danger' : 'text-success'}
          >${isUnread ? '–' : percent(means.difference, 2)}</b
        >
      </div>
    </section>
    <div class="card">
      ${state === 'loading' && !pairs ? skeleton() : nothing}
      ${
        pairs
          ? table({
              columns,
              rows: pairs,
              more,
              rest: 'xe',
              none: 'Không có dữ liệu giao nhận mủ nước trong tháng này',
              bodyId: 'discrepancyBody',
            })
          : month
            ? nothing
            : empty('Chọn tháng để đối chiếu DRC.')
      }
    </div>`
}

publish({ initDiscrepancyMonths, exportDiscrepancy })
