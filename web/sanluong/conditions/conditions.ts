// `SanluongCondition`: the condition of garden lots at each inventory. A new one never replaces an older one.
import { LOT_CONDITIONS, LOT_CONDITION_FIELDS, type LotCondition } from '#records/lot-conditions'
import { db, deleteDoc, deleteField, doc, runTransaction } from '#utils/db'
import { faultsOf } from '#utils/documents/declared'
import { isDay, showDay, thisMoment, today } from '#utils/dates'
import { readGardenMap } from '#utils/map/garden-map'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import {
  changesByPeriod,
  checkTreeSum,
  type ConditionEntries,
  diffRec,
  conditionFields,
  hasCount,
  mapFigures,
  treeSumFault,
  WATCH,
} from './core/condition-rules'
import { conditionId, lotKeyOf } from '#sanluong/core/lot-key'
import { keptByLot } from '#sanluong/kept-by-lot'
import type { WithId } from '#sanluong/page'

export type ConditionPeriod = WithId<LotCondition>

/** The periods of each lot that were read, by its key. */
const kept = keptByLot<LotCondition>(LOT_CONDITIONS, 'asOf')

/** Older periods lie under ids of their own. */
const idOf = (code: string, asOf: string) =>
  kept.loaded(lotKeyOf(code))?.find((one) => one.asOf === asOf)?.id ?? conditionId(code, asOf)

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
  load: (code: string, force?: boolean): Promise<ConditionPeriod[]> => kept.load(lotKeyOf(code), force),
  /** What `load` has read. */
  loaded: (code: string) => kept.loaded(lotKeyOf(code)),
  ofDate: (periods: readonly ConditionPeriod[], asOf: string) => periods.find((one) => one.asOf === asOf),
  previous: (periods: readonly ConditionPeriod[], asOf: string) =>
    periods.reduce<ConditionPeriod | undefined>(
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
  check: checkTreeSum,
  hasCount,
  diffRec,
  /** Real changes between the periods of the last years. */
  changes: (periods: readonly ConditionPeriod[], years = 5) => changesByPeriod(periods, years, today()),

  /** Answers the id of the period's document. */
  async save(entries: ConditionEntries, { shown, onlyNew }: SaveOptions = {}): Promise<string> {
    const { loCode } = entries
    const asOf = String(entries.asOf ?? '').slice(0, 10)
    if (!loCode) throw new Error('Thiếu mã lô')
    if (!isDay(asOf)) throw new Error('Chọn ngày chốt kiểm kê')
    const fault = treeSumFault(entries)
    if (fault) throw new Error(fault)
    const fields = conditionFields(entries)
    const before = shown && conditionFields(shown)
    const written = Object.entries(fields).filter(([name, value]) => value !== before?.[name as keyof typeof fields])
    const impossible = faultsOf(LOT_CONDITION_FIELDS, { asOf, ...Object.fromEntries(written) }).find(
      ({ unlikely }) => !unlikely,
    )
    if (impossible) throw new Error(impossible.text)

    const id = idOf(loCode, asOf)
    const at = doc(db, LOT_CONDITIONS, id)
    const [now, user, name] = [thisMoment().toISOString(), me.id, me.name]
    await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(at)).data() as LotCondition | undefined
      if (stored && onlyNew)
        throw new PeriodExists(
          `Lô này đã có kỳ kiểm kê ngày ${showDay(asOf)}${stored.updatedByName ? `, do ${stored.updatedByName} ghi` : ''}.`,
        )
      const merged = { ...stored, ...Object.fromEntries(written) }
      const clash = treeSumFault(merged)
      if (clash) throw new Error(`Người khác vừa sửa kỳ này. ${clash}`)
      transaction.set(
        at,
        {
          // A year of tapping that is not known is stored as such, like texts; numbers are left out.
          ...Object.fromEntries(
            written.map(([field, value]) => [field, value === null && field !== 'namCao' ? deleteField() : value]),
          ),
          loCode,
          loKey: lotKeyOf(loCode),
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
    kept.forget(lotKeyOf(loCode))
    changed('lotRecords')
    return id
  },
  async remove(code: string, asOf: string) {
    await deleteDoc(doc(db, LOT_CONDITIONS, idOf(code, asOf)))
    kept.forget(lotKeyOf(code))
    changed('lotRecords')
  },
  /** After an import: all periods are read again. */
  clearCache: () => kept.forget(),
}

publish({ SanluongCondition })
