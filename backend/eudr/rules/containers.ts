// Why a container is refused: goods leave once, what has left stays, and strangers see no more of it than its channel shows.
import { takenBeside } from '#eudr/containers/core/beside'
import { unitsByHand, unitsInContainers } from '#eudr/containers/core/shipped'
import { containerSettled, filedFor, hasLeft } from '#eudr/settled'
import { type Container, CONTAINER_FIELDS, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { twins } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'
import { keepsSettled } from '#backend/rules/settled'
import { failedLatex } from '#backend/sanxuat/rules/latex-results'
import { afterCommit, deliveryOf, isFilling, leftBeside, storageOf, unitsThere } from '#backend/sanxuat/rules/left-once'
import { channelRuleOf, mayHold, saleOf } from './garden-gate'
import { keepsCompanys, ofBoth } from './partner-records'
import { mayTrace } from './traceability-rights'

const ownerOf = (record: Ask['doc']) => record?.tollPartnerId || ''
const lotsOf = (container: Ask<Container>['doc']) => (container?.lotIds ?? []).filter(Boolean)

const isPacked = (container: Ask<Container>['doc']) => !!container?.containerCode && !!lotsOf(container).length
function joinsNoneFiled({ doc, next, earlier }: Ask<Container>) {
  const isMore = !!next?.diId && (next.diId !== doc?.diId || (isPacked(next) && !isPacked(doc)))
  const words = 'Chỉ thị này đã có tờ khai đã nộp, không nhận thêm hàng: chọn chỉ thị khác.'
  return !isMore || insist(!filedFor(next, earlier).length, words)
}

function isOfItsLots(ask: Ask<Container>) {
  const { next, get } = ask
  const owner = ownerOf(next)
  const owners = lotsOf(next).map((id) => ownerOf(get(`${FINISHED_LOTS}/${id}`)))
  const isTouched = changed(ask).some((name) => /^(lotIds|tollPartnerId|orderId|diId)$/.test(name))
  if (!next || !owners.length || !isTouched) return true
  const sale = saleOf(ask, next)
  insist(
    !sale || ownerOf(sale) === owner,
    'Hàng của công ty và của đối tác gia công được bán theo hợp đồng riêng: chọn chỉ thị khác.',
  )
  const isOnes = owners.includes(owner) && owners.every((one) => !one || one === owner)
  return insist(isOnes, 'Container chở hàng của nhiều đối tác: mỗi đối tác một container.')
}

function showsAsChannel(ask: Ask<Container>) {
  const { doc, next } = ask
  const decides = /^(publicTraceGeo|orderId|diId|channel)$/
  if (!next || (doc && !changed(ask).some((name) => decides.test(name)))) return true
  const isShown = (next.publicTraceGeo ?? true) === channelRuleOf(ask, next).publicTraceGeo
  return insist(isShown, 'Quy tắc kênh vừa đổi: tải lại trang rồi lưu lại.')
}

/** What left before it failed may be written down afterwards. */
function passedItsTests(ask: Ask<Container>) {
  const { doc, next } = ask
  const leaves = !!next && hasLeft(next) && !(doc && hasLeft(doc))
  const latex = leaves ? lotsOf(next).map(storageOf).filter(Boolean) : []
  return noFault(latex.map((lot) => failedLatex(ask, lot, String(next!.date || today()))).find(Boolean))
}

/** A partner's may be called like one of the company's. */
function hasOwnCode(ask: Ask<Container>) {
  const { next } = ask
  const isTaken = twins(ask, CONTAINERS, 'containerCode').some((one) => ownerOf(one) === ownerOf(next))
  return insist(!isTaken, `Đã có container ${String(next?.containerCode)}.`)
}

/** What the store took back by a voucher is free already: as packed anew it would leave twice. */
function comesBackOnce({ doc, next, get, earlier }: Ask<Container>) {
  const isBack = !!doc && hasLeft(doc) && !!next && !hasLeft(next)
  const taken = (isBack ? lotsOf(doc) : [])
    .map((id) => ({ ...get(`${FINISHED_LOTS}/${id}`), id }))
    .find((lot) => takenBeside(leftBeside({ get, find: earlier }, lot)) < 0)
  const words = `Lô ${taken?.code} đã nhập lại kho theo phiếu kho, đóng tiếp được ngay: container này giữ nguyên. Phiếu ghi nhầm thì xóa phiếu trước.`
  return insist(!taken, words)
}

/** Of an older container that holds more than there is the rest may be corrected. */
function fitsStock(ask: Ask<Container>) {
  const { id, doc, next, find, after } = ask
  if (!(next?.lotEntries ?? []).every(({ lotId }) => lotsOf(next).includes(lotId))) return false // by `lotIds` the others are found
  const books = afterCommit(ask)
  const lotById = (lot: string) => ({ ...after(`${FINISHED_LOTS}/${lot}`), id: lot })
  const unitsIn = (containers: object[]) => unitsInContainers(containers as Container[], lotById)
  const before = unitsIn([{ ...doc, id }])
  for (const [lotId, units] of unitsIn([{ ...next, id }])) {
    const lot = lotById(lotId)
    const isMoved = !!lot.latexStorage && next?.diId !== doc?.diId // other slips tell of it now
    if (units <= (before.get(lotId) ?? 0) && !isMoved) continue
    insist(!isFilling(books, lot), `Bồn ${lot.code} đang nạp: chốt đầy bồn trước khi xếp container.`)
    const others = unitsIn(find(CONTAINERS, 'lotIds', 'array-contains', lotId)).get(lotId) ?? 0
    const out = takenBeside(leftBeside(books, lot), deliveryOf(books, next!))
    const free = lot.deletedAt ? 0 : unitsThere(books, lot) - unitsByHand(lot) - others - out
    const papers = lot.latexStorage ? 'phiếu xuất không ghi chỉ thị này, hoặc ghi khách khác' : 'phiếu kho'
    const by = out > 0 ? ` (${showNumber(out)} đã xuất theo ${papers})` : ''
    insist(units <= free, `Lô ${lot.code ?? ''} chỉ còn ${showNumber(Math.max(0, free))} trong kho${by}.`)
  }
  return true
}

const container = {
  'what has left or was declared stays': (ask: Ask<Container>) => keepsSettled(ask, containerSettled),
  'a declared delivery takes no more goods': joinsNoneFiled,
  'its owner and its contract are those of its lots; the company’s may lie beside a partner’s': isOfItsLots,
  'its sales channel takes lots of these gardens': mayHold,
  'latex that failed its tests stays here': passedItsTests,
  'its code is given once': hasOwnCode,
  'all containers together hold no more of a lot than there is': fitsStock,
  'what has left comes back once, by the store or as a container': comesBackOnce,
}

export const rules: Rules = {
  [CONTAINERS]: {
    holds: CONTAINER_FIELDS,
    ...ofBoth(
      holdsAll<Ask<Container>>({
        'he works on containers': (ask) => mayTrace(ask, 'containers'),
        'strangers see its gardens as its sales channel has it': showsAsChannel,
        ...container,
      }),
      holdsAll({ 'what the company packed stays': keepsCompanys, ...container }),
    ),
  },
}
