// Where a lot came from: its production trace, and the labels of its packages with the trolleys in them.
import { showConfirm } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { lotBales, lotCode, lotDay, lotWeight } from '#sanxuat/lots/core/finished-lots'
import { packedTrolleysOf } from './rubber-source'
import { db, doc, getDocFromServer } from '#utils/db'
import { notify } from '#utils/notify'
import { liveLot, sourceName } from './factory-lots'
import { EudrBales } from '#eudr/lots/bales'

/**
 * Asks the server and not the local cache, so it rejects when there is no connection; callers need
 * to catch that. A missing document gives undefined.
 */
async function storedLot(id: string): Promise<FinishedLot | undefined> {
  const found = await getDocFromServer(doc(db, FINISHED_LOTS, id))
  return found.exists() ? ({ ...found.data(), id } as FinishedLot) : undefined
}

/**
 * Returns nothing, so that callers can report the failure and leave in one statement.
 */
function unread(error: unknown) {
  console.error('[lots]', error)
  notify('Không đọc được lô. Kiểm tra mạng rồi thử lại.', 'error')
}

export async function traceLotProduction(id: string) {
  let lot: FinishedLot | undefined
  try {
    // The server is asked only for a lot that is not at hand here.
    lot = liveLot(id) ?? (await storedLot(id))
  } catch (error) {
    return unread(error)
  }
  if (!lot) return notify('Không tìm thấy lô', 'error')
  const code = lotCode(lot) || id
  if (lot.origin === 'external')
    return notify(
      `📥 Lô NHẬP NGOÀI (không SX tại NM) — nguồn: ${sourceName(lot.materialSource)}. Lô ${code} · ${lotBales(lot) ?? 0} bành. Truy xuất quy trình SX không áp dụng.`,
      'info',
    )
  const records = lot.sourceLineRecordIds ?? []
  const first = records[0]
  if (!first) return notify('Lô này chưa gắn phiếu sản xuất nguồn — không truy xuất được quy trình.', 'warning')
  // Loaded when first needed. A failed import is logged and becomes undefined, which the next line
  // turns into a message.
  const trace = await import('#sanxuat/trace/trace-dialog').catch((error: unknown) => console.error('[trace]', error))
  if (!trace) return notify('Chưa sẵn sàng truy xuất (module Chế Biến chưa tải).', 'error')
  if (records.length > 1)
    notify(`Lô ${code} từ ${records.length} phiếu SX — đang mở phiếu đầu (các phiếu khác truy xuất tương tự).`, 'info')
  const sheets = records.map((sheet) => {
    // Each record gets only its own trolleys: with trolleys 3 and 4 from record R1 and 7 from R2,
    // the sheet of R1 names 3 and 4. A record without a match is passed with its id alone.
    const own = (lot.packedTrolleys ?? []).filter(({ recId }) => recId === sheet)
    return { id: sheet, ...(own.length && { trolleyNos: own.map(({ trolleyNo }) => trolleyNo), lotCode: code }) }
  })
  // The first record opens, but the sheets of all of them go along.
  await trace.openLineRecordTrace(first, null, null, null, { sheets })
}

/** Packages that were made with the lot know their trolleys better than the packing sheets of whole records. */
async function trolleysOfPackages(lot: FinishedLot) {
  // Answers null when the packages already know their trolleys, or when the records cannot be
  // read. Packages are looked up only for a lot that lists its trolleys; for others the records
  // are the source.
  const packages = lot.packedTrolleys?.length ? await EudrBales.getByLot(lot.id) : []
  // A single package with trolleys is enough to leave the records aside.
  if (packages.some(({ trolleyAllocations }) => trolleyAllocations?.length)) return null
  // Records that cannot be read now must not take away what the packages know.
  return packedTrolleysOf(lot).catch((error: unknown) => {
    console.warn('[packages]', error)
    return null
  })
}

export async function printKienForLot(id: string) {
  // Checks only that the lot is at hand here; what gets printed is the copy read from the server
  // below.
  if (!liveLot(id)) return notify('Không tìm thấy lô', 'error')
  let lot: FinishedLot | undefined
  try {
    lot = await storedLot(id) // somebody may have filled it up: its packages are made anew with the labels
  } catch (error) {
    return unread(error)
  }
  if (!lot || lot.deletedAt) return notify('Không tìm thấy lô', 'error')
  const bales = lotBales(lot) ?? 0
  // Written as a negation so that a count that is not a number stops here too.
  if (!(bales > 0)) return notify('Lô chưa có số bành > 0 để chia kiện', 'warning')
  const few = lot.isRange ? `Lô ngoài ${lotCode(lot)} ghi chung một dòng` : 'Lô chưa chọn loại bành'
  // Without bales per package the lot cannot be divided, so one package for the whole lot needs
  // consent. After a refusal, the hint to choose a bale type is left out for a range.
  if (!lot.balesPerPackage && !(await showConfirm(`${few} → chỉ tạo 1 kiện. Vẫn in?`))) {
    if (!lot.isRange) notify('Hãy Sửa lô và chọn Loại bành để chia kiện A–D', 'info')
    return
  }
  // Fills gaps with neutral values, 0 for the package sizes and null for `coc`, and passes on only
  // what is listed here.
  const summary: FinishedLot = {
    id,
    code: lotCode(lot),
    factory: lot.factory,
    year: lot.year,
    product: lot.product,
    totalBales: bales,
    totalWeight: lotWeight(lot),
    balesPerPackage: lot.balesPerPackage ?? 0,
    packagesPerLot: lot.packagesPerLot ?? 0,
    isRange: lot.isRange,
    baleWeight: lot.baleWeight ?? 0,
    coc: lot.coc ?? null,
    materialType: lot.materialType ?? '',
    productionDate: lotDay(lot),
    declaredSource: lot.declaredSource,
  }
  try {
    // Inside the same try as the printing, so a failure to read the packages ends in one message
    // as well.
    const crateAllocations = await trolleysOfPackages(lot)
    await EudrBales.printForLot(id, { lot: summary, crateAllocations })
  } catch (error) {
    console.error('[packages]', error)
    notify(`Lỗi in QR kiện: ${reasonOf(error)}`, 'error')
  }
}
