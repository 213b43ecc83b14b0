// What people write down about a garden lot: its condition, visits, documents. Who has the lot in charge may.
import type { Data } from '#backend/contract'
import type { WorkMinutes } from '#records/field-minutes'
import { FERTILISER_PLANS } from '#records/fertiliser'
import { COL } from '#records/garden'
import { LAND_TITLES, LAND_TITLE_FIELDS } from '#records/land-titles'
import { LOT_CONDITIONS, LOT_CONDITION_FIELDS } from '#records/lot-conditions'
import { LOT_DOCUMENTS } from '#records/lot-documents'
import { LOT_VISIT_FIELDS, GARDEN_VISITS } from '#records/lot-visits'
import { FORMER_PLACES, type FormerPlaces, type Lot } from '#records/lots'
import { conditionId, lotKeyOf, lotId, lotsByKey } from '#sanluong/core/lot-key'
import { treeDensityFault, treeSumFault, TREE_COUNTS } from '#sanluong/conditions/core/condition-rules'
import { fertiliserPlanId } from '#sanluong/fertiliser/calculations'
import { formerPlaces, placeOn } from '#sanluong/lots/core/place-on'
import { checkWork, type WorkEntries } from '#sanluong/minutes/core/work-kinds'
import { addDays, today } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import { isOwnWork, NOT_OWN_WORK, WAS_OWN_WORK, wasOfTeam } from './own-work'
import { inCharge } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues, isAdmin, LATE_DAYS } from '#backend/rules/people'
import { perCommit } from '#backend/rules/per-commit'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'

const catalogs = perCommit<Data>()
/** Older lots lie under ids of their own, are spelt otherwise than what was written down about them, or had another code then. */
export function lotOf({ get, earlier }: Pick<Ask, 'get' | 'earlier'>, code: unknown): Data | null {
  if (!code) return null
  const found = get(`${COL.lo}/${lotId(code)}`) ?? earlier(COL.lo, 'idvc_danhmuc_lo', '==', code)[0]
  if (found) return found
  const lots = catalogs({ earlier })
  if (!lots.size) for (const [key, lot] of lotsByKey(earlier(COL.lo, 'idvc_danhmuc_lo', '>', ''))) lots.set(key, lot)
  return lots.get(lotKeyOf(code)) ?? null
}

const formerOf = (ask: Ask, id: string) => ask.get(`${FORMER_PLACES}/${id}`) as FormerPlaces | null

/** The lot that a record is about, also one that was felled since, or that only the year's fertiliser plan knows. */
export function lotWorked(ask: Ask, { loCode, loKey, nam }: NonNullable<Ask['doc']>): Partial<Lot> | undefined {
  if (!loCode) return undefined
  const lot = lotOf(ask, loCode) ?? formerOf(ask, lotId(loCode))?.lo
  const plan = ask.after(
    `${FERTILISER_PLANS}/${fertiliserPlanId(nam as number, (loKey || lotKeyOf(loCode)) as string)}`,
  )
  return lot || plan ? { ...lot, dienTich: (lot?.dienTich || plan?.dt) as number } : undefined
}

/** Was the lot in the caller's charge on that day? It may have gone to others before his telephone found a line. */
export function hadLotThen(ask: Ask, code: unknown, day: unknown): boolean {
  const lot = { idvc_danhmuc_lo: String(code), ...(lotOf(ask, code) as Partial<Lot> | null) }
  const then = placeOn(
    formerPlaces(lot, (id) => formerOf(ask, id)?.noi),
    String(day),
  )
  return !!then && then.den >= addDays(today(), -LATE_DAYS) && inCharge(ask, then)
}

/** The lot decides, not what the record says of its team. With the lot its records go to others; new ones of before may come late. */
const ofOwnLot = (ask: Ask, record: Ask['doc']) =>
  !record ||
  ask.may('garden.edit') ||
  (record.loKey === lotKeyOf(record.loCode) &&
    (inCharge(ask, lotOf(ask, record.loCode)) ||
      (!!ask.next &&
        (!ask.doc || (ask.doc.createdBy ?? ask.doc.updatedBy) === ask.caller!.uid) &&
        hadLotThen(ask, record.loCode, record.ngay ?? record.asOf))))

/** In one's own name; a correction leaves it to whoever wrote the record. */
export const keepsAuthor = (ask: Ask) =>
  !ask.next ||
  (ask.doc
    ? !changed(ask).some((name) => name === 'createdBy' || name === 'createdByName')
    : signs(ask, ask.next.createdBy, ask.next.createdByName))

/** Groups 1 and 2 have prices of their own. What the inventory's workbook says is the technical department's. */
function addsUp(ask: Ask) {
  const { next } = ask
  if (!next || (next.nguon === 'kkvc' && ask.may('garden.edit'))) return true
  if (!changed(ask).some((name) => (TREE_COUNTS as readonly string[]).includes(name))) return true
  return noFault(treeSumFault(next) ?? treeDensityFault(next, Number(lotOf(ask, next.loCode)?.dienTich) || 0))
}

/** Why minutes of work are refused. */
const keepsMinutes = holdsAll<Ask<WorkMinutes>>({
  'no team accepts its own work: neither that of its people nor that on its lots': (ask) => {
    const is = ask.next!
    const isOwn = isOwnWork(ask, is) || isOwnWork(ask, lotOf(ask, is.loCode) ?? is)
    return insist(!isOwn, NOT_OWN_WORK) && insist(!wasOfTeam(ask, is.idphongban, is.ngay), WAS_OWN_WORK)
  },
  "its lot is in the catalog: the month's sheet adds up by lot": (ask) =>
    insist(ask.doc?.loCode === ask.next!.loCode || lotWorked(ask, ask.next!), 'Lô không có trong danh mục.'),
  'its figures are possible, as on the page': (ask) => {
    const { loai, loaiNV, so } = ask.next!
    const isNew = changed(ask).some((name) => ['loCode', 'loaiNV', 'so'].includes(name))
    const area = Number(lotWorked(ask, ask.next!)?.dienTich) || 0
    return noFault(loai === 'nongvu' && isNew ? checkWork(String(loaiNV), (so ?? {}) as WorkEntries, area).loi[0] : '')
  },
})

export const rules: Rules = {
  // They tell whose land it is: who keeps the catalogs keeps them.
  [LAND_TITLES]: { holds: LAND_TITLE_FIELDS, read: colleagues, write: (ask) => ask.may('garden.edit') },
  [LOT_CONDITIONS]: {
    holds: LOT_CONDITION_FIELDS,
    read: colleagues,
    write: (ask) => {
      const { id, doc, next } = ask
      const isSame = !!doc && doc.loKey === next?.loKey && doc.asOf === next?.asOf
      const isInPlace = !next || isSame || id === conditionId(next.loCode, String(next.asOf)) || ask.may('garden.edit')
      const isSigned = !next || ask.may('garden.edit') || signs(ask, next.updatedBy, next.updatedByName)
      return isInPlace && isSigned && ofOwnLot(ask, doc) && ofOwnLot(ask, next) && addsUp(ask)
    },
  },
  // Afterwards only its writer and administrators change it, and a visit never turns into minutes (`loai`).
  [GARDEN_VISITS]: {
    once: true,
    holds: LOT_VISIT_FIELDS,
    read: colleagues,
    write: (ask: Ask<WorkMinutes>) => {
      const { doc, next, caller } = ask
      if (doc && !isAdmin(ask) && doc.createdBy !== caller!.uid) return false
      if (!next) return true
      if (!keepsAuthor(ask) || (doc && doc.loai !== next.loai)) return false
      if (isAdmin(ask)) return true
      return next.loai ? ask.may('open.giamsatmu') && keepsMinutes(ask) : ofOwnLot(ask, next)
    },
  },
  [LOT_DOCUMENTS]: {
    read: colleagues,
    write: (ask) => {
      const { doc, next } = ask
      const isNew = !doc && !!next && signs(ask, next.createdBy, next.nguoi)
      return (isNew || !next) && ofOwnLot(ask, doc) && ofOwnLot(ask, next)
    },
  },
}
