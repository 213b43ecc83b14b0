// Storage lots of the centrifuge stand among the finished lots of traceability, too: copied after every change of the lot or
// of the books that its latex came from, whoever made it and whatever he may write there.
import { isDeepStrictEqual } from 'node:util'
import { isSlip } from '#sanxuat/core/surplus'
import { readerFor } from '#backend/rules/reader'
import { readAll, type Documents, readOne } from '#backend/eudr/trace/records'
import { latexDeclared, lotSettled } from '#eudr/settled'
import { type FinishedLot, FINISHED_LOTS } from '#records/finished-lots'
import { FAC, STORAGE_LOTS, type StorageLot, WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { truckTotals } from '#sanxuat/lytam/core/masses'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { mixedInto } from '#sanxuat/lytam/mixed'
import { daysOfOrigin, mirrorId, mirrorOf, type Origin, originOf, REST_DAYS } from '#sanxuat/lytam/origin'
import { addDays } from '#utils/dates'
import { withoutSettled } from '#utils/documents/settled'
import { round, showNumber } from '#utils/numbers'
import { isDocumentId } from '#utils/text'
import { gathered, onWrite } from '#backend/jobs/index'

/** A storage lot and where its latex came from, by the workbook; null where there is no such lot. */
function originIn(documents: Documents, id: string) {
  const lot = readOne(documents, STORAGE_LOTS, id)
  if (!lot) return null
  const bookOf = (day: string): [string, WorkbookDay | null] => [
    day,
    readOne(documents, WORKBOOK_DAYS, `${FAC}_${day}`) ?? null,
  ]
  const days = Object.fromEntries(daysOfOrigin(lot).map(bookOf))
  return { lot, days, ...originOf(lot, days) }
}

/** Has the lot a digit too many, beside what was pumped into it and what came on trucks on its days? In words. */
function unexplained({ lot, days }: NonNullable<ReturnType<typeof originIn>>, known = 0): string {
  const { nhap, dieuChinh } = tonLo(lot)
  const kg = round(nhap + dieuChinh)
  const came = truckTotals(Object.values(days).flatMap((day) => Object.values(day?.xe ?? {}))).kg
  if (kg <= known || !(isSlip(kg, [nhap]) || isSlip(kg, [came]))) return ''
  return `Lô ${lot.code}: ${showNumber(kg)} kg latex, mà xe chở đến ${showNumber(came, 0)} kg, nạp ${showNumber(nhap, 0)} kg: thừa một chữ số? Nếu đúng thì nhờ quản trị nhà máy.`
}

/** The gardens and trucks of latex that has left in part, with those that have joined since. */
function joined(now: Partial<FinishedLot>, before: FinishedLot): Partial<FinishedLot> {
  const plotCodes = [...new Set([...(before.declaredSource?.plotCodes ?? []), ...(now.plotCodes ?? [])])].sort()
  const own = new Set(now.vehicleRefs?.map(({ deliveryId }) => deliveryId))
  const earlier = (before.vehicleRefs ?? []).filter(({ deliveryId }) => !own.has(deliveryId))
  return { plotCodes, declaredSource: { plotCodes }, vehicleRefs: [...earlier, ...(now.vehicleRefs ?? [])] }
}

const lotsOfFactory = (documents: Documents) => readAll(documents, STORAGE_LOTS, { where: [['factory', '==', FAC]] })

/** Latex that was pumped in from other tanks brings their gardens and trucks along, as their copies tell them. */
function withMixed(documents: Documents, lot: StorageLot, own: Origin, lots: () => StorageLot[]): Origin {
  if (!Object.values(lot.xuLy ?? {}).some(({ kgThayDoi }) => (kgThayDoi ?? 0) > 0)) return own
  const from = new Set(mixedInto(lot, lots()).flatMap((mixed) => mixed.from.map(({ id }) => id)))
  const copies = [...from].map((id) => readOne(documents, FINISHED_LOTS, mirrorId(id)))
  const known = new Set(own.vehicleRefs.map(({ deliveryId }) => deliveryId))
  const trucks = copies.flatMap((copy) => copy?.vehicleRefs ?? []).filter(({ deliveryId }) => !known.has(deliveryId))
  return {
    ...own,
    plotCodes: [...new Set([...own.plotCodes, ...copies.flatMap((copy) => copy?.plotCodes ?? [])])].sort(),
    vehicleRefs: [...own.vehicleRefs, ...new Map(trucks.map((truck) => [truck.deliveryId, truck])).values()],
    strangers: own.strangers + copies.filter((copy) => !copy || copy.tracing?.outside).length,
  }
}

/**
 * Answers why there is no new copy, or ''. `anyway`: an administrator of the factory answers for latex that the books do not
 * explain. `lots`: those of the factory, for who copies many.
 */
export function copyLot(
  documents: Documents,
  id: string,
  anyway = false,
  lots = () => lotsOfFactory(documents),
): string {
  const { earlier } = readerFor(documents)
  const known = isDocumentId(id) ? originIn(documents, id) : null
  if (!known) return 'Không tìm thấy lô.'
  const copy = mirrorId(id)
  const before = readOne(documents, FINISHED_LOTS, copy)
  const loi = anyway ? '' : unexplained(known, before?.totalKg)
  if (loi) {
    if (known.lot.eudr?.loi !== loi) documents.update(`${STORAGE_LOTS}/${id}`, { eudr: { ...known.lot.eudr, loi } })
    return loi
  }
  const luc = new Date().toISOString()
  const origin = withMixed(documents, known.lot, known, lots)
  const mirror = mirrorOf(known.lot, origin, luc)
  // What has left whole was declared as it was: a later correction of the workbook stays in the workbook.
  const settled = before ? lotSettled(before, earlier) : undefined
  const isDeclared = !settled && !!before && !!latexDeclared(before, earlier)
  const change = withoutSettled(isDeclared ? { ...mirror, ...joined(mirror, before) } : mirror, before ?? {}, settled)
  if (!isDeepStrictEqual({ ...before, ...change, dongBoLuc: '' }, { ...before, dongBoLuc: '' })) {
    const { id: _id, ...stored } = before ?? { id: copy }
    documents.set(`${FINISHED_LOTS}/${copy}`, { ...stored, ...change })
  } else if (!known.lot.eudr?.loi) return ''
  const { plotCodes, xeThieuLo } = origin
  documents.update(`${STORAGE_LOTS}/${id}`, { eudr: { id: copy, luc, soLoVuon: plotCodes.length, xeThieuLo } })
  return ''
}

const copyAll = gathered(({ documents }, ids) => {
  if (!ids.length) return // trucks whose latex has not been centrifuged yet
  // What was pumped on from these lots is in others: those go by their copies, and come last.
  const lots = lotsOfFactory(documents)
  const mixed = lots
    .filter(({ status }) => status !== 'het')
    .map((lot) => ({ id: lot.id, last: mixedInto(lot, []).at(-1)?.ngay ?? '' }))
    .filter(({ last }) => last)
    .sort((a, b) => (a.last < b.last ? -1 : 1))
    .map(({ id }) => id)
  for (const id of [...ids.filter((one) => !mixed.includes(one)), ...mixed]) copyLot(documents, id, false, () => lots)
})

/** What the copy itself, or the count of containers, leaves in the lot is no news. */
const told = (lot: object | null) => {
  const {
    eudr: _copy,
    packed: _left,
    capNhatLuc: _at,
    kn: _tests,
    tested: _held,
    lowered: _slips,
    ...rest
  } = (lot ?? {}) as Partial<StorageLot>
  return rest
}
onWrite(STORAGE_LOTS, ({ backend, id, before, after }) =>
  !after || isDeepStrictEqual(told(before), told(after)) ? undefined : copyAll(backend, [id]),
)

/** Latex is in the lots of the day on which it arrived, and of the days until it was centrifuged. */
onWrite(WORKBOOK_DAYS, ({ backend, id, before, after }) => {
  const [was, is] = [before, after]
  if (isDeepStrictEqual([was?.xe ?? {}, was?.ho ?? {}], [is?.xe ?? {}, is?.ho ?? {}])) return undefined
  const days = Array.from({ length: REST_DAYS + 1 }, (_, after) => addDays(id.slice(-10), after))
  const rows = days.flatMap((day) =>
    Object.values(readOne(backend.documents, WORKBOOK_DAYS, `${FAC}_${day}`)?.tc ?? {}),
  )
  return copyAll(
    backend,
    rows.flatMap(({ loId }) => loId || []),
  )
})
