// Latex that was bought and that the weighbridge did not record: its truck is typed in. It has no garden lots.
import { ask, askOnce } from '#components/dialog'
import { redraw } from '#components/screens'
import { HARVEST, type HarvestRecord, TYPED_TRUCK_FIELDS } from '#records/harvest'
import { KG_MAX, LATEX_DRC } from '#records/rubber'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { typedTwice } from '#eudr/trucks/core/truck-days'
import { EudrSanLuongXe } from '#eudr/trucks/trucks'
import { addDays, showDay, today } from '#utils/dates'
import { collection, db, deleteDoc, doc, setDoc } from '#utils/db'
import { faultsOf } from '#utils/documents/declared'
import { dryRubber } from '#utils/dry-rubber'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { notify } from '#utils/notify'
import { readAmount, readNumber, showNumber } from '#utils/numbers'
import { reasonOf } from '#utils/reason'
import { normCode } from '#utils/text'
import { form, heldKg } from './tank-form-trucks'

const blank = () => ({ mvBienSo: '', mvKH: '', mvKL: '', mvDRC: '' })

export const manualTrucks = {
  toggleManualForm(show = !form?.typed) {
    if (form) form.typed = show ? (form.typed ?? blank()) : undefined
    redraw()
    if (show) requestAnimationFrame(() => document.getElementById('mvBienSo')?.focus())
  },

  async saveManualVehicle() {
    const typedTruck = form?.typed
    if (!form || !typedTruck) return
    const [plate, name] = [typedTruck.mvBienSo.trim(), typedTruck.mvKH.trim()]
    const kg = readAmount(typedTruck.mvKL) ?? 0
    const drc = readNumber(typedTruck.mvDRC) ?? 0
    if (!plate) return notify('Nhập biển số xe', 'error')
    if (!name) return notify('Nhập tên KH / đội', 'error')
    if (!(kg > 0)) return notify('Nhập KL tươi > 0', 'error')
    if (kg > KG_MAX) return notify(`KL tươi: không quá ${showNumber(KG_MAX)} kg`, 'error')
    if (drc < LATEX_DRC.min || drc > LATEX_DRC.max) {
      const hint = drc > 100 ? ' Có thể thiếu dấu phẩy — vd 22385 phải là 22,385.' : ''
      return notify(`DRC ${typedTruck.mvDRC.trim()} % không hợp lệ (mủ nước thường 20–40 %).${hint}`, 'error')
    }
    // A colleague may have typed it, and its ticket may have come, since the list was read.
    await EudrSanLuongXe.load().catch(() => {})
    if (form?.typed !== typedTruck) return
    const day = form.date || today()
    const typedOn = (ngay: string) =>
      typedTwice(EudrSanLuongXe.getItems(), { ngay, soXe: plate, donVi: name, muNuoc: kg })
    const twice = typedOn(day)
    if (twice) return notify(twice, 'error')
    // A truck of midnight: in the tank of the one day it is missing, for it was typed for the other.
    const around = [addDays(day, -1), addDays(day, 1)]
    await Promise.all(around.map((one) => EudrSanLuongXe.ensureDate(one, true))).catch(() => {})
    if (form?.typed !== typedTruck) return
    const other = around.find(typedOn)
    const ticket = EudrSanLuongXe.getItems().find(
      (one) =>
        one._isThuMua &&
        one.ngay === day &&
        one.muNuoc === kg &&
        (normCode(one.donVi) === normCode(name) || normCode(one.soXe) === normCode(plate)),
    )
    const doubts = [
      ...faultsOf(TYPED_TRUCK_FIELDS, { muNuoc: kg, importDate: day }).map(({ text }) => text),
      ...(ticket
        ? [`Danh sách xe đã có ${ticket.donVi} · ${showNumber(kg)} kg (${ticket.soXe}): chọn xe đó, đừng nhập lại`]
        : []),
      ...(other
        ? [`${plate} · ${name} · ${showNumber(kg)} kg đã nhập cho ngày ${showDay(other)}: một chuyến chỉ nhập một lần`]
        : []),
    ]
    if (!(await askOnce(doubts, typedTruck))) return document.getElementById('mvKL')?.focus()
    const dry = dryRubber(kg, drc)
    const factory = form.factory || factoryNow()
    const record: HarvestRecord = {
      source: 'WEX_PURCHASE',
      manual: true,
      importDate: day,
      month: day.slice(0, 7),
      wexDvcs: EudrFactories.wexArea(factory),
      soXe: plate,
      donVi: name,
      maKH: '',
      muNuoc: kg,
      drc,
      qkMuNuoc: dry,
      tongQKho: dry,
      muChen: 0,
      qkMuChen: 0,
      muDay: 0,
      qkMuDay: 0,
      muDong: 0,
      qkMuDong: 0,
      createdBy: me.id || FirestoreService.getCurrentUserId() || null,
    }
    const at = doc(collection(db, HARVEST))
    try {
      await setDoc(at, { ...record, createdAt: FirestoreService.serverTimestamp() })
    } catch (error) {
      return notify(`Lỗi thêm xe: ${(error as Error).message}`, 'error')
    }
    if (form?.typed === typedTruck) form.typed = undefined
    notify(`Đã thêm xe thu mua ${plate} · ${showNumber(kg)} kg`, 'success')
    await readAgain()
    // Whoever works by keyboard ticks it with the next key.
    requestAnimationFrame(() =>
      document.querySelector<HTMLElement>(`#blendingModal [data-id="${at.id}"] input`)?.focus(),
    )
  },

  async deleteManualVehicle(id: string, event?: Event) {
    event?.preventDefault()
    event?.stopPropagation()
    const truck = EudrSanLuongXe.getById(id)
    if (!truck?.manual) return notify('Chỉ xóa được xe Thu mua NT nhập tay.', 'error')
    const plate = truck.soXe || id
    try {
      if ((await heldKg(truck)) > 0)
        return notify(`Xe ${plate} đã phân bổ vào hồ — bỏ chọn / gỡ khỏi hồ trước khi xóa.`, 'error')
      // The server lets no truck go that lies in a tank, and a tank needs one.
      if (form?.loaded?.allocations?.some(({ deliveryId }) => deliveryId === id))
        return notify(
          `Xe ${plate} còn trong hồ đã lưu. Chọn xe đúng thay vào, bấm "Lưu hồ", rồi mở lại hồ để xóa xe này.`,
          'error',
        )
      const sure = await ask({
        title: `Xóa xe Thu mua NT "${plate}"?`,
        text: 'Thao tác này xóa hẳn dữ liệu thu mua đã nhập tay.',
        yes: 'Xóa xe',
        no: 'Giữ lại',
        danger: true,
      })
      if (!sure) return
      await deleteDoc(doc(db, HARVEST, id))
    } catch (error) {
      const { message = '', code = '' } = error as { message?: string; code?: string }
      return notify(
        /permission|insufficient/i.test(`${code} ${message}`) && !/[à-ỹ]/i.test(message)
          ? 'Chỉ xóa được xe Thu mua NT do CHÍNH BẠN nhập. Xe do người khác nhập — nhờ họ hoặc admin xóa giúp.'
          : `Lỗi xóa xe: ${reasonOf(error)}`,
        'error',
      )
    }
    form?.lines.delete(id)
    notify(`Đã xóa xe Thu mua NT ${plate}`, 'success')
    await readAgain()
  },
}

/** The truck is stored or gone, whatever becomes of this read. */
async function readAgain() {
  await EudrSanLuongXe.load().catch((error: Error) => notify(`Không tải được xe mới: ${error.message}`, 'warning'))
  redraw()
}
