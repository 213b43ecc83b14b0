// Takes trucks over from the weighbridge's records: what of each is still free, its feed tank, the gardens it comes from.
import { html, nothing } from 'lit-html'
import { ask } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { choices } from '#components/choices'
import { failure, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { readerOf } from '#components/tables/reading'
import { feedsOf, heldElsewhere, type Holder, sumKg } from '#eudr/blending/core/allocations'
import type { Truck } from '#eudr/trucks/trucks'
import { BLENDING, BLENDING_DAYS, type Tank } from '#records/blending'
import { COL } from '#records/garden'
import { FAC, type TruckRow } from '#records/latex-workbook'
import { HIGHEST_LOSS } from '#records/shift-schedules'
import type { ReceptionPoint } from '#records/units'
import { fmtKg, showRounded } from '#sanxuat/lytam/core/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { amountIn, textIn, moModal, refuse, Refused } from '#sanxuat/lytam/cells'
import { highestLoss } from '#sanxuat/loss'
import { N_HO } from '#sanxuat/lytam/specification'
import { rowWrite } from '#sanxuat/lytam/rows'
import { typedBefore } from '#sanxuat/lytam/truck-rules'
import { newCode } from '#utils/codes'
import { addToWorkbook, mayOrRefuse, bookRows, refNgay, TabLyTam } from '#sanxuat/lytam/workbook'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, showDay } from '#utils/dates'
import {
  collection,
  db,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  where,
  type Transaction,
} from '#utils/db'
import { networkIsAway } from '#utils/network'
import { normCode } from '#utils/text'
import { isOffline } from '#utils/documents/when-saved'

/** Weighings and typed kilograms may differ by their rounding. */
const TOLERANCE_KG = 0.5

/** Blending tanks may hold a truck's latex so many days around its own. */
const DAYS_AROUND = 3

/**
 * Built by freeOf, which keeps `con` at zero or above.
 */
interface Entry extends Truck {
  /** Kilograms that neither a row of the book nor a blending tank has taken yet. */
  con: number
}
/** The blending tanks that took latex of each truck, by the truck's id. */
type Held = ReadonlyMap<string, readonly Holder[]>

/**
 * Just the fields that freeOf needs, so it takes rows of the open book as well as rows fresh from
 * the server.
 */
type Linked = Pick<TruckRow, 'nhan' | 'wex'>
/**
 * Must have the same shape as the key from trip(), because the two are compared as text. A missing
 * or zero trip number counts as trip 1.
 */
const linkOf = (wex: NonNullable<TruckRow['wex']>) => [normCode(wex.soXe), wex.ngay, wex.trip || 1].join('|')
const trip = ({ soXe, ngay, _tripNo = 1 }: Truck) => [normCode(soXe), ngay, _tripNo].join('|')

/** What is still free of each truck. A record that came anew from the weighbridge is known by vehicle, day and trip. */
export function freeOf(trucks: readonly Truck[], rows: readonly Linked[], held?: Held): Entry[] {
  // Keyed by the truck's present id, not by the id kept in the row, which may be an older one.
  // Example: a truck of 5000 kg with rows of 2000 and 1500 and 500 kg in a blending tank has 5000
  // − 3500 − 500 = 1000 kg left.
  const taken = new Map<string, number>()
  for (const { wex, nhan } of rows) {
    // A row typed by hand has no link and takes nothing off a truck; luuWex asks about such rows
    // separately.
    if (!wex) continue
    const key = linkOf(wex)
    // The whole list is searched by id first, so an exact match wins over another record with the
    // same vehicle, day and trip.
    const truck = trucks.find(({ id }) => id === wex.id) ?? trucks.find((one) => trip(one) === key)
    // Rows whose truck is not in the list are passed over, and a row without received kilograms
    // counts as 0.
    if (truck) taken.set(truck.id, (taken.get(truck.id) ?? 0) + (nhan ?? 0))
  }
  const left = (truck: Truck) => truck.muNuoc - (taken.get(truck.id) ?? 0) - sumKg([...(held?.get(truck.id) ?? [])])
  // If 5200 kg were taken of 5000, the rest is 0 and not −200. The order of the trucks is kept,
  // and the element ids on screen rely on that.
  return trucks.map((truck) => ({ ...truck, con: Math.max(0, left(truck)) }))
}

/**
 * Shared by the dialog's drawing, loading and saving. `loading` and `problem` get just their first
 * values here; the reader made from this object on the next line has charge of them.
 */
const state = { day: '', trucks: [] as Truck[], held: new Map() as Held, loading: false, problem: '' }
const read = readerOf(state)
/** Names of reception points by their codes. */
let points = new Map<string, string | undefined>()
/** The reception point as stored: its name, else its code. */
const pointOf = ({ _delivery: handover }: Truck) => points.get(handover?.idbophan ?? '') || handover?.idbophan || null

/**
 * Worked out anew at each call from the rows of the open day, so kilograms taken over since the
 * reading are already off.
 */
const entries = () => freeOf(state.trucks, Object.values(TabLyTam._doc.xe ?? {}), state.held)

/** Whoever saves a blending tank counts the day up: what was read of the tanks is old then. */
const dayCount = (day: string) => doc(db, BLENDING_DAYS, day)

/** What other factories have poured into their tanks, with the day's count from before. */
async function readHeld(day: string, trucks: readonly Truck[]): Promise<{ held: Held; saves: unknown }> {
  // The count has to be read before the tanks. A save between the two readings then leaves an old
  // count, which luuWex notices; read the other way round, it would pass unseen.
  const saves: unknown = (await getDocFromServer(dayCount(day))).data()?.saves
  // Both ends are included: for the 10th, tanks dated from the 7th to the 13th are read.
  const near = [where('date', '>=', addDays(day, -DAYS_AROUND)), where('date', '<=', addDays(day, DAYS_AROUND))]
  const { docs } = await getDocsFromServer(query(collection(db, BLENDING), ...near))
  const tanks = docs.map((one) => ({ ...one.data(), id: one.id }) as Tank)
  // A truck that the weighbridge has put on another day since stands in the book of its former one.
  const beside = [addDays(day, -1), addDays(day, 1)].map(async (other) =>
    feedsOf((await getDocFromServer(refNgay(other))).data(), other),
  )
  // Covers just the day before and the day after. Rows of the day itself reach freeOf as rows, and
  // would be taken off twice if they were here too.
  const centrifuge = (await Promise.all(beside)).flat()
  return { held: heldElsewhere(trucks, { tanks, except: '', trucks, centrifuge }), saves }
}

async function trucksOf(day: string) {
  const { EudrSanLuongXe } = await import('#eudr/trucks/trucks')
  // Has to be asked before loadForDate, since afterwards the answer would no longer tell whether
  // the day was there before.
  const known = EudrSanLuongXe.hasDay(day)
  await EudrSanLuongXe.loadForDate(day)
  if (known) await EudrSanLuongXe.load() // more may have come since
  return EudrSanLuongXe.forFactory(FAC, day)
}

function load() {
  // Taken once at the start, so that trucks and tanks are read for the same day even if the state
  // changes meanwhile.
  const { day } = state
  state.trucks = []
  return read(async () => {
    const trucks = await trucksOf(day)
    const catalog = await CatalogCache.list<ReceptionPoint>(db, COL.to)
    // Keyed by `idbophan`, or by the record's id where that is empty, because pointOf looks points
    // up by the code in a truck's delivery.
    points = new Map(catalog.map(({ id, idbophan, ten_to }) => [idbophan || id, ten_to]))
    const { held } = await readHeld(day, trucks)
    return { trucks, held }
  })
}

/**
 * Ticks live in the page, not in the state. A checkbox that is not there counts as not ticked.
 */
const ticked = (at: number) => (document.getElementById(`wexChon${at}`) as HTMLInputElement | null)?.checked ?? false

const tanks = Array.from({ length: N_HO }, (_, at) => ({ value: String(at + 1), label: `Hồ ${at + 1}` }))

const line = (entry: Entry, at: number) => {
  // A rest of up to half a kilogram counts as used up: with 0.4 kg left the truck can't be ticked,
  // with 0.6 kg it can.
  const used = entry.con <= TOLERANCE_KG
  // The set names a tank once even if it took latex of this truck several times.
  const elsewhere = [...new Set(state.held.get(entry.id)?.map(({ code }) => code))].join(', ')
  const name = entry.soXe || entry.donVi
  return html`<tr class=${ticked(at) ? 'table-active' : ''}>
    <td>
      <label class="form-check m-0 fw-semibold">
        <input class="form-check-input" type="checkbox" id="wexChon${at}" ?disabled=${used} />
        ${name} ${entry._isThuMua ? html`<span class="k-st">Thu mua</span>` : nothing}
      </label>
    </td>
    <td>${entry.donVi}${entry._delivery?.idbophan ? html`<br />${pointLabel(pointOf(entry))}` : nothing}</td>
    <td class="k-num" data-label="Mủ nước (kg)">${showRounded(entry.muNuoc)}</td>
    <td class="k-num" data-label="DRC (%)">${showRounded(entry.drc || null, 2)}</td>
    <td class="k-num" data-label="Còn lại (kg)">
      ${used ? 'đã nạp hết' : showRounded(entry.con)}
      ${elsewhere ? html`<small class="d-block text-secondary">đã vào ${elsewhere}</small>` : nothing}
    </td>
    <td data-label="Nạp (kg)" ?hidden=${used}>
      <div style="width:7rem">
        ${numberField({ id: `wexKg${at}`, label: `Kg nạp Ly Tâm của xe ${name}`, value: used ? null : entry.con, amount: true })}
      </div>
    </td>
    <td ?hidden=${used}>
      <select class="form-select form-select-sm" id="wexHo${at}" aria-label="Hồ tiếp liệu của xe ${name}">
        ${choices(tanks, undefined, '— hồ chưa rõ —')}
      </select>
    </td>
    <td colspan="2" ?hidden=${!used}></td>
  </tr>`
}

/**
 * Loading and failure come before the empty list, so that "no slips" is said just when a reading
 * has really found none.
 */
const body = () => {
  if (state.loading) return skeleton('Đang tải phiếu cân WEX…')
  if (state.problem) return failure('Không tải được phiếu cân WEX.', 'Kiểm tra mạng rồi thử lại.', () => void load())
  if (!state.trucks.length)
    return html`<p class="m-0">
      Ngày ${showDay(state.day)} chưa có phiếu cân mủ nước nào trên WEX cho nhà máy. Đồng bộ WEX ở tab tiếp nhận, hoặc
      nhập xe bằng tay.
    </p>`
  return html`<p class="text-secondary m-0">Chọn xe đưa vào Ly Tâm, sửa số kg nếu chỉ nạp một phần.</p>
    <div class="k-scroll">
      <table class="table k-table k-stack">
        <thead>
          <tr>
            <th>Xe</th>
            <th>Đội · điểm tiếp nhận</th>
            <th class="k-num">Mủ nước (kg)</th>
            <th class="k-num">DRC (%)</th>
            <th class="k-num">Còn lại (kg)</th>
            <th>Nạp (kg)</th>
            <th>Hồ tiếp liệu</th>
          </tr>
        </thead>
        <tbody>
          ${entries().map(line)}
        </tbody>
      </table>
    </div>`
}

/** What is left of a truck say the weighbridge and the other factories' tanks. */
const NEEDS_NETWORK = 'Nạp xe từ WEX cần có mạng để đối chiếu phiếu cân và hồ của nhà máy khác'

/**
 * Fixes the day for the whole dialog: what is read and later saved belongs to `state.day`, even if
 * another day is opened in the book behind it.
 */
function moWex() {
  if (!mayOrRefuse('create')) return
  if (networkIsAway()) return showToast(`${NEEDS_NETWORK}. Hãy nạp khi có mạng.`, 'warning')
  state.day = TabLyTam._ngay
  // Not awaited, so the dialog opens while the slips are still being read.
  void load()
  moModal(`Nạp xe từ WEX — ${showDay(state.day)}`, body, { save: luuWex, saveLabel: 'Nạp xe đã chọn', size: 'xl' })
}

/** More than is left of its truck: in words for a question. Scales differ, rain comes in; the server knows what was poured twice. */
async function excessInWords(id: string, { wex }: TruckRow, { nhan, can1 }: TruckRow) {
  let trucks: Truck[]
  let held: Held
  try {
    // The day of the weighing slip decides what is read, and `wex` must be there: luuXe calls this
    // just for rows that have it.
    trucks = await trucksOf(wex!.ngay)
    held = (await readHeld(wex!.ngay, trucks)).held
  } catch (error) {
    // Without a network nothing can be compared, so there is no question and the row may be saved.
    // Other errors go on to the caller.
    if (!isOffline(error)) throw error
    return ''
  }
  // The row being edited is left out, since its new weight replaces the old one. If a 5000 kg
  // truck's only row goes from 3000 to 4500 kg, it is measured against 5000 and not against the
  // remaining 2000.
  const others = bookRows('xe').filter((row) => row.id !== id)
  const key = linkOf(wex!)
  const truck = freeOf(trucks, others, held).find((one) => one.id === wex!.id || trip(one) === key)
  if (truck && held.get(truck.id)?.length) return '' // what lies in a blending tank the server refuses
  // A row with a first weighing may exceed the slip by the highest loss in percent: at 2 %, 5000
  // kg free allow 5100. Without that weighing the free kilograms are the limit. If the percentage
  // can't be read, the constant is used.
  const most = (truck?.con ?? 0) * (can1 == null ? 1 : 1 + (await highestLoss().catch(() => HIGHEST_LOSS)) / 100)
  return truck ? tooMuch({ entry: truck, kg: nhan ?? 0 }, most) : ''
}

/**
 * freeOf can't see that a hand-typed row is the same trip, so the user has to decide; anything but
 * a yes stops luuWex.
 */
const asOtherTrips = (trucks: readonly Entry[]) =>
  ask({
    title: `Xe ${trucks.map(({ soXe }) => soXe).join(', ')} đã có dòng ghi tay trong ngày`,
    text: 'Cùng một chuyến thì mủ bị tính hai lần: xóa dòng ghi tay trước rồi nạp từ WEX.',
    yes: 'Chuyến khác, nạp',
    no: 'Xem lại',
    danger: true,
  })

/**
 * A ticked truck as entered. `ho` is null while the feed tank is not known.
 */
interface Chosen {
  entry: Entry
  kg: number
  ho: string | null
}
/**
 * Gives the words of the problem, or an empty text when the amount fits. With 1000 kg free, 1000.4
 * passes and 1000.6 does not.
 */
const tooMuch = ({ entry, kg }: Pick<Chosen, 'entry' | 'kg'>, free: number) =>
  kg > free + TOLERANCE_KG ? `Xe ${entry.soXe}: ${fmtKg(kg)} kg > phần còn lại ${fmtKg(free)} kg` : ''

/**
 * Checks twice: first against what the screen knows, for a quick answer, then inside the
 * transaction against the server, which decides. Writes all chosen trucks or none.
 */
async function luuWex() {
  if (!mayOrRefuse('create')) return false
  const chosen: Chosen[] = []
  // The position ties a truck to its checkbox, kilograms and tank, whose ids end in the same
  // number.
  for (const [at, entry] of entries().entries()) {
    if (!ticked(at)) continue
    const one = { entry, kg: amountIn(`wexKg${at}`) ?? 0, ho: textIn(`wexHo${at}`) }
    // Written as a negation so that an empty cell, read as 0 above, is refused along with negative
    // amounts.
    if (!(one.kg > 0)) return refuse(`Xe ${entry.soXe}: nhập kg nạp Ly Tâm`)
    const problem = tooMuch(one, entry.con)
    if (problem) return refuse(problem)
    chosen.push(one)
  }
  if (!chosen.length) return refuse('Chưa chọn xe nào')
  // Asked again, because the network may have gone since the dialog was opened.
  if (networkIsAway()) return refuse(`${NEEDS_NETWORK}. Xe đã chọn vẫn còn đây, hãy bấm lại khi có mạng`)
  const typed = typedBefore(
    chosen.map(({ entry }) => entry),
    bookRows('xe'),
  )
  if (typed.length && !(await asOtherTrips(typed))) return false
  const { EudrSanLuongXe } = await import('#eudr/trucks/trucks')
  const gardens: string[][] = []
  // Filled in the order of `chosen`, since the rows below pick their gardens by position. Read
  // before the transaction, so that a repeated attempt need not fetch them again.
  for (const { entry } of chosen) gardens.push(await EudrSanLuongXe.getPlotCodes(entry))

  const { day, trucks } = state
  // May be run again when a document it has read changes, so each attempt reads the rows and the
  // count anew and repeats the checks.
  const work = async (transaction: Transaction) => {
    const stored = Object.values((await transaction.get(refNgay(day))).data()?.xe ?? {})
    const { held, saves } = await readHeld(day, trucks)
    const counted: unknown = (await transaction.get(dayCount(day))).data()?.saves
    // The tanks are found by a query outside the transaction, so a save there would not disturb
    // it. The count, read through the transaction, stands for them: a changed number means the
    // amounts in `held` may be old.
    if (counted !== saves) throw new Refused('Nhà máy khác vừa lưu hồ phối liệu cùng ngày. Hãy bấm lại.')
    const free = new Map(freeOf(trucks, stored, held).map(({ id, con }) => [id, con]))
    for (const one of chosen) {
      // A truck no longer found has 0 kg free and is refused.
      const problem = tooMuch(one, free.get(one.entry.id) ?? 0) // somebody else took it over meanwhile
      if (problem) throw new Error(problem)
    }
    // The writes come after all readings and checks. Numbers go on from the stored rows: with
    // seven stored, two new trucks get 8 and 9.
    for (const [at, one] of chosen.entries())
      transaction.set(...rowWrite('xe', newCode('x'), rowOf(one, stored.length + at + 1, gardens[at]!), day))
  }
  const taken = chosen.map(({ entry, kg, ho }) => [entry.id, kg, ho])
  await runTransaction(db, work, { entered: { day, taken } })
  showToast(`Đã nạp ${chosen.length} xe từ WEX`, 'success')
  return true
}

/**
 * `kgGiao` is the whole truck by its slip and `nhan` the part taken: of 5000 kg with 2000 poured,
 * the row holds both. The weighings stay null, as there were none here. `wex` carries id, vehicle,
 * day and trip, by which freeOf finds the truck again; a DRC of 0 is stored as missing.
 */
function rowOf({ entry, kg, ho }: Chosen, stt: number, plotCodes: string[]): TruckRow {
  const { id, soXe, ngay, donVi, muNuoc, drc, soCt, wexDvcs, _tripNo, _isThuMua } = entry
  return {
    stt,
    doi: donVi,
    to: pointOf(entry),
    xe: soXe,
    lit: null,
    kgGiao: muNuoc,
    can1: null,
    can2: null,
    nhan: kg,
    tsc: null,
    drc: drc || null,
    nh3: null,
    vfa: null,
    ph: null,
    koh: null,
    mg: null,
    ho,
    ghiChu: _isThuMua ? 'Thu mua' : null,
    wex: { id, soXe, ngay, trip: _tripNo ?? 1, dvcs: wexDvcs, soCt, thuMua: !!_isThuMua },
    plotCodes,
  }
}

addToWorkbook({ moWex, luuWex, excessInWords })
