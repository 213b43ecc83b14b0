// The factory: its standards and settings, which everybody who works here reads, its shift plans and its warehouse.
import { isDeepStrictEqual } from 'node:util'
import { BALANCE_DAYS } from '#records/balance-days'
import { isFactory } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot, LOT_COUNTERS, type LotCounter, OLD_LOTS } from '#records/finished-lots'
import {
  FACTORY_SETTINGS,
  SHIFT_SCHEDULES,
  type ShiftEntry,
  type ShiftSchedule,
  shiftScheduleId,
} from '#records/shift-schedules'
import { TCCS_OVERRIDES } from '#records/standard-overrides'
import { VOUCHER_HELD, WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import { WAREHOUSES } from '#records/warehouses'
import { lotCode, lotDay, lotYear } from '#sanxuat/lots/core/finished-lots'
import { lotRange } from '#sanxuat/lots/core/lot-ranges'
import { lotOfVoucher, outByVouchers, weightOf } from '#sanxuat/warehouse/core/stock'
import { dayOf, isDay, showDay } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { codeKey, spellings } from '#utils/text'
import { signs, signsLastChange } from '#backend/rules/authors'
import { normOf } from './balance'
import { goneOf, mayHoldNumber, mayMakeLots, namesakes, stillHere } from './factory-goods'
import { isFactoryAdmin, isStamped, mayInFactory, recordOf } from './factory-rights'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

const read = (ask: Ask) => !!staff(ask)

const planned = recordOf('quanlyca')
/** What whoever counts bales writes beside the plan of a day. */
const closing = new Set(['factory', 'date', 'banhChot', 'banhChotNgay'])

type Closings = NonNullable<ShiftSchedule['banhChot']>
/** Whoever sees that a shift is complete says so in his own name; what was closed and reopened before stays in its history. */
function closesShifts(ask: Ask) {
  const [was, is] = [ask.doc, ask.next].map((plan) => (plan?.banhChot ?? {}) as Closings) as [Closings, Closings]
  const shifts = changed({ doc: was, next: is }).flatMap((group) =>
    changed({ doc: was[group] ?? {}, next: is[group] ?? {} }).map((code) => [was[group]?.[code], is[group]?.[code]]),
  )
  const keeps = shifts.every(([before, now]) => {
    const [old = [], log = []] = [before?.lichSu, now?.lichSu]
    const { banhChotBoi: name, banhChotBoiId: id } = now ?? {}
    const isSame = name === before?.banhChotBoi && id === before?.banhChotBoiId
    return isDeepStrictEqual(log.slice(0, old.length), old) && (isSame || (!name && !id) || signs(ask, id, name))
  })
  return noted(keeps, 'a shift closed by somebody else')
}

const TIME = /^(([01]?\d|2[0-3]):[0-5]\d|24:00|)$/
/** Shifts are reckoned from these times everywhere. */
function hasTimes({ doc, next }: Ask) {
  const shifts = (plan: ShiftSchedule | null) =>
    [plan?.shifts ?? [], ...Object.values(plan?.lineSchedules ?? {})].flat().filter((one) => !!one)
  const [old, now] = [doc, next].map((plan) => shifts(plan as ShiftSchedule | null)) as [ShiftEntry[], ShiftEntry[]]
  const wrong = now.find(
    (shift) =>
      [shift.startTime, shift.endTime].some((time) => !TIME.test(time ?? '')) &&
      !old.some((one) => isDeepStrictEqual(one, shift)),
  )
  return insist(!wrong, `${wrong?.name ?? 'Ca'}: giờ không hợp lệ`)
}

/** Without its factory anybody's factory would do, and a number far ahead stops the others' lots. */
const isNamedCounter = (ask: Ask) =>
  typeof ask.next?.factory === 'string' &&
  !!ask.next.factory &&
  ask.id.split('__')[0] === ask.next.factory.replaceAll('/', '_') &&
  holdsSoundly(ask)

const LONGEST = 600_000
/** Numbers are held back for minutes; a copy that was put back holds some for longer. */
function holdsSoundly(ask: Ask) {
  const [known = [], held = []] = [ask.doc, ask.next].map((counter) => (counter as Partial<LotCounter> | null)?.held)
  return (
    Array.isArray(held) &&
    held.every(
      ({ from, to, until }) =>
        known.some((one) => one.to === to && one.until === until) ||
        (from <= to && until <= Date.now() + LONGEST && mayHoldNumber(ask, ask.id, to)),
    )
  )
}

/** Bought lots stand in the book as one run, "20–23TM": a voucher for "21TM" would find none, and the run leave whole. */
function runWith({ find }: Ask, voucher: WarehouseVoucher): FinishedLot | undefined {
  const [, number, suffix] = /^(\d+)(.*)$/.exec(codeKey(voucher.batchNo)) ?? []
  const year = Number(dayOf(voucher.date).slice(0, 4)) // numbers begin again, while the old year's stock still leaves
  const runs = number ? (find(FINISHED_LOTS, 'isRange', '==', true) as unknown as FinishedLot[]) : []
  return runs.find((lot) => {
    const { first, last } = lotRange(lot)
    const isIn = first <= Number(number) && Number(number) <= last && codeKey(lot.materialSuffix) === suffix
    return (
      isIn &&
      [year, year - 1].includes(lotYear(lot) ?? 0) &&
      !!lotOfVoucher({ ...voucher, batchNo: lotCode(lot) }, [lot])
    )
  })
}

const ofVoucher = 'type quantity batchNo lotId product date factory'.split(' ')
/** No lot gives out more than it has, in containers and by vouchers together; what came back and left again stays in the books. */
function isInStore(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as (WarehouseVoucher | null)[]
  if (was && is && !changed(ask).some((name) => ofVoucher.includes(name))) return true
  /** `back`: more would be in the store than the lot weighs; its book has it in the stock already. */
  const fits = (
    voucher: WarehouseVoucher | null | undefined,
    fault: (lot: string, left: string, out: number) => string,
    back = false,
  ) => {
    if (!voucher?.batchNo) return true
    // No lot is called "010": lot 10 is meant.
    const batchNo = voucher.batchNo.replace(/^0+(?=\d)/, '')
    const { lots, vouchers } = namesakes(ask, batchNo)
    const lot = lotOfVoucher({ ...voucher, batchNo }, lots)
    if (!lot) return true
    // Else the next voucher would not find this one.
    insist(voucher !== is || spellings(lotCode(lot)).includes(voucher.batchNo), `Ghi số lô là ${lotCode(lot)}.`)
    const left = round(weightOf(lot) - goneOf(ask, lot) - outByVouchers(lot, vouchers, lots), 2)
    const isOfLot = !!is?.batchNo && lotOfVoucher(is, lots)?.id === lot.id
    const takes = isOfLot ? (is.type === 'out' ? is.quantity : -is.quantity) : 0
    // A voucher says what the scale of the gate has shown, and stock-taking what is there.
    const differs = Math.max(1, weightOf(lot) * normOf(ask))
    if (back) {
      const out = round(weightOf(lot) - left, 2)
      insist(left - takes <= weightOf(lot) + differs, fault(voucher.batchNo, showNumber(weightOf(lot)), out))
      const { kg, codes } = stillHere(ask, lot)
      const words = `Lô ${voucher.batchNo} còn nằm trong container ${codes}, chưa xuất: bỏ lô khỏi container, hoặc chuyển container sang “Đã xuất” trước.`
      return insist(left + kg - takes <= weightOf(lot) + differs, words)
    }
    return insist(takes <= left + differs, fault(voucher.batchNo, showNumber(Math.max(0, left)), 0))
  }
  /** Moved away from its lot it would stand in the books, and the lot leave once more. */
  const namesLot = (voucher: WarehouseVoucher | null | undefined) =>
    !!voucher?.batchNo && !!lotOfVoucher(voucher, namesakes(ask, voucher.batchNo).lots)
  if (is && namesLot(was))
    insist(
      namesLot(is),
      `Không có lô ${is.batchNo || '…'} của loại, ngày và nhà máy này: xem lại số lô, hoặc xóa phiếu nếu ghi nhầm.`,
    )
  insist(!is?.lotId || namesLot(is), `Lô ${is?.batchNo ?? '…'} không phải lô đã chọn: tải lại trang rồi ghi lại số lô.`)
  const isOfNone = is?.type !== 'in' || !is.batchNo || is.lotId === '' || namesLot(is)
  if (!noted(isOfNone, 'goods of a lot to come, which would count as come back')) return false
  // Dated before its lot was made it would find none, and the lot leave once more. Of earlier years some lots are in no book.
  const { batchNo = '' } = is ?? {}
  const lots = is && batchNo && !namesLot(is) ? namesakes(ask, batchNo).lots : []
  const later = is && lotOfVoucher({ ...is, date: `${dayOf(is.date).slice(0, 4)}-12-31` }, lots)
  const run = is?.type === 'out' && is.batchNo !== was?.batchNo && !namesLot(is) ? runWith(ask, is) : undefined
  insist(!run, `Lô ${batchNo} nằm trong lô ${lotCode(run ?? {})}: ghi số lô là ${lotCode(run ?? {})}.`)
  insist(!later, `Lô ${batchNo} được đóng ngày ${showDay(lotDay(later ?? {}))}: sau ngày của phiếu.`)
  return (
    fits(is?.type === 'out' ? is : null, (lot, left) => `Lô ${lot} chỉ còn ${left} kg trong kho.`) &&
    fits(
      is?.type === 'in' ? is : null,
      (lot, kg, out) =>
        out > 1
          ? `Lô ${lot} mới xuất ${showNumber(out)} kg, phần còn lại đã tính trong sổ lô: xem lại số lượng.`
          : `Lô ${lot} (${kg} kg) đã tính trong sổ lô: không nhập lần nữa.`,
      true,
    ) &&
    fits(was?.type === 'in' ? was : null, (lot) => `Lô ${lot} đã xuất phần nhập này: sửa phiếu xuất trước.`) &&
    // What came back would be there without ever having left.
    fits(was?.type === 'out' ? was : null, (lot) => `Lô ${lot} đã nhập lại phần này: sửa phiếu nhập trước.`, true)
  )
}

/** By grade, factory and day a voucher finds its lot. Under a site of both factories, or without one of them, it would find none. */
function namesGoods(ask: Ask) {
  const { product, factory, date } = (ask.next ?? {}) as Partial<WarehouseVoucher>
  const isKept = !!ask.doc && !changed(ask).some((name) => ['product', 'factory', 'date'].includes(name))
  const isWhole = !!product && isFactory(factory ?? '') && isDay(dayOf(date))
  return noted(!ask.next || isKept || isWhole, 'a voucher that finds no lot')
}

const administered = { read, write: isFactoryAdmin }

export const rules: Rules = {
  [TCCS_OVERRIDES]: administered,
  [FACTORY_SETTINGS]: administered,
  [WAREHOUSES]: administered,
  [WAREHOUSE_VOUCHERS]: {
    holds: VOUCHER_HELD,
    read,
    write: (ask) =>
      mayInFactory(ask, 'kho', !ask.next ? 'delete' : ask.doc ? 'edit' : 'create') &&
      namesGoods(ask) &&
      isStamped(ask) &&
      isInStore(ask),
  },
  [SHIFT_SCHEDULES]: {
    read,
    write: (ask) =>
      (planned.write(ask) ||
        (!!ask.next &&
          changed(ask).every((name) => closing.has(name)) &&
          mayInFactory(ask, 'mes', 'edit', 'epbanh'))) &&
      (isFactoryAdmin(ask) || (closesShifts(ask) && signsLastChange(ask))) &&
      noted(
        !ask.next || ask.id === shiftScheduleId(String(ask.next.factory), String(ask.next.date)),
        'the plan of another day',
      ) &&
      hasTimes(ask),
  },
  // Lots are numbered on the traceability page, too, by whoever may write them.
  [LOT_COUNTERS]: { read, write: (ask) => (ask.next ? isNamedCounter(ask) && mayMakeLots(ask) : isFactoryAdmin(ask)) },
  // Reckoned by the server alone.
  [BALANCE_DAYS]: { read, write: () => false },
  [OLD_LOTS]: { read: isFactoryAdmin, write: () => false },
}
