// What rests on the factory's tanks, batches and sheets: while it does, they neither go nor are used a second time.
import { joinPath } from '#backend/documents/values'
import type { Data } from '#backend/services'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { LINE_RECORDS, type LineRecord, type TroughLink } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { recordLoads } from '#sanxuat/crumbing/core/filled-trolleys'
import { laidOver } from '#sanxuat/lines/core/late-changes'
import { dryingTrolleys, isCampaign } from '#sanxuat/lines/core/line-days'
import { isPackedIn, lotCode } from '#sanxuat/lots/core/finished-lots'
import { batchDay, latexDay, laterStep, rolledBy, troughsOf } from '#sanxuat/rolling/core/troughs'
import { put } from '#utils/documents/field-at'
import type { Ask } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

export const live = (found: readonly Data[]) => found.filter(({ deletedAt }) => !deletedAt)
const named = (found: readonly Data[], ...fields: string[]) =>
  [...new Set(found.map((one) => String(fields.map((field) => one[field]).find(Boolean) ?? one.id)))]
    .slice(0, 3)
    .join(', ')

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

/** Its trucks would be free for another one, and of what is empty nobody knows how much it gave. */
const isEmptied = ({ doc, next }: Ask) => !!doc?.totalWeight && !!next && !next.totalWeight
/** A compartment that waits for its first trolley is corrected intake by intake. */
const hasWorked = (sheet: Data) =>
  !!dryingTrolleys(sheet as Partial<LineRecord> as LineRecord).length || !!sheet.soBanhByCa || !!sheet.banhExtra

/** Its batches, sheets and lots would lose the origin of their rubber; another factory would have its latex, and no product. */
export function keepsUsedTank(ask: Ask): boolean {
  const moves = !!ask.doc?.factory && !!ask.next && ask.next.factory !== ask.doc.factory
  if (!goes(ask) && !isEmptied(ask) && !moves) return true
  const { id, find } = ask
  const batches = live(find(PRODUCTION_BATCHES, 'sourceTankId', '==', id))
  const campaigns = live(find(LINE_RECORDS, 'storageCompartment', '==', id))
  const sheets = goes(ask) || moves ? campaigns : campaigns.filter(hasWorked)
  const lots = live(find(FINISHED_LOTS, 'blendingRefs', 'array-contains', id))
  const users = [named(batches, 'batchNo'), named(sheets, 'recordCode', 'recordNo'), named(lots, 'code')]
  const what = moves ? 'Không đổi được nhà máy' : 'Không xóa được'
  return insist(!users.some(Boolean), `${what}: đã dùng cho ${users.filter(Boolean).join(', ')}.`)
}

const heldBy = (batch: Pick<ProductionBatch, 'stageData' | 'techParams'> | null) =>
  batch ? troughsOf(batch).map(({ muong }) => Number(muong)) : []

/** The sheets that roll troughs of a batch name the day on which it coagulated; older ones have it as their own. */
export function keepsRolledBatch(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as unknown as (ProductionBatch | null)[]
  const moves =
    !!was && !!is && !was.deletedAt && (batchDay(was) !== batchDay(is) || (!!was.factory && was.factory !== is.factory))
  const kept = heldBy(is!)
  const dropped = was?.deletedAt ? [] : heldBy(was!).filter((trough) => !kept.includes(trough))
  if (!goes(ask) && !moves && !dropped.length) return true
  const day = batchDay(was!)
  const sheets = live(['taodongDate', 'date'].flatMap((field) => ask.find(LINE_RECORDS, field, '==', day))).filter(
    (one) => (one as unknown as LineRecord).linkedBatches?.some(({ batchId }) => batchId === ask.id),
  )
  if (!goes(ask) && !moves) return keepsRolledTroughs(ask, dropped, sheets as unknown as LineRecord[])
  const packed = live(ask.find(FINISHED_LOTS, joinPath(['hoBanh', ask.id]), '>', 0))
  const what = goes(ask) ? 'Không xóa được' : 'Không đổi được ngày, nhà máy'
  return (
    insist(!sheets.length, `${what}: phiếu ${named(sheets, 'recordCode', 'recordNo')} còn liên kết.`) &&
    insist(!packed.length, `${what}: bành đã vào lô ${named(packed, 'code')}.`)
  )
}

/** Their trolleys would weigh nothing and come from nowhere. What two batches name by mistake is taken out of one. */
function keepsRolledTroughs({ id, after }: Ask, dropped: readonly number[], sheets: readonly LineRecord[]) {
  for (const sheet of sheets) {
    const holds = ({ batchId, muongs = [] }: Partial<TroughLink>, trough: number) =>
      muongs.some((one) => Number(one) === trough) &&
      (batchId === id || heldBy(after(`${PRODUCTION_BATCHES}/${batchId}`) as ProductionBatch | null).includes(trough))
    const lost = dropped.find((trough) => {
      const holding = sheet.linkedBatches!.filter((link) => holds(link, trough))
      return holding.length === 1 && holding[0]!.batchId === id
    })
    const words = `Mương ${lost} đã cán ở phiếu ${named([{ ...sheet }], 'recordCode', 'recordNo')}: gỡ ở phiếu đó trước.`
    insist(!lost, words)
  }
  return true
}

/** By these a lot finds the gardens of what was packed from a sheet. */
const origin = ['taodongDate', 'storageCompartment']
export function keepsPackedSheet(ask: Ask): boolean {
  const { doc, next, id } = ask
  const moves = !!doc && !!next && origin.some((name) => doc[name] && doc[name] !== next[name])
  if (!goes(ask) && !moves) return true
  const lots = live(ask.find(FINISHED_LOTS, 'sourceLineRecordIds', 'array-contains', id))
  const what = moves ? 'Không đổi được ngày tạo đông, ngăn' : 'Không xóa được'
  const ovens = takenOver(ask)
  return (
    insist(!lots.length, `${what}: lô thành phẩm ${named(lots, 'code')} còn liên kết.`) &&
    insist(
      !ovens.length,
      `${what}: lò của phiếu ${named(ovens, 'recordCode')} đang giữ thùng ⇄ của phiếu này, gỡ ở đó trước.`,
    )
  )
}

/** Sheets whose ovens took over trolleys of this one: without it these would count for another tank's trough. */
function takenOver({ id, doc, find }: Pick<Ask, 'id' | 'doc' | 'find'>): Data[] {
  const ofItsDays = ['date', 'shiftStartDate'].flatMap((name) =>
    doc?.[name] ? live(find(LINE_RECORDS, name, '==', doc[name])) : [],
  )
  return ofItsDays.filter((sheet) =>
    dryingTrolleys(sheet as Partial<LineRecord> as LineRecord).some(
      ({ transferred, fromRecordId }) => transferred && fromRecordId === id,
    ),
  )
}

/** Trolleys of a sheet's crumb that an oven has got: its own, and in `sheet` of another line those that it took over. */
function driedOf(from: string, crumbed: LineRecord, id: string, sheet: LineRecord) {
  const loads = recordLoads(crumbed)
  return dryingTrolleys(sheet)
    .filter(({ transferred, fromRecordId, timeIn }) => (transferred ? fromRecordId === from : id === from && !!timeIn))
    .map(({ trolleyNo, timeIn, muongNos }) => ({
      name: [sheet.productionLine, Number(trolleyNo)].join('|'),
      // One that stays over night stands on two sheets.
      once: [sheet.productionLine, Number(trolleyNo), timeIn].join('|'),
      troughs: (muongNos?.length ? muongNos : (loads.get(Number(trolleyNo))?.troughs ?? [])).map(Number),
    }))
}

/**
 * A trolley is dried in one oven: while one line takes it over, its own may enter it, too, and its rubber would count twice. Only
 * their number is known, for what is taken over gets a number of the other oven.
 */
export function driesOnce({ id, doc, next, after, find }: Ask): boolean {
  const [was, late] = [doc, next] as unknown as (LineRecord | null)[]
  if (!late || late.deletedAt || isCampaign(late)) return true
  const is = was && late.madeFrom ? put(late, laidOver(was, late)) : late
  const lenders = dryingTrolleys(is).flatMap(({ transferred, fromRecordId }) => (transferred && fromRecordId) || [])
  for (const from of new Set([id, ...lenders])) {
    const source = from === id ? is : (after(`${LINE_RECORDS}/${from}`) as unknown as LineRecord | null)
    if (!source) continue
    // Out of the bin it comes beside what was entered meanwhile.
    const known = new Set(was && !was.deletedAt ? driedOf(from, source, id, was).map(({ name }) => name) : [])
    const fresh = driedOf(from, source, id, is).filter(({ name }) => !known.has(name))
    if (!fresh.length) continue
    const takers = takenOver({ id: from, doc: source as unknown as Data, find }) as unknown as LineRecord[]
    if (from === id && !takers.length) continue
    const inOvens = [
      ...driedOf(from, source, id, is),
      ...(from === id ? [] : driedOf(from, source, from, source)),
      ...takers.flatMap((sheet) => driedOf(from, source, sheet.id, sheet)),
    ]
    const dried = [...new Map(inOvens.map((one) => [one.once, one])).values()]
    const filled = [...recordLoads(source).values()]
    for (const trough of new Set(fresh.flatMap(({ troughs }) => troughs))) {
      const count = (list: readonly { troughs: number[] }[]) =>
        list.filter(({ troughs }) => troughs.includes(trough)).length
      insist(
        !count(filled) || count(dried) <= count(filled),
        `Thùng của mương ${trough} (phiếu ${named([{ ...source }], 'recordCode', 'recordNo')}) đã vào lò khác: mỗi thùng chỉ sấy ở một lò.`,
      )
    }
  }
  return true
}

/** Lots and their labels name the trolleys that their bales came from: another one would get the number of one that went. */
export function keepsPackedTrolleys({ id, doc, next, find }: Ask): boolean {
  const [was, late] = [doc, next] as unknown as (LineRecord | null)[]
  if (!was || was.deletedAt || !late || late.deletedAt || isCampaign(was)) return true
  const is = late.madeFrom ? put(late, laidOver(was, late)) : late
  const numbers = (sheet: LineRecord) => dryingTrolleys(sheet).map(({ trolleyNo }) => Number(trolleyNo))
  const kept = numbers(is)
  const gone = numbers(was).filter((trolley) => !kept.includes(trolley))
  if (!gone.length) return true
  const lots = live(find(FINISHED_LOTS, 'sourceLineRecordIds', 'array-contains', id)) as unknown as FinishedLot[]
  return lots.every((lot) => {
    const packed = gone.find((trolleyNo) => isPackedIn(lot, { record: id, trolleyNo }))
    return insist(!packed, `Thùng ${packed} đã vào lô ${lotCode(lot)}: gỡ / xóa lô đó trước.`)
  })
}

/** What was made of a trough stays on its sheet, and so does the trough: another sheet would roll it again. */
export function keepsUsedTroughs({ doc, next }: Ask): boolean {
  const [was, late] = [doc, next] as unknown as (LineRecord | null)[]
  if (!was || !late || late.deletedAt) return true
  const is = late.madeFrom ? put(late, laidOver(was, late)) : late
  const kept = is.muongNumbers?.map(Number) ?? []
  const used = (was.muongNumbers ?? []).map(Number).find((trough) => !kept.includes(trough) && laterStep(is, trough))
  return insist(!used, `Mương ${used} đã có ở khâu ${used && laterStep(is, used)} của phiếu: gỡ ở khâu đó trước.`)
}

/** A trough is rolled on one sheet: its crumb would fill trolleys twice. Numbers are those of a factory's day. */
export function rollsOnce({ doc, next, find }: Ask): boolean {
  const [was, is] = [doc, next] as unknown as (LineRecord | null)[]
  const known = rolledBy(was, is)
  const fresh = rolledBy(is).filter((trough) => !known.includes(trough))
  if (!fresh.length) return true
  const day = latexDay(is!)
  if (!noted(day, 'troughs of no day')) return false
  for (const other of ['taodongDate', 'date'].flatMap((field) => find(LINE_RECORDS, field, '==', day))) {
    const taken = rolledBy(other as unknown as LineRecord, is).find((trough) => fresh.includes(trough))
    insist(!taken, `Mương ${taken} đã nằm ở phiếu ${named([other], 'recordCode', 'recordNo')}.`)
  }
  return true
}

/** One tank makes one batch, also out of the bin, and keeps it: bales and lots of the batch come from the tank's gardens. */
export function hasOwnTank({ doc, next, find }: Ask): boolean {
  const tank = next?.sourceTankId
  insist(!next || !doc?.sourceTankId || doc.sourceTankId === tank, 'Lô đã lập từ một hồ: không đổi được hồ.')
  if (!tank || next.deletedAt || (doc && !doc.deletedAt && doc.sourceTankId === tank)) return true
  const others = live(find(PRODUCTION_BATCHES, 'sourceTankId', '==', tank))
  return insist(!others.length, `Hồ này đã có lô ${named(others, 'batchNo')}.`)
}
