// Lots that may be delivered: those that have passed, with what they weigh.
import { sameFactory } from '#records/factories'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { LabSample, LatexSample, SvrSample } from '#records/laboratory-samples'
import { EXPORT_SLIPS, type ExportSlip, type SlipRow, STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { type Instruction, INSTRUCTIONS } from '#records/orders'
import type { ShippingOrder } from '#records/quality-shipping'
import { latexLots, latexVerdict } from '#chatluong/sheets/core/latex'
import { lotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { reportLots } from '#chatluong/reports/report-lots'
import { latexSampleOf, latexSamples, samples } from '#chatluong/samples/samples'
import { testsLatex } from '#chatluong/sheets/sheets'
import { getLatexSpecs } from '#chatluong/verdicts/standards'
import { lotStatus } from '#chatluong/verdicts/verdict'
import { lotOfSample } from '#sanxuat/lots/core/known-by'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { lotRange, numbersOf } from '#sanxuat/lots/core/lot-ranges'
import { collection, db, doc, getDoc } from '#utils/db'
import { addMonths, daysBetween, today } from '#utils/dates'
import { round, showNumber, sum } from '#utils/numbers'
import { codeKey, spellings } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { weightOf } from './core/lot-weight'
import { orders } from './shipping-store'
import { resultsLoaded } from './shipping-summary'

export interface ShippableLot {
  id: string
  name: string
  nm: string
  day: string
  /** Tonnes; 0 when the factory's lot is not found. */
  weight: number
  /** Of latex: tonnes that its tank got, of which other deliveries may have taken some. */
  inTank?: number
  /** Tonnes of it that lie in the containers of this delivery, and its id in the factory's book. */
  loaded?: number
  bookId?: string
  /** Number of another order that has the lot already. */
  taken?: string
  /** Of the order that is edited, as it is stored. */
  own?: boolean
  /** It keeps its grade, but the statistics of its results warn. */
  warned?: boolean
}

/** A lot waits this long at most. */
const MONTHS_BACK = 12

/** What traceability knows of a delivery: kilograms of the factory's lots in its containers, and whose it is. */
export interface Delivery {
  loaded: ReadonlyMap<string, number>
  buyerName?: string
  orderCode?: string
}
export async function deliveryOf(orderNo: string, customer: string): Promise<Delivery> {
  const loaded = new Map<string, number>()
  const number = orderNo.trim()
  if (!number) return { loaded }
  const named = await readMany<Instruction>(collection(db, INSTRUCTIONS), [['diCode', 'in', spellings(number)]])
  const live = named.filter(({ data }) => data.status !== 'cancelled')
  // Partners have numbers of their own.
  const own = live.filter(({ data }) => !data.tollPartnerId)
  const meant = (own.length ? own : live).filter(
    ({ data }, _, all) => all.length === 1 || codeKey(data.buyerName) === codeKey(customer),
  )
  for (const { id } of meant)
    for (const { data } of await readMany<Container>(collection(db, CONTAINERS), [['diId', '==', id]]))
      for (const { lotId, weight = 0 } of data.lotEntries ?? []) loaded.set(lotId, (loaded.get(lotId) ?? 0) + weight)
  const { buyerName, orderCode } = meant[0]?.data ?? {}
  return { loaded, buyerName, orderCode }
}

/** Lots that lie in the containers, but are not among those that may be delivered: their numbers. */
export async function notShippable(loaded: ReadonlyMap<string, number>, lots: readonly ShippableLot[]) {
  const known = new Set(lots.map(({ bookId }) => bookId))
  const others = [...loaded.keys()].filter((id) => !known.has(id))
  const stored = await Promise.all(others.map((id) => getDoc(doc(db, FINISHED_LOTS, id))))
  return stored.map((one, at) => String((one.data() as FinishedLot | undefined)?.code ?? others[at]))
}

/** What is known of the factory's lots that were made since a day: their tonnes, and those in the containers. */
async function packed(from: string, loaded: ReadonlyMap<string, number>) {
  const found = new Map<string, FinishedLot[]>()
  for (const { id, data: lot } of await readMany<FinishedLot>(collection(db, FINISHED_LOTS), [
    ['productionDate', '>=', from],
  ])) {
    const data = { ...lot, id }
    for (const number of numbersOf(data)) found.set(number, [...(found.get(number) ?? []), data])
  }
  const sampled = new Map<string, SvrSample[]>()
  for (const one of samples) {
    const same = sampled.get(one.batchNM ?? '')
    if (same) same.push(one)
    else sampled.set(one.batchNM ?? '', [one])
  }
  return (sample: SvrSample) => {
    const { batchNM = '' } = sample
    const lot = lotOfSample(sample, found.get(batchNM) ?? [], sampled.get(batchNM) ?? [])
    const weight = weightOf(sample, lot)
    const kg = lot && loaded.get(lot.id)
    return {
      weight,
      ...(kg && { bookId: lot.id, loaded: Math.min(round(kg / lotRange(lot).count / 1000, 3), weight) }),
    }
  }
}

/** `stored`: the order that is edited. Its lots come first, however old they are. */
export async function shippableLots(
  { productType, grade, factory }: Pick<ShippingOrder, 'productType' | 'grade' | 'factory'>,
  stored?: ShippingOrder,
  loaded: ReadonlyMap<string, number> = new Map(),
): Promise<ShippableLot[]> {
  const latex = productType === 'Latex'
  await Promise.all([resultsLoaded(latex), orders.load()]) // which lots colleagues have promised by now
  const own = new Set(stored?.selectedLots)
  const taken = new Map(
    orders.rows
      .filter(({ id }) => id !== stored?.id)
      .flatMap(({ selectedLots, orderNo }) => selectedLots.map((lot) => [lot, orderNo] as const)),
  )
  const from = addMonths(today(), -MONTHS_BACK)
  const dayOf = ({ sampleDate, prepDate }: LabSample) => sampleDate || prepDate || ''
  const fits = (one: LabSample, id: string) =>
    !one.deletedAt && one.grade === grade && (dayOf(one) >= from || own.has(id))
  const shown = (one: Omit<SvrSample, 'type'>, id: string, weight: number): ShippableLot => ({
    id,
    name: latex ? id : lotNumber(id),
    nm: `${one.batchNM ?? ''}${one.materialSuffix ?? ''}`,
    day: dayOf(one),
    weight,
    taken: taken.get(id),
    own: own.has(id),
  })
  const found = latex ? await passedLatex() : await passedRubber()
  return found.sort(
    (a, b) =>
      Number(b.own) - Number(a.own) ||
      Number(!!b.loaded) - Number(!!a.loaded) ||
      (a.day < b.day ? 1 : a.day > b.day ? -1 : a.name.localeCompare(b.name, 'vi', { numeric: true })),
  )

  async function passedLatex() {
    const results = latexLots(testsLatex)
    const tanks = await readMany<StorageLot>(collection(db, STORAGE_LOTS), [['ngayBatDau', '>=', from]])
    const got = new Map(tanks.map(({ id, data }) => [id, tonLo(data)]))
    const inTank = ({ lyTamLoId = '' }: LatexSample) => {
      const { nhap = 0, dieuChinh = 0 } = got.get(lyTamLoId) ?? {}
      return { inTank: round((nhap + dieuChinh) / 1000, 2) }
    }
    return latexSamples.flatMap((one) => {
      const id = String(one.batchPKN ?? '')
      const lot = fits(one, id) && one.status !== 'testing' && results.get(id) // what is still to come may fail it
      return lot && latexVerdict(lot, getLatexSpecs(grade)) === 'passed'
        ? [{ ...shown(one, id, 0), ...inTank(one) }]
        : []
    })
  }
  async function passedRubber() {
    const wanted = samples.filter((one) => fits(one, lotKey(one)) && (!factory || sameFactory(one.factory, factory)))
    const verdicts = new Map(reportLots(wanted).map((lot) => [lot.key, lotStatus(lot)]))
    const passed = (one: SvrSample) => ['A', 'B'].includes(verdicts.get(lotKey(one)) ?? '')
    const days = wanted.map(({ sampleDate = '' }) => sampleDate).sort()
    const tonnes = await packed(days[0] ?? from, loaded)
    return wanted.filter(passed).map((one) => ({
      ...shown(one, lotKey(one), 0),
      ...tonnes(one),
      ...(verdicts.get(lotKey(one)) === 'B' && { warned: true }),
    }))
  }
}

/** Numbers of deliveries begin again each year. In days. */
const DELIVERED_WITHIN = 183
/** Trucks are weighed again on their way. */
const REWEIGHED_FACTOR = 1.05

/** What the factory's export slips of a delivery of latex took beside what its certificates say: of other tanks, or more. */
async function shippedOtherwise(order: ShippingOrder): Promise<string[]> {
  await resultsLoaded(true)
  const isNear = (day: string) => Math.abs(daysBetween(day, order.orderDate)) <= DELIVERED_WITHIN
  // A delivery may have a certificate for each of its tanks.
  const beside = orders.rows.filter(
    (one) => one.id !== order.id && codeKey(one.orderNo) === codeKey(order.orderNo) && isNear(one.orderDate),
  )
  const all = [order, ...beside]
  const named = all
    .flatMap(({ certifiedLots, selectedLots }) => (certifiedLots?.length ? certifiedLots : selectedLots))
    .flatMap((lot) => latexSampleOf(lot) ?? [])
  // Under a name of its own the laboratory may mean any tank.
  if (!named.length || !named.every(({ lyTamLoId, batchNM = '' }) => lyTamLoId || /^\d+\.\d+$/.test(batchNM))) return []
  const isNamed = ({ loId, code }: SlipRow) =>
    named.some((one) => (one.lyTamLoId ? one.lyTamLoId === loId : codeKey(one.batchNM) === codeKey(code)))
  const slips = await readMany<ExportSlip>(collection(db, EXPORT_SLIPS), [['chiThi', 'in', spellings(order.orderNo)]])
  const rows = slips.flatMap(({ data }) => (isNear(data.ngay) ? (data.rows ?? []) : []))
  const tonnesOf = (some: readonly SlipRow[]) => sum(some.map(({ kg }) => kg)) / 1000
  const others = rows.filter((row) => !isNamed(row))
  const said = sum(all.map(({ certifiedQuantity, quantity }) => certifiedQuantity ?? quantity))
  const left = tonnesOf(rows.filter(isNamed))
  return [
    ...[...new Set(others.map(({ code }) => code ?? ''))].map((code) => {
      const tonnes = showNumber(tonnesOf(others.filter((row) => (row.code ?? '') === code)))
      return `Phiếu xuất của chỉ thị này lấy ${tonnes} tấn ở lô ${code}, không có trong các lô đã chọn ở đây.`
    }),
    ...(left > said * REWEIGHED_FACTOR
      ? [`Phiếu xuất của chỉ thị này đã lấy ${showNumber(left)} tấn, ở đây ghi ${showNumber(said)} tấn.`]
      : []),
  ]
}

/**
 * What the containers of a delivery hold beside what its order says: lots are exchanged after they were ticked here, and the
 * paper would name others. Nothing while they are still being packed.
 */
export async function packedOtherwise(order: ShippingOrder): Promise<string[]> {
  if (order.productType === 'Latex') return shippedOtherwise(order)
  const { loaded } = await deliveryOf(order.orderNo, order.customer)
  if (!loaded.size) return []
  const { certifiedLots, selectedLots, lotTons } = order
  const named = certifiedLots?.length ? certifiedLots : selectedLots
  const lots = await shippableLots({ ...order, factory: '' }, { ...order, selectedLots: named }, loaded)
  const more = lots.filter((lot) => {
    const said = lotTons?.[selectedLots.indexOf(lot.id)] ?? lot.weight
    return lot.loaded && (!lot.own || lot.loaded > said + 0.05)
  })
  const unfit = await notShippable(loaded, lots)
  if (!more.length && !unfit.length) return []
  const called = ({ name, nm }: ShippableLot) => `${name} (lô NM ${nm})`
  const holds = [
    ...more.map((lot) => `${showNumber(lot.loaded!)} tấn lô ${called(lot)}`),
    ...unfit.map((code) => `lô NM ${code} chưa đạt hoặc khác hạng`),
  ]
  const missing = lots.flatMap((lot) => (lot.own && !lot.loaded ? `không có lô ${called(lot)}` : []))
  return [`Container của chỉ thị này nay có ${[...holds, ...missing].join(', ')}.`]
}
