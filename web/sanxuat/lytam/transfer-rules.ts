// What speaks against a filling of a transfer tank before it is written: what is refused, and what is asked.
import type { Question } from '#components/dialog'
import { takenBeside } from '#eudr/containers/core/beside'
import type { StorageLot, TransferRow } from '#records/latex-workbook'
import { CLOCK_TOLERANCE } from '#sanxuat/core/clock'
import { addDays, minutesOf, showDay, timeNow, today } from '#utils/dates'
import { transferMass } from './core/masses'
import { fmtKg } from './core/numbers'
import { tonLo } from './core/stock'
import { ddTheoTyLe, farFromNeeded, nh3CanSac } from './core/treatment'
import { lotToFill, takesKind } from './lot-rules'
import { NONG_DO_LAURAT, NONG_DO_TMTD, specOf, tenLoai, TOLERANCE } from './specification'
import { twinOf } from './twins'

type Shown = TransferRow | undefined
const staysInLot = ({ bonTT }: TransferRow, shown: Shown) => !!shown?.loId && shown.bonTT === bonTT

/** What has left was there: a filling that is lowered, moved or removed leaves its lot as much as is out. '' when it does. */
export function belowNothing(lot: StorageLot | undefined, shown: Shown, kg: number) {
  const ton = lot && tonLo(lot).ton - takenBeside(lot.packed) + kg - transferMass(shown!)
  return !ton || ton >= -TOLERANCE || kg >= transferMass(shown!)
    ? ''
    : `Lô ${lot.code} đã xuất nhiều hơn: sẽ thiếu ${fmtKg(-ton)} kg. Kiểm lại phiếu xuất, container và số nạp; đo được nhiều hơn thì ghi điều chỉnh cho lô trước.`
}

/** Why it cannot be stored; '' when it can. `lot`: into which it counts so far. */
export function problemOf(row: TransferRow, shown: Shown, lot: StorageLot | undefined) {
  if (row.lit === null && row.kgTay === null) return 'Nhập sản lượng (lít) hoặc khối lượng (kg)'
  if (!row.bonTT) return 'Chọn bồn tồn trữ mủ được bơm lên'
  return belowNothing(lot, shown, staysInLot(row, shown) ? transferMass({ ...row, kg: null }) : 0)
}

/** Latex weighs a little less than water: else litres or kilograms lack a digit. */
function farFromLitres({ lit, kgTay }: TransferRow) {
  const ratio = lit && kgTay ? kgTay / lit : 1
  return ratio > 0.8 && ratio < 1.1 ? '' : `${fmtKg(kgTay!)} kg cho ${fmtKg(lit!)} lít`
}

/** Of what was entered anew, the amounts that this latex cannot need. */
function farFromDoses(row: TransferRow, shown: Shown) {
  const { nh3TC, laurat, tmtd } = specOf(row.loai)
  const m = transferMass({ ...row, kg: null })
  const { nh3L1, nh3BoSung: ammonia = null } = row
  const middle = ({ min, max }: typeof laurat, strength: number) => ddTheoTyLe(m, (min + max) / 2, strength)
  const needed = nh3L1 == null ? null : nh3CanSac(m, nh3TC, nh3L1)
  return [
    ammonia !== shown?.nh3BoSung && farFromNeeded('NH₃ bổ sung', 'kg', ammonia, needed),
    row.laurat !== shown?.laurat &&
      farFromNeeded('Amoni laurat', 'lít', row.laurat ?? null, middle(laurat, NONG_DO_LAURAT)),
    row.tmtd !== shown?.tmtd && farFromNeeded('TMTD-ZnO', 'kg', row.tmtd ?? null, middle(tmtd, NONG_DO_TMTD)),
  ]
}

/**
 * After midnight the book of the new day opens, also to those who write down what the night has filled: that time has not come
 * yet. Once its lot has left, a filling can no longer go to its own day.
 */
const isToCome = (day: string, time: string | null | undefined, now: Date) =>
  day === today(now) && (minutesOf(time) ?? 0) > minutesOf(timeNow(now))! + CLOCK_TOLERANCE

interface Filling {
  row: TransferRow
  /** As the form first showed it. */
  shown?: TransferRow
  day: string
  /** The book into which it moves, or `day`. */
  to: string
  now: Date
  /** Those that its storage tank has had. */
  lots: readonly StorageLot[]
  /** The day's fillings. */
  others?: Record<string, TransferRow>
}

/** What is asked before it is stored, one after the other. */
export function questionsOf({ row, shown, day, to, now, lots, others }: Filling): Question[] {
  const { bonTT, gioDay, loai } = row
  const stays = staysInLot(row, shown)
  const target = stays ? lots.find(({ id }) => id === shown!.loId) : lotToFill(lots, bonTT, day)
  const odd = [farFromLitres(row), ...farFromDoses(row, shown)].filter(Boolean).join(' · ')
  const twin = !shown && twinOf('tc', others, undefined, row)
  const questions = [
    odd && { title: `${odd}: có đúng không?`, yes: 'Vẫn lưu', no: 'Xem lại' },
    gioDay !== shown?.gioDay &&
      isToCome(to, gioDay, now) && {
        title: `Ngày ${showDay(day)} chưa tới ${gioDay}. Lượt của đêm qua ghi ở sổ ngày ${showDay(addDays(day, -1))}.`,
        yes: 'Vẫn ghi',
        no: 'Xem lại',
      },
    twin && { title: `Sổ ngày này đã có ${twin}. Vẫn ghi thêm?`, yes: 'Vẫn ghi', no: 'Xem lại' },
    !stays &&
      !target && {
        title: `Bồn ${bonTT} đang trống. Mở LÔ MỚI ${tenLoai(loai)} cho bồn ${bonTT} bắt đầu từ ngày ${showDay(day)}?`,
        yes: 'Mở lô mới',
      },
    target &&
      target.loai !== loai &&
      takesKind(target, stays) && {
        title: `Lô ${target.code} ${stays ? 'mới có lượt này' : 'chưa có mủ'}. Đổi cả lô sang ${tenLoai(loai)}?`,
        yes: 'Đổi lô',
        no: 'Xem lại',
      },
  ]
  return questions.filter((one) => !!one)
}
