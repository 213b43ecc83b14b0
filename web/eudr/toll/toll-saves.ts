// What people change in the flow of a partner's rubber, and what must hold before it is stored.
import { BLENDING, type Tank } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import {
  TOLL_CATEGORIES,
  type CompanyVehicle,
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_TRANSSHIPMENTS,
  type TollCategory,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
} from '#records/toll'
import {
  allocateStock,
  changedOutputs,
  dryKgOf,
  isAccepted,
  plotsOf,
  stockRows,
  takenKg,
  totalKg,
} from '#eudr/toll/core/toll-flow'
import { EudrTollDelivery, receipts, refreshPartner, saveBy } from './toll-delivery'
import { lotSettled } from '#eudr/settled'
import { newCode } from '#utils/codes'
import { showDay } from '#utils/dates'
import { setDoc } from '#utils/db'
import { type BatchOperation, FirestoreService } from '#utils/documents/firestore-service'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { settledNow } from '#utils/documents/settled-now'
import { refuseUnread } from '#utils/together/unread'
import { whenSaved } from '#utils/documents/when-saved'
import { isEqual } from '#utils/together/merge'

type Fields<Type> = Omit<Type, 'id' | 'tollPartnerId' | 'createdAt' | 'createdBy' | 'updatedAt' | 'updatedBy'>

const stored = <Row>(row: Row | undefined): Row => {
  if (!row) throw new Error('Bản ghi này vừa bị người khác xóa')
  return row
}

/** Two people in one record: the later one looks again, instead of putting back what the other has changed. */
function tellOfOthers<Row extends object>(shown: Row | undefined, now: Row, fields: readonly (keyof Row)[]) {
  const stays = (name: keyof Row) => isEqual(shown?.[name] ?? '', now[name] ?? '')
  if (shown && !fields.every(stays)) throw new Error('Người khác vừa sửa bản ghi này. Đóng rồi mở lại để sửa tiếp.')
}

const carriers = (partner: string, receiptId: string) =>
  EudrTollDelivery.forShipments(partner).filter(({ receiptRefs }) => receiptRefs?.includes(receiptId))

const reloaded = (partner: string, shipmentId: string, except?: string) =>
  EudrTollDelivery.forTransships(partner).find(
    ({ id, inputShipmentIds }) => id !== except && inputShipmentIds.includes(shipmentId),
  )

/** Transshipments keep the plots of what was reloaded: they follow a change of these shipments. */
function followers(partner: string, changed: readonly Pick<TollShipment, 'id' | 'plotCodes'>[]): BatchOperation[] {
  const ids = new Set(changed.map(({ id }) => id))
  const now = [...EudrTollDelivery.forShipments(partner).filter(({ id }) => !ids.has(id)), ...changed]
  return EudrTollDelivery.forTransships(partner)
    .filter(({ inputShipmentIds }) => inputShipmentIds.some((id) => ids.has(id)))
    .map(({ id, inputShipmentIds }) => ({
      type: 'update',
      collection: TOLL_TRANSSHIPMENTS,
      docId: id,
      data: { plotCodes: plotsOf(inputShipmentIds, now) },
    }))
}

// ---- receipts

export const newReceiptNo = (day: string) =>
  `PN${day.slice(2).replaceAll('-', '')}-${newCode().slice(0, 5).toUpperCase()}`

const isAlone = ({ receiptRefs }: TollShipment, id: string) => receiptRefs.every((one) => one === id)

type Load = Pick<TollShipment, 'allocations' | 'receiptRefs'>
/**
 * A receipt was corrected or deleted. The trucks that took of it carried what lay at their point, and are loaded anew from
 * that; of one that turns out to be of another point they keep only what is missing. `now`: all receipts, as they are to be.
 */
function loadedAnew(trucks: readonly TollShipment[], id: string, now: readonly TollReceipt[]) {
  const loads = new Map<string, Load>()
  for (const truck of [...trucks].reverse()) {
    const { tollPartnerId, vehicleNo, ngay, category, freshKg, receptionPointId: pointId } = truck
    const receipts = now.filter((one) => one.tollPartnerId === tollPartnerId)
    const known = EudrTollDelivery.forShipments(tollPartnerId)
    const shipments = known.map((one) => ({ ...one, ...loads.get(one.id) }))
    const there = { receipts, shipments, category, pointId, except: truck.id, until: ngay }
    const elsewhere = receipts.filter((one) => one.id === id && pointId && one.receptionPointId !== pointId)
    const rows = [...stockRows(there), ...stockRows({ ...there, receipts: elsewhere, pointId: '' })]
    const { entries, short } = allocateStock(rows, freshKg)
    if (short > 0.01)
      throw new Error(
        `Xe ${vehicleNo} ngày ${showDay(ngay)} chở ${showNumber(freshKg)} kg, mà điểm tiếp nhận thiếu ${showNumber(short)} kg: giảm KL xuất của xe trước`,
      )
    loads.set(truck.id, { allocations: entries, receiptRefs: entries.map(({ receiptId }) => receiptId) })
  }
  return loads
}

/** What trucks and their transshipments say after a change of these loads, and of the gardens of receipts. */
function reloads(
  partner: string,
  trucks: readonly (Partial<TollShipment> & Pick<TollShipment, 'id' | 'receiptRefs'>)[],
  now: readonly TollReceipt[],
): BatchOperation[] {
  const changed = trucks.map((truck) => ({ ...truck, plotCodes: plotsOf(truck.receiptRefs, now) }))
  return [
    ...changed.map(({ id: docId, ...data }): BatchOperation => ({
      type: 'update',
      collection: TOLL_SHIPMENTS,
      docId,
      data,
    })),
    ...followers(partner, changed),
  ]
}

/**
 * A new one only adds stock and may wait on the device for the network: false while it does. `shown`: the receipt as the
 * form first showed it.
 */
export async function saveReceipt(
  partner: string,
  fields: Fields<TollReceipt>,
  id?: string,
  shown?: TollReceipt,
): Promise<boolean> {
  if (!id) {
    const arrived = await whenSaved(
      FirestoreService.createDoc(TOLL_RECEIPTS, { tollPartnerId: partner, ...fields }, undefined, setDoc.later),
    )
    await refreshPartner(partner)
    return arrived
  }
  return saveBy(partner, () => {
    const before = stored(EudrTollDelivery.getById(id))
    tellOfOthers(shown, before, ['ngay', 'subtype', 'receptionPointId', 'phase', 'freshKg', 'plotCodes'])
    const trucks = carriers(partner, id)
    const { receptionPointId, receptionPointName } = fields
    // One that was weighed in before the partner had points is given its own.
    const isMoved = !!before.receptionPointId && receptionPointId !== before.receptionPointId
    const takes = ({ category }: TollShipment) =>
      (TOLL_CATEGORIES[category]?.kinds as readonly string[] | undefined)?.includes(fields.subtype)
    if (fields.subtype !== before.subtype && !trucks.every(takes))
      throw new Error('Phiếu này đã xuất theo xe không chở loại mủ đó: không đổi được loại mủ')
    // A truck loads at one point: one that took nothing else turns out to have been there, too.
    const follows = (truck: TollShipment) => isMoved && isAlone(truck, id)
    const isShort = fields.freshKg < (takenKg([before], trucks).get(id) ?? 0) - 0.005
    const now = receipts.map((one) => (one.id === id ? { ...one, ...fields } : one))
    const loads = loadedAnew(isMoved || isShort ? trucks.filter((truck) => !follows(truck)) : [], id, now)
    const changed = trucks.map((truck) => ({
      id: truck.id,
      receiptRefs: truck.receiptRefs,
      ...loads.get(truck.id),
      ...(follows(truck) && { receptionPointId, receptionPointName }),
    }))
    return [{ type: 'update', collection: TOLL_RECEIPTS, docId: id, data: fields }, ...reloads(partner, changed, now)]
  })
}

/** Lots of this rubber that have left or were declared go on naming the gardens that it had before. '' for none. */
export async function declaredBefore(partner: string, receiptId: string): Promise<string> {
  const trips = carriers(partner, receiptId).flatMap(({ id }) => reloaded(partner, id)?.id ?? [])
  const bins = trips.length ? await compartmentsOf(partner, trips) : []
  const lots = await Promise.all(
    bins.map(({ id }) => FirestoreService.getDocs(FINISHED_LOTS, { where: [['blendingRefs', 'array-contains', id]] })),
  )
  const read = new Map()
  const held = lots.flat().map(async (lot) => {
    const settled = await settledNow(lotSettled, lot as unknown as FinishedLot, read)
    return settled ? `lô ${lot.code} (${settled.by})` : []
  })
  return [...new Set((await Promise.all(held)).flat())].join(', ')
}

export const removeReceipt = (partner: string, id: string) =>
  saveBy(partner, () => {
    const now = receipts.filter((one) => one.id !== id)
    const loads = [...loadedAnew(carriers(partner, id), id, now)].map(([truck, load]) => ({ id: truck, ...load }))
    return [{ type: 'delete', collection: TOLL_RECEIPTS, docId: id }, ...reloads(partner, loads, now)]
  })

// ---- shipments

export interface ShipmentForm {
  ngay: string
  vehicleNo: string
  category: TollCategory
  exportType: 'congty' | 'khac'
  receptionPointId: string
  kg: number
}

/** What a truck would take, by the lists as they are held now. */
export function planShipment(
  partner: string,
  form: Pick<ShipmentForm, 'ngay' | 'category' | 'receptionPointId' | 'kg'>,
  id?: string,
) {
  const known = EudrTollDelivery.forPartner(partner)
  const rows = stockRows({
    receipts: known,
    shipments: EudrTollDelivery.forShipments(partner),
    category: form.category,
    pointId: form.receptionPointId,
    except: id,
    until: form.ngay,
  })
  const { entries, short } = allocateStock(rows, form.kg)
  const receiptRefs = entries.map(({ receiptId }) => receiptId)
  return { rows, entries, short, receiptRefs, plotCodes: plotsOf(receiptRefs, known), freshKg: totalKg(entries) }
}

/** Gives what was stored; undefined when there is no stock or the person declined to send less. */
export async function saveShipment(partner: string, form: ShipmentForm, id?: string, shown?: TollShipment) {
  const { kg, ...fields } = form
  type Plan = ReturnType<typeof planShipment>
  let planned: Plan | undefined
  let agreed = 0
  const saved = await saveBy(partner, async () => {
    planned = planShipment(partner, form, id)
    if (id) {
      const before = stored(EudrTollDelivery.forShipments(partner).find((one) => one.id === id))
      // On other vehicles by now: who corrects its plate leaves its load as it was.
      const loaded = ['ngay', 'category', 'receptionPointId'] as const
      const isSame = kg === before.freshKg && loaded.every((name) => form[name] === before[name])
      if (isSame && reloaded(partner, id) && before.allocations?.length)
        planned = { ...planned, ...before, entries: before.allocations, short: 0 }
      tellOfOthers(shown, before, ['ngay', 'vehicleNo', 'category', 'exportType', 'receptionPointId', 'freshKg'])
      if (reloaded(partner, id) && (before.category !== form.category || form.exportType !== 'congty'))
        throw new Error('Xe này đã sang xe tại khẩu: không đổi được loại mủ và nơi gửi')
    }
    const { entries, short, receiptRefs, plotCodes, freshKg } = planned
    if (!entries.length) {
      notify('Điểm tiếp nhận không còn tồn để xuất', 'error')
      return undefined
    }
    if (short > 0.01 && short !== agreed) {
      const question = `⚠ Tồn của điểm tiếp nhận THIẾU ${showNumber(short)} kg so với KL xuất (${showNumber(kg)} kg). Vẫn lưu — chỉ xuất theo tồn thực có?`
      if (modules.showConfirm && !(await modules.showConfirm(question))) return undefined
      agreed = short
    }
    const point = EudrTollDelivery.pointsInUse(partner).find((one) => one.id === form.receptionPointId)
    const receptionPointName = point?.name ?? ''
    const data = { ...fields, receptionPointName, allocations: entries, receiptRefs, freshKg, plotCodes }
    if (!id) return [{ type: 'create', collection: TOLL_SHIPMENTS, data: { tollPartnerId: partner, ...data } }]
    return [{ type: 'update', collection: TOLL_SHIPMENTS, docId: id, data }, ...followers(partner, [{ id, plotCodes }])]
  })
  return saved ? planned : undefined
}

export const removeShipment = (partner: string, id: string) =>
  saveBy(partner, () => {
    if (reloaded(partner, id)) throw new Error('Xe này đã sang xe tại khẩu. Bỏ xe này khỏi chuyến sang xe trước.')
    return [{ type: 'delete', collection: TOLL_SHIPMENTS, docId: id }]
  })

// ---- transshipments and acceptance

export interface TransshipmentForm {
  ngay: string
  category: TollCategory
  inputShipmentIds: string[]
  /** Numbers of the vehicles to the company, as typed. */
  vehicles: string[]
}

/** Shipments that may be reloaded; `locked`: they were, elsewhere. */
export const reloadable = (partner: string, category: TollCategory, id?: string) =>
  EudrTollDelivery.forShipments(partner, category)
    .filter(({ exportType }) => (exportType || 'congty') === 'congty')
    .map((shipment) => ({ shipment, locked: !!reloaded(partner, shipment.id, id) }))

export async function saveTransshipment(
  partner: string,
  form: TransshipmentForm,
  id?: string,
  shown?: TollTransshipment,
) {
  const { vehicles, ...fields } = form
  let data = { outputs: [] as unknown[], plotCodes: [] as string[], inputShipmentIds: [] as string[] }
  await saveBy(partner, () => {
    const free = reloadable(partner, form.category, id).filter(({ locked }) => !locked)
    const taken = form.inputShipmentIds.find((input) => !free.some(({ shipment }) => shipment.id === input))
    if (taken) throw new Error('Một xe đầu vào vừa được sang xe khác hoặc đã thay đổi. Hãy chọn lại xe đầu vào.')
    const before = id ? stored(EudrTollDelivery.getTransshipById(id)) : undefined
    if (shown && before) {
      // What the factory accepted meanwhile is kept below.
      const asTyped = (one: TollTransshipment) => ({
        ...one,
        outputs: one.outputs.map(({ vehicleNo }) => ({ vehicleNo })),
      })
      tellOfOthers(asTyped(shown), asTyped(before), ['ngay', 'category', 'inputShipmentIds', 'outputs'])
    }
    const outputs = changedOutputs(vehicles, before?.outputs)
    const { inputShipmentIds: known = [] } = before ?? {}
    // The list of the form has another order.
    const inputShipmentIds = [...new Set([...known, ...form.inputShipmentIds])].filter((one) =>
      form.inputShipmentIds.includes(one),
    )
    const plotCodes = plotsOf(inputShipmentIds, EudrTollDelivery.forShipments(partner))
    data = { ...fields, inputShipmentIds, outputs, plotCodes }
    return id
      ? [{ type: 'update', collection: TOLL_TRANSSHIPMENTS, docId: id, data }]
      : [{ type: 'create', collection: TOLL_TRANSSHIPMENTS, data: { tollPartnerId: partner, ...data } }]
  })
  return data
}

/** The compartments of the factory that took in a vehicle of these transshipments. */
async function compartmentsOf(partner: string, trips: readonly string[]) {
  const tanks = await FirestoreService.getDocs(BLENDING, {
    where: [['tollPartnerId', '==', partner]],
    source: 'server',
  })
  return (tanks as unknown as Tank[]).filter(
    ({ deletedAt, fills }) =>
      !deletedAt && fills?.some(({ shipmentRefs }) => shipmentRefs?.some((ref) => trips.includes(ref.split('#')[0]!))),
  )
}

export const removeTransshipment = (partner: string, id: string) =>
  saveBy(partner, async () => {
    const accepted = EudrTollDelivery.getTransshipById(id)?.outputs.some(isAccepted)
    if (accepted && modules.eudrIsPartner) throw new Error('Nhà máy đã nghiệm thu xe của chuyến này, không xóa được')
    const used = await compartmentsOf(partner, [id])
    if (used.length)
      throw new Error(
        `Xe của chuyến này đã nhập vào ngăn ${used.map(({ code }) => code ?? '?').join(', ')}. Xóa đợt nhập ở ngăn trước.`,
      )
    return [{ type: 'delete', collection: TOLL_TRANSSHIPMENTS, docId: id }]
  })

type Weighed = Pick<CompanyVehicle, 'weighedKg' | 'drc'>
const WEIGHED = { weighedKg: 'sản lượng', drc: 'DRC' }
/**
 * What the factory weighed and measured. The last one counts. `shown`: the vehicle that stood on the scales, with what the
 * person had before him: one may weigh it while another measures its DRC.
 */
export async function acceptVehicle(
  vehicleId: string,
  weighedKg: number,
  drc: number | null,
  shown?: Partial<Weighed> & Pick<CompanyVehicle, 'vehicleNo'>,
) {
  if (modules.eudrIsPartner) throw new Error('Chỉ nhà máy được nghiệm thu')
  const [id = '', at = ''] = vehicleId.split('#')
  const partner = stored(EudrTollDelivery.getTransshipById(id)).tollPartnerId
  return saveBy(partner, () => {
    const { outputs } = stored(EudrTollDelivery.getTransshipById(id))
    const vehicle = stored(outputs[Number(at)])
    if (shown && vehicle.vehicleNo !== shown.vehicleNo)
      throw new Error(`Chuyến sang xe vừa được sửa: vị trí này nay là xe ${vehicle.vehicleNo}. Xem lại rồi nhập lại.`)
    if (shown) refuseUnread(shown, vehicle, WEIGHED)
    const accepted = { ...vehicle, weighedKg, drc, dryKg: dryKgOf(weighedKg, drc) }
    const data = { outputs: outputs.map((output) => (output === vehicle ? accepted : output)) }
    return [{ type: 'update', collection: TOLL_TRANSSHIPMENTS, docId: id, data }]
  })
}

export const categoryLabel = (category: string) =>
  Object.hasOwn(TOLL_CATEGORIES, category) ? TOLL_CATEGORIES[category as TollCategory].label : category
