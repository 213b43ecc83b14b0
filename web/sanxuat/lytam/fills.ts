// What the transfer tanks brought into the storage lots. It follows from the day's rows and is written with them, in one
// transaction, so that two shifts that save at once both find all rows counted.
import { FAC, type AmmoniaKind, type StorageLot, type WorkbookDay } from '#records/latex-workbook'
import { db, deleteField, FieldPath, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { fillOf } from './core/masses'
import { Refused } from './cells'
import { isPassed, lotIdOf, lotToFill } from './lot-rules'
import { tenLoai } from './specification'
import { addToWorkbook, lotRef, refNgay, signature } from './workbook'

export type LotIds = Iterable<string | null | undefined>

export interface DayChange {
  /** The day as it will be. */
  book: WorkbookDay
  /** Lots whose fill of the day may be another now. */
  lots: LotIds
  /** A lot that gets another kind or its first day with it. */
  turned?: Pick<StorageLot, 'id'> & Partial<Pick<StorageLot, 'loai' | 'ngayBatDau'>>
  write?: () => void
}

/** Changes the day as it is stored at that moment. All that is read is read by `plan`, before `write`. */
export async function changeDay(
  transaction: Transaction,
  day: string,
  plan: (stored: WorkbookDay) => DayChange | Promise<DayChange>,
) {
  const stored = (await transaction.get(refNgay(day))).data() ?? {}
  const { book, lots, turned, write } = await plan(stored)
  const ids = [...new Set([...lots].filter((id) => !!id))] as string[]
  const found = await Promise.all(ids.map((id) => transaction.get(lotRef(id))))
  write?.()
  for (const lot of found) {
    if (!lot.exists()) continue
    const { id: at, ...other } = turned ?? { id: '' }
    const turns = at === lot.id && Object.keys(other).length > 0
    const fill = fillOf(book, { ...lot.data(), ...(turns && other), id: lot.id })
    const path = new FieldPath('nhap', day)
    transaction.update(lot.ref, path, fill ?? deleteField(), 'capNhatLuc', serverTimestamp())
    if (turns) transaction.update(lot.ref, other)
  }
}

/** Adds up again what the day brought into these lots. */
export async function recountFills(day: string, lots: LotIds) {
  const ids = [...lots].filter((id) => !!id)
  if (ids.length)
    await runTransaction(db, (transaction) => changeDay(transaction, day, (book) => ({ book, lots: ids })))
}

/** Lots as they are stored at that moment; those that are not there are left out. */
export const lotsIn = async (transaction: Transaction, ids: readonly string[]): Promise<StorageLot[]> =>
  (await Promise.all(ids.map((id) => transaction.get(lotRef(id))))).flatMap((one) =>
    one.exists() ? [{ ...one.data(), id: one.id }] : [],
  )

/**
 * The lot of a tank that seemed empty. Its id follows from tank, year and run, so two who pump into the tank at once
 * share it. `known` are the tank's lots; answers also whether the lot still has to be stored.
 */
export async function findOrMakeLot(
  transaction: Transaction,
  tank: number,
  kind: AmmoniaKind,
  day: string,
  known: readonly StorageLot[],
): Promise<{ lot: StorageLot; isNew: boolean }> {
  const ids = known.map(({ id }) => id)
  for (;;) {
    const lots = await lotsIn(transaction, ids)
    const open = lotToFill(lots, tank, day) // opened, or opened again, since `known` was read
    if (open && open.loai !== kind)
      throw new Refused(`Bồn ${tank} vừa được người khác mở lô ${open.code} (${tenLoai(open.loai)})`)
    if (open) return { lot: open, isNew: false }
    const { id, nam, lan } = lotIdOf(tank, day, lots)
    if (!ids.includes(id)) {
      ids.push(id)
      continue
    }
    const lot: StorageLot = {
      id,
      factory: FAC,
      bon: tank,
      loai: kind,
      nam,
      lan,
      code: `${tank}.${lan}`,
      status: 'nap',
      ngayBatDau: day,
      ngayDay: null,
      nhap: {},
      xuat: {},
      kn: {},
      xuLy: {},
      ghiChu: null,
      taoBoi: signature(),
    }
    return { lot, isNew: true }
  }
}

/** Stores a lot that `findOrMakeLot` made, with its first fill. What stood empty in its tank since last year is finished. */
export function storeLot(
  transaction: Transaction,
  { id, ...lot }: StorageLot,
  book: WorkbookDay,
  day: string,
  known: readonly StorageLot[] = [],
) {
  for (const one of known.filter((other) => isPassed(other, day)))
    transaction.update(lotRef(one.id), { status: 'het', ngayKetThuc: day, capNhatLuc: serverTimestamp() })
  const fill = fillOf(book, { ...lot, id })
  transaction.set(lotRef(id), { ...lot, nhap: fill ? { [day]: fill } : {}, taoLuc: serverTimestamp() } as never)
}

/** A lot as it is stored at that moment. */
export async function lotIn(transaction: Transaction, id: string): Promise<StorageLot> {
  const [lot] = await lotsIn(transaction, [id])
  if (!lot) throw new Refused('Không tìm thấy lô')
  return lot
}

addToWorkbook({ _dongBoNhap: recountFills })
