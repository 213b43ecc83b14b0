// `SanluongCondition`: the condition of garden lots at each inventory. A new one never replaces an older one.
import { CONDITIONS, INVENTORY, type LotCondition } from '#records/lot-conditions'
import { db, deleteDoc, deleteField, doc, runTransaction } from '#utils/db'
import { faultsOf } from '#utils/documents/declared'
import { isDay, showDay, thisMoment, today } from '#utils/dates'
import { readGardenMap } from '#utils/map/garden-map'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import {
  changes,
  check,
  type ConditionEntries,
  diffRec,
  fieldsOf,
  hasCount,
  mapFigures,
  sumFault,
  WATCH,
} from './core/condition-rules'
import { _hid, _loKeyOf } from '#sanluong/core/lot-key'
import { keptByLot } from '#sanluong/kept-by-lot'
import type { Row } from '#sanluong/page'

export type Period = Row<LotCondition>

/** The periods of each lot that were read, by its key. */
const kept = keptByLot<LotCondition>(CONDITIONS, 'asOf')

/** Older periods lie under ids of their own. */
const idOf = (code: string, asOf: string) =>
  kept.loaded(_loKeyOf(code))?.find((one) => one.asOf === asOf)?.id ?? _hid(code, asOf)

/** Somebody has made this period meanwhile. */
export class PeriodExists extends Error {}

interface SaveOptions {
  /** The period as the form first showed it: only what differs from it is written. */
  shown?: Partial<LotCondition>
  /** Fails with `PeriodExists` instead of changing a period that nobody has seen. */
  onlyNew?: boolean
}

export const SanluongCondition = {
  WATCH,
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongCondition,
  /** The periods of a lot, the newest first. Fails where they cannot be read. */
  load: (code: string, force?: boolean): Promise<Period[]> => kept.load(_loKeyOf(code), force),
  /** What `load` has read. */
  loaded: (code: string) => kept.loaded(_loKeyOf(code)),
  ofDate: (periods: readonly Period[], asOf: string) => periods.find((one) => one.asOf === asOf),
  previous: (periods: readonly Period[], asOf: string) =>
    periods.reduce<Period | undefined>(
      (latest, one) => (one.asOf < asOf && (!latest || one.asOf > latest.asOf) ? one : latest),
      undefined,
    ),
  /** What the garden map says about the lot; null when it says nothing, or cannot be read. */
  async fromMap(code: string) {
    try {
      return mapFigures(await readGardenMap(), code)
    } catch (error) {
      console.warn('[Condition] gardenGeoJson:', error)
      return null
    }
  },
  check,
  hasCount,
  diffRec,
  /** Real changes between the periods of the last years. */
  changes: (periods: readonly Period[], years = 5) => changes(periods, years, today()),

  /** Answers the id of the period's document. */
  async save(entries: ConditionEntries, { shown, onlyNew }: SaveOptions = {}): Promise<string> {
    const { loCode } = entries
    const asOf = String(entries.asOf ?? '').slice(0, 10)
    if (!loCode) throw new Error('Thiếu mã lô')
    if (!isDay(asOf)) throw new Error('Chọn ngày chốt kiểm kê')
    const fault = sumFault(entries)
    if (fault) throw new Error(fault)
    const fields = fieldsOf(entries)
    const before = shown && fieldsOf(shown)
    const written = Object.entries(fields).filter(([name, value]) => value !== before?.[name as keyof typeof fields])
    const impossible = faultsOf(INVENTORY, { asOf, ...Object.fromEntries(written) }).find(({ unlikely }) => !unlikely)
    if (impossible) throw new Error(impossible.text)

    const id = idOf(loCode, asOf)
    const at = doc(db, CONDITIONS, id)
    const [now, user, name] = [thisMoment().toISOString(), me.id, me.name]
    await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(at)).data() as LotCondition | undefined
      if (stored && onlyNew)
        throw new PeriodExists(
          `Lô này đã có kỳ kiểm kê ngày ${showDay(asOf)}${stored.updatedByName ? `, do ${stored.updatedByName} ghi` : ''}.`,
        )
      const merged = { ...stored, ...Object.fromEntries(written) }
      const clash = sumFault(merged)
      if (clash) throw new Error(`Người khác vừa sửa kỳ này. ${clash}`)
      transaction.set(
        at,
        {
          // A year of tapping that is not known is stored as such, like texts; numbers are left out.
          ...Object.fromEntries(
            written.map(([field, value]) => [field, value === null && field !== 'namCao' ? deleteField() : value]),
          ),
          loCode,
          loKey: _loKeyOf(loCode),
          asOf,
          nam: Number(asOf.slice(0, 4)),
          updatedAt: now,
          updatedBy: user,
          updatedByName: name,
          source: 'app-sanluong',
          ...(!stored && { createdAt: now, createdBy: user, createdByName: name }),
        },
        { merge: true },
      )
    })
    kept.forget(_loKeyOf(loCode))
    changed('lotRecords')
    return id
  },
  async remove(code: string, asOf: string) {
    await deleteDoc(doc(db, CONDITIONS, idOf(code, asOf)))
    kept.forget(_loKeyOf(code))
    changed('lotRecords')
  },
  /** After an import: all periods are read again. */
  clearCache: () => kept.forget(),
}

publish({ SanluongCondition })
