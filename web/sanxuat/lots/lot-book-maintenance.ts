// For administrators, from the console: the older lot book joins the common one, and lots get what their records know.
// `await TabFinishedLots.migrateOldLots(true)` only counts. What they list are warnings: the page's console is quiet otherwise.
import { FINISHED_LOTS, type FinishedLot, OLD_LOTS } from '#records/finished-lots'
import { lotYear } from '#sanxuat/lots/core/finished-lots'
import { me } from '#utils/me'
import { missingOrigin } from './rubber-source'
import { SxPerm } from '#sanxuat/perm'
import { addDoc, collection, db, doc, getDocsFromServer, serverTimestamp, updateDoc } from '#utils/db'
import { notify } from '#utils/notify'
import { loadFinishedLots } from './factory-lots'

const stamps = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id })

function mayMaintain() {
  const may = SxPerm.isAdmin()
  if (!may) notify('Chỉ quản trị viên được chạy công cụ này.', 'error')
  return may
}

async function stored(name: string): Promise<FinishedLot[]> {
  const { docs } = await getDocsFromServer(collection(db, name))
  return docs.map((one) => ({ ...one.data(), id: one.id }) as FinishedLot)
}

const keyOf = (lot: FinishedLot, code: string) => [lot.factory ?? '', code, lotYear(lot) ?? ''].join('|')
const oldCode = ({ code, lotCode, batchNM, materialSuffix = '' }: FinishedLot) =>
  code || lotCode || (batchNM ? `${batchNM}${materialSuffix}` : '')

export async function migrateOldLots(dry = false) {
  if (!mayMaintain()) return undefined
  let [old, now]: FinishedLot[][] = []
  try {
    ;[old, now] = await Promise.all([stored(OLD_LOTS), stored(FINISHED_LOTS)])
  } catch (error) {
    console.error('[lots]', error)
    notify(`Lỗi đọc dữ liệu di trú: ${(error as Error).message}`, 'error')
    return undefined
  }
  const known = new Set(now!.map((lot) => keyOf(lot, lot.code || lot.lotCode || '')))
  const fresh = old!.filter((lot) => {
    const code = oldCode(lot)
    if (lot.deletedAt || !code || known.has(keyOf(lot, code))) return false
    known.add(keyOf(lot, code))
    return true
  })
  const skipped = old!.length - fresh.length
  console.warn(`${dry ? '[DRY-RUN] ' : ''}${old!.length} lô cũ, ${fresh.length} lô di trú, ${skipped} bỏ qua`)
  if (dry) {
    notify(`DRY-RUN: ${fresh.length} lô sẽ di trú, ${skipped} bỏ qua (xem console)`, 'info')
    return { migrate: fresh.length, skipped }
  }
  if (!fresh.length) {
    notify('Không có lô cũ cần di trú (đã đồng bộ)', 'info')
    return { migrate: 0, skipped }
  }
  let migrated = 0
  for (const lot of fresh) {
    const code = oldCode(lot)
    const { factory = '', product = '', batchNM = '', materialSource = '', materialSuffix = '' } = lot
    const { packDate = '', grade = '', viTriKho = '', notes = '', soBanh = null, weightKg = null } = lot
    try {
      await addDoc(collection(db, FINISHED_LOTS), {
        factory,
        product,
        batchNM,
        materialSource,
        materialSuffix,
        code,
        lotCode: code,
        productionDate: packDate,
        packDate,
        year: lotYear({ year: lot.year, packDate }) ?? null,
        totalBales: soBanh,
        soBanh,
        totalWeight: weightKg,
        weightKg,
        grade,
        viTriKho,
        notes,
        status: lot.status || 'packed',
        source: 'sanxuat',
        migratedFrom: OLD_LOTS,
        migratedFromId: lot.id,
        createdAt: lot.createdAt ?? serverTimestamp(),
        createdBy: lot.createdBy ?? me.id,
        ...stamps(),
      })
      migrated++
    } catch (error) {
      console.error('[lots]', code, error)
    }
  }
  notify(`Đã di trú ${migrated}/${fresh.length} lô sang sổ chung (bỏ qua ${skipped}). Bản gốc GIỮ nguyên.`, 'success')
  await loadFinishedLots()
  return { migrated, skipped }
}

export async function repairLotInfo(dry = false) {
  if (!mayMaintain()) return undefined
  const count = { fixed: 0, skipped: 0, noSource: 0 }
  for (const lot of await stored(FINISHED_LOTS)) {
    const { product, grade, materialSource, declaredSource } = lot
    const whole = product && grade && grade !== '-' && materialSource && declaredSource?.plotCodes?.length
    if (lot.deletedAt || whole) {
      count.skipped++
      continue
    }
    if (!lot.sourceLineRecordIds?.length) {
      count.noSource++
      continue
    }
    try {
      // A record or tank that cannot be read leaves the lot as it is: half an origin would pass for a whole one.
      const change = await missingOrigin(lot)
      if (!Object.keys(change).length) {
        count.skipped++
        continue
      }
      console.warn(`${dry ? '[DRY-RUN] ' : ''}${lot.code ?? lot.id}`, change)
      if (!dry) await updateDoc(doc(db, FINISHED_LOTS, lot.id), { ...change, ...stamps() })
      count.fixed++
    } catch (error) {
      console.error('[lots]', lot.code ?? lot.id, error)
    }
  }
  const { fixed, skipped, noSource } = count
  notify(`Vá lô: ${fixed} ${dry ? 'sẽ vá (DRY)' : 'đã vá'}, bỏ qua ${skipped}, thiếu nguồn ${noSource}`, 'info')
  if (!dry) await loadFinishedLots()
  return count
}
