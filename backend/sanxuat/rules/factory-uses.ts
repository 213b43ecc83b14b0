// What was made of the factory's tanks, batches and sheets: while it is there, they stay, and are used no second time.
import { joinPath } from '#backend/documents/values'
import type { Data } from '#backend/services'
import { FINISHED_LOTS } from '#records/finished-lots'
import { type DryingTrolley, LINE_RECORDS, type LineRecord, type TroughLink } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { laidOver } from '#sanxuat/lines/core/late-changes'
import { dryingTrolleys, isCampaign } from '#sanxuat/lines/core/line-days'
import { isPackedIn, lotCode } from '#sanxuat/lots/core/finished-lots'
import { batchDay, latexDay, laterStep, rolledBy, troughsOf } from '#sanxuat/rolling/core/troughs'
import { withFields } from '#utils/documents/field-at'
import type { Ask } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

export const notDeleted = <Row extends { deletedAt?: unknown }>(found: readonly Row[]) =>
  found.filter(({ deletedAt }) => !deletedAt)
/** As people call them. */
const namesOf = (found: readonly object[]) => {
  const names = (found as readonly Data[]).map(
    (one) => one.recordCode || one.recordNo || one.batchNo || one.code || one.id,
  )
  return [...new Set(names)].slice(0, 3).join(', ')
}

/** Older containers still hold some of them, and give them back. */
const ofBin = /^(deleted|updated)(At|By)$|^packVersion$|^shipments$|shipped(Bales|Weight)$/i
/** What lies in the bin comes back as it was: whoever restores it sees no more of it than its name. */
export const staysAsBinned = (ask: Ask) =>
  insist(
    !ask.doc?.deletedAt || !ask.next?.deletedAt || changed(ask).every((name) => ofBin.test(name)),
    'Mục này đang ở Thùng rác: khôi phục trước khi sửa.',
  )

/** Into the bin, or deleted at once. What lies in the bin already is only purged. */
const goes = ({ doc, next }: Ask) => !!doc && !doc.deletedAt && (!next || !!next.deletedAt)

const movesAway = ({ doc, next }: Ask) => !!doc?.factory && !!next && next.factory !== doc.factory

export function keepsUsedTank(ask: Ask): boolean {
  const { id, find } = ask
  if (!goes(ask) && !movesAway(ask)) return true
  const users = notDeleted([
    ...find(PRODUCTION_BATCHES, 'sourceTankId', '==', id),
    ...find(LINE_RECORDS, 'storageCompartment', '==', id),
    ...find(FINISHED_LOTS, 'blendingRefs', 'array-contains', id),
  ])
  const what = goes(ask) ? 'Không xóa được' : 'Không đổi được nhà máy'
  return insist(!users.length, `${what}: đã dùng cho ${namesOf(users)}, gỡ ở đó trước.`)
}

const troughsIn = (batch: ProductionBatch | null) => (batch ? troughsOf(batch).map(({ muong }) => Number(muong)) : [])
/** The sheets that roll its troughs find it by the day on which it coagulated; older ones have it as their own. */
export function keepsRolledBatch(ask: Ask<ProductionBatch>): boolean {
  const { id, find, doc: was, next: is } = ask
  if (!was || was.deletedAt) return true
  const moves = !goes(ask) && (batchDay(was) !== batchDay(is!) || movesAway(ask))
  const dropped = troughsIn(was).filter((trough) => !troughsIn(is!).includes(trough))
  if (!goes(ask) && !moves && !dropped.length) return true
  const found = ['taodongDate', 'date'].flatMap((field) => find(LINE_RECORDS, field, '==', batchDay(was)))
  const links = ({ linkedBatches = [] }: LineRecord) => linkedBatches.filter(({ batchId }) => batchId === id)
  const sheets = notDeleted(found).filter((sheet) => links(sheet).length)
  if (goes(ask) || moves) {
    const packed = notDeleted(find(FINISHED_LOTS, joinPath(['hoBanh', id]), '>', 0))
    const what = moves ? 'Không đổi được ngày, nhà máy' : 'Không xóa được'
    insist(!sheets.length, `${what}: phiếu ${namesOf(sheets)} còn liên kết.`)
    return insist(!packed.length, `${what}: bành đã vào lô ${namesOf(packed)}.`)
  }
  const troughs = (sheet: LineRecord) =>
    links(sheet).flatMap(({ muongs = [] }: Partial<TroughLink>) => muongs.map(Number))
  return sheets.every((sheet) => {
    const rolled = dropped.find((trough) => troughs(sheet).includes(trough))
    return insist(!rolled, `Mương ${rolled} đã cán ở phiếu ${namesOf([sheet])}: gỡ ở phiếu đó trước.`)
  })
}

/** Lots and labels that are printed keep the origin with which they were made. */
const origin = ['taodongDate', 'storageCompartment']
export function keepsPackedSheet(ask: Ask<LineRecord>): boolean {
  const { doc, next, id } = ask
  const moves = !!doc && !!next && origin.some((name) => doc[name] && doc[name] !== next[name])
  if (!goes(ask) && !moves) return true
  const lots = notDeleted(ask.find(FINISHED_LOTS, 'sourceLineRecordIds', 'array-contains', id))
  const what = moves ? 'Không đổi được ngày tạo đông, ngăn' : 'Không xóa được'
  const ovens = sheetsBeside(ask, doc).filter((sheet) => dryingTrolleys(sheet).some(isLent(id)))
  const words = `lò của phiếu ${namesOf(ovens)} đang giữ thùng ⇄ của phiếu này, gỡ ở đó trước`
  return (
    insist(!lots.length, `${what}: lô thành phẩm ${namesOf(lots)} còn liên kết.`) &&
    insist(!ovens.length, `${what}: ${words}.`)
  )
}

/** Sheets of its days, whose ovens may have taken over trolleys of this one. */
const sheetsBeside = ({ find }: Ask<LineRecord>, sheet: LineRecord | null) =>
  (['date', 'shiftStartDate'] as const).flatMap((name) => {
    const day = sheet?.[name]
    return day ? notDeleted(find(LINE_RECORDS, name, '==', day)) : []
  })
const isLent = (from: string) => (trolley: DryingTrolley) => !!trolley.transferred && trolley.fromRecordId === from

/** A sheet before and after, outside the bin. What comes late is laid over what others have stored. */
function sheetsOf({ id, doc, next }: Ask<LineRecord>) {
  const live = (sheet: LineRecord | null) => (sheet && !sheet.deletedAt ? { ...sheet, id } : null)
  const [was, is] = [live(doc), live(next)]
  return { was, is: was && is?.madeFrom ? withFields(is, laidOver(was, is)) : is }
}

/** Lots name the trolleys that their bales came from: another one would get the number of one that went. */
export function keepsPackedTrolleys(ask: Ask<LineRecord>): boolean {
  const { id, find } = ask
  const { was, is } = sheetsOf(ask)
  if (!was || !is || isCampaign(was)) return true
  const numbers = (sheet: LineRecord) => dryingTrolleys(sheet).map(({ trolleyNo }) => Number(trolleyNo))
  const kept = numbers(is)
  const gone = numbers(was).filter((trolley) => !kept.includes(trolley))
  if (!gone.length) return true
  const lots = notDeleted(find(FINISHED_LOTS, 'sourceLineRecordIds', 'array-contains', id))
  return lots.every((lot) => {
    const packed = gone.find((trolleyNo) => isPackedIn(lot, { record: id, trolleyNo }))
    return insist(!packed, `Thùng ${packed} đã vào lô ${lotCode(lot)}: gỡ / xóa lô đó trước.`)
  })
}

/** What was made of a trough stays on its sheet, and so does the trough: another sheet would roll it again. */
export function keepsUsedTroughs(ask: Ask<LineRecord>): boolean {
  const { was, is } = sheetsOf(ask)
  if (!was || !is) return true
  const kept = is.muongNumbers?.map(Number) ?? []
  const used = (was.muongNumbers ?? []).map(Number).find((trough) => !kept.includes(trough) && laterStep(is, trough))
  return insist(!used, `Mương ${used} đã có ở khâu ${used && laterStep(is, used)} của phiếu: gỡ ở khâu đó trước.`)
}

/** A trough is rolled on one sheet: its crumb would fill trolleys twice. Numbers are those of a factory's day. */
export function rollsOnce({ doc: was, next: is, find }: Ask<LineRecord>): boolean {
  const known = rolledBy(was, is)
  const fresh = rolledBy(is).filter((trough) => !known.includes(trough))
  const day = fresh.length ? latexDay(is!) : ''
  const others = day ? ['taodongDate', 'date'].flatMap((field) => find(LINE_RECORDS, field, '==', day)) : []
  return others.every((other) => {
    const taken = rolledBy(other, is).find((trough) => fresh.includes(trough))
    return insist(!taken, `Mương ${taken} đã nằm ở phiếu ${namesOf([other])}.`)
  })
}

/** One tank makes one batch, also out of the bin, and keeps it: bales and lots of the batch come from the tank's gardens. */
export function hasOwnTank({ doc, next, find }: Ask<ProductionBatch>): boolean {
  const tank = next?.sourceTankId
  insist(!next || !doc?.sourceTankId || doc.sourceTankId === tank, 'Lô đã lập từ một hồ: không đổi được hồ.')
  if (!tank || next.deletedAt || (doc && !doc.deletedAt && doc.sourceTankId === tank)) return true
  const others = notDeleted(find(PRODUCTION_BATCHES, 'sourceTankId', '==', tank))
  return insist(!others.length, `Hồ này đã có lô ${namesOf(others)}.`)
}
