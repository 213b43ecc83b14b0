// Receipts of raw latex that the factory took in from gardens: the newest ones, also without a network, and all once somebody
// looks for one. New ones that the server could not take lie on the device and are sent when it can be reached.
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { MATERIAL_RECEIPTS, type MaterialReceipt } from '#records/material-receipts'
import { loadMapPlots } from '#sanxuat/gardens/company-plots'
import { gardens, loadGardens } from '#sanxuat/gardens/supplier-gardens'
import { SxPerm } from '#sanxuat/perm'
import {
  answered,
  collection,
  db,
  deleteDoc,
  doc,
  getDocs,
  getDocsFromServer,
  limit,
  orderBy,
  query,
  type QuerySnapshot,
  serverTimestamp,
  where,
} from '#utils/db'
import { dayOf, instantOf, showDay, today } from '#utils/dates'
import { isUnsentId, keepList, deviceRows, type ListStore, saveWaiting, sendList } from '#utils/lists/device-list'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { networkIsAway, whileNetworkHolds } from '#utils/network'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { readRows } from '#utils/lists/whole-collection'
import { correctReceipt } from './receipt-correction'

const MAX_READ = 100

export type KeptReceipt = MaterialReceipt & { id: string }

/** The newest first; before them those that only this device has. */
export const receipts: KeptReceipt[] = []
export const receiptsReading = { failed: false, done: false }

/** On the device times are texts: the day becomes a time again before it is sent. */
const device: ListStore = {
  read(key) {
    const rows = deviceValue<KeptReceipt[]>(key)
    return Array.isArray(rows) ? rows.map((row) => ({ ...row, date: instantOf(row.date) ?? null })) : rows
  },
  write: keepOnDevice,
}

const hold = (list: readonly KeptReceipt[]) => receipts.splice(0, Infinity, ...list)

const rowsOf = ({ docs }: QuerySnapshot) =>
  docs.map((one): KeptReceipt => ({ ...(one.data({ serverTimestamps: 'estimate' }) as MaterialReceipt), id: one.id }))

const readNewest = async () =>
  rowsOf(
    answered(await getDocs(query(collection(db, MATERIAL_RECEIPTS), orderBy('createdAt', 'desc'), limit(MAX_READ)))),
  )

/** Those of a day: a colleague may have typed one in since the list was read. Without a network what this device knows. */
export async function receiptsOfDay(day: string): Promise<readonly KeptReceipt[]> {
  if (networkIsAway()) return receipts
  try {
    const sameDay = query(collection(db, MATERIAL_RECEIPTS), where('date', '==', new Date(day)))
    return [
      ...rowsOf(await whileNetworkHolds(getDocsFromServer(sameDay))),
      ...receipts.filter(({ id }) => isUnsentId(id)),
    ]
  } catch (error) {
    console.warn('[material receipts]', (error as Error).message)
    return receipts
  }
}

/** Somebody looks for a receipt, or wants all of them in a file. */
let wantsAll = false

let readings = 0

async function addOlder() {
  if (!wantsAll || receipts.length < MAX_READ) return
  const mine = ++readings
  const made = ({ createdAt }: KeptReceipt) => +(instantOf(createdAt) ?? 0)
  const stored = await readRows<KeptReceipt>(collection(db, MATERIAL_RECEIPTS))
  if (mine !== readings) return // a later one knows what was saved or deleted meanwhile
  const held = new Set(receipts.map(({ id }) => id))
  hold([...receipts, ...stored.filter(({ id }) => !held.has(id)).sort((one, other) => made(other) - made(one))])
}

let latest: Promise<void> | undefined
export const loadReceipts = () => (latest = load())

/** Done when all are here, or could not be read. */
export async function readOlder() {
  if (!wantsAll && receipts.length >= MAX_READ) {
    wantsAll = true
    void loadReceipts()
  }
  for (let one; one !== latest;) await (one = latest)
}

async function load() {
  void loadMapPlots().catch((error: Error) => console.warn('[garden map]', error.message))
  if (!gardens.length) void loadGardens()
  hold(deviceRows<KeptReceipt>(MATERIAL_RECEIPTS, device))
  redraw()
  try {
    hold(keepList<KeptReceipt>(MATERIAL_RECEIPTS, await readNewest(), device))
    await addOlder()
    receiptsReading.failed = false
  } catch (error) {
    console.warn('[material receipts]', (error as Error).message)
    receiptsReading.failed = true
  }
  receiptsReading.done = true
  redraw()
  if (receiptsReading.failed || !receipts.some(({ id }) => isUnsentId(id))) return
  const isMine = ({ createdBy }: Partial<KeptReceipt>) => !createdBy || createdBy === me.id
  if ((await sendList(MATERIAL_RECEIPTS, undefined, device, isMine)).sent) await loadReceipts()
}

/** The same for the chosen factory; most receipts name none. */
export async function receiptsHere() {
  try {
    const all = await readNewest()
    return all.filter(({ factory }) => !factory || factory === modules.currentFactory)
  } catch (error) {
    console.error('[material receipts]', error)
    return [...receipts]
  }
}

/** Writes what differs from the record as the form first showed it. A refusal is thrown. */
export async function storeReceipt(record: MaterialReceipt, shown?: KeptReceipt) {
  const by = { updatedBy: me.id || null }
  let offline: boolean
  if (shown && !isUnsentId(shown.id)) {
    const same = (name: string) => {
      const [now, before] = [record, shown].map((one) => one[name as keyof MaterialReceipt])
      return name === 'date' ? dayOf(now as Date) === dayOf(before as Date) : now === before
    }
    const changes = Object.fromEntries(Object.entries(record).filter(([name]) => !same(name)))
    const stamps = { updatedAt: serverTimestamp(), ...by }
    offline = !(await correctReceipt(doc(db, MATERIAL_RECEIPTS, shown.id), changes, stamps, { shown }))
  } else {
    const row: Partial<KeptReceipt> = { ...record, ...by, ...(shown ? { id: shown.id } : { createdBy: by.updatedBy }) }
    const [id] = await saveWaiting(MATERIAL_RECEIPTS, [row], undefined, device)
    offline = isUnsentId(id!)
  }
  if (offline) notify('Đã lưu offline!', 'success')
  else notify(shown ? 'Cập nhật thành công!' : 'Tạo phiếu thành công!', 'success')
  void loadReceipts()
}

export async function deleteReceipt(id: string) {
  if (!SxPerm.guard('tiepnhan', 'delete')) return
  if (!(await showConfirm('Bạn có chắc muốn xóa phiếu này?'))) return
  try {
    if (!isUnsentId(id)) await deleteDoc(doc(db, MATERIAL_RECEIPTS, id))
  } catch (error) {
    console.error('[material receipts]', error)
    return notify(`Lỗi xóa dữ liệu: ${reasonOf(error)}`, 'error')
  }
  device.write(
    MATERIAL_RECEIPTS,
    deviceRows<KeptReceipt>(MATERIAL_RECEIPTS, device).filter((one) => one.id !== id),
  )
  notify('Đã xóa!', 'success')
  await loadReceipts()
}

export async function exportReceipts() {
  await readOlder()
  if (wantsAll && receiptsReading.failed)
    notify(`Chưa tải được các phiếu cũ: tệp Excel chỉ có ${receipts.length} phiếu. Có mạng thì xuất lại.`, 'warning')
  if (!receipts.length) return notify('Không có dữ liệu để xuất', 'warning')
  const heads = ['Số Phiếu', 'Ngày', 'Mã Vườn', 'Biển Số Xe', 'TL Cân Vào (kg)', 'TL Cân Ra (kg)', 'TL Ròng (kg)']
  const rows = receipts.map((one) => [
    one.receiptNo,
    showDay(one.date),
    originOfReceipt(one),
    one.vehicleNo,
    one.grossWeight,
    one.tareWeight,
    one.netWeight,
    one.drcPercent,
    one.dryWeight,
  ])
  try {
    const { saveSheet } = await import('#utils/papers/excel')
    await saveSheet([[...heads, 'DRC (%)', 'TL Khô (kg)'], ...rows], 'Phiếu Nhập', `PhieuNhap_${today()}.xlsx`)
  } catch (error) {
    console.error('[material receipts]', error)
    return notify(`Lỗi xuất file: ${reasonOf(error)}`, 'error')
  }
  notify('Đã xuất file Excel!', 'success')
}

/** A supplier's code as it is by now, for another garden may have got the one of before; or the team. */
export const originOfReceipt = ({ gardenCode, gardenId }: MaterialReceipt) =>
  gardens.find(({ id }) => id === gardenId)?.code || gardenCode || gardenId

publish({ receipts, loadReceipts, deleteReceipt, exportReceipts })
