// Lots say what left them beside their containers, and storage lots of latex what lies in containers beside their slips:
// pages offer what the access rules will let go.
import { isDeepStrictEqual } from 'node:util'
import { setImmediate as breathe } from 'node:timers/promises'
import { type Books, latexOut, leftBeside, storageOf } from '#backend/sanxuat/rules/left-once'
import { withCode } from '#backend/rules/codes'
import { namesakes } from '#backend/sanxuat/rules/factory-goods'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { readAll, readOne } from '#backend/eudr/trace/records'
import { surplusOver } from '#eudr/containers/core/beside'
import { linesOf } from '#eudr/containers/core/shipped'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { EXPORT_SLIPS, type ExportSlip, STORAGE_LOTS } from '#records/latex-workbook'
import { type Instruction, INSTRUCTIONS } from '#records/orders'
import { WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import { lotOfVoucher } from '#sanxuat/warehouse/core/stock'
import { mirrorId } from '#sanxuat/lytam/origin'
import { daily, gathered, onWrite } from '#backend/jobs/index'

type Documents = Backend['documents']
/**
 * The rule functions ask for get and find, and the reader's earlier serves as find.
 */
function booksOf(documents: Documents): Books {
  const { get, earlier: find } = readerFor(documents)
  return { get, find }
}

/**
 * The id is that of a finished lot. If it mirrors a storage lot, that one is brought up to date
 * too, even when the finished lot itself is missing. Both are written just when the result
 * differs, so telling a lot twice costs no second write.
 */
function tell(documents: Documents, id: string) {
  const books = booksOf(documents)
  const lot = readOne(documents, FINISHED_LOTS, id)
  if (lot) {
    const now = leftBeside(books, lot)
    // A missing list counts as empty, which would pass as unchanged. A lot with kgDaXuatLyTam but
    // no list therefore gets an explicit empty one.
    if (!isDeepStrictEqual(lot.leftBeside ?? [], now) || (lot.kgDaXuatLyTam && !lot.leftBeside))
      documents.update(`${FINISHED_LOTS}/${id}`, { leftBeside: now })
  }
  const storage = readOne(documents, STORAGE_LOTS, storageOf(id))
  if (!storage) return
  const { slips, containers } = latexOut(books, storage.id)
  // What the containers hold is set against the slips, and just the surplus over them is kept as
  // packed.
  const packed = surplusOver(containers, slips)
  if (!isDeepStrictEqual(storage.packed ?? [], packed)) documents.update(`${STORAGE_LOTS}/${storage.id}`, { packed })
}
const tellAll = gathered(({ documents }, ids) => {
  for (const id of ids) tell(documents, id)
})

/**
 * The ids alone are wanted here, so the lookup finds no lot on purpose and none is read.
 */
const lotsIn = (container: Container | null) =>
  container ? linesOf(container, () => undefined).map(({ lotId }) => lotId) : []
onWrite(CONTAINERS, ({ backend, before, after }) => {
  // These four decide what a container takes from its lots. A change of anything else, such as a
  // seal code, starts no recount. Otherwise the lots before and after are both told, so one that
  // was taken out gets its goods back.
  const told = (one: Container | null | undefined) => [one?.lotEntries, one?.lotIds, one?.diId, one?.status]
  return isDeepStrictEqual(told(before), told(after))
    ? undefined
    : tellAll(backend, [...lotsIn(before!), ...lotsIn(after!)])
})

/**
 * Slips name storage lots while tell works from finished lots, so each loId is turned into its
 * mirrored id. Rows without a lot are skipped.
 */
const takenBy = (slips: readonly (Partial<ExportSlip> | null)[]) =>
  slips.flatMap((slip) => (slip?.rows ?? []).flatMap(({ loId }) => (loId ? mirrorId(loId) : [])))
onWrite(EXPORT_SLIPS, ({ backend, before, after }) => tellAll(backend, takenBy([before, after])))

/** Whether a slip is of this delivery rests on its number and buyer. */
onWrite(INSTRUCTIONS, ({ backend, before, after }) => {
  const told = (one: Instruction | null | undefined) => [one?.diCode, one?.orderId, one?.buyerName]
  if (isDeepStrictEqual(told(before), told(after))) return undefined
  const books = booksOf(backend.documents)
  // When a diCode goes from CT-1 to CT-2, slips carrying either code are looked up: the first may
  // lose their delivery, the second may gain one.
  return tellAll(
    backend,
    [before, after].flatMap((one) => takenBy(withCode(books, EXPORT_SLIPS, 'chiThi', one?.diCode))),
  )
})

/**
 * Several lots can share a batch number, so the voucher itself decides among the namesakes.
 * Without a batch number there is no lot to tell.
 */
function lotOf(documents: Documents, voucher: WarehouseVoucher | null) {
  if (!voucher?.batchNo) return undefined
  return lotOfVoucher(voucher, namesakes(booksOf(documents), voucher.batchNo).lots)?.id
}
onWrite(WAREHOUSE_VOUCHERS, ({ backend, before, after }) =>
  tellAll(
    backend,
    [before, after].map((one) => lotOf(backend.documents, one as WarehouseVoucher | null)),
  ),
)

/** A new copy of latex that has left already; and no page says this itself. */
onWrite(FINISHED_LOTS, ({ backend, id, before, after, judged }) => {
  const isNew = !before && !!storageOf(id)
  // The backend's own write of the list stops here, or tell would set itself off again. A page
  // that changes the list has it counted anew.
  const isOurs = !judged || isDeepStrictEqual(before?.leftBeside, after?.leftBeside)
  return !after || (isOurs && !isNew) ? undefined : tellAll(backend, [id])
})

/** What was written before lots said so, or follows from the settings. */
daily('leftBeside', '02:50', async ({ documents }) => {
  // Both collections are read before the first pause, but tell reads each lot afresh, so changes
  // made during the run are counted.
  const vouchers = readAll(documents, WAREHOUSE_VOUCHERS)
  const latex = readAll(documents, STORAGE_LOTS).map(({ id }) => mirrorId(id))
  for (const id of new Set(latex)) {
    tell(documents, id)
    // Yields to the event loop after each lot, so that a long run does not hold up other requests.
    await breathe()
  }
  const known = new Set<string>()
  for (const voucher of vouchers) {
    const id = lotOf(documents, voucher)
    // With three vouchers for one lot, the lot is told once, yet each voucher that lacks a lotId
    // still gets it written below.
    if (id && !known.has(id)) tell(documents, id)
    if (id) known.add(id)
    // Next year's lot of this number takes it over no more.
    if (id && !voucher.lotId) documents.update(`${WAREHOUSE_VOUCHERS}/${voucher.id}`, { lotId: id })
    await breathe()
  }
})
