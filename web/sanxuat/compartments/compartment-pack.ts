// From the trolleys of a storage compartment to finished lots: what people have chosen, the lots that it would make, and making
// them.
import { askOnce } from '#components/dialog'
import { redraw } from '#components/screens'
import type { Tank } from '#records/blending'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import {
  allPackLines,
  balesByTrolley,
  type PackLine,
  type PackSettings,
  usualBaleType,
} from '#sanxuat/bales/core/bales'
import { balesByGrade, type GradeBales } from '#sanxuat/compartments/core/coagulum-balance'
import {
  type CompartmentTrolley,
  compartmentTrolleys,
  packedTrolleys,
} from '#sanxuat/compartments/core/compartment-trolleys'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import type { PlannedLots } from '#sanxuat/lots/core/lot-planner'
import { mainCampaign } from '#sanxuat/lines/core/line-days'
import { getLots, productLabel } from '#sanxuat/lots/factory-lots'
import { lots } from '#sanxuat/lots/lot-book'
import { planAutoLots } from '#sanxuat/lots/lots'
import { isSlip } from '#sanxuat/core/surplus'
import { SxPerm } from '#sanxuat/perm'
import { isTaken, makeLots, type TellProgress } from '#sanxuat/bales/packing-groups'
import { baleWeightOf, balanceSettings } from '#sanxuat/bales/day-tanks'
import { thisMoment } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, serverTimestamp, type Transaction, where } from '#utils/db'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { openBalances } from './compartment-rest'
import { campaignsOfCompartment, coagulumLine } from './compartment-counts'

// ---- what is chosen

type Extra = NonNullable<PackSettings['extras']>[number]
export interface PackChoice extends PackSettings {
  /** First and last trolley by their running number; 0 for none. */
  from: number
  to: number
  wrap: string
  pal: string
  extras: Extra[]
}

/** By compartment, for the life of the page. */
const packs = new Map<string, PackChoice>()
export function packOf(key: string): PackChoice {
  let pack = packs.get(key)
  if (!pack) packs.set(key, (pack = { from: 0, to: 0, wrap: '', pal: '', extras: [] }))
  return pack
}

export function changePack(key: string, change: Partial<PackChoice>) {
  Object.assign(packOf(key), change)
  redraw()
}

export function changeExtra(key: string, at: number, change: Partial<Extra>) {
  const { extras } = packOf(key)
  changePack(key, { extras: extras.map((one, place) => (place === at ? { ...one, ...change } : one)) })
}

/** The last trolley of the range; the first one stays, or is the first that is free. */
export function pickTo(key: string, number: number) {
  const { from } = packOf(key)
  const first = freeTrolleys(key)[0]?.stt ?? number
  changePack(key, { from: Math.min(from || first, number), to: number })
}

// ---- trolleys

export interface TrolleysHere {
  all: readonly CompartmentTrolley[]
  /** Trolleys by the code of their lot. */
  packed: ReadonlyMap<string, readonly CompartmentTrolley[]>
}

/** Several cards take the same look at the lot book. */
export const packedHere = () => packedTrolleys(lots, lotCode)

export function trolleysOf(key: string, lotOf: ReadonlyMap<string, string> = packedHere()): TrolleysHere {
  const all = compartmentTrolleys(campaignsOfCompartment(key), lotOf)
  const packed = new Map<string, CompartmentTrolley[]>()
  for (const trolley of all) if (trolley.lot) packed.set(trolley.lot, [...(packed.get(trolley.lot) ?? []), trolley])
  return { all, packed }
}
const freeTrolleys = (key: string) => trolleysOf(key).all.filter(({ lot }) => !lot)

/**
 * Bales that were counted after the last trolley had gone into a lot, often those of another grade: they came out of the last
 * trolley, too. None as long as a trolley waits.
 */
export function lateBales(key: string): GradeBales[] {
  if (key.startsWith('?') || freeTrolleys(key).length) return []
  return balesByGrade(key, campaignsOfCompartment(key), getLots()).filter(isWaiting)
}
const isWaiting = ({ counted, banh }: GradeBales) => counted > banh

/** Those whose bales are packed now. */
export function chosenTrolleys(key: string): CompartmentTrolley[] {
  if (lateBales(key).length) return trolleysOf(key).all.slice(-1)
  return freeTrolleys(key).filter((trolley) => isChosen(packOf(key), trolley))
}

export const isChosen = ({ from, to }: PackChoice, { stt, lot }: CompartmentTrolley) => !lot && from <= stt && stt <= to

// ---- the plan

export interface LineHere extends PackLine {
  plan?: PlannedLots
  /** Numbers of its new lots that the book has already. */
  taken: string[]
}

/** The compartment's material source; '' when the page does not know it. */
export const sourceOfCompartment = (key: string) =>
  (modules.EudrBlending?.getById(key) as Tank | undefined)?.sourceType ?? ''

export const productOf = (campaigns: readonly LineRecord[]) => mainCampaign(campaigns)?.product ?? ''
const usualType = (campaigns: readonly LineRecord[]) =>
  mainCampaign(campaigns)?.baleTypeId || usualBaleType(balanceSettings.baleTypes)?.id || ''

const digits = (text: string | null) => (text && /^\d+$/.test(text) ? text : null)

function planned(key: string, line: PackLine, day: string | undefined): LineHere {
  const { grade, bt, banh, topUp, startNum } = line
  const source = line.src || sourceOfCompartment(key)
  if (!grade || !bt || banh <= 0) return { ...line, taken: [] }
  const plan = planAutoLots({
    soBanh: banh,
    product: grade,
    materialSource: source,
    baleTypeId: bt,
    productionLine: coagulumLine(),
    topUpMode: topUp,
    startNum: digits(startNum),
    day,
  })
  return {
    ...line,
    plan,
    taken: plan.newLots.filter(({ nm, year }) => isTaken({ grade, source }, nm, year)).map(({ nm }) => nm),
  }
}

/** One for each entry of the form, also without bales: the main one in front. */
export function linesOf(key: string): LineHere[] {
  const settings = packOf(key)
  const campaigns = campaignsOfCompartment(key)
  const bt = settings.bt || usualType(campaigns)
  const days = chosenTrolleys(key).flatMap(({ dateOut }) => dateOut || [])
  const usual = lateBales(key)[0]?.grade || productOf(campaigns)
  return allPackLines({ ...settings, bt }, usual).map((line) => planned(key, line, days.sort().at(-1)))
}

export const weightOfLines = (lines: readonly PackLine[]) =>
  lines.reduce((sum, { banh, bt }) => sum + banh * baleWeightOf(bt), 0)

/**
 * The bales against the dry rubber of their trolleys, in percent; null where a trolley's is not known. Beyond the norm somebody has
 * to look twice.
 */
export function surplusOf(trolleys: readonly CompartmentTrolley[], lines: readonly PackLine[]) {
  const expected = trolleys.reduce((sum, { dry }) => sum + dry, 0)
  const finished = weightOfLines(lines)
  const known = expected > 0 && trolleys.every(({ dry }) => dry > 0)
  return { expected, finished, percent: known ? Math.round((finished / expected - 1) * 1000) / 10 : null }
}

async function isMeant(key: string, trolleys: readonly CompartmentTrolley[], lines: readonly PackLine[]) {
  const { expected, finished, percent } = surplusOf(trolleys, lines)
  if (percent === null || Math.abs(percent) <= balanceSettings.haoHutMax) return true
  const bales = lines.reduce((sum, { banh }) => sum + banh, 0)
  const weights = `${showNumber(bales)} bành nặng ${showNumber(finished, 0)} kg, quy khô của ${trolleys.length} thùng là ${showNumber(expected, 0)} kg`
  if (!isSlip(finished, [expected])) return askOnce([weights], packOf(key))
  notify(`${weights}: thừa một chữ số?`, 'error')
  return false
}

// ---- making the lots

/** Each trolley gets a share of the bales by its dry rubber, and none goes without. */
function shares(trolleys: readonly CompartmentTrolley[], bales: number) {
  const found = balesByTrolley(
    trolleys.map(({ key, dry }) => ({ trolleyNo: key, dryKg: dry })),
    bales,
  )
  for (const empty of found.filter((one) => !one.bales)) {
    const most = found.reduce((best, one) => (one.bales > best.bales ? one : best))
    most.bales--
    empty.bales++
  }
  return found.map((one, at) => ({ trolley: trolleys[at]!, bales: one.bales }))
}

/** Numbers begin again every day: within a run "73~0213" is that of 13 February. */
function namesOf(trolleys: readonly CompartmentTrolley[]) {
  const names = new Map<string, CompartmentTrolley>()
  for (const trolley of trolleys) {
    const name = `${trolley.trolleyNo}~${trolley.date.slice(5).replace('-', '')}`
    names.set(names.has(name) ? `${name}~${trolley.stt}` : name, trolley)
  }
  return new Map([...names].map(([name, trolley]) => [trolley, name]))
}

/** Another machine may have packed a trolley a moment ago: both write its record, so that one of them sees the other. */
const checkFree =
  (trolleys: readonly CompartmentTrolley[], own: ReadonlySet<string>) => async (transaction: Transaction) => {
    const records = [...new Set(trolleys.map(({ recId }) => recId))]
    for (const id of records) {
      const record = (await transaction.get(doc(db, LINE_RECORDS, id))).data() as LineRecord | undefined
      if (!record || record.deletedAt) throw new Error('phiếu của ngăn vừa bị xóa trên máy khác.')
    }
    const { docs } = await getDocsFromServer(
      query(collection(db, FINISHED_LOTS), where('sourceLineRecordIds', 'array-contains-any', records)),
    )
    const others = docs
      .map((one) => ({ ...one.data(), id: one.id }) as FinishedLot)
      .filter(({ id, deletedAt }) => !deletedAt && !own.has(id))
    const packed = packedTrolleys(others, lotCode)
    for (const { key, recId, trolleyNo } of trolleys) {
      const lot = packed.get(key) ?? packed.get(`${recId}|${trolleyNo}`)
      if (lot) throw new Error(`thùng #${trolleyNo} vừa được xếp vào lô ${lot} trên máy khác. Xem lại dải thùng.`)
    }
    for (const id of records) transaction.update(doc(db, LINE_RECORDS, id), { updatedAt: serverTimestamp() })
  }

/** Another machine may have packed them a moment ago. */
const checkWaiting =
  (key: string, { grade, banh }: PackLine, record: string) =>
  async (transaction: Transaction) => {
    const place = doc(db, LINE_RECORDS, record)
    await transaction.get(place)
    const { docs } = await getDocsFromServer(
      query(collection(db, FINISHED_LOTS), where('blendingRefs', 'array-contains', key)),
    )
    const there = docs.map((one) => ({ ...one.data(), id: one.id }) as FinishedLot)
    const ofGrade = balesByGrade(key, campaignsOfCompartment(key), there).find(
      (one) => gradeKey(one.grade) === gradeKey(grade),
    )
    const left = ofGrade ? Math.max(0, ofGrade.counted - ofGrade.banh) : 0
    if (banh > left) throw new Error(`${productLabel(grade)} chỉ còn ${left} bành chưa xếp lô. Xem lại số bành.`)
    transaction.update(place, { updatedAt: serverTimestamp() })
  }

/** One grade after the other takes the next trolleys; where one fails, its bales and trolleys stay as they are. */
export async function packIntoLots(key: string, tell?: TellProgress): Promise<void> {
  if (!SxPerm.guard('donggoi', 'create')) return
  const state = packOf(key)
  const late = lateBales(key).length > 0
  const chosen = chosenTrolleys(key)
  const lines = linesOf(key)
  const wanted = lines.filter(({ banh }) => banh > 0)
  const bales = wanted.reduce((sum, { banh }) => sum + banh, 0)
  if (!chosen.length) return notify('Chọn dải thùng cần đóng lô trước.', 'warning')
  if (!bales) return notify('Nhập số bành trước.', 'warning')
  if (wanted.some(({ plan }) => !plan?.cap)) return notify('Còn dòng thiếu Hạng hoặc Loại bành.', 'warning')
  if (bales < chosen.length)
    return notify(`${chosen.length} thùng mà chỉ có ${bales} bành: xem lại dải thùng.`, 'warning')
  if (!late && !(await isMeant(key, chosen, wanted))) return

  const left = shares(chosen, bales)
  const names = namesOf(chosen)
  const own = new Set<string>()
  const told: string[] = []
  const extras = [...state.extras]
  const packedAt = thisMoment().toISOString()
  for (const line of wanted) {
    const run: typeof left = []
    for (let need = line.banh; need > 0;) {
      const next = left[0]!
      const taken = Math.min(need, next.bales)
      run.push({ trolley: next.trolley, bales: taken })
      next.bales -= taken
      need -= taken
      if (!next.bales) left.shift()
    }
    const named = <Value>(value: (trolley: CompartmentTrolley) => Value) =>
      Object.fromEntries(run.map(({ trolley }) => [names.get(trolley)!, value(trolley)]))
    const made = await makeLots(
      {
        soBanh: line.banh,
        product: line.grade,
        materialSource: line.src || sourceOfCompartment(key),
        baleTypeId: line.bt,
        productionLine: coagulumLine(),
        topUpMode: line.topUp,
        startNum: digits(line.startNum),
        wrapTypeId: state.wrap,
        palletTypeId: state.pal,
        trolleys: run.map(({ trolley, bales: count }) => ({ trolleyNo: names.get(trolley)!, bales: count })),
        sourceLineRecordIds: [...new Set(run.map(({ trolley }) => trolley.recId))],
        recordOfTrolley: named(({ recId }) => recId),
        dayOfTrolley: named(({ dateOut }) => dateOut),
        numberedOn: named(({ date }) => date),
        ...(!key.startsWith('?') && { compartment: key }),
        packedAt,
        tell: (step) => tell?.(own.size ? `Đã tạo ${own.size} lô. ${step}` : step),
        check: late
          ? checkWaiting(key, line, chosen[0]!.recId)
          : checkFree(
              run.map(({ trolley }) => trolley),
              own,
            ),
      },
      told,
    )
    if (!made) break
    for (const { id } of made) own.add(id)
    if (line.phu) state.extras = state.extras.filter((extra) => extra !== extras[lines.indexOf(line) - 1])
    else Object.assign(state, { banh: '', startNum: null })
  }
  if (!linesOf(key).some(({ banh }) => banh > 0)) changePack(key, { from: 0, to: 0 })
  void openBalances()
}
