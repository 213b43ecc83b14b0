// Sheets that fill up with readings, as those of the environment and of the control samples: who may write them, and how
// readings from several devices come together in one, also from those that have no network at that moment.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { RegisterRecord } from '#records/laboratory-registers'
import { readingsInOrder } from '#chatluong/frame/core/readings'
import { mayInRegister } from '#chatluong/frame/rights'
import { thisMoment } from '#utils/dates'
import { arrayRemove, arrayUnion, db, doc, getDocFromServer, runTransaction, updateDoc } from '#utils/db'
import { isOffline, whenSaved } from '#utils/documents/when-saved'
import type { RecordBook, Stored } from './register-book'
import { isEqual } from '#utils/together/merge'

export const mayWrite = () => mayInRegister(['canInput', 'canApprove', 'canManageHR'])
/** Tells it too. */
export function isRefused() {
  if (mayWrite()) return false
  showToast('Không có quyền', 'error')
  return true
}

/** For dialogs, which stay open then. */
export function tellError(error: unknown): false {
  console.error(error)
  showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  return false
}

export type Refusal = [message: string, kind: 'warning' | 'error']
export interface ReadingSheet<Reading> extends RegisterRecord {
  maPhieu: string
  dongDo: Reading[]
}
export interface ReadingRules<Reading, Sheet> {
  /** Its moment: readings stand in this order, and a sheet has one for each. */
  momentOf: (reading: Reading) => string
  /** Why a reading cannot go on the sheet. */
  refusalOf: (sheet: Sheet, reading: Reading) => Refusal | undefined
}

/** What the work brings; undefined while there is no network. */
async function answerOf<Result>(work: Promise<Result>) {
  let answer: Result | undefined
  let waiting = true
  const told = work.then(
    (result) => void (answer = result),
    (error: unknown) => {
      if (waiting && !isOffline(error)) throw error
    },
  )
  try {
    await whenSaved(told)
  } finally {
    waiting = false
  }
  return answer
}

export function readingStore<Reading extends { ghiLuc: string }, Sheet extends ReadingSheet<Reading>>(
  book: RecordBook<Sheet>,
  { momentOf, refusalOf }: ReadingRules<Reading, Sheet>,
) {
  const placeOf = ({ id }: Stored<Sheet>) => doc(db, book.name, id)
  const stamp = () => ({ updatedAt: thisMoment().toISOString(), updatedBy: me.id || null })
  const isSame = (one: Reading, other: Reading) => one.ghiLuc === other.ghiLuc && momentOf(one) === momentOf(other)

  function show(sheet: Stored<Sheet>, dongDo: Reading[]) {
    Object.assign(book.byId(sheet.id) ?? sheet, { dongDo })
    redraw()
  }

  /** The list is changed as the server has it at that moment; `change` answers nothing where it stays. */
  const changeStored = (sheet: Stored<Sheet>, change: (stored: Sheet) => Reading[] | undefined) =>
    answerOf(
      runTransaction(db, async (transaction) => {
        const stored = (await transaction.get(placeOf(sheet))).data() as Sheet | undefined
        if (!stored) throw new Error('Phiếu này đã bị xóa trên máy khác.')
        const readings = change(stored)
        if (readings) transaction.update(placeOf(sheet), { dongDo: readings, ...stamp() })
        return readings ?? stored.dongDo
      }),
    )

  return {
    /** Answers why the reading was refused, or whether the server has it: without a network it is sent later. */
    async add(sheet: Stored<Sheet>, reading: Reading): Promise<Refusal | boolean> {
      const known = book.byId(sheet.id) ?? sheet
      let refusal = refusalOf(known, reading)
      if (refusal) return refusal
      const readings = await changeStored(sheet, (stored) => {
        refusal = refusalOf(stored, reading) // another device may have written meanwhile
        return refusal ? undefined : readingsInOrder([...stored.dongDo, reading], momentOf)
      })
      if (readings) {
        show(sheet, readings)
        return refusal ?? true
      }
      // Alone it goes beside what others write. Should the transaction still get through, it is stored once all the same.
      const sent = await whenSaved(updateDoc.later(placeOf(sheet), { dongDo: arrayUnion(reading), ...stamp() }), 500)
      show(sheet, readingsInOrder([...known.dongDo, reading], momentOf))
      return sent
    },

    async remove(sheet: Stored<Sheet>, reading: Reading) {
      const without = ({ dongDo }: Sheet) => dongDo.filter((one) => !isSame(one, reading))
      const readings = await changeStored(sheet, without)
      if (!readings) await whenSaved(updateDoc.later(placeOf(sheet), { dongDo: arrayRemove(reading), ...stamp() }), 500)
      show(sheet, readings ?? without(book.byId(sheet.id) ?? sheet))
    },

    /** Takes over what others have written since the page was opened; answers whether that is anything. */
    async refresh(sheet: Stored<Sheet>) {
      const found = await getDocFromServer(placeOf(sheet)).catch(() => undefined) // then the page's own list stands
      const stored = found?.data() as Sheet | undefined
      const known = book.byId(sheet.id) ?? sheet
      if (!stored || isEqual(stored.dongDo, known.dongDo)) return false
      show(sheet, stored.dongDo)
      return true
    },
  }
}
