// The factory's finished lots and the labels of their packages: their numbers are given once, they hold what is there, and what has
// left stays. What the laboratory makes them keep stands in `sampled-lots`.
import { isDeepStrictEqual } from 'node:util'
import { shippedOf, unitsOf } from '#eudr/containers/core/shipped'
import { lotSettled } from '#eudr/settled'
import { gradeKey } from '#records/factories'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOT_HELD, FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { StorageLot } from '#records/latex-workbook'
import { type MaterialSource, MATERIAL_SOURCES } from '#records/material-sources'
import { PACKAGE_HELD, PACKAGES } from '#records/packages'
import { BALE } from '#records/rubber'
import {
  inBinText,
  isDouble,
  lotBales,
  lotCode,
  lotDay,
  lotGrade,
  lotWeight,
  lotYear,
  makeLotCode,
} from '#sanxuat/lots/core/finished-lots'
import { takenText } from '#sanxuat/lots/core/known-by'
import { lotRange } from '#sanxuat/lots/core/lot-ranges'
import { mirrorOf, originOf } from '#sanxuat/lytam/origin'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { codeKey, plainCode } from '#utils/text'
import { isNextLot, mayMakeLots, mayWriteLot, onlyPacks, tellsContainers, isOwnStamp } from './factory-goods'
import { isFactoryAdmin } from './factory-rights'
import { staysAsBinned } from './factory-uses'
import type { Ask, Rules } from '#backend/rules/index'
import { declaresItsTanks } from '#backend/eudr/rules/lot-gardens'
import { storageOf } from './left-once'
import {
  holdsItsLatex,
  isMadeAfterItsLatex,
  isNoSlip,
  keepsGivenOut,
  keepsMaker,
  keepsTopUps,
  packsItsTanks,
  namesItsTrucks,
} from './lot-stock'
import { isGradeOfTank, keepsSampled, samplesOf, takenFor, takesNoResults } from '#backend/chatluong/rules/sampled-lots'
import { isOwn, shared } from '#backend/eudr/rules/partner-records'
import { changed } from '#backend/rules/people'
import { saysAsLaboratory } from '#backend/chatluong/rules/regraded-lots'
import { insist, noted } from '#backend/rules/refusal'
import { keepsSettled } from '#backend/rules/settled'

/** Finished lots go into the bin; a purge from there is an administrator's. Latex tanks have no bin: no lot becomes one. */
const keepsBin = ({ doc, next }: Ask) =>
  next ? !doc || !!doc.latexStorage === !!next.latexStorage : !!doc?.latexStorage

/** What left in a container is told by its lot, which therefore stays, and stays large enough. Latex is weighed anew. */
function keepsShipped(ask: Ask) {
  const [before, next] = [ask.doc as FinishedLot | null, ask.next as FinishedLot | null]
  if (!before || before.deletedAt) return true
  const gone = !next || !!next.deletedAt
  if (!gone && (next.latexStorage || unitsOf(next) >= unitsOf(before))) return true
  const holding = ask.find(CONTAINERS, 'lotIds', 'array-contains', ask.id) as unknown as Container[]
  const isHeld = gone ? holding.length > 0 : shippedOf({ ...next, id: ask.id }, holding).ct > unitsOf(next)
  const codes = holding.map(({ containerCode, id }) => containerCode || id).join(', ')
  return insist(!isHeld, `Lô ${lotCode(before)} đang ở container ${codes}: sửa container trước.`)
}

const sourcesOf = ({ get }: Ask) =>
  (get(`${MATERIAL_SOURCES}/default`) as { sources?: MaterialSource[] } | null)?.sources ?? []

/** Numbers of one series are given once: people and labels know a lot by them. Those of bought lots are their makers'. */
function hasOwnNumber(ask: Ask) {
  const { id, doc, next, find, earlier } = ask
  const [was, is] = [doc, next].map((one) => one as FinishedLot | null)
  if (!is || is.deletedAt || is.latexStorage || is.isRange || is.origin === 'external' || !is.batchNM) return true
  const named = (lot: FinishedLot) => [lotCode(lot), lot.factory, lotYear(lot)].map(codeKey).join(' ')
  const isSame = gradeKey(lotGrade(was ?? {})) === gradeKey(lotGrade(is)) || isGradeOfTank(ask, is)
  if (was && !was.deletedAt && isSame && named(was) === named(is)) return true
  const name = { id, code: lotCode(is), year: lotYear(is) ?? 0, factory: is.factory ?? '', product: lotGrade(is) }
  const sources = sourcesOf(ask)
  const series = ({ materialSource }: FinishedLot) => sources.find((source) => source.id === materialSource)?.id
  const [there, before] = [find, earlier].map(
    (read) => read(FINISHED_LOTS, 'batchNM', '==', is.batchNM) as unknown as FinishedLot[],
  ) as [FinishedLot[], FinishedLot[]]
  // One that gets another grade in this very commit is still known by its sample.
  const regraded = before.filter(
    (lot) => lot.id !== id && there.some((one) => one.id === lot.id) && samplesOf({ id: lot.id, earlier }, lot).length,
  )
  const twin = [...there, ...regraded].find(
    (lot) =>
      !lot.latexStorage &&
      lot.origin !== 'external' &&
      // Each source of the company's list has numbers of its own, and two may go without a suffix.
      (!series(lot) || !series(is) || series(lot) === series(is)) &&
      isDouble(lot, name),
  )
  return insist(
    !twin,
    twin?.deletedAt ? inBinText(name.code) : `Đã có lô ${name.code} năm ${name.year || lotYear(twin ?? {})}.`,
  )
}

/** Else buyers would read the result of the other one, too. */
function isKnownApart(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as (FinishedLot | null)[]
  if (!is?.batchNM || is.deletedAt || is.latexStorage) return true
  const named = (lot: FinishedLot) =>
    [
      lot.batchNM,
      lot.factory,
      lot.materialSource,
      lotYear(lot),
      !isGradeOfTank(ask, is) && gradeKey(lotGrade(lot)),
      lot.origin === 'external' && lotDay(lot),
    ].join()
  if (was && !was.deletedAt && named(was) === named(is)) return true
  if (!is.materialSource && !sourcesOf(ask).length) return true // such a company tells them apart by nothing
  const twin = takenFor(ask, is)
  return insist(!twin, twin ? takenText(twin, is) : '')
}

/** Buyers are shown what the laboratory found of a number, source and year: the label says the same. */
function isLabelled(ask: Ask) {
  const is = ask.next as FinishedLot | null
  if (!is || is.latexStorage) return true
  // Beside another one of the same label its goods would leave twice. Those of older books may have none.
  if (!is.batchNM) return noted(ask.doc ? !ask.doc.batchNM : isFactoryAdmin(ask), 'a lot without its number')
  const touched = new Set(changed(ask))
  const day = lotDay(is)
  const isOfYear = !is.year || !day || !!is.topUps?.length || Number(day.slice(0, 4)) === is.year
  if (touched.has('year') || touched.has('productionDate'))
    insist(isOfYear, `Lô của năm ${is.year}: ngày ${showDay(day)}`)
  if (!['code', 'lotCode', 'batchNM', 'materialSource', 'materialSuffix'].some((name) => touched.has(name))) return true
  const sources = sourcesOf(ask)
  const isSourced = touched.has('materialSource') || touched.has('materialSuffix')
  const source = isSourced && sources.find(({ id }) => codeKey(id) === codeKey(is.materialSource))
  // The laboratory's results are found by it.
  insist(!source || source.id === is.materialSource, `Không có nguồn "${is.materialSource}": chọn lại.`)
  const suffix = source ? (source.suffix ?? '') : plainCode(is.materialSuffix || /\D*$/.exec(lotCode(is))![0])
  const label = makeLotCode(is.batchNM, is.isRange ? is.toBatchNM : is.batchNM, suffix)
  // Samples and vouchers find it by these very letters.
  if (!noted(typeof is.batchNM === 'string', 'a lot number that is no text')) return false
  return insist(
    label === is.code && label === (is.lotCode ?? label),
    `Lô ${lotCode(is)}: mã lô không khớp số lô và nguồn (${label}).`,
  )
}

/** Of older lots nobody tells what their bales weigh, kg. */
export const HEAVY_BALE = BALE.usual[1]
/** More bales than a warehouse has room for in one lot, and bales that weigh nothing, are slips. Runs of lots are larger. */
const MOST_BALES = 5000
/** Lots of one purchase. Their numbers are drawn one by one. */
const MOST_LOTS = 10_000
function isPossibleLot(ask: Ask) {
  const next = ask.next as FinishedLot | null
  if (!next || next.latexStorage) return true
  const touched = changed(ask)
  const isRun = !touched.some((name) => name.endsWith('NM')) || lotRange(next).count <= MOST_LOTS
  insist(isRun, `Một lần nhập nhiều nhất ${showNumber(MOST_LOTS)} lô.`)
  // Readers take older members where the others are missing.
  if (!touched.some((name) => /^(totalBales|soBanh|totalWeight|weightKg|baleWeight)$/.test(name))) return true
  const bales = unitsOf(next)
  const bale = Number(next.baleWeight) || 0
  const [kg, weight] = [bales * bale, Number(lotWeight(next)) || 0]
  // Bales of other types filled it up, or the last one is small. What nobody tells may be the most that there is.
  const fits = kg
    ? !weight || Math.abs(weight - kg) <= Math.max(kg / 8, bale)
    : !!next.isRange || weight <= (bales || MOST_BALES) * (bale || HEAVY_BALE)
  return (
    insist(next.isRange || bales <= MOST_BALES, `Một lô không thể có ${showNumber(bales)} bành.`) &&
    insist(fits, `${showNumber(weight)} kg không khớp ${bales} bành.`)
  )
}

/** By them the number of a sampled lot stays taken, its bales stay in it, and others are filled up in its place. */
const keepsSampling = ({ doc, next }: Ask) =>
  noted(
    !next || ['sampledAs', 'sampled', 'published'].every((name) => isDeepStrictEqual(doc?.[name], next[name])),
    'what the laboratory has done with a lot',
  )

/** The workbook's storage lots are copied by the server, for good; pages add what else there is to say of them. */
const copied = ['deletedAt', ...Object.keys(mirrorOf({} as StorageLot, originOf({} as StorageLot, {}), ''))]
const keepsCopy = (ask: Ask) =>
  !storageOf(ask.id) || noted(ask.doc && ask.next && !changed(ask).some((name) => copied.includes(name)), 'a copy')

const said: Partial<Record<keyof FinishedLot, (lot: FinishedLot) => unknown>> = {
  product: (lot) => gradeKey(lotGrade(lot)),
  productionDate: lotDay,
  totalBales: lotBales,
  totalWeight: lotWeight,
}
/** Beside an older member that says it, an empty one is not free: filled in, a lot that has left would say something else. */
function saysTheSame({ id, doc, next, earlier }: Ask) {
  const [was, is] = [doc, next] as (FinishedLot | null)[]
  if (!was || was.deletedAt || !is) return true
  const others = Object.entries(said).flatMap(([name, read]) => (read(was) && read(was) !== read(is) ? name : []))
  const settled = others.length ? lotSettled({ ...was, id }, earlier) : undefined
  return insist(!others.some((name) => settled?.fields.includes(name)), `Phải giữ nguyên: ${settled?.by}.`)
}

/** Bales that join a lot of which some have left would change for buyers where those came from. */
function isFilledUpHere({ id, doc, next, earlier }: Ask) {
  const [was, is] = [doc, next] as (FinishedLot | null)[]
  const grows = !!was && (is?.topUps?.length ?? 0) > (was.topUps?.length ?? 0)
  const settled = grows ? lotSettled({ ...was, id }, earlier) : undefined
  return insist(!settled, `Lô ${lotCode(was ?? {})} đã xuất một phần (${settled?.by}): đóng thêm bành vào lô khác.`)
}

const keepsLot = (ask: Ask) =>
  keepsCopy(ask) &&
  staysAsBinned(ask) &&
  noted(tellsContainers(ask) || isFactoryAdmin(ask), 'shipped otherwise than in containers') &&
  isOwnStamp(ask) &&
  keepsMaker(ask) &&
  namesItsTrucks(ask) &&
  isPossibleLot(ask) &&
  (keepsSampling(ask) || isFactoryAdmin(ask)) &&
  isNextLot(ask) &&
  isFilledUpHere(ask) &&
  holdsItsLatex(ask) &&
  keepsTopUps(ask) &&
  packsItsTanks(ask) &&
  isNoSlip(ask) &&
  isMadeAfterItsLatex(ask) &&
  keepsShipped(ask) &&
  keepsSampled(ask) &&
  keepsGivenOut(ask) &&
  keepsSettled(ask, lotSettled) &&
  saysTheSame(ask) &&
  declaresItsTanks(ask) &&
  isLabelled(ask) &&
  hasOwnNumber(ask) &&
  isKnownApart(ask) &&
  takesNoResults(ask) &&
  saysAsLaboratory(ask)

/** The lot of a package: labels find it by the id. */
function ofLot(ask: Ask): Ask {
  const id = ask.id.slice(0, ask.id.lastIndexOf('-'))
  const lot = ask.after(`${FINISHED_LOTS}/${id}`) ?? ask.get(`${FINISHED_LOTS}/${id}`)
  return { ...ask, id, doc: lot, next: lot }
}
/** Buyers read the label of what has left. */
function keepsLabel(ask: Ask) {
  const lot = ofLot(ask)
  const settled = ask.doc && lot.doc ? lotSettled({ ...lot.doc, id: lot.id } as FinishedLot, ask.earlier) : undefined
  const stays = !settled || (ask.next && !changed(ask).includes('trolleyAllocations'))
  return (
    noted(!ask.next || ask.next.lotId === lot.id, 'the label of another lot') &&
    insist(stays, `Kiện phải giữ nguyên: ${settled?.by}.`)
  )
}

export const rules: Rules = {
  // Partners pack what the factory has made for them: number, grade, origin and bales of a lot are not theirs to say.
  [FINISHED_LOTS]: {
    holds: FINISHED_LOT_HELD,
    ...shared(
      (ask) => mayWriteLot(ask) && (keepsBin(ask) || isFactoryAdmin(ask)) && keepsLot(ask),
      (ask) => onlyPacks(ask) && keepsLot(ask),
    ),
  },
  // They are made anew when their lot changes.
  [PACKAGES]: {
    holds: PACKAGE_HELD,
    ...shared(
      (ask) => mayMakeLots(ofLot(ask)) && keepsLabel(ask),
      (ask) => {
        const lot = ofLot(ask).doc
        // Buyers read in which trolleys it was dried: the factory knows that.
        const isToldByFactory = noted(!changed(ask).includes('trolleyAllocations'), 'trolleys told by a partner')
        return (!lot || isOwn(ask, lot)) && isToldByFactory
      },
    ),
  },
}
