// Tanks, lots, containers, contracts and their deliveries: nothing leaves twice, numbers are given once, and what has left
// stays.
import { isDeepStrictEqual } from 'node:util'
import { profileOf } from '#eudr/channel-profiles'
import { takenBeside } from '#eudr/containers/core/beside'
import { linesOf, shippedOf, unitsByHand, unitsInContainers, unitsOf, unitWeight } from '#eudr/containers/core/shipped'
import {
  containerSettled,
  filedFor,
  hasLeft,
  instructionSettled,
  intakesStay,
  isFiled,
  lotSettled,
  orderSettled,
  tankSettled,
} from '#eudr/settled'
import { BLENDING, type Fill, TANK_HELD } from '#records/blending'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { type Container, CONTAINER_HELD, CONTAINERS, type LotEntry } from '#records/containers'
import { FINISHED_LOT_HELD, FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { StorageLot } from '#records/latex-workbook'
import { type MaterialSource, MATERIAL_SOURCES } from '#records/material-sources'
import { type Instruction, INSTRUCTION_HELD, INSTRUCTIONS, ORDER_HELD, ORDERS } from '#records/orders'
import { PACKAGE_HELD, PACKAGES } from '#records/packages'
import { LOT_RESULTS, type LotResult } from '#records/quality-reports'
import { STATEMENTS } from '#records/statements'
import {
  gradeKey,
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
import { showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { codeKey, plainCode } from '#utils/text'
import { isNextLot, mayMakeLots, mayWriteLot, mayWriteTank, onlyPacks, tellsContainers } from './factory-goods'
import { isStampedByCaller } from './authors'
import { isRenamed, withCode } from './codes'
import { isFactoryAdmin } from './factory-rights'
import { keepsUsedTank, staysAsBinned } from './factory-uses'
import { channelRuleOf, mayHold, saleOf } from './garden-gate'
import type { Ask, Rules } from './index'
import { failedLatex } from './latex-lots'
import { declaresItsTanks } from './lot-gardens'
import { afterCommit, deliveryOf, isFilling, leavesOnce, leftBeside, slipsOf, storageOf, unitsThere } from './left-once'
import {
  cameBeforeItsLots,
  comesOutOfTanks,
  feedsItsLots,
  feedsStorage,
  holdsItsLatex,
  isMadeAfterItsLatex,
  keepsGivenOut,
  keepsItsSources,
  keepsMaker,
  namesItsTrucks,
  weighsLessThanTanks,
} from './lot-stock'
import { hasFailed, keepsSampledBales, keepsTestedName, samplesBinding, samplesOf, takenFor } from './sampled-lots'
import { isOwn, ofBoth, shared } from './partner-records'
import { holdsItsBales } from './production-records'
import { takesFromItsPartner } from './partner-vehicles'
import { changed, partnerOf } from './people'
import { insist, noted } from './refusal'
import { type NumberBook, runsOn } from './running-numbers'
import { isUnmarked, keepsSettled } from './settled'
import { takesWhatCame } from './tank-trucks'
import { isAuthor, isEntrusted, mayTrace } from './traceability-rights'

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
  if (!gone && shippedOf({ ...next, id: ask.id }, holding).ct > unitsOf(next)) return false
  if (gone && holding.length) return false
  if (isFactoryAdmin(ask)) return true
  // Entered anew, or as part of another lot, bales that failed would have no result that buyers could read.
  const told = ask.earlier(LOT_RESULTS, 'lotId', '==', ask.id) as unknown as LotResult[]
  const name = `Lô ${lotCode(before)}`
  insist(!gone || !told.length, `${name} đã công bố kết quả kiểm nghiệm: sửa lô, hoặc nhờ quản trị nhà máy xóa.`)
  const failed = told.some(({ status }) => status === 'RH') || hasFailed(ask, before)
  insist(!failed, `${name} rớt hạng: giữ nguyên số bành, hoặc nhờ quản trị nhà máy sửa.`)
  const [sample] = gone ? samplesBinding(ask, before) : []
  return insist(
    !sample,
    `${name} đã lấy mẫu (P.KN ${sample?.batchPKN}): sửa lô, nhờ ${sample?.deletedAt ? '' : 'Phòng QLCL ẩn mẫu hoặc '}quản trị nhà máy xóa.`,
  )
}

/**
 * Buyers find contract and container by their codes. A partner's may be called like one of the company's, and is not shown
 * then: the company takes no code of a partner's goods that have left.
 */
function hasOwnCode(ask: Ask, collection: string, field: string, what: string) {
  const { doc, next } = ask
  const ownerOf = (one: Ask['doc']) => one?.tollPartnerId || ''
  if (!next || (!isRenamed(ask, field) && (!doc || ownerOf(doc) === ownerOf(next)))) return true
  const isOfOwner = (one: Ask['doc']) => ownerOf(one) === ownerOf(next)
  // An empty one has no buyers, and could take every code that the company will need.
  const isSold = (one: Ask['doc']) =>
    collection === CONTAINERS &&
    !ownerOf(next) &&
    hasLeft((one ?? {}) as unknown as Container) &&
    !!(one?.lotIds as string[] | undefined)?.length
  // There are few contracts, and their numbers are typed.
  const twin = withCode(ask, collection, field, next[field], collection === ORDERS).find(
    (one) => isOfOwner(one) || isSold(one),
  )
  insist(!twin, `Đã có ${what} ${String(twin?.[field])}.`)
  // Who asks for a code is shown the contract first.
  const hidden = collection === ORDERS && withCode(ask, CONTAINERS, 'containerCode', next[field]).some(isOfOwner)
  return insist(!hidden, `Đã có container ${String(next[field])}.`)
}

const sourcesOf = ({ get }: Ask) =>
  (get(`${MATERIAL_SOURCES}/default`) as { sources?: MaterialSource[] } | null)?.sources ?? []

/** A grade that follows from the tank passes to its lots, whatever they are called. */
const isGradeOfTank = ({ after }: Ask, lot: FinishedLot) =>
  (lot.blendingRefs ?? []).some((tank) => gradeKey(after(`${BLENDING}/${tank}`)?.grade) === gradeKey(lotGrade(lot)))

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

/** By them the number of a sampled lot stays taken, and its bales stay in it. */
const keepsSampling = ({ doc, next }: Ask) =>
  noted(
    !next || ['sampledAs', 'sampled'].every((name) => isDeepStrictEqual(doc?.[name], next[name])),
    'former grades of a lot, or its sampled bales',
  )

/** The migration of older lots keeps their writers. */
const isOwnStamp = (ask: Ask) => noted(isStampedByCaller(ask) || isFactoryAdmin(ask), 'in the name of somebody else')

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
  holdsItsLatex(ask) &&
  comesOutOfTanks(ask) &&
  keepsItsSources(ask) &&
  weighsLessThanTanks(ask) &&
  isMadeAfterItsLatex(ask) &&
  keepsShipped(ask) &&
  keepsSampledBales(ask) &&
  keepsGivenOut(ask) &&
  keepsSettled(ask, lotSettled) &&
  saysTheSame(ask) &&
  declaresItsTanks(ask) &&
  isLabelled(ask) &&
  hasOwnNumber(ask) &&
  isKnownApart(ask) &&
  keepsTestedName(ask)

/** Of older lots nobody tells what their bales weigh, kg. */
const HEAVY_BALE = 50
/** Nothing leaves twice: all containers together hold no more of a lot than there is. Lines that stood there may stay. */
function fitsStock(ask: Ask) {
  const { id: own, doc, next, find, after } = ask
  if (!next) return true
  const lotById = (id: string) => ({ ...after(`${FINISHED_LOTS}/${id}`), id }) as FinishedLot
  const [before, now] = [doc, next].map((one) => unitsInContainers([{ ...one, id: own } as Container], lotById))
  const [old, entries] = [doc, next].map((one) => (one?.lotEntries ?? []) as LotEntry[]) as [LotEntry[], LotEntry[]]
  // By `lotIds` everybody finds the containers of a lot.
  const named = ((next.lotIds ?? []) as string[]).filter(Boolean)
  const same = isDeepStrictEqual([doc?.lotEntries, doc?.lotIds], [next.lotEntries, next.lotIds])
  const isFound = entries.every(({ lotId }) => named.includes(lotId))
  if (!same && !noted(isFound, 'lotIds names other lots than lotEntries')) return false
  // Without its lines a container holds all of each lot.
  const isEmptied = !!old.length && !entries.length && !!named.length
  if (!noted(!isEmptied, 'whole lots in place of their parts')) return false
  // Its lines may be written down once it has left: all of each lot, as it was.
  const asked = !!doc && !old.length && entries.length > 0
  const settled = asked ? containerSettled({ ...doc, id: own } as unknown as Container, ask.earlier) : undefined
  const isOther = !!settled && [...before!].some(([id, units]) => now!.get(id) !== units)
  insist(!isOther, `Phải giữ nguyên: ${settled?.by}.`)
  // It would be held as if some of it had left, and filled afterwards it would have left with each container that names it.
  const known = (doc?.lotIds ?? []) as string[]
  const empty = named.find((one) => !known.includes(one) && !(now!.get(one)! > 0))
  insist(!empty, `Lô ${lotById(empty ?? '').code ?? ''}: container này không lấy bành nào của lô.`)
  // The kilograms are declared to the authorities and shown to buyers.
  const weighs = ({ lotId, bales, weight = 0 }: Partial<LotEntry> & Omit<LotEntry, 'weight'>) => {
    const kg = bales * unitWeight(lotById(lotId))
    return bales > 0 && weight <= (kg || bales * HEAVY_BALE) + 1 && weight >= kg * 0.99 - 1
  }
  const fresh = entries.filter((entry) => !old.some((one) => isDeepStrictEqual(one, entry)))
  const lines = linesOf(next as unknown as Container, lotById)
  const total = sum(lines.map(({ weight }) => weight))
  const bales = sum(lines.map((one) => one.bales))
  const isCounted = fresh.length || changed(ask).some((name) => name === 'totalWeight' || name === 'totalBales')
  const isTotal =
    !isCounted ||
    (Math.abs(Number(next.totalWeight ?? total) - total) <= 1 && Number(next.totalBales ?? bales) === bales)
  if (!noted(fresh.every(weighs) && isTotal, 'the lots weigh something else')) return false
  const books = afterCommit(ask)
  for (const [id, units] of now!) {
    const lot = lotById(id)
    const grows = units > (before!.get(id) ?? 0)
    insist(!grows || !isFilling(books, lot), `Bồn ${lot.code} đang nạp: chốt đầy bồn trước khi xếp container.`)
    // Under another delivery it is other latex than that of the slips.
    if (!grows && (!lot.latexStorage || next.diId === doc?.diId)) continue
    const beside = leftBeside(books, lot)
    const out = takenBeside(beside, deliveryOf(books, next))
    if (!grows && out <= takenBeside(beside, deliveryOf(books, doc ?? {}))) continue
    const others = find(CONTAINERS, 'lotIds', 'array-contains', id) as unknown as Container[]
    const free = unitsThere(books, lot) - unitsByHand(lot) - (unitsInContainers(others, lotById).get(id) ?? 0) - out
    const papers = lot.latexStorage ? 'phiếu xuất không ghi chỉ thị này, hoặc ghi khách khác' : 'phiếu kho'
    const by = out > 0 ? ` (${showNumber(out)} đã xuất theo ${papers})` : ''
    const words = `Lô ${lot.code ?? ''} chỉ còn ${showNumber(Math.max(0, free))} trong kho${by}.`
    insist(!lot.deletedAt && units <= free, words)
  }
  return true
}
/** Only such containers are declared. */
const isPacked = (one: Ask['doc']) => !!one?.containerCode && !!(one.lotIds as string[] | undefined)?.some(Boolean)
/** A delivery that was declared takes no more containers, and no goods into those that were empty. */
function joinsFiled({ doc, next, earlier }: Ask) {
  if (!next?.diId) {
    // Hung to a contract without a delivery, as older ones are, buyers read it there as well.
    const filed =
      next?.orderId && next.orderId !== doc?.orderId ? earlier(STATEMENTS, 'orderId', '==', next.orderId) : []
    return !insist(!filed.some(isFiled), 'Hợp đồng này đã có tờ khai đã nộp: xếp container theo chỉ thị giao hàng.')
  }
  return (
    (next.diId !== doc?.diId || (isPacked(next) && !isPacked(doc))) &&
    !insist(!filedFor(next, earlier).length, 'Chỉ thị này đã có tờ khai đã nộp: không nhận thêm hàng.')
  )
}
function keepsTank(ask: Ask) {
  const { id, doc, next, earlier, find } = ask
  const [was, is] = [doc, next].map((tank) => tank?.fills as Fill[] | undefined)
  // What its lots declare follows behind the commit: those that leave in it have left.
  const held = doc?.materialType === 'coagulum' && (intakesStay(id, was, is, earlier) || intakesStay(id, was, is, find))
  // Each kind keeps other fields of what has left.
  const [before, now] = [doc, next].map((tank) => tank && tank.materialType === 'coagulum')
  if (!noted(!doc || !next || before === now, 'a tank became a compartment, or the reverse')) return false
  return (
    isUnmarked(ask) &&
    isOwnStamp(ask) &&
    noted(!doc?.factory || !next || next.factory, 'a tank of no factory') &&
    keepsSettled(ask, tankSettled) &&
    insist(!held, `Mủ đã vào ${held || ''} đã xuất: đợt nhập này phải giữ lại.`)
  )
}
/** A compartment is filled again and again; each filling of a year has the number after the highest one. */
const fillings: NumberBook = {
  name: BLENDING,
  ofSeries: (series) => ['binNumber', '==', Number(series.split('/')[0])],
  placeOf({ materialType, deletedAt, binNumber, binYear, binCycle }) {
    if (materialType !== 'coagulum' || deletedAt) return undefined
    return [`${Number(binNumber)}/${Number(binYear) || ''}`, Number(binCycle) || 1]
  },
  skips: 20,
  begins: 200,
}

/**
 * Once it counts as packed again everything in it is free: nobody repacks on the way what buyers were told has left. What
 * came back by a voucher of the store is free already, and would be so twice.
 */
function comesBack(ask: Ask) {
  const { doc, next, get, earlier: find } = ask
  if (!doc || !next || !hasLeft(doc) || hasLeft(next)) return false
  insist(isEntrusted(ask), 'Container đã xuất: chỉ quản trị viên hoặc người được giao quyền truy xuất mới đưa về được.')
  const back = ((doc.lotIds ?? []) as string[])
    .map((id) => ({ ...get(`${FINISHED_LOTS}/${id}`), id }) as FinishedLot)
    .find((lot) => takenBeside(leftBeside({ get, find }, lot)) < 0)
  return !insist(
    !back,
    `Lô ${back?.code} đã nhập lại kho theo phiếu kho: đóng tiếp được ngay, container này giữ nguyên. Phiếu ghi nhầm thì xóa phiếu trước.`,
  )
}

/**
 * Strangers see the gardens of a container as its sales channel has it, and without a word of it they see them; a partner
 * decides about its own goods. What has left stays on its channel, whatever contract it is hung to.
 */
function showsAsChannel(ask: Ask) {
  const { doc, next, get } = ask
  const decides = ['publicTraceGeo', 'orderId', 'diId', 'channel']
  // Its contract may have changed the channel since it was packed.
  const leaves = !!next && hasLeft(next) && !(doc && hasLeft(doc))
  if (!next || partnerOf(ask) || (doc && !leaves && !changed(ask).some((name) => decides.includes(name)))) return true
  const rule = channelRuleOf(ask, next)
  const left = doc && hasLeft(doc) && doc.channel ? profileOf(get(CHANNELS) as ChannelConfig | null, doc.channel) : rule
  return (
    insist(left.key === rule.key, `Container đã xuất theo ${left.label}: không gắn được vào hợp đồng của kênh khác.`) &&
    insist((next.publicTraceGeo ?? true) === rule.publicTraceGeo, 'Quy tắc kênh vừa đổi: tải lại trang rồi lưu lại.')
  )
}

const ON_THE_WAY = 'containerNo sealCode billNo destination date'.split(' ')
/** Buyers hold these against what arrives. What comes later is filled in; a slip is corrected by who packed or answers for it. */
function keepsWay(ask: Ask) {
  const { doc, next } = ask
  if (!doc || !next || !hasLeft(doc) || partnerOf(ask)) return true
  const isOther = changed(ask).some((name) => ON_THE_WAY.includes(name) && doc[name])
  return insist(
    !isOther || isEntrusted(ask) || isAuthor(ask, 'createdBy'),
    'Container đã xuất: chỉ người đóng, quản trị viên hoặc người được giao quyền truy xuất mới sửa số seal, vận đơn, nơi đến.',
  )
}

/**
 * Whose goods they are, buyers read, and the statement of their delivery declares; and a partner may pack and unpack what is
 * its own.
 */
function isOfItsLots(ask: Ask) {
  const { next, after } = ask
  if (!next || !changed(ask).some((name) => /^(lotIds|lotEntries|tollPartnerId|orderId|diId)$/.test(name))) return true
  const ids = ((next.lotIds ?? []) as string[]).filter(Boolean)
  const owners = ids.map((id) => after(`${FINISHED_LOTS}/${id}`)?.tollPartnerId || '')
  const owner = next.tollPartnerId || ''
  // The company's may lie beside a partner's.
  const fits = !ids.length || (owners.includes(owner) && owners.every((one) => !one || one === owner))
  const sale = saleOf(ask, next)
  return (
    noted(fits, 'a container of somebody else than its lots') &&
    insist(
      !ids.length || !sale || (sale.tollPartnerId || '') === owner,
      owner
        ? 'Hàng gia công của đối tác: xếp theo hợp đồng của chính đối tác đó.'
        : 'Hàng của công ty: không xếp theo hợp đồng của đối tác gia công.',
    )
  )
}

/** What was packed for a contract, or a delivery of it, is its owner's. `by`: how containers name it. */
function keepsOwner(ask: Ask, by: 'orderId' | 'diId') {
  const { id, doc, next, find } = ask
  if (!doc || !next || !changed(ask).some((name) => name === 'orderId' || name === 'tollPartnerId')) return true
  const owner = (saleOf(ask, next) ?? next).tollPartnerId || ''
  const other = find(CONTAINERS, by, '==', id).find((one) => isPacked(one) && (one.tollPartnerId || '') !== owner)
  return insist(!other, `Container ${String(other?.containerCode)} đã xếp hàng của bên khác: gỡ hàng ra trước.`)
}

/** Labels, statements and buyers find a container by its code. */
const hasCode = ({ doc, next }: Ask) =>
  noted(!next || !hasLeft(next) || (doc && hasLeft(doc)) || next.containerCode, 'it leaves without a code')

/**
 * Buyers read the containers of their contract, which is that of the delivery. The job `delivery-contracts` keeps it so. By a
 * delivery that there is not, goods would come to a contract whose deliveries are all declared.
 */
function servesItsContract(ask: Ask) {
  const { doc, next, after } = ask
  const isNamed = !doc || changed(ask).some((name) => name === 'diId' || name === 'orderId')
  // Its delivery may have been deleted since it was packed.
  const leaves = !!next && hasLeft(next) && !(doc && hasLeft(doc))
  if (!next?.diId || !(isNamed || leaves)) return true
  const delivery = after(`${INSTRUCTIONS}/${next.diId}`)
  insist(delivery, 'Chỉ thị giao hàng này không còn: chọn chỉ thị khác.')
  const isOf = (delivery!.orderId || '') === (next.orderId || '')
  return insist(isOf, `Chỉ thị ${delivery!.diCode ?? ''} thuộc hợp đồng khác: tải lại trang rồi lưu lại.`)
}

/** What left before its latex failed may be written down afterwards. */
function leavesPassed(ask: Ask) {
  const { doc, next } = ask
  if (!next || !hasLeft(next) || (doc && hasLeft(doc))) return true
  const tanks = ((next.lotIds ?? []) as string[]).map(storageOf).filter(Boolean)
  const fault = tanks.map((tank) => failedLatex(ask, tank, String(next.date || today()))).find(Boolean) ?? ''
  return insist(!fault, fault)
}

const keepsContainer = (ask: Ask) =>
  isUnmarked(ask) &&
  isOwnStamp(ask) &&
  keepsSettled(ask, containerSettled) &&
  !comesBack(ask) &&
  servesItsContract(ask) &&
  leavesPassed(ask) &&
  showsAsChannel(ask) &&
  keepsWay(ask) &&
  isOfItsLots(ask) &&
  hasCode(ask) &&
  !joinsFiled(ask) &&
  mayHold(ask) &&
  hasOwnCode(ask, CONTAINERS, 'containerCode', 'container') &&
  fitsStock(ask)
/** By its number and buyer the slips of latex are held against its containers. */
function keepsNumber(ask: Ask) {
  const { id, doc, next, find } = ask
  if (!doc || (codeKey(doc.diCode) === codeKey(next?.diCode) && doc.orderId === next?.orderId)) return true
  // The next delivery would get its number, and what left by them would lie in the containers of that one.
  const [slip] = next ? [] : slipsOf(afterCommit(ask), doc)
  insist(!slip, `Phiếu xuất ${slip?.so} ghi số chỉ thị ${String(doc.diCode)}: sửa hoặc xóa phiếu xuất trước.`)
  const lots = (find(CONTAINERS, 'diId', '==', id) as unknown as Container[]).flatMap(({ lotIds = [] }) => lotIds)
  return [...new Set(lots)].map(storageOf).every((lot) => !lot || leavesOnce(ask, lot))
}
function keepsInstruction(ask: Ask) {
  const { doc, next, after } = ask
  const { deliveryDate, orderId } = (next ?? {}) as Partial<Instruction>
  const order = deliveryDate && deliveryDate !== doc?.deliveryDate && orderId ? after(`${ORDERS}/${orderId}`) : null
  return (
    isUnmarked(ask) &&
    isOwnStamp(ask) &&
    insist(!(String(order?.contractDate ?? '') > (deliveryDate ?? '')), 'Ngày giao trước ngày hợp đồng.') &&
    keepsSettled(ask, instructionSettled) &&
    keepsOwner(ask, 'diId') &&
    keepsNumber(ask)
  )
}
const OF_BUYER = 'channel orderCode buyerName buyerCountry tollPartnerId'.split(' ')
/** Buyers are told whose goods have left; by the contract's channel strangers see, or do not see, their gardens. */
function keepsBuyer(ask: Ask) {
  const { id, doc, next, find } = ask
  const channelOf = (order: Ask['doc']) => order?.channel || 'eudr'
  const isOther = (name: string) =>
    name === 'channel' ? channelOf(doc) !== channelOf(next) : !!doc?.[name] && doc[name] !== next?.[name]
  if (!doc || (next && (!OF_BUYER.some(isOther) || partnerOf(ask) || isEntrusted(ask)))) return true
  const left = (find(CONTAINERS, 'orderId', '==', id) as unknown as Container[]).some(hasLeft)
  return insist(!left, 'Hợp đồng đã có container xuất: phải giữ lại, cùng với số, người mua và kênh bán.')
}
/** Buyers are shown the containers that their contract names: what was packed for others is not theirs. */
function namesOwnContainers({ id, doc, next, after }: Ask) {
  const known = (doc?.containerIds ?? []) as string[]
  const fresh = ((next?.containerIds ?? []) as string[]).filter((one) => !known.includes(one))
  return noted(
    fresh.every((one) => after(`${CONTAINERS}/${one}`)?.orderId === id),
    'containers that were packed for others',
  )
}
const keepsOrder = (ask: Ask) =>
  isUnmarked(ask) &&
  isOwnStamp(ask) &&
  namesOwnContainers(ask) &&
  keepsSettled(ask, orderSettled) &&
  keepsBuyer(ask) &&
  keepsOwner(ask, 'orderId') &&
  hasOwnCode(ask, ORDERS, 'orderCode', 'hợp đồng')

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
  // Partners read what the factory took in from them. A truck that their tank names would be used up for the company.
  [BLENDING]: {
    holds: TANK_HELD,
    ...shared(
      (ask) =>
        mayWriteTank(ask) &&
        keepsUsedTank(ask) &&
        keepsTank(ask) &&
        runsOn(ask, fillings) &&
        takesWhatCame(ask) &&
        feedsItsLots(ask) &&
        holdsItsBales(ask) &&
        cameBeforeItsLots(ask) &&
        feedsStorage(ask) &&
        takesFromItsPartner(ask),
      () => false,
    ),
  },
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
        return !lot || isOwn(ask, lot)
      },
    ),
  },
  [CONTAINERS]: {
    holds: CONTAINER_HELD,
    ...ofBoth((ask) => mayTrace(ask, 'containers') && keepsContainer(ask), keepsContainer),
  },
  [ORDERS]: { holds: ORDER_HELD, ...ofBoth((ask) => mayTrace(ask, 'orders') && keepsOrder(ask), keepsOrder) },
  [INSTRUCTIONS]: {
    holds: INSTRUCTION_HELD,
    ...ofBoth((ask) => mayTrace(ask, 'delivery') && keepsInstruction(ask), keepsInstruction),
  },
}
