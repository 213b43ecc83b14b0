// The form of an intake: trucks of the day from the weighbridge, a partner's vehicles, or trucks that are typed in.
import { ask, type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import type { Fill, Tank } from '#records/blending'
import type { CompanyVehicle, TollKind } from '#records/toll'
import {
  blankTruck,
  doubtOf,
  isBlank,
  isWhole,
  kgOfKind,
  kindsFor,
  readTyped,
  refusalOf,
  sumsOf,
  typedRefs,
  type TypedTruck,
} from '#eudr/blending/core/fills'
import { drcOf, holderOf, keyOfRef, union, usedTrucks } from '#eudr/blending/core/tanks'
import { keyOfTruck } from '#eudr/blending/core/allocations'
import { EudrSanLuongXe, lotsOfTruck, type Truck } from '#eudr/trucks/trucks'
import { today } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { readNumber, round, sum } from '#utils/numbers'
import { bin, changeFills, binFills, formViews } from './compartment-form'
import { shipmentsOf } from './save-compartment'
import { NotSaved } from './save-tank'
import { tanks } from './tank-store'

/**
 * The state of one opening of the form. A new object is made each time, so async steps keep a
 * reference to theirs: a late read writes into the old object, and addFill compares it with `fill`
 * to see whether the form is still the same.
 */
export interface FillForm {
  /** Position of the typed intake that is being corrected; −1 for a new one. */
  at: number
  date: string
  kind: TollKind
  /** Typed rows beside the trucks of the weighbridge. */
  byHand: boolean
  /**
   * Never empty while the form is open: it starts with one row at least, and delManualRow keeps
   * the last one.
   */
  rows: TypedTruck[]
  /** Ids of trucks, or of a partner's vehicles. */
  ticked: Set<string>
  /** In percent, as typed; until then what the factory measured. */
  drc?: string
  busy: boolean
  problem: string
}

/** The open form. */
export let fill: FillForm | undefined
let dialog: Dialog | undefined

/** Which parts the form shows. */
export function formParts() {
  // An untraced compartment is typed by hand whatever its origin: with noTrace and origin 'toll',
  // `toll` comes out false and `rows` true.
  const [manual, toll] = [!!bin?.noTrace, bin?.origin === 'toll']
  const company = !manual && !toll
  // Compared with 0, not tested for truth, since the first intake has position 0.
  const correcting = !!fill && fill.at >= 0
  return {
    toll: toll && !manual,
    manual,
    company,
    trucks: company && !correcting,
    rows: manual || (company && !!fill?.byHand),
    kinds: manual || !toll,
    correcting,
  }
}

export const fillKinds = (): readonly TollKind[] => {
  const offered = kindsFor(bin?.category ?? '')
  // An intake being corrected may have a kind that its category no longer offers; it is appended
  // so the form can still show and keep it.
  return !fill || offered.includes(fill.kind) ? offered : [...offered, fill.kind]
}

/** All compartments but the open one, of which only what others have put into it since it was opened: it stays theirs. */
function others(): Tank[] {
  // A truck counts per kind, so its key carries the subtype; a partner's vehicle counts once, by
  // its bare id.
  const trucksIn = ({ subtype, vehicleRefs = [], shipmentRefs = [] }: Fill) => [
    ...vehicleRefs.map((ref) => `${keyOfRef(ref)}|${subtype}`),
    ...shipmentRefs,
  ]
  // What the open compartment held when it was loaded. With nothing loaded the set is empty and no
  // intake is filtered out.
  const known = new Set(bin!.loaded?.fills?.flatMap(trucksIn))
  // One known truck is enough to leave out a whole intake. Loaded with A and B, and now stored as
  // [A], [B], [C]: only [C] counts as put in by others, while A and B are judged by the working
  // copy.
  return tanks.map((tank) =>
    tank.id === bin!.id
      ? { ...tank, id: '', fills: tank.fills?.filter((one) => !trucksIn(one).some((truck) => known.has(truck))) }
      : tank,
  )
}

// ---- trucks of the weighbridge

export interface TruckRow {
  truck: Truck
  fresh: number
  dry: number
  /** Where this kind of it already is. */
  held?: string
}

/**
 * Worked out anew at each call from the loaded trucks, the other compartments and the working
 * copy, so a truck that is taken meanwhile shows as held at the next drawing.
 */
export function truckRows(): TruckRow[] {
  if (!fill || !bin) return []
  const { kind, date } = fill
  const known = new Set(EudrSanLuongXe.getItems().map(({ id }) => id))
  const used = usedTrucks(others(), { id: bin.id, fills: binFills() }, known)
  return EudrSanLuongXe.forFactory(bin.factory, date).map((truck) => ({
    truck,
    ...kgOfKind(truck, kind),
    held: holderOf(used, { id: truck.id, key: keyOfTruck(truck) }, kind),
  }))
}

async function readTrucks(again = false) {
  const open = fill
  if (!open || !formParts().trucks || !open.date) return
  open.busy = true
  open.problem = ''
  redraw()
  try {
    // Asked before loadForDate, because it is about the state before that read. A day that was
    // already here gets the extra load for newer trucks.
    const here = EudrSanLuongXe.hasDay(open.date)
    await EudrSanLuongXe.loadForDate(open.date)
    if (here || again) await EudrSanLuongXe.load() // trucks that came since
  } catch (error) {
    open.problem = reasonOf(error) || 'không rõ'
  }
  // Stands after the catch, so a failed read also ends the busy state and shows its problem.
  open.busy = false
  redraw()
}

// ---- a partner's vehicles

export interface ShipmentRow {
  vehicle: CompanyVehicle
  held?: string
}

/** None before the partners' deliveries are there. */
export function shipmentRows(): ShipmentRow[] {
  if (!bin?.partner) return []
  const elsewhere = shipmentsOf(others())
  // Taken from the working copy, so vehicles added but not yet saved are held too; this
  // compartment is named before any other.
  const here = new Set(binFills().flatMap(({ shipmentRefs = [] }) => shipmentRefs))
  const all = modules.EudrTollDelivery?.getCompanyVehicles(bin.partner, bin.category || 'dongchen') ?? []
  return all.map((vehicle) => ({
    vehicle,
    held: here.has(vehicle.id) ? 'ngăn này' : elsewhere.get(vehicle.id),
  }))
}

async function readShipments() {
  const open = fill
  if (!open) return
  open.busy = true
  open.problem = ''
  redraw()
  try {
    const { EudrTollDelivery } = await import('#eudr/toll/toll-delivery') // the factory's page has it for this alone
    await EudrTollDelivery.ensureLoaded()
  } catch (error) {
    open.problem = reasonOf(error) || 'không rõ'
  }
  open.busy = false
  redraw()
}

/** What the factory has not weighed yet has no weight to bring. */
export const openShipments = () => shipmentRows().filter(({ vehicle, held }) => !held && vehicle.accepted)
/**
 * Filtered through openShipments, so a tick on a vehicle that has since been taken no longer
 * counts.
 */
export const tickedShipments = () => openShipments().filter(({ vehicle }) => fill?.ticked.has(vehicle.id))

/** Typed, or as measured when the factory accepted the vehicles. */
export function tollDrc(): string {
  if (!fill) return ''
  // Only undefined means untouched. A field that somebody emptied stays empty instead of jumping
  // back to the measured value.
  if (fill.drc !== undefined) return fill.drc
  const chosen = tickedShipments().map(({ vehicle }) => vehicle)
  // One vehicle without a dry weight leaves the DRC open, as its fresh weight would pull the
  // result down: 1000 kg with 300 dry beside 1000 kg with none would read 15 instead of 30.
  if (!chosen.length || chosen.some(({ dryKg }) => !dryKg)) return ''
  const fresh = sum(chosen.map(({ freshKg }) => freshKg))
  return String(drcOf(fresh, sum(chosen.map(({ dryKg }) => dryKg)), 2)).replace('.', ',')
}

export function tollSums() {
  const chosen = tickedShipments().map(({ vehicle }) => vehicle)
  const fresh = round(sum(chosen.map(({ freshKg }) => freshKg)), 2)
  // The dry weight below follows from this DRC and not from the measured dry weights, so a typed
  // DRC changes it. When readNumber gives nothing, 0 is used.
  const drc = readNumber(tollDrc()) ?? 0
  return {
    chosen,
    fresh,
    drc,
    dry: dryRubber(fresh, drc),
    receipts: sum(chosen.map(({ receiptRefs }) => receiptRefs.length)),
    plotCodes: union(chosen.map(({ plotCodes }) => plotCodes)),
  }
}

// ---- the form

function open(state: Partial<FillForm> = {}) {
  // Must be set before formParts is called below, which reads `at` from it to tell a correction
  // from a new intake. The given state overrides the defaults.
  fill = {
    at: -1,
    date: today(),
    kind: kindsFor(bin?.category ?? '')[0]!,
    byHand: false,
    rows: [blankTruck()],
    ticked: new Set(),
    busy: false,
    problem: '',
    ...state,
  }
  const { correcting } = formParts()
  dialog = openDialog({
    id: 'fillModal',
    size: 'lg',
    title: correcting ? '✏️ Sửa Đợt Nhập Mủ' : '➕ Thêm Đợt Nhập Mủ',
    body: formViews.fillForm,
    save: {
      id: 'fillSubmitBtn',
      label: correcting ? '💾 Lưu đợt nhập' : 'Thêm vào ngăn',
      busy: 'Đang thêm…',
      run: () => fillForm.addFill(),
    },
    closed: () => {
      fill = dialog = undefined
    },
  })
  // readTrucks returns by itself when the form has no list of trucks, as for typed intakes and
  // corrections.
  if (formParts().toll) void readShipments()
  else void readTrucks()
}

const touched = () => {
  if (dialog) dialog.changed = true
  redraw()
}

function tick(id: string, on = !fill?.ticked.has(id)) {
  if (on) fill?.ticked.add(id)
  else fill?.ticked.delete(id)
}
/** All of the list, or none when all are ticked. */
function tickAll(ids: readonly string[], on = !ids.every((id) => fill?.ticked.has(id))) {
  // `on` is settled before the loop starts, so the ticks set here don't change it halfway: with 3
  // of 5 ticked all 5 end up ticked.
  for (const id of ids) tick(id, on)
  touched()
}

export const openTrucks = () => truckRows().filter(({ held }) => !held)

/** The typed trucks, checked; undefined when somebody thought better of it. */
async function typedTrucks({ rows }: FillForm, correcting: boolean) {
  const started = rows.filter((row) => !isBlank(row))
  const trucks = started.map(readTyped)
  const half = started.findIndex((_, at) => !isWhole(trucks[at]!))
  if (half >= 0)
    throw new NotSaved(
      `Dòng ${rows.indexOf(started[half]!) + 1}: mỗi xe cần đủ biển số, KL tươi và DRC. Điền nốt hoặc xoá dòng.`,
    )
  const refusal = refusalOf(trucks)
  if (refusal) throw new NotSaved(refusal)
  // Asked last, so nobody has to confirm an unusual DRC in rows that would be refused anyway. A
  // refusal throws; a "no" here gives undefined, which leaves the form open without an error.
  const doubt = doubtOf(trucks, correcting)
  if (doubt && !(await ask({ title: 'DRC khác thường', text: doubt, yes: correcting ? 'Vẫn lưu' : 'Vẫn thêm' })))
    return undefined
  // May be an empty list when all rows are blank; addFill then makes no typed intake.
  return trucks
}

export const fillForm = {
  openFillModal() {
    if (bin) open()
  },

  editFill(index: number) {
    const stored = binFills()[index]
    if (!stored || !bin) return
    if (stored.entryMode !== 'manual')
      return notify('Đợt nhập này lấy số từ phiếu cân/chuyến xe — sửa ở nguồn, hoặc xoá đợt rồi nhập lại', 'warning')
    // Without noTrace formParts would show the partner's vehicles here and no typed rows to
    // correct.
    if (stored.origin === 'toll' && !bin.noTrace)
      return notify('Bật lại ô "Đối tác CHƯA truy xuất EUDR" mới sửa được đợt nhập tay', 'warning')
    // Back to the form's decimal comma: 30.5 becomes "30,5". A missing value becomes an empty
    // field, while 0 stays "0".
    const text = (value: unknown) => (value == null ? '' : String(value).replace('.', ','))
    const rows = (stored.vehicleRefs ?? []).map(({ vehicleNo = '', freshKg, drc }) => ({
      vehicleNo,
      freshKg: text(freshKg),
      drc: text(drc),
    }))
    open({
      at: index,
      date: stored.date || today(),
      kind: stored.subtype as TollKind,
      byHand: !bin.noTrace,
      rows: rows.length ? rows : [blankTruck()],
    })
  },

  closeFillModal: () => dialog?.close(),

  /** Another day, another list. */
  onFillDateChange(date: string) {
    if (!fill) return
    fill.date = date
    // Weighbridge trucks belong to a day, so their ticks go with it; the partner's vehicles are
    // not listed by date and keep theirs.
    if (!formParts().toll) fill.ticked.clear()
    void readTrucks()
    // Needed even after readTrucks, which returns without drawing when there is no list or no
    // date.
    redraw()
  },
  onFillSubtypeChange(kind: string = fill?.kind ?? 'chen') {
    if (!fill) return
    fill.kind = kind as TollKind
    fill.ticked.clear() // a truck may be taken for one kind and free for another
    redraw()
  },

  renderFillVehicles: redraw,
  updateFillCount: redraw,
  renderTollPlots: readShipments,
  updateTollCount: redraw,
  renderManualRows: redraw,
  updateManualSummary: redraw,
  readAgain: () => readTrucks(true),

  toggleAllFillVehicles: (on?: boolean) =>
    tickAll(
      openTrucks().map(({ truck }) => truck.id),
      on,
    ),
  toggleAllTollPlots: (on?: boolean) =>
    tickAll(
      openShipments().map(({ vehicle }) => vehicle.id),
      on,
    ),
  /** A press on a row ticks it, unless it was on a control. */
  _toggleRow(row: HTMLElement, event?: Event) {
    // A checkbox already reacts to its own press; flipping it here too would undo that.
    if ((event?.target as Element | undefined)?.closest('input, a, button')) return
    const box = row.querySelector<HTMLInputElement>('input[type=checkbox]')
    if (!box || box.disabled) return
    box.checked = !box.checked
    // Setting `checked` from code fires no event, so the change is sent by hand for the handlers
    // that listen for it.
    box.dispatchEvent(new Event('change', { bubbles: true }))
  },
  onTick(box: HTMLInputElement) {
    tick(box.value, box.checked)
    touched()
  },
  onTollDrc(text: string) {
    if (fill) fill.drc = text
    redraw()
  },

  onManualEdit(index: number, field: keyof TypedTruck, value: string) {
    const row = fill?.rows[index]
    if (row) row[field] = value
    redraw()
  },
  addManualRow() {
    fill?.rows.push(blankTruck())
    touched()
  },
  delManualRow(index: number) {
    if (!fill || fill.rows.length < 2) return
    fill.rows.splice(index, 1)
    touched()
  },
  toggleCompanyManual() {
    // The typed rows stay when hidden and come back with the next switch; addFill leaves them out
    // while they are hidden.
    if (fill) fill.byHand = !fill.byHand
    redraw()
  },

  /** Puts the intake into the working copy; the form closes once it is there. */
  async addFill(): Promise<boolean> {
    const open = fill
    if (!open || !bin) return false
    if (!open.date) throw new NotSaved('Chọn ngày.')
    // For a company's own compartment both the list and the typed rows can be on, and one press
    // then adds two intakes.
    const { toll, rows: typing, trucks: listed, correcting } = formParts()
    const { date, kind, at } = open
    const made: Fill[] = []
    if (toll) {
      const { chosen, fresh, dry, drc, plotCodes } = tollSums()
      if (!chosen.length) throw new NotSaved('Chọn ít nhất một chuyến xe.')
      made.push({
        date,
        subtype: bin.category || 'dongchen',
        freshKg: fresh,
        dryKg: dry,
        drc,
        plotCodes,
        vehicleRefs: [],
        shipmentRefs: chosen.map(({ id }) => id),
        transportVehicle: [...new Set(chosen.map(({ vehicleNo }) => vehicleNo))].join(', '),
        origin: 'toll',
      })
    }
    if (listed) {
      const chosen = openTrucks().filter(({ truck }) => open.ticked.has(truck.id))
      if (chosen.length) made.push(await weighedFill(open, chosen))
    }
    if (typing) {
      const trucks = await typedTrucks(open, correcting)
      if (!trucks) return false
      if (trucks.length) {
        // The intake being corrected must not count against its own trucks. For a new one `at` is
        // −1 and nothing is left out.
        const others = binFills().filter((_, index) => index !== at)
        const { refs, fresh, dry, drc } = typedRefs(trucks, date, others)
        made.push({
          date,
          subtype: kind,
          freshKg: fresh,
          dryKg: dry,
          drc,
          plotCodes: [],
          vehicleRefs: refs,
          ...(bin.origin === 'toll' && { origin: 'toll' }),
          entryMode: 'manual',
        })
      }
    }
    if (!made.length) throw new NotSaved(listed ? 'Chọn ít nhất một xe.' : 'Nhập ít nhất một xe.')
    // Looking up lots and asking about a DRC both wait; by now the form may be closed or opened
    // anew, and this intake must not land in another compartment.
    if (!bin || fill !== open) return false // closed meanwhile
    const entries = [...bin.entries]
    // `at` is a position in binFills() and is used on the entries, so both must keep the same
    // order. The entry's other fields are kept.
    if (correcting) entries[at] = { ...entries[at]!, fill: made[0]! }
    else entries.push(...made.map((one) => ({ fill: one })))
    changeFills(entries)
    return true
  },
}

/** Its lots are looked up now: an intake without them would lose its origin. */
async function weighedFill({ date, kind }: FillForm, rows: readonly TruckRow[]): Promise<Fill> {
  // One failed lookup rejects them all, so no intake is made with part of its lots.
  const lots = await Promise.all(rows.map(({ truck }) => lotsOfTruck(truck))).catch((error: unknown) => {
    throw new NotSaved(`Chưa đọc được lô vườn nguồn của xe: ${reasonOf(error)} Thử lại sau ít giây.`)
  })
  // The DRC comes from these sums, not from an average of the trucks: 1000 kg at 30 and 3000 kg at
  // 34 give 1320 dry of 4000, so 33 and not 32.
  const { fresh, dry } = sumsOf(rows)
  return {
    date,
    subtype: kind,
    freshKg: fresh,
    dryKg: dry,
    drc: drcOf(fresh, dry, 2),
    plotCodes: union(lots),
    vehicleRefs: rows.map(({ truck }) => ({
      deliveryId: truck.id,
      vehicleNo: truck.soXe,
      tripNo: truck._tripNo ?? 1,
      doi: truck.donVi,
      ngay: truck.ngay,
    })),
  }
}
