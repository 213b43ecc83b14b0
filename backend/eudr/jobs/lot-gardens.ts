// A lot declares the gardens of its tanks, whatever a page has sent, and is theirs to whom the rubber belongs. When trucks are moved
// between tanks it follows them until it leaves. What it declares too much, people take out: the tanks may not know of it. Only of
// latex that was all bought it is sure that none of these gardens gave it.
import { isDeepStrictEqual } from 'node:util'
import { strangersIn, tanksOf } from '#backend/eudr/rules/lot-gardens'
import { readerFor } from '#backend/rules/reader'
import { type Documents, readOne } from '#backend/eudr/trace/records'
import { union } from '#eudr/blending/core/tanks'
import { EudrCompliance } from '#eudr/compliance'
import { lotSettled } from '#eudr/settled'
import { BLENDING, type BlendingTank } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { lotPlots } from '#sanxuat/lots/core/finished-lots'
import { gathered, onChange, onWrite } from '#backend/jobs/index'

/** A compartment goes on taking in rubber after its lots were made. Some are made on the day of its first rubber. */
function gardensIn({ materialType, plotCodes = [], fills = [] }: BlendingTank, { productionDate = '' }: FinishedLot) {
  if (materialType !== 'coagulum') return plotCodes
  const early = fills.filter(({ date }) => date < productionDate)
  return union(
    (early.length ? early : fills.filter(({ date }) => date === productionDate)).map((fill) => fill.plotCodes),
  )
}

const tanksNow = (documents: Documents, lot: FinishedLot) =>
  tanksOf(lot).flatMap((tank) => readOne(documents, BLENDING, tank) ?? [])

/** What the lot has to say otherwise: none of its gardens are others than those that it `had`, or that its tanks have. */
function toldBy(tanks: readonly BlendingTank[], documents: Documents, lot: FinishedLot, had: readonly string[]) {
  const isBought =
    tanks.length === tanksOf(lot).length &&
    !lot.topUps?.length &&
    tanks.every((tank) => strangersIn(tank, (place) => documents.get(place)).areAll)
  const known = union([had, ...tanks.map(({ plotCodes }) => plotCodes)])
  const said = lotPlots(lot).filter((code) => known.includes(code))
  const plotCodes = isBought ? [] : union([said, ...tanks.map((tank) => gardensIn(tank, lot))])
  const claim = EudrCompliance.deriveCoc(tanks.map(({ coc }) => coc))
  const isClaimed = !lot.coc || (!!claim && (lot.coc === 'CS' || claim === 'PEFC'))
  const same = (one: readonly string[]) => isDeepStrictEqual(new Set(one), new Set(plotCodes))
  return {
    ...(!same(lot.declaredSource?.plotCodes ?? []) && { declaredSource: { ...lot.declaredSource, plotCodes } }),
    ...(lot.plotCodes && !same(lot.plotCodes) && { plotCodes }),
    ...(!isClaimed && { coc: claim }),
  }
}

const origin = (lot: FinishedLot) => {
  const { declaredSource, plotCodes, coc, productionDate, tollPartnerId } = lot
  return [tanksOf(lot), declaredSource, plotCodes, coc, productionDate, tollPartnerId]
}
/** Tanks of the same commit have been put right by then: else the lot would take over what a page has sent of them. */
const tellNew = gathered<{ id: string; had: string[] }>(({ documents }, changed) => {
  for (const { id, had } of changed) {
    const is = readOne(documents, FINISHED_LOTS, id)
    const tanks = is ? tanksNow(documents, is) : []
    if (!is || !tanks.length) continue
    // What the factory makes of the rubber of several is the company's.
    const owners = new Set(tanks.map(({ tollPartnerId = '' }) => tollPartnerId))
    const tollPartnerId = owners.size === 1 ? [...owners][0]! : ''
    const isOthers = tollPartnerId !== (is.tollPartnerId ?? '')
    const change = {
      ...toldBy(tanks, documents, is, had),
      ...(isOthers && { tollPartnerId, origin: tollPartnerId ? ('toll' as const) : ('company' as const) }),
    }
    if (Object.keys(change).length) documents.update(`${FINISHED_LOTS}/${id}`, change)
  }
})
onWrite(FINISHED_LOTS, ({ backend, id, before, after, judged }) =>
  judged && after && !(before && isDeepStrictEqual(origin(before), origin(after)))
    ? tellNew(backend, [{ id, had: lotPlots(before ?? {}) }])
    : undefined,
)

const tellLots = gathered(({ documents }, ids) => {
  const lots = ids.flatMap((tank) =>
    documents.list(FINISHED_LOTS, { where: [['blendingRefs', 'array-contains', tank]] }),
  )
  for (const { id, path, data } of new Map(lots.map((lot) => [lot.id, lot])).values()) {
    const change = toldBy(tanksNow(documents, data), documents, data, lotPlots(data))
    if (Object.keys(change).length && !lotSettled({ ...data, id }, readerFor(documents).earlier))
      documents.update(path, change)
  }
})

const told = ({ plotCodes, coc, fills = [] }: BlendingTank) => [
  plotCodes ?? [],
  coc || null,
  fills.map((fill) => [fill.date, fill.plotCodes]),
]
onChange(BLENDING, told, ({ backend, id }) => tellLots(backend, [id]))
