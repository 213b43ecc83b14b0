// Which tests of a storage lot count, what they say of its export condition, and when the next one is due.
import type { EnteredAmount, Indicator, Indicators, LimitSet, LotResult, StorageLot } from '#records/latex-workbook'
import { addDays, daysBetween } from '#utils/dates'
import { sum } from '#utils/numbers'
import { standardLimits, MOST_CORRECTED, TEN_CT } from '#sanxuat/lytam/specification'
import { datCT, kiemBo, nonRubber } from './limits'
import { toNumber } from './numbers'
import { compare, ngaySinhNhat, receivedBy, isUpTo } from './stock'

export type StoredResult = LotResult & { id: string }

/** Of two tests of one day the one that was entered later is the newer one, whichever was corrected last. */
export const enteredAt = ({ taoLuc, suaLuc = '' }: LotResult) => taoLuc ?? suaLuc
/** Test results, the latest first. */
export const resultsOf = ({ kn }: Pick<StorageLot, 'kn'>): StoredResult[] =>
  Object.entries(kn ?? {})
    .map(([id, result]) => ({ ...result, id }))
    .sort((a, b) => compare(b.ngay, a.ngay) || compare(enteredAt(b), enteredAt(a)) || compare(b.id, a.id))
/** Those of its own latex. */
const ownResults = (lot: Pick<StorageLot, 'kn'>) => resultsOf(lot).filter(({ cuaLoKhac }) => !cuaLoKhac)

const measured = (result: LotResult) =>
  (Object.keys(TEN_CT) as Indicator[]).some((key) => toNumber(result[key]) !== null)

/** The latest test that measured something. */
const knGanNhat = (lot: Pick<StorageLot, 'kn'>): StoredResult | null => ownResults(lot).find(measured) ?? null

type Filling = Pick<StorageLot, 'nhap' | 'xuLy' | 'mauQLCL' | 'tested'>
/**
 * Has other latex joined what this sample was taken from? Then it tells nothing of the tank any more. `pkn`: its number at the
 * quality laboratory, which may have prepared it days later.
 */
export function hasJoined(lot: Filling, { id = '', ngay, pkn }: Pick<StoredResult, 'ngay' | 'pkn'> & { id?: string }) {
  const [sample, sent] = Object.entries(lot.mauQLCL ?? {}).find(([, one]) => !!pkn && one.pkn === pkn) ?? []
  const taken = sent?.ngay && sent.ngay < ngay ? sent.ngay : ngay
  const held = lot.tested?.[sample ?? id] ?? Infinity
  return Object.keys(lot.nhap ?? {}).some((day) => day > taken) || receivedBy(lot) > held * MOST_CORRECTED
}

/**
 * What the tests say of the lot's export condition; null without a test. Of each indicator the newest reading counts: a
 * test of ammonia alone says nothing new of the rest. `test` is the latest one, or the latest of those that fail.
 */
export function exportCheck(
  lot: Filling & Pick<StorageLot, 'kn' | 'loai'>,
  limits: LimitSet = standardLimits(lot.loai),
) {
  const tests = ownResults(lot).map((test) => ({
    test,
    values: { ...test, non: nonRubber(test) } as Indicators,
    isOld: hasJoined(lot, test),
  }))
  const latest = knGanNhat(lot)
  if (!latest) return null
  const newest: Indicators = {}
  const missing: string[] = []
  const failing = new Set<StoredResult>()
  for (const key of Object.keys(limits) as Indicator[]) {
    const found = tests.find(({ values }) => toNumber(values[key]) !== null)
    if (!found || found.isOld) missing.push(TEN_CT[key])
    if (!found) continue
    newest[key] = found.values[key]
    if (datCT(newest[key], limits[key]) === false) failing.add(found.test)
  }
  return {
    test: tests.find(({ test }) => failing.has(test))?.test ?? latest,
    verdict: kiemBo(newest, limits),
    /** Names of what no test has measured since the last latex came in. */
    thieu: missing,
    /** Nothing at all was measured since. */
    isOld: tests.every(({ test, isOld }) => isOld || !measured(test)),
  }
}

/** DRC by the latest test, else by the fills; null when neither is known. */
export function drcLo(lot: Pick<StorageLot, 'kn' | 'nhap'>, last?: string): EnteredAmount {
  const tested = ownResults(lot).find(({ ngay, drc }) => toNumber(drc) !== null && isUpTo(ngay, last))
  if (tested) return toNumber(tested.drc)
  const fills = Object.entries(lot.nhap ?? {}).flatMap(([day, { kg, drc }]) =>
    isUpTo(day, last) && kg > 0 && toNumber(drc) !== null ? [{ kg, drc: toNumber(drc)! }] : [],
  )
  return fills.length ? sum(fills.map(({ kg, drc }) => kg * drc)) / sum(fills.map(({ kg }) => kg)) : null
}

const WEEK = 7
/**
 * Checks fall on every seventh day after the birthday. One that came some days early or late stands for the nearest.
 */
function kyKiemKeTiep(birthday: string, lastTest?: string | null): string {
  if (!birthday) return ''
  const done = lastTest ? Math.round(daysBetween(birthday, lastTest) / WEEK) : 0
  return addDays(birthday, (Math.max(0, done) + 1) * WEEK)
}

/** Birthday, next check, whether it is late, age in days. */
export function checkState(lot: StorageLot, today: string) {
  const sn = ngaySinhNhat(lot.nhap)
  const waits = !sn || lot.status === 'nap' || lot.status === 'het'
  const nextDue = waits ? '' : kyKiemKeTiep(sn, knGanNhat(lot)?.ngay)
  return { sn, ke: nextDue, tre: !!nextDue && today > nextDue, tuoi: sn ? daysBetween(sn, today) : null }
}
