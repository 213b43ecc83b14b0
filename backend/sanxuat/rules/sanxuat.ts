// The factory: its standards and settings, which everybody who works here reads, its shift plans and its warehouse.
import { isDeepStrictEqual } from 'node:util'
import { shippedOf } from '#eudr/containers/core/shipped'
import { hasLeft } from '#eudr/settled'
import { BALANCE_DAYS } from '#records/balance-days'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { CONTAINERS } from '#records/containers'
import { isFactory } from '#records/factories'
import { type FinishedLot, LOT_COUNTERS, OLD_LOTS } from '#records/finished-lots'
import {
  FACTORY_SETTINGS,
  SHIFT_SCHEDULES,
  type ShiftEntry,
  type ShiftSchedule,
  shiftScheduleId,
} from '#records/shift-schedules'
import { TCCS_OVERRIDES } from '#records/standard-overrides'
import { VOUCHER_FIELDS, WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import { WAREHOUSES } from '#records/warehouses'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { lotOfVoucher, outByVouchers, shippedWeight, weightOfLot } from '#sanxuat/warehouse/core/stock'
import { dayOf, isDay } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { signs, signsLastChange } from '#backend/rules/authors'
import { normOf } from './balance'
import { mayMakeLots, namesakes } from './factory-goods'
import { isFactoryAdmin, isStamped, mayInFactory, recordOf } from './factory-rights'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues } from '#backend/rules/people'
import { insist, noteUnless } from '#backend/rules/refusal'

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
  return noteUnless(keeps, 'a shift closed by somebody else')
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

/** Without its factory anybody's factory would do. */
const isNamedCounter = ({ id, next }: Ask) =>
  typeof next?.factory === 'string' && !!next.factory && id.split('__')[0] === next.factory.replaceAll('/', '_')

/** Kilograms of a lot that are out in containers and by hand; `here`: in containers that have not left yet. */
function goneOf({ get, find }: Ask, lot: FinishedLot) {
  const isApart = (get(CHANNELS) as ChannelConfig | null)?.globals?.containerShipsWarehouse === false
  if (isApart) return { gone: shippedWeight(lot), here: 0 } // the store has vouchers of its own for them
  const holding = find(CONTAINERS, 'lotIds', 'array-contains', lot.id)
  const { ctKg, tayKg } = shippedOf(lot, holding)
  const waiting = holding.filter((one) => !hasLeft(one))
  return { gone: Math.max(shippedWeight(lot), ctKg + tayKg), here: shippedOf(lot, waiting).ctKg }
}

/** Goods leave a lot once, in containers and by vouchers together, and no more of them come back. */
function isInStore(ask: Ask<WarehouseVoucher>) {
  const own = (voucher: WarehouseVoucher | null) => (voucher ? [voucher] : [])
  return [...own(ask.doc), ...own(ask.next)].every((voucher) => {
    const { lots, vouchers } = namesakes(ask, voucher.batchNo ?? '')
    const lot = lotOfVoucher(voucher, lots)
    if (!lot) return true
    const weight = weightOfLot(lot)
    const { gone, here } = goneOf(ask, lot)
    const leftWith = (one: WarehouseVoucher | null) =>
      weight - gone - outByVouchers(lot, [...vouchers, ...own(one)], lots)
    const [before, left] = [leftWith(ask.doc), leftWith(ask.next)]
    // A voucher says what the scale of the gate has shown, and stock-taking what is there.
    const differs = Math.max(1, weight * normOf(ask))
    const name = `Lô ${lotCode(lot)}`
    return (
      insist(
        left >= Math.min(-differs, before),
        `${name} chỉ còn ${showNumber(Math.max(0, round(before, 2)))} kg trong kho: xem lại số lô và số kg.`,
      ) &&
      insist(
        left + here <= Math.max(weight + differs, before + here),
        `${name}: nhập lại nhiều hơn đã xuất. Hàng chưa xuất đã tính trong sổ lô: xem lại số lượng, hoặc container chưa “Đã xuất”.`,
      )
    )
  })
}

/** By grade, factory and day a voucher finds its lot. Under a site of both factories, or without one of them, it would find none. */
function namesGoods(ask: Ask) {
  const { product, factory, date } = (ask.next ?? {}) as Partial<WarehouseVoucher>
  const isKept = !!ask.doc && !changed(ask).some((name) => ['product', 'factory', 'date'].includes(name))
  const isWhole = !!product && isFactory(factory ?? '') && isDay(dayOf(date))
  return noteUnless(!ask.next || isKept || isWhole, 'a voucher that finds no lot')
}

const administered = { read: colleagues, write: isFactoryAdmin }

export const rules: Rules = {
  [TCCS_OVERRIDES]: administered,
  [FACTORY_SETTINGS]: administered,
  [WAREHOUSES]: administered,
  [WAREHOUSE_VOUCHERS]: {
    holds: VOUCHER_FIELDS,
    read: colleagues,
    write: (ask: Ask<WarehouseVoucher>) =>
      mayInFactory(ask, 'kho', !ask.next ? 'delete' : ask.doc ? 'edit' : 'create') &&
      namesGoods(ask) &&
      isStamped(ask) &&
      isInStore(ask),
  },
  [SHIFT_SCHEDULES]: {
    read: colleagues,
    write: (ask) =>
      (planned.write(ask) ||
        (!!ask.next &&
          changed(ask).every((name) => closing.has(name)) &&
          mayInFactory(ask, 'mes', 'edit', 'epbanh'))) &&
      (isFactoryAdmin(ask) || (closesShifts(ask) && signsLastChange(ask))) &&
      noteUnless(
        !ask.next || ask.id === shiftScheduleId(String(ask.next.factory), String(ask.next.date)),
        'the plan of another day',
      ) &&
      hasTimes(ask),
  },
  // Lots are numbered on the traceability page, too, by whoever may write them.
  [LOT_COUNTERS]: {
    read: colleagues,
    write: (ask) => (ask.next ? isNamedCounter(ask) && mayMakeLots(ask) : isFactoryAdmin(ask)),
  },
  // Reckoned by the server alone.
  [BALANCE_DAYS]: { read: colleagues, write: () => false },
  [OLD_LOTS]: { read: isFactoryAdmin, write: () => false },
}
