// The intakes of the open compartment: their trucks with what each brought, and trucks taken out again.
import { ask } from '#components/dialog'
import { redraw } from '#components/screens'
import type { Fill, VehicleRef } from '#records/blending'
import { dayOfRef, type DayRecords, dayRecords, findTruck } from '#eudr/blending/core/fill-trucks'
import { kgOfKind, withoutTruck } from '#eudr/blending/core/fills'
import { plateOfTruck, union } from '#eudr/blending/core/tanks'
import { EudrSanLuongXe, lotsOfTruck } from '#eudr/trucks/trucks'
import { weighRecords } from '#eudr/trucks/weigh-records'
import { showDay } from '#utils/dates'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { bin, changeFills, binFills } from './compartment-form'

/** The intake whose trucks are shown, and whether they are still being read. */
export const shownFill: { fill?: Fill; loading: boolean } = { loading: false }

const days = new Map<string, DayRecords>()
export const truckSources = { truck: (id: string) => EudrSanLuongXe.getById(id), day: (day: string) => days.get(day) }

/** All weigh records of a day, by one query. A failed read is tried again at the next opening. */
async function readDay(day: string) {
  if (!day || days.has(day)) return
  try {
    const found = await weighRecords((field) => [[field, '==', day]])
    console.info('[Blending] phiếu cân', day, found.length)
    days.set(day, dayRecords(found))
  } catch (error) {
    console.warn('[Blending] phiếu cân', day, (error as Error).message || 'không rõ')
  }
}

/** Kg of a truck, if they are known. */
export function kgOfRef(ref: VehicleRef, fill: Fill) {
  if (ref.manual) return { fresh: Number(ref.freshKg) || 0, dry: Number(ref.dryKg) || 0 }
  const { d } = findTruck(ref, fill, truckSources)
  return d ? kgOfKind(d, fill.subtype) : undefined
}

const isLost = (fill: Fill) => (ref: VehicleRef) => !ref.manual && !findTruck(ref, fill, truckSources).d

/** Puts another intake into the place of one; none: it is removed. */
function replace(old: Fill, next?: Fill) {
  if (shownFill.fill === old) shownFill.fill = next
  changeFills(
    (bin?.entries ?? []).flatMap((entry) => (entry.fill !== old ? [entry] : next ? [{ ...entry, fill: next }] : [])),
  )
}

export const fillList = {
  renderFillList: redraw,

  /** Opens the trucks of an intake under it, or closes them. */
  async viewFill(index: number) {
    const fill = binFills()[index]
    const same = shownFill.fill === fill
    shownFill.fill = same ? undefined : fill
    shownFill.loading = false
    redraw()
    if (same || !fill) return
    const weighed = (fill.vehicleRefs ?? []).filter(({ manual }) => !manual)
    const wanted = [...new Set(weighed.map((ref) => dayOfRef(ref, fill)))].filter(Boolean)
    if (!wanted.length) return
    shownFill.loading = true
    const gone = () => shownFill.fill !== fill
    for (const day of wanted) {
      await EudrSanLuongXe.ensureDate(day).catch((error: Error) => console.warn('[Blending] xe:', error.message))
      if (gone()) return
      if (weighed.some((ref) => dayOfRef(ref, fill) === day && isLost(fill)(ref))) await readDay(day)
      if (gone()) return
    }
    shownFill.loading = false
    redraw()
  },

  async removeFillVehicle(fillIndex: number, truckIndex: number) {
    const fill = binFills()[fillIndex]
    const ref = fill?.vehicleRefs?.[truckIndex]
    if (!fill || !ref) return
    const kg = kgOfRef(ref, fill)
    const plate = plateOfTruck(ref) || findTruck(ref, fill, truckSources).d?.soXe || '?'
    const name = ref.ngay ? `${plate} · ${showDay(ref.ngay)}` : plate
    const text = kg
      ? `Gỡ xe ${name} khỏi đợt nhập này?\n\nKL của đợt sẽ trừ đi ${showNumber(kg.fresh)} kg tươi · ${showNumber(kg.dry)} kg khô.`
      : `Không tra được KL của xe ${name} (đợt không lưu mã phiếu cân, hoặc WEX không còn phiếu khớp).\n\nGỡ đi thì danh sách xe bớt một dòng nhưng KL của đợt GIỮ NGUYÊN — số tổng sẽ lệch so với danh sách xe.\nMuốn số khớp lại thì bỏ hẳn đợt này rồi gom lại từ đầu.\n\nVẫn gỡ?`
    if (!(await ask({ title: 'Gỡ xe khỏi đợt nhập', text, yes: 'Gỡ xe', no: 'Giữ lại', danger: true }))) return

    const next = withoutTruck(fill, ref, kg)
    const rest = next.vehicleRefs ?? []
    if (!rest.length && !next.shipmentRefs?.length) {
      replace(fill)
      return notify('Đợt nhập không còn xe nào → đã xoá cả đợt', 'warning')
    }
    if (!binFills().includes(fill)) return // closed meanwhile
    // At once: whoever saves the compartment while its lots are looked up saves it without the truck.
    replace(fill, next)
    notify(`Đã gỡ xe ${name} khỏi đợt nhập`, 'success')
    if (rest.some(isLost(next))) return notify('Còn xe mất phiếu trong đợt → GIỮ nguyên danh sách mã lô cũ', 'warning')
    try {
      const trucks = rest.flatMap((one) => findTruck(one, next, truckSources).d ?? [])
      const plotCodes = union(await Promise.all(trucks.map((truck) => lotsOfTruck(truck))))
      if (binFills().includes(next)) replace(next, { ...next, plotCodes })
    } catch {
      notify('Không gom lại được mã lô — giữ danh sách lô cũ', 'warning')
    }
  },

  async removeFill(index: number) {
    const fill = binFills()[index]
    if (!fill) return
    const text = `${showDay(fill.date)} · ${showNumber(fill.freshKg)} kg. Chỉ mất hẳn sau khi lưu ngăn.`
    if (await ask({ title: 'Xóa đợt nhập này?', text, yes: 'Xóa đợt nhập', no: 'Giữ lại', danger: true })) replace(fill)
  },
}
