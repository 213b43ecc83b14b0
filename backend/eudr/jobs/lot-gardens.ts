// Trucks are moved between tanks after lots were made of these: until it leaves, a lot declares the gardens of what its tanks
// hold by now, and no better certificate. What it declares too much, people take out: the tanks may not know of it. Only of
// latex that was all bought it is sure that none of these gardens gave it.
import { strangersIn } from '#backend/eudr/rules/lot-gardens'
import { reader } from '#backend/rules/reader'
import { one } from '#backend/eudr/trace/records'
import { union } from '#eudr/blending/core/tanks'
import { EudrCompliance } from '#eudr/compliance'
import { lotSettled } from '#eudr/settled'
import { BLENDING, type BlendingTank } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { isDocumentId } from '#utils/text'
import { gathered, onChange } from '#backend/jobs/index'

/** A compartment goes on taking in rubber after its lots were made. Some are made on the day of its first rubber. */
function gardensIn({ materialType, plotCodes = [], fills = [] }: BlendingTank, { productionDate = '' }: FinishedLot) {
  if (materialType !== 'coagulum') return plotCodes
  const early = fills.filter(({ date }) => date < productionDate)
  return union(
    (early.length ? early : fills.filter(({ date }) => date === productionDate)).map((fill) => fill.plotCodes),
  )
}

const tellLots = gathered(({ documents }, ids) => {
  const lots = ids.flatMap((tank) =>
    documents.list(FINISHED_LOTS, { where: [['blendingRefs', 'array-contains', tank]] }),
  )
  for (const { id, path, data } of new Map(lots.map((lot) => [lot.id, lot])).values()) {
    const tanks = data.blendingRefs!.flatMap((tank) =>
      isDocumentId(tank) ? (one(documents, BLENDING, tank) ?? []) : [],
    )
    const declared = data.declaredSource?.plotCodes ?? []
    const isBought =
      tanks.length === data.blendingRefs!.length &&
      !data.topUps?.length &&
      tanks.every((tank) => strangersIn(tank, (place) => documents.get(place)).areAll)
    const plotCodes = isBought ? [] : union([declared, ...tanks.map((tank) => gardensIn(tank, data))])
    const claim = EudrCompliance.deriveCoc(tanks.map((tank) => tank.coc))
    const isClaimed = !data.coc || (!!claim && (data.coc === 'CS' || claim === 'PEFC'))
    const change = {
      ...(plotCodes.length !== new Set(declared).size && { declaredSource: { ...data.declaredSource, plotCodes } }),
      ...(!isClaimed && { coc: claim }),
    }
    if (Object.keys(change).length && !lotSettled({ ...data, id }, reader(documents).earlier))
      documents.update(path, change)
  }
})

const told = ({ plotCodes, coc, fills = [] }: BlendingTank) => [
  plotCodes ?? [],
  coc || null,
  fills.map((fill) => [fill.date, fill.plotCodes]),
]
onChange(BLENDING, told, ({ backend, id }) => tellLots(backend, [id]))

/** Undone, a top-up gives back what the lot declared before it. */
onChange(FINISHED_LOTS, ['topUps'], ({ backend, before: was, after: is }) =>
  (is.topUps?.length ?? 0) < (was.topUps?.length ?? 0) ? tellLots(backend, is.blendingRefs ?? []) : undefined,
)
