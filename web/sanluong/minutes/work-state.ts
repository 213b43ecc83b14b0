// Lots and minutes of farm work as this page holds them, and what its list shows.
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import type { Declaration } from '#records/declaration'
import type { WorkKind, WorkMinutes } from '#records/field-minutes'
import { COL } from '#records/garden'
import { LOT_VISIT_FIELDS, GARDEN_VISITS } from '#records/lot-visits'
import { FORMER_PLACES, type FormerPlaces, LATE_DAYS, type Lot } from '#records/lots'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { goneLots } from '#sanluong/lots/core/gone-lots'
import { formerPlaces } from '#sanluong/lots/core/place-on'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { completeRecord } from '#utils/documents/complete'
import { addDays, dayOf, thisMonth, today } from '#utils/dates'
import { collection, doc, getDocFromServer } from '#utils/db'
import { hasKeptReading, lastRead, HALF_DAY } from '#utils/lists/last-read'
import { keepPresent } from '#utils/page/present'
import { mapInSlices } from '#utils/page/slices'
import { byText, compareText } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { joinWaiting, visitEntry } from '#sanluong/visits/visit-entry'
import { hostPage, pointName } from './host'

export interface WorkLot {
  loCode: string
  loKey: string
  ten_lo: string
  dienTich: number
  namTrong: string
  giong: string
  loaiVuon: string
  idphongban: string
  idbophan: string
  /** Of the codes that it had before a correction: older minutes have these. */
  formerKeys?: readonly string[]
  /** Only minutes know it. */
  gone?: true
  /** The last day on which this team had it; none: it has it now. */
  den?: string
  /** It has left the catalogue on that day: felled lots do. */
  left?: true
}

export const workData = {
  lots: [] as WorkLot[],
  minutes: [] as WorkMinutes[],
  loaded: false,
  loading: false,
  /** Why the minutes could not be read; and whether the lots are missing. */
  problem: undefined as string | undefined,
  noLots: false,
  /** ms; the device's last reading of that time, for the server did not answer. */
  asOf: undefined as number | undefined,
}
export const workFilter = { kind: 'benh' as WorkKind, month: thisMonth(), team: '', text: '' }
keepPresent(workFilter, 'month', thisMonth, { read: redraw })

const lotOf = ({ id, ...lot }: Lot & { id: string }): WorkLot => {
  const loCode = String(lot.idvc_danhmuc_lo || id)
  return {
    loCode,
    loKey: lotKeyOf(loCode),
    formerKeys: lot.maCu?.map(lotKeyOf),
    ten_lo: lot.ten_lo ?? '',
    dienTich: Number(lot.dienTich) || 0,
    namTrong: String(lot.namTrong ?? ''),
    giong: lot.giong ?? '',
    loaiVuon: lot.loaiVuon ?? '',
    idphongban: lot.idphongban ?? '',
    idbophan: lot.idbophan ?? '',
  }
}

type Former = FormerPlaces & { id: string }
/**
 * In January people accept December's work of lots that have gone to another team since, which stand with both, and of those
 * that were felled.
 */
function withFormer(lots: readonly Lot[], former: readonly Former[]) {
  const placesOf = new Map(former.map(({ id, noi }) => [id, noi]))
  const first = addDays(today(), -LATE_DAYS)
  const gone = goneLots(lots as (Lot & { id: string })[], former).flatMap((lot): WorkLot[] => {
    const { den = '' } = placesOf.get(lot.id)?.at(-1) ?? {}
    // Deleted on its first day it was never a lot, but a slip of the hand.
    return den >= first && den > dayOf(lot.createdAt) ? [{ ...lotOf(lot), den, left: true }] : []
  })
  const here = lots.flatMap((lot: Lot & { id?: string }) => {
    const now = lotOf({ ...lot, id: lot.id ?? '' })
    const places = formerPlaces({ ...lot, idvc_danhmuc_lo: now.loCode }, (id) => placesOf.get(id)).filter(
      ({ idphongban, den }) => idphongban && idphongban !== now.idphongban && den >= first,
    )
    const latest = new Map(places.sort(byText(({ den }) => den)).map((place) => [place.idphongban, place]))
    return [now, ...Array.from(latest.values(), (place) => ({ ...now, ...place }))]
  })
  return [...here, ...gone]
}

const wholeOf = (one: WorkMinutes): WorkMinutes => {
  const whole = completeRecord<WorkMinutes>(LOT_VISIT_FIELDS as Declaration, one)
  return { ...whole, loKey: whole.loKey || lotKeyOf(whole.loCode) }
}

async function readMinutes() {
  try {
    const [found, places] = await Promise.all([
      readMany<Omit<WorkMinutes, 'id'>>(collection(hostPage.db, GARDEN_VISITS), [['loai', '==', 'nongvu']]),
      readMany<FormerPlaces>(collection(hostPage.db, FORMER_PLACES)),
    ])
    const minutes = await mapInSlices(found, ({ id, data }) => ({ ...data, id }) as WorkMinutes)
    return { minutes, former: places.map(({ id, data }): Former => ({ ...data, id })), problem: '' }
  } catch (error) {
    console.warn('[nông vụ] biên bản:', error)
    const refused = (error as { code?: string }).code === 'permission-denied'
    return { minutes: undefined, problem: reasonOf(error), refused }
  }
}

export async function loadWorkMinutes() {
  Object.assign(workData, { loading: true, problem: undefined })
  redraw()
  // The catalogue has a copy of its own on the device.
  const catalog = CatalogCache.list<Lot>(hostPage.db, COL.lo).catch((error: unknown) => {
    console.warn('[nông vụ] danh mục lô:', error)
    return undefined
  })
  const waiting = (await visitEntry.waiting()).filter((one) => one.loai === 'nongvu') as WorkMinutes[]
  let places: readonly Former[] = []
  await lastRead('giamsatnv', readMinutes, async ({ minutes, former = [], problem }, asOf) => {
    places = former
    if (minutes) {
      workData.minutes = await mapInSlices(joinWaiting(minutes, waiting), wholeOf)
      workData.loaded = true
    }
    Object.assign(workData, { asOf, problem: problem || undefined })
    redraw()
  })
  const lots = await catalog
  workData.noLots = !lots && !workData.lots.length
  if (lots) workData.lots = withFormer(lots, places)
  workData.loading = false
  redraw()
}

/** As the server has them now, without a network as this page does; undefined where somebody has deleted them meanwhile. */
export async function asStored(known: WorkMinutes): Promise<WorkMinutes | undefined> {
  const { id } = known
  if ((await visitEntry.waiting()).some((one) => one.id === id)) return known
  const found = await getDocFromServer(doc(hostPage.db, GARDEN_VISITS, id)).catch((error: unknown) =>
    console.warn('[nông vụ]', error),
  )
  if (!found) return known
  const now = found.exists() ? wholeOf({ ...(found.data() as WorkMinutes), id }) : undefined
  workData.minutes = workData.minutes.flatMap((one) => (one.id === id ? (now ?? []) : one))
  redraw()
  return now
}

/** For a day without a network, where nobody has opened the tab. */
export const prepare = async () => workData.loaded || (await hasKeptReading('giamsatnv', HALF_DAY)) || loadWorkMinutes()

export const shownMonth = () => workFilter.month || thisMonth()
export const countOfKind = (kind: WorkKind) =>
  workData.minutes.filter(({ loaiNV, ngay }) => loaiNV === kind && ngay.startsWith(shownMonth())).length

export function listedWork(): WorkMinutes[] {
  const text = workFilter.text.trim().toUpperCase()
  return workData.minutes
    .filter(
      ({ loaiNV, ngay, idphongban, loCode, tenLo, createdByName, thanhVien }) =>
        loaiNV === workFilter.kind &&
        ngay.startsWith(workFilter.month) &&
        (!workFilter.team || idphongban === workFilter.team) &&
        (!text || [loCode, tenLo, createdByName, thanhVien].join(' ').toUpperCase().includes(text)),
    )
    .sort(
      (a, b) =>
        compareText(a.doi, b.doi) ||
        compareText(pointName(a.idbophan), pointName(b.idbophan)) ||
        compareText(a.loCode, b.loCode) ||
        compareText(a.ngay, b.ngay),
    )
}

/** Each lot once, however many minutes it has. */
export const distinctLots = (minutes: readonly WorkMinutes[]) => [
  ...new Map(minutes.map((one) => [one.loKey, one])).values(),
]
export const workedArea = (minutes: readonly WorkMinutes[]) =>
  distinctLots(minutes).reduce((sum, { dtLo }) => sum + (Number(dtLo) || 0), 0)
