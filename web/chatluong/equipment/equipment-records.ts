// Certificates and sheets of the devices. What follows from them for a device (its calibration plan, its uncertainty) is
// written together with them, in one transaction.
import { LAB_EQUIPMENT } from '#records/laboratory'
import { type DeviceRecord, EQUIPMENT_RECORDS, type LabDevice } from '#records/laboratory-devices'
import { isMain } from '#chatluong/equipment/core/control-plan'
import { registerChanges } from '#chatluong/equipment/core/register-changes'
import { showDay, thisMoment, today } from '#utils/dates'
import {
  collection,
  db,
  doc,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  type Transaction,
  where,
} from '#utils/db'
import { me } from '#utils/me'

/** All records of a device, as the server has them. Throws when it does not answer. */
export async function deviceRecords(deviceId: string): Promise<DeviceRecord[]> {
  const found = await getDocsFromServer(query(collection(db, EQUIPMENT_RECORDS), where('equipId', '==', deviceId)))
  return found.docs.map((one) => ({ ...one.data(), id: one.id }) as DeviceRecord)
}

const stamps = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id || null })

async function deviceIn(transaction: Transaction, id: string) {
  const found = await transaction.get(doc(db, LAB_EQUIPMENT, id))
  return found.exists() ? ({ ...found.data(), id } as LabDevice) : undefined
}

/** Changes fields of a device by what is stored at that moment. */
export const changeDevice = (id: string, decide: (stored: LabDevice) => Partial<LabDevice>) =>
  runTransaction(db, async (transaction) => {
    const device = await deviceIn(transaction, id)
    if (!device) throw new Error('Thiết bị này không còn trong danh mục.')
    const fields = decide(device)
    transaction.update(doc(db, LAB_EQUIPMENT, id), { ...fields, ...stamps() })
    return fields
  })

interface Change {
  /** The stored record; a new one without. */
  id?: string
  /** Of a new one that comes from a paper: the same paper, read on two devices at once, is stored once. */
  paper?: string
  /** Its new fields; null deletes it: a copy stays in the trash. */
  fields: Partial<Omit<DeviceRecord, 'id'>> | null
}

const isSamePaper = (one: Partial<DeviceRecord>, other: Partial<DeviceRecord>) =>
  (['equipId', 'soGiay', 'ngay'] as const).every((field) => one[field] === other[field])

/** Pressed twice, when the form holds only what it suggests, or typed by two people. */
function refuseSame({ loai, ngay, soGiay = '', noiDung = '' }: DeviceRecord, others: readonly DeviceRecord[]) {
  const isSame = (one: DeviceRecord) =>
    one.loai === loai &&
    one.ngay === ngay &&
    (!soGiay || one.soGiay === soGiay) &&
    (isMain(loai) || !noiDung || one.noiDung === noiDung)
  if (others.some(isSame))
    throw new Error(
      `Hồ sơ đã có bản ghi ngày ${showDay(ngay)}${soGiay && `, số ${soGiay}`}. Nếu là giấy khác, nhập số của giấy đó.`,
    )
}

export async function changeRecord({ id, paper, fields }: Change) {
  const { keepInTrash } = fields ? {} : await import('#chatluong/trash/trash')
  const records = collection(db, EQUIPMENT_RECORDS)
  const place = doc(records, ...(id ? [id] : []))
  const work = async (transaction: Transaction) => {
    let ref = place
    if (paper && !id) {
      const there = (await transaction.get(doc(records, paper))).data()
      if (there && isSamePaper(there, fields!)) return paper
      if (!there) ref = doc(records, paper)
    }
    const stored = id ? await transaction.get(ref) : undefined
    if (stored && !stored.exists()) throw new Error('Bản ghi này đã bị xoá ở máy khác.')
    const old = stored && ({ ...stored.data(), id: ref.id } as DeviceRecord)
    const now = fields && ({ ...old, ...fields, id: ref.id } as DeviceRecord)

    const updates: [string, object][] = []
    let before: Pick<DeviceRecord, 'truoc'> = {}
    for (const deviceId of new Set([old?.equipId, now?.equipId])) {
      const device = deviceId && (await deviceIn(transaction, deviceId))
      if (!device) continue
      const others = (await deviceRecords(device.id)).filter((one) => one.id !== ref.id)
      if (now && !old && !paper) refuseSame(now, others)
      const { changes, ...kept } = registerChanges(device, { old, now, others }, today())
      before = { ...before, ...kept }
      if (Object.keys(changes).length) updates.push([device.id, changes])
    }

    const { updatedBy } = stamps()
    if (!fields) {
      keepInTrash!(transaction, stored!, [old!.soGiay, old!.noiDung].filter(Boolean).join(' · '))
      transaction.delete(ref)
    } else if (old) transaction.update(ref, { ...fields, ...before, updatedAt: thisMoment().toISOString(), updatedBy })
    else transaction.set(ref, { ...fields, ...before, createdAt: serverTimestamp(), createdBy: updatedBy })
    for (const [deviceId, changes] of updates)
      transaction.update(doc(db, LAB_EQUIPMENT, deviceId), { ...changes, ...stamps() })
    return ref.id
  }
  return runTransaction(db, work, { entered: id || !fields ? undefined : fields })
}
