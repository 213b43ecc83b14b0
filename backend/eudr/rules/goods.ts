// Containers, contracts and their deliveries: nothing leaves twice, codes are given once, and what has left stays.
import { isDeepStrictEqual } from 'node:util'
import { profileOf } from '#eudr/channel-profiles'
import { takenBeside } from '#eudr/containers/core/beside'
import { linesOf, unitsByHand, unitsInContainers, unitWeight } from '#eudr/containers/core/shipped'
import { containerSettled, filedFor, hasLeft, instructionSettled, isFiled, orderSettled } from '#eudr/settled'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { type Container, CONTAINER_HELD, CONTAINERS, type LotEntry } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { INSTRUCTION_HELD, INSTRUCTIONS, ORDER_HELD, ORDERS } from '#records/orders'
import { STATEMENTS } from '#records/statements'
import { today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { codeKey } from '#utils/text'
import { isOwnStamp } from '#backend/sanxuat/rules/factory-goods'
import { HEAVY_BALE } from '#backend/sanxuat/rules/finished-lots'
import { isRenamed, withCode } from '#backend/rules/codes'
import { channelRuleOf, mayHold, saleOf } from './garden-gate'
import type { Ask, Rules } from '#backend/rules/index'
import { failedLatex } from '#backend/sanxuat/rules/latex-results'
import {
  afterCommit,
  deliveryOf,
  isFilling,
  leavesOnce,
  leftBeside,
  slipsOf,
  storageOf,
  unitsThere,
} from '#backend/sanxuat/rules/left-once'
import { isByPartner, ofBoth } from './partner-records'
import { changed, partnerOf } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { isUnmarked, keepsSettled } from '#backend/rules/settled'
import { isAuthor, isEntrusted, mayTrace } from './traceability-rights'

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
/** Slips in a container on its way are corrected by whoever packs; once it has arrived, by who packed it or answers for it. */
const mayCorrect = (ask: Ask) =>
  partnerOf(ask) ? isByPartner(ask) : ask.doc?.status !== 'delivered' || isEntrusted(ask) || isAuthor(ask, 'createdBy')

/** Once it counts as packed again everything in it is free. What came back by a voucher of the store would be so twice. */
function comesBack(ask: Ask) {
  const { doc, next, get, earlier: find } = ask
  if (!doc || !next || !hasLeft(doc) || hasLeft(next)) return false
  insist(
    mayCorrect(ask),
    'Container đã giao: chỉ người đóng, quản trị viên hoặc người được giao quyền truy xuất mới đưa về được.',
  )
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
  if (next && doc && partnerOf(ask) && changed(ask).includes('publicTraceGeo'))
    return insist(isByPartner(ask), 'Công ty đã đóng container này: vườn hiện hay ẩn theo kênh bán của công ty.')
  if (!next || partnerOf(ask) || (doc && !leaves && !changed(ask).some((name) => decides.includes(name)))) return true
  const rule = channelRuleOf(ask, next)
  const left = doc && hasLeft(doc) && doc.channel ? profileOf(get(CHANNELS) as ChannelConfig | null, doc.channel) : rule
  return (
    insist(left.key === rule.key, `Container đã xuất theo ${left.label}: không gắn được vào hợp đồng của kênh khác.`) &&
    insist((next.publicTraceGeo ?? true) === rule.publicTraceGeo, 'Quy tắc kênh vừa đổi: tải lại trang rồi lưu lại.')
  )
}

const ON_THE_WAY = 'containerNo sealCode billNo destination date'.split(' ')
/** Buyers hold these against what arrives. What comes later is filled in. */
function keepsWay(ask: Ask) {
  const { doc, next } = ask
  if (!doc || !next || !hasLeft(doc)) return true
  const isOther = changed(ask).some((name) => ON_THE_WAY.includes(name) && doc[name])
  return insist(
    !isOther || mayCorrect(ask),
    'Container đã giao: chỉ người đóng, quản trị viên hoặc người được giao quyền truy xuất mới sửa số seal, vận đơn, nơi đến.',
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

/**
 * The job `delivery-contracts` shows or hides the gardens of containers by their contract's channel: a partner would decide so
 * about what the company packed. `by`: how containers name the record.
 */
function leavesGardens(ask: Ask, by: 'orderId' | 'diId') {
  const { id, next, find, earlier } = ask
  if (!next || !partnerOf(ask) || !changed(ask).some((name) => name === 'channel' || name === 'orderId')) return true
  const isShown = channelRuleOf(ask, { orderId: next.orderId as string, [by]: id }).publicTraceGeo !== false
  const other = (find(CONTAINERS, by, '==', id) as unknown as Container[]).find(
    (one) =>
      (one.publicTraceGeo !== false) !== isShown &&
      !containerSettled(one, earlier) &&
      !isByPartner({ doc: { ...one }, earlier }),
  )
  return insist(!other, `Công ty đã đóng container ${other?.containerCode}: nhờ công ty đổi kênh bán.`)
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
  return (
    isUnmarked(ask) &&
    isOwnStamp(ask) &&
    keepsSettled(ask, instructionSettled) &&
    keepsOwner(ask, 'diId') &&
    leavesGardens(ask, 'diId') &&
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
  const answers = () => (partnerOf(ask) ? isByPartner(ask) : isEntrusted(ask))
  if (!doc || (next && (!OF_BUYER.some(isOther) || answers()))) return true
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
  leavesGardens(ask, 'orderId') &&
  hasOwnCode(ask, ORDERS, 'orderCode', 'hợp đồng')

/** Without one of these no list shows the record, or nothing is in it. */
const CORE = 'containerCode orderCode diCode orderId diId lotIds lotEntries'.split(' ')
const isEmptied = ({ doc, next }: Ask) =>
  !next || CORE.some((name) => [doc?.[name] ?? ''].flat().join('') && ![next[name] ?? ''].flat().join(''))
/** What the company planned and packed of a partner's goods is not gone one morning. */
const byPartner = (keeps: (ask: Ask) => boolean) => (ask: Ask) =>
  (!isEmptied(ask) || insist(isByPartner(ask), 'Công ty đã lập hồ sơ này: nhờ công ty xóa.')) && keeps(ask)

export const rules: Rules = {
  [CONTAINERS]: {
    holds: CONTAINER_HELD,
    ...ofBoth((ask) => mayTrace(ask, 'containers') && keepsContainer(ask), byPartner(keepsContainer)),
  },
  [ORDERS]: {
    holds: ORDER_HELD,
    ...ofBoth((ask) => mayTrace(ask, 'orders') && keepsOrder(ask), byPartner(keepsOrder)),
  },
  [INSTRUCTIONS]: {
    holds: INSTRUCTION_HELD,
    ...ofBoth((ask) => mayTrace(ask, 'delivery') && keepsInstruction(ask), byPartner(keepsInstruction)),
  },
}
