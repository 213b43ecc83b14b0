// Compares a stored compartment with the weigh records as they are now, and writes the weights that come out of it.
import { ask, type Dialog, openDialog } from '#components/dialog'
import { BLENDING, type Fill, type Tank } from '#records/blending'
import { dayOfRef, type DayRecords, dayRecords } from '#eudr/blending/core/fill-trucks'
import { contentOf } from '#eudr/blending/core/fills'
import { reconcile, type Reconciled } from '#eudr/blending/core/reconcile-weights'
import { compartmentTotals } from '#eudr/blending/core/tanks'
import { weighRecords } from '#eudr/trucks/weigh-records'
import { thisMoment } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { type StoredDocument, FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { notify } from '#utils/notify'
import { round, showNumber } from '#utils/numbers'
import { keepTank } from './compartment-form'
import { mayOnTank } from './blending-rights'
import { NotSaved } from './save-tank'
import { tankStore } from './tank-store'

/** The server takes up to 30 values in one question. */
const DAYS_AT_ONCE = 25

export interface Reconciliation extends Reconciled {
  id: string
  tank: Tank
  /** The intakes that were compared. */
  fills: Fill[]
  from: Fill[]
  /** Kg of some trips would be lost. */
  coLoi: boolean
}

/** The result that waits to be written. */
export let reconcileResult: Reconciliation | undefined
/** Records that somebody took for a trip, of one compartment. */
export const tripChoices = new Map<string, string>()
let choicesOf = ''
let dialog: Dialog | undefined

async function readDays(days: readonly string[]) {
  const records: StoredDocument[] = []
  for (let at = 0; at < days.length; at += DAYS_AT_ONCE)
    records.push(...(await weighRecords((field) => [[field, 'in', days.slice(at, at + DAYS_AT_ONCE)]], 'server')))
  return new Map(
    days.map((day): [string, DayRecords] => [day, dayRecords(records.filter(({ importDate }) => importDate === day))]),
  )
}

export const reconciliation = {
  async doiChieuNgan(id: string) {
    if (id !== choicesOf) tripChoices.clear()
    choicesOf = id
    const known = tankStore.getById(id)
    if (!known) return notify('Không tìm thấy ngăn', 'error')
    if (!known.fills?.length) return notify('Ngăn này chưa có đợt nhập nào', 'info')
    if (!dialog) notify('Đang đọc phiếu cân…', 'info')
    let tank, records
    try {
      tank = { ...known, ...(await getDocFromServer(doc(db, BLENDING, id))).data() } as Tank
      const days = (tank.fills ?? []).flatMap((fill) => (fill.vehicleRefs ?? []).map((ref) => dayOfRef(ref, fill)))
      records = await readDays([...new Set(days)].filter(Boolean))
    } catch (error) {
      return notify(`Lỗi đọc phiếu cân: ${(error as Error).message}`, 'error')
    }
    if (id !== choicesOf) return // another one was asked for meanwhile
    const from = tank.fills ?? []
    const found = reconcile(from, records, tripChoices)
    const { mat, trung, khacLoai, khongTap } = found.counters
    const lighter = found.after.fresh < found.before.fresh
    reconcileResult = { ...found, id, tank, from, coLoi: mat + trung > 0 || (khacLoai + khongTap > 0 && lighter) }
    if (dialog) return tankStore.render()
    const { reconcileView } = await import('./reconcile-view')
    dialog ??= openDialog({
      id: 'doiChieuNgan',
      size: 'xl',
      title: '⚖️ Đối chiếu phiếu cân',
      body: reconcileView,
      guard: false,
      cancel: 'Đóng',
      save: me.writes ? { label: '💾 Ghi số tính lại', run: () => reconciliation.ghiTinhLai() } : undefined,
      closed: () => {
        dialog = undefined
      },
    })
  },

  /** This record belongs to the trip. */
  async chonChuyen(key: string, recordId: string, compartmentId: string) {
    tripChoices.set(key, recordId)
    await reconciliation.doiChieuNgan(compartmentId)
  },

  dongDoiChieu: () => dialog?.close(),

  /** True once it is written. */
  async ghiTinhLai(): Promise<boolean> {
    if (!reconcileResult) return false
    const { id, fills, from, coLoi } = reconcileResult
    const tank = tankStore.getById(id)
    if (!tank) throw new NotSaved('Không tìm thấy ngăn')
    if (!mayOnTank('edit', tank)) return false
    const sure = (title: string, text: string) =>
      ask({ title, text: `${text}\n\nVẫn ghi?`, yes: 'Vẫn ghi', danger: true })
    if (
      coLoi &&
      !(await sure(
        'Còn chuyến chưa xử lý',
        'Còn chuyến CHƯA xử lý được (không tìm thấy phiếu / trùng biển số). Ghi bây giờ thì kg của những chuyến đó BỊ TRỪ khỏi ngăn.',
      ))
    )
      return false
    if (
      tank.status === 'done' &&
      !(await sure(
        'Ngăn đã đóng',
        'Ngăn này ĐÃ ĐÓNG và có thể đã chốt lô / lên hồ sơ EUDR. Sửa số nhập làm thay đổi cân bằng vật chất đã công bố.',
      ))
    )
      return false

    const { totalWeight, inputDryKg, drc, vehicleRefs } = compartmentTotals(fills)
    const fresh = round(totalWeight, 2)
    let stored: StoredDocument | null
    try {
      stored = await FirestoreService.changeDoc(BLENDING, id, (now) => {
        // Somebody added a truck meanwhile: it would be gone.
        if (contentOf(now.fills) !== contentOf(from))
          throw new NotSaved('ngăn vừa được sửa ở máy khác. Đóng bảng này rồi đối chiếu lại.')
        return {
          fills,
          totalWeight: fresh,
          inputDryKg,
          drc,
          vehicleRefs,
          _tinhLai: {
            at: thisMoment().toISOString(),
            by: me.name || me.id || '',
            freshTruoc: Number(now.totalWeight) || 0,
            freshSau: fresh,
            khoTruoc: Number(now.inputDryKg) || 0,
            khoSau: inputDryKg,
          },
        }
      })
    } catch (error) {
      throw new NotSaved(`Lỗi ghi: ${(error as Error).message}`)
    }
    if (!stored) throw new NotSaved('Không tìm thấy ngăn')
    reconcileResult = undefined
    keepTank(stored as unknown as Tank)
    notify(`Đã ghi số tính lại: ${showNumber(fresh)} kg tươi · ${showNumber(inputDryKg)} kg khô`, 'success')
    return true
  },
}
