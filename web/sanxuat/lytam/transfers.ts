// Fillings of the transfer tanks as they are written: each with the fills of its storage lot, by what is stored at that moment.
import type { StorageLot, TransferRow, WorkbookDay } from '#records/latex-workbook'
import { TRANSFER_FIELDS } from '#records/latex-workbook-fields'
import { transferMass, fillOf } from '#sanxuat/lytam/core/masses'
import { Refused } from '#sanxuat/lytam/cells'
import { findOrMakeLot, changeDay, lotIn, lotsIn, storeLot } from '#sanxuat/lytam/fills'
import { DeletedMeanwhile } from '#sanxuat/late-entry'
import { workOf } from '#sanxuat/late-work'
import { lotToFill, otherLotFault, pumpingFault, takesKind } from '#sanxuat/lytam/lot-rules'
import { changesOf, enteredByBoth, mustBeAsSeen, rowRemoval, rowWrite } from '#sanxuat/lytam/rows'
import { twinOf } from '#sanxuat/lytam/twins'
import { lotRef, refNgay } from '#sanxuat/lytam/workbook'
import { deleteField, FieldPath } from '#utils/db'

interface Transfer {
  id: string
  row: TransferRow
  shown?: TransferRow
  day: string
  /** Those that the tank has had, as far as the device knows. */
  lots: string[]
}
/** The row with the fills of its lot and of the one that it leaves, by what is stored at that moment. */
export const saveTransfer = workOf('tc', async (transaction, { id, row, shown, day, lots }: Transfer, how) => {
  const { late, stamps, both } = how
  let result: { lot: StorageLot } | undefined
  await changeDay(transaction, day, async (book) => {
    const stored = book.tc?.[id]
    if (stored && !shown) return { book, lots: [] } // it has arrived before
    if (shown && !stored) throw new DeletedMeanwhile()
    const changes = (shown ? changesOf(row, shown) : row) as TransferRow
    const twin = late && !shown && twinOf('tc', book.tc, id, row)
    if (twin) both([`${twin} đã có trong sổ`])
    if (shown) both(enteredByBoth(stored!, shown, changes, TRANSFER_FIELDS))
    const next: TransferRow = { ...stored, ...changes }
    const stays = !!stored?.loId && stored.bonTT === next.bonTT
    const known = stays ? [] : await lotsIn(transaction, lots)
    const target = stays ? stored.loId : lotToFill(known, next.bonTT, day)?.id
    const { lot, isNew } = target
      ? { lot: await lotIn(transaction, target), isNew: false }
      : await findOrMakeLot(transaction, Number(next.bonTT), next.loai!, day, known)
    const isOwn = lot.id === stored?.loId
    const turned = {
      id: lot.id,
      ...(lot.loai !== next.loai && takesKind(lot, isOwn) && { loai: next.loai! }),
      // It was emptied again: it is as old as its latex.
      ...(!isNew && takesKind(lot, false) && lot.ngayBatDau.slice(0, 4) === day.slice(0, 4) && { ngayBatDau: day }),
    }
    const problem = pumpingFault({ ...lot, ...turned }, next, isOwn) || (!isOwn && otherLotFault(lot, known, day))
    if (problem) throw new Refused(problem)
    const kg = transferMass({ ...next, kg: null })
    const after: typeof book = { ...book, tc: { ...book.tc, [id]: { ...next, kg, loId: lot.id } } }
    result = { lot }
    return {
      book: after,
      lots: [lot.id, stored?.loId],
      turned,
      write() {
        transaction.set(...rowWrite('tc', id, { ...changes, kg, loId: lot.id }, day, stamps))
        if (isNew) storeLot(transaction, lot, after, day, known)
      },
    }
  })
  return result
})

interface Removal {
  id: string
  day: string
  seen: TransferRow
}
export const removeTransfer = workOf('xoaTC', async (transaction, { id, day, seen }: Removal, { late }) => {
  await changeDay(transaction, day, (book) => {
    const { [id]: stored, ...tc } = book.tc ?? {}
    if (stored) mustBeAsSeen(stored, seen, late)
    return {
      book: { ...book, tc },
      lots: [stored?.loId],
      write: () => stored && transaction.update(...rowRemoval('tc', id, day)),
    }
  })
})

/** Into the book of the day on which it was filled, also when its lot has left since: that holds as much as before. */
export const moveTransfer = workOf(
  'ngayTC',
  async (transaction, { id, day, to }: { id: string; day: string; to: string }, { stamps }) => {
    const bookOf = async (one: string) => (await transaction.get(refNgay(one))).data() ?? {}
    const [from, into]: WorkbookDay[] = [await bookOf(day), await bookOf(to)]
    const { [id]: row, ...others } = from!.tc ?? {}
    if (!row) return // it has arrived before
    const lot = await lotIn(transaction, row.loId!)
    const [left, come] = [
      fillOf({ ...from, tc: others }, lot),
      fillOf({ ...into, tc: { ...into!.tc, [id]: row } }, lot),
    ]
    const days = Object.keys({ ...lot.nhap, [to]: come }).filter((one) => one !== day || left)
    transaction.update(...rowRemoval('tc', id, day))
    transaction.set(...rowWrite('tc', id, row, to, stamps))
    const fills = [new FieldPath('nhap', day), left ?? deleteField(), new FieldPath('nhap', to), come] as const
    transaction.update(lotRef(lot.id), 'ngayBatDau', days.sort()[0], ...fills)
  },
)
