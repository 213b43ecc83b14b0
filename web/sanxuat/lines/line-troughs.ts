// The troughs that a line record takes: those that coagulated on its day and stand in no other record.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord, type TroughLink } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { batchesOfDay } from '#sanxuat/batches/batch-processor'
import {
  type AvailableTrough,
  availableTroughs,
  laterStep,
  recordTroughs,
  troughsOf,
} from '#sanxuat/rolling/core/troughs'
import { toggleTroughs } from '#sanxuat/rolling/trough-choices'
import { openedSheet, tickedTroughs } from '#sanxuat/processing/form-rows'
import { setFieldList, fieldText } from '#sanxuat/processing/form-state'
import { sheetsWhole } from '#sanxuat/processing/day-sheets'
import { batches, lineRecords } from '#sanxuat/processing/processing-state'
import { collection, db, getDocs, getDocsFromServer, query, where } from '#utils/db'
import { networkIsAway, whileNetworkHolds } from '#utils/network'
import { withWaiting } from '#utils/lists/live-list'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { isOffline } from '#utils/documents/when-saved'

/** Those of the coagulation day in the form, ascending, also when other records hold them. */
export const troughsOfLatexDay: AvailableTrough[] = []
let holders = new Map<number, string>()
let sources: readonly ProductionBatch[] = []
let state: 'ready' | 'loading' | 'unread' = 'ready'

const coagulated = () => fieldText('lineRecordTaodongDate')
const nameOf = ({ recordCode, recordNo, id }: LineRecord) => recordCode || recordNo || id

const holdersAmong = (records: readonly LineRecord[]) =>
  new Map(
    records
      .filter(({ id, deletedAt }) => !deletedAt && id !== openedSheet.record?.id)
      .flatMap((record) => recordTroughs(record).map((trough): [number, string] => [trough, nameOf(record)])),
  )

/** Records of any production day that take latex of this day, with those that wait on the device. */
export async function recordsOfLatex(day: string, ask: typeof getDocs) {
  const factory = modules.currentFactory ?? ''
  const ofDay = [where('factory', '==', factory), where('taodongDate', '==', day)]
  const { docs } = await ask(query(collection(db, LINE_RECORDS), ...ofDay))
  return withWaiting(
    docs.map((one) => [one.ref.path, { ...one.data(), id: one.id } as LineRecord]),
    (record, path) => path.startsWith(LINE_RECORDS) && record.factory === factory && record.taodongDate === day,
  )
}

/** As the server has them. Without a network those that the device knows: the server asks the same when the record arrives. */
async function recordsNow(day: string) {
  try {
    if (!networkIsAway()) return await whileNetworkHolds(recordsOfLatex(day, getDocsFromServer))
  } catch (error) {
    if (!isOffline(error)) throw error
  }
  return recordsOfLatex(day, getDocs)
}

/** The batches that the page holds, or those of the day when they are older. */
async function batchesWithTroughs(day: string) {
  const held = availableTroughs(batches, day)
  if (held.length) return batches
  return batchesOfDay(modules.currentFactory ?? '', day)
}

let asked = 0
/** Reads the troughs of the day and ticks these; without any, all that are free. */
export async function offerTroughs(selected?: readonly number[]) {
  const mine = ++asked
  const day = coagulated()
  state = day ? 'loading' : 'ready'
  troughsOfLatexDay.length = 0
  redraw()
  if (!day) return tick([])
  const older = lineRecords.filter(({ taodongDate, date }) => !taodongDate && date === day)
  try {
    const [found, records] = await Promise.all([batchesWithTroughs(day), recordsOfLatex(day, getDocs)])
    if (mine !== asked) return
    sources = found
    holders = holdersAmong([...records, ...older])
    state = 'ready'
  } catch (error) {
    if (mine !== asked) return
    console.error('[mương]', error)
    sources = batches
    holders = holdersAmong(older)
    state = 'unread'
  }
  troughsOfLatexDay.push(...availableTroughs(sources, day).sort((a, b) => a.muong - b.muong))
  // Without a network the device may not know all that others hold: then the person says which ones.
  const sure = state === 'ready' && (!networkIsAway() || sheetsWhole())
  const free = sure ? troughsOfLatexDay.map(({ muong }) => muong).filter((one) => !holders.has(one)) : []
  tick(selected ?? free)
}

function tick(troughs: readonly number[]) {
  const sorted = [...new Set(troughs)].sort((a, b) => a - b)
  setFieldList('lineRecordMuongs', sorted)
  for (const follow of followers) follow()
  redraw()
}
const followers: (() => void)[] = []
/** Runs when other troughs are ticked. */
export const onTroughs = (run: () => void) => void followers.push(run)

/** Are these still the troughs of the day with which the record was opened? */
const sameDay = () =>
  !!openedSheet.record && (openedSheet.record.taodongDate ?? openedSheet.record.date) === coagulated()
const own = () => (sameDay() ? recordTroughs(openedSheet.record) : [])

/** What can be ticked: free troughs, and always the record's own and those that are ticked, whatever became of them. */
function offeredTroughs() {
  const free = troughsOfLatexDay.map(({ muong }) => muong).filter((trough) => !holders.has(trough))
  return [...new Set([...free, ...own(), ...tickedTroughs()])].sort((a, b) => a - b)
}

/** The ticked troughs by batch. Troughs that only lie in the record's oven keep their batch. */
export function linkedBatches(): TroughLink[] {
  const stored = sameDay() ? (openedSheet.record?.linkedBatches ?? []) : []
  const ticked = new Set(tickedTroughs())
  const wanted = new Set([...ticked, ...stored.flatMap(({ muongs }) => muongs).filter((one) => !own().includes(one))])
  const links = new Map<string, TroughLink>()
  const placed = new Set<number>()
  const add = (batchId: string, batchNo: string, trough: number) => {
    if (!wanted.has(trough) || placed.has(trough)) return
    placed.add(trough)
    const link = links.get(batchId) ?? { batchId, batchNo, muongs: [] }
    links.set(batchId, { ...link, muongs: [...link.muongs, trough].sort((a, b) => a - b) })
  }
  for (const { batchId, batchNo, muongs } of stored) for (const trough of muongs) add(batchId, batchNo, Number(trough))
  for (const { batchId, batchNo, muong } of troughsOfLatexDay) if (batchId) add(batchId, batchNo, muong)
  return [...links.values()]
}

/** Batches behind links, also those that the page does not hold. */
export const batchOf = (id: string) => [...batches, ...sources].find((batch) => batch.id === id)

/** What hinders that the record is saved with its ticks: later steps, and records that were faster. */
export async function troughProblem(): Promise<string> {
  const ticked = tickedTroughs()
  const dropped = recordTroughs(openedSheet.record).filter((one) => !sameDay() || !ticked.includes(one))
  for (const trough of openedSheet.record ? dropped : []) {
    const step = laterStep(openedSheet.record!, trough)
    if (step) return `✕ Mương ${trough} đã có ở khâu ${step} của phiếu: gỡ ở khâu đó trước.`
  }
  const claimed = ticked.filter((one) => !own().includes(one))
  if (!claimed.length) return ''
  const taken = holdersAmong(await recordsNow(coagulated()))
  const twice = claimed.find((one) => taken.has(one))
  if (twice === undefined) return ''
  holders = taken
  return `✕ Mương ${twice} đã có trong phiếu ${taken.get(twice)}.`
}

// ---- the view

function choice(troughNo: number, locked: boolean) {
  const on = tickedTroughs().includes(troughNo)
  const trough = troughsOfLatexDay.find((one) => one.muong === troughNo)
  const link = openedSheet.record?.linkedBatches?.find(({ muongs }) => muongs.includes(troughNo))
  const change = ({ target }: Event) => {
    const others = tickedTroughs().filter((one) => one !== troughNo)
    tick((target as HTMLInputElement).checked ? [...others, troughNo] : others)
  }
  // The day stands in the head already.
  const [batch] = (trough?.batchNo ?? link?.batchNo ?? '').split('_')
  return html`<label
    class=${on ? 'btn btn-sm btn-outline-secondary border-primary' : 'btn btn-sm btn-outline-secondary'}
    ><input
      type="checkbox"
      class="form-check-input me-1"
      value=${troughNo}
      .checked=${on}
      ?disabled=${locked}
      @change=${change}
    />
    <b>M${troughNo}</b> <small class="fw-normal text-secondary">${batch}</small></label
  >`
}

function list(locked: boolean) {
  const day = coagulated()
  if (!day) return 'Chọn ngày tạo đông trước'
  if (state === 'loading') return 'Đang tải dữ liệu...'
  const offered = offeredTroughs()
  if (offered.length)
    return repeat(
      offered,
      (trough) => trough,
      (trough) => choice(trough, locked),
    )
  if (state === 'unread') return nothing
  return troughsOfLatexDay.length
    ? 'Tất cả mương đã được ghi nhận trong phiếu khác'
    : `Không tìm thấy mương từ Tạo Đông ngày ${day.split('-').reverse().join('/')}`
}

export function troughList(locked: boolean) {
  const offered = offeredTroughs()
  const all = offered.length > 0 && offered.length === tickedTroughs().length
  return html`<input type="hidden" id="lineRecordMuongs" .value=${tickedTroughs().join(', ')} />
    <div class="k-bar align-items-center mb-1">
      <span class="form-label m-0">Mương (${tickedTroughs().length}/${offered.length})</span>
      ${
        offered.length > 1 && !locked
          ? html`<button type="button" class="btn btn-link btn-sm p-0" @click=${() => tick(all ? [] : offered)}>
              ${all ? 'Bỏ chọn hết' : 'Chọn hết'}
            </button>`
          : nothing
      }
    </div>
    <div class="d-flex flex-wrap gap-1" id="lineRecordMuongsContainer">${list(locked)}</div>
    ${
      state === 'unread'
        ? html`<div class="alert alert-warning py-2 mt-2 mb-0" role="alert">
            Chưa đọc được mương của ngày này.
            <button
              type="button"
              class="btn btn-link p-0"
              data-again
              @click=${() => offerTroughs(openedSheet.record ? tickedTroughs() : undefined)}
            >
              ↻ Thử lại
            </button>
          </div>`
        : nothing
    }`
}

/** What the chosen troughs hold, by their batches. */
export function batchInfo() {
  const links = linkedBatches().flatMap((link) => {
    const batch = batchOf(link.batchId)
    return batch ? [{ ...link, batch }] : []
  })
  const products = [...new Set(links.map(({ batch }) => batch.product).filter(Boolean))]
  const chips = links
    .flatMap(({ batch, batchNo, muongs }) =>
      troughsOf(batch)
        .filter(({ muong }) => muongs.includes(Number(muong)))
        .map(({ muong, klTuoi }) => ({ muong: Number(muong), fresh: Number(klTuoi) || 0, batchNo })),
    )
    .sort((a, b) => a.muong - b.muong)
  return html`<div class="mt-2" id="lineRecordBatchInfo" ?hidden=${!products.length && !chips.length}>
    ${products.length ? html`Loại mủ: ${products.map((name) => html`<span class="k-st info me-1">${name}</span>`)}` : nothing}
    ${
      chips.length
        ? html`<button
              type="button"
              class="btn btn-link btn-sm p-0"
              aria-expanded="false"
              @click=${({ currentTarget }: Event) => toggleTroughs(currentTarget as HTMLButtonElement)}
            >
              ▸ Mương (${chips.length})
            </button>
            <div class="flex-wrap gap-1 mt-1" style="display:none" id="lineRecordMuongChips">
              ${chips.map(
                ({ muong, fresh, batchNo }) =>
                  html`<span class="badge text-bg-light border fw-normal"
                    ><b>M${muong}</b> ${fresh > 0 ? `${showNumber(fresh)} kg` : ''} ${batchNo}</span
                  >`,
              )}
            </div>`
        : nothing
    }
  </div>`
}

publish({
  _populateLineRecordMuongs: offerTroughs,
  _availableMuongData: troughsOfLatexDay,
  _toggleMuongChips: toggleTroughs,
})
