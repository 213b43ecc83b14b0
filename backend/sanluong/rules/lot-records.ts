// What people write down about a garden lot: its condition, visits, documents. Who has the lot in charge may.
import type { Data } from '#backend/contract'
import type { WorkMinutes } from '#records/field-minutes'
import { FERTILISER_PLANS } from '#records/fertiliser'
import { COL } from '#records/garden'
import { LAND_TITLES, TITLES } from '#records/land-titles'
import { CONDITIONS, INVENTORY } from '#records/lot-conditions'
import { LOT_DOCUMENTS } from '#records/lot-documents'
import { LOT_VISITS, VISITS } from '#records/lot-visits'
import { FORMER_PLACES, type FormerPlaces, type Lot } from '#records/lots'
import { _hid, _loKeyOf, lotId, lotsByKey } from '#sanluong/core/lot-key'
import { densityFault, sumFault, TREES } from '#sanluong/conditions/core/condition-rules'
import { planId } from '#sanluong/fertiliser/calculations'
import { formerPlaces, placeOn } from '#sanluong/lots/core/place-on'
import { beyondLot } from '#sanluong/lots/core/worked-area'
import { beyondMonth, kiem, numberIn, type Values } from '#sanluong/minutes/core/work-kinds'
import { addDays, today } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import { isOwnWork, NOT_OWN_WORK, WAS_OWN_WORK, wasOfTeam } from './own-work'
import { inCharge } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, isAdmin, LATE, mayWrite, staff } from '#backend/rules/people'
import { perCommit } from '#backend/rules/per-commit'
import { insist } from '#backend/rules/refusal'

const read = (ask: Ask) => !!staff(ask)

const catalogs = perCommit<Data>()
/** Older lots lie under ids of their own, are spelt otherwise than what was written down about them, or had another code then. */
export function lotOf({ get, earlier }: Pick<Ask, 'get' | 'earlier'>, code: unknown): Data | null {
  if (!code) return null
  const found = get(`${COL.lo}/${lotId(code)}`) ?? earlier(COL.lo, 'idvc_danhmuc_lo', '==', code)[0]
  if (found) return found
  const lots = catalogs({ earlier })
  if (!lots.size) for (const [key, lot] of lotsByKey(earlier(COL.lo, 'idvc_danhmuc_lo', '>', ''))) lots.set(key, lot)
  return lots.get(_loKeyOf(code)) ?? null
}

/**
 * The hectares of the lot that was fertilised; undefined: nobody has such a lot. One that has left the catalogue since, or has
 * no area there, is as large as the year's plan says.
 */
export function fertilisedLot(
  ask: Ask,
  { loCode, loKey, nam }: NonNullable<Ask['doc']>,
): { area: unknown } | undefined {
  const lot = lotOf(ask, loCode)
  const plan = loKey ? ask.after(`${FERTILISER_PLANS}/${planId(nam as number, loKey as string)}`) : null
  return lot || plan ? { area: lot?.dienTich || plan?.dt } : undefined
}

/** Who had the lot on a day, where it has gone to another team or point since: telephones without a line kept work of then. */
function placeThen(ask: Ask, code: unknown, day: unknown) {
  const lot = lotOf(ask, code) as Lot | null
  const known = { ...lot, idvc_danhmuc_lo: lot?.idvc_danhmuc_lo || String(code) }
  const places = formerPlaces(known, (id) => (ask.get(`${FORMER_PLACES}/${id}`) as FormerPlaces | null)?.noi)
  const then = placeOn(places, String(day))
  return then && then.den >= addDays(today(), -LATE) ? then : null
}
/** A lot that has left the catalogue lately, as it was: felled ones do, and last month's work there is accepted still. */
function lotLeft(ask: Ask, code: unknown): Data | null {
  const { noi, lo } = (ask.get(`${FORMER_PLACES}/${lotId(code)}`) as FormerPlaces | null) ?? {}
  return lo && noi!.at(-1)!.den >= addDays(today(), -LATE) ? (lo as unknown as Data) : null
}
export const hadLotThen = (ask: Ask, code: unknown, day: unknown) => {
  const then = placeThen(ask, code, day)
  return !!then && inCharge(ask, then)
}

/** What is new, or his own: with the lot its records went to others, who keep or delete them. */
const isLate = ({ doc, next, caller }: Ask) => !!next && (!doc || (doc.createdBy ?? doc.updatedBy) === caller!.uid)

/** The lot decides, not what the record says of its team; and the record is found under no other lot. */
const ofOwnLot = (ask: Ask, record: Ask['doc']) =>
  !record ||
  ask.may('garden.edit') ||
  (record.loKey === _loKeyOf(record.loCode) &&
    (inCharge(ask, lotOf(ask, record.loCode)) ||
      (isLate(ask) && hadLotThen(ask, record.loCode, record.ngay ?? record.asOf))))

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
  if (!changed(ask).some((name) => (TREES as readonly string[]).includes(name))) return true
  const dense = densityFault(next, Number(lotOf(ask, next.loCode)?.dienTich) || 0)
  const fault = sumFault(next) ?? (dense?.unlikely ? undefined : dense?.text)
  return insist(!fault, fault ?? '')
}

/** The year's fertiliser plan keeps the team that it was made for. */
const isPlannedFor = (ask: Ask, { loai, loKey, nam, idphongban }: NonNullable<Ask['doc']>) =>
  loai === 'bonphan' &&
  !!idphongban &&
  ask.get(`${FERTILISER_PLANS}/${planId(nam as number, loKey as string)}`)?.idphongban === idphongban

/** Older minutes name their lot by its code alone. */
const keyOf = ({ loKey, loCode }: NonNullable<Ask['doc']>) => (loKey || _loKeyOf(loCode)) as string

/** Minutes accept a team's work: others write them than its own people, and of a lot as the catalogue has it. */
function accepts(ask: Ask) {
  const { doc, next } = ask
  if (!ask.may('open.giamsatmu') || !next || keyOf(next) !== _loKeyOf(next.loCode)) return false
  if (!next.loKey && (!doc || doc.loKey)) return false
  const lot = lotOf(ask, next.loCode) ?? lotLeft(ask, next.loCode)
  // The lot may have gone to another team since.
  const isMoved = !doc || doc.loCode !== next.loCode || doc.idphongban !== next.idphongban
  const isOf = (place: Ask['doc']) => !!place && next.idphongban === place.idphongban
  if (isMoved && lot && !isOf(lot) && !isPlannedFor(ask, next) && !isOf(placeThen(ask, next.loCode, next.ngay)))
    return false
  return (
    insist(!isOwnWork(ask, lot ?? next) && !isOwnWork(ask, next), NOT_OWN_WORK) &&
    insist(!wasOfTeam(ask, next.idphongban, String(next.ngay)), WAS_OWN_WORK) &&
    isPossibleWork(ask, lot)
  )
}

/** The month's sheet and the fertiliser programme add these amounts up, and the areas of lots. */
function isPossibleWork(ask: Ask, lot: Ask['doc']) {
  const { loai, loaiNV, so, dtLo, dtBon } = ask.next!
  const names = changed(ask)
  const fertilised = loai === 'bonphan' ? fertilisedLot(ask, ask.next!) : undefined
  const larger = names.includes('dtLo') ? beyondLot(Number(dtLo), lot?.dienTich) : undefined
  const more = names.includes('dtBon') ? beyondLot(Number(dtBon), fertilised?.area) : undefined
  insist(!larger && !more?.impossible, (larger ?? more)?.text ?? '')
  const isNew = !ask.doc || ask.doc.loCode !== ask.next!.loCode
  insist(!isNew || !!lot || !!fertilised, 'Lô không có trong danh mục.')
  if (loai !== 'nongvu') return true
  const area = Number(lot?.dienTich) || 0
  const isOther = names.some((name) => ['loCode', 'loaiNV', 'so'].includes(name))
  const [fault] = kiem(String(loaiNV), (so ?? {}) as Values, area).loi
  return insist(!isOther || !fault, fault ?? '') && (!(isOther || names.includes('ngay')) || fitsMonth(ask, lot, area))
}
/** All minutes of a lot together accept no more of one work than it can have. */
function fitsMonth(ask: Ask, lot: Ask['doc'], area: number) {
  const { doc, next, find } = ask
  const [was, is] = [doc, next] as unknown as [WorkMinutes | null, WorkMinutes]
  // Those of before a correction stand under the code that the lot had then, unless another lot bears it since.
  const codes = [lot?.idvc_danhmuc_lo, ...((lot as Partial<Lot> | null)?.maCu ?? [])]
  const own = codes.filter((code) => code && lotOf(ask, code)?.idvc_danhmuc_lo === lot!.idvc_danhmuc_lo)
  const keys = new Set([keyOf(next!), ...own.map(_loKeyOf)])
  const others = [...keys].flatMap((key) => find(VISITS, 'loKey', '==', key)) as unknown as WorkMinutes[]
  const beyond = beyondMonth(
    is,
    others.filter(({ loai, so }) => loai === 'nongvu' && !!so),
    area,
  )
  const isLess = !!was?.so && was.ngay === is.ngay && numberIn(is.so)('dt') < numberIn(was.so)('dt')
  return insist(!beyond?.impossible || isLess, beyond?.text ?? '')
}

export const rules: Rules = {
  // They tell whose land it is: who keeps the catalogs keeps them.
  [LAND_TITLES]: { holds: TITLES, read, write: (ask) => ask.may('garden.edit') },
  [CONDITIONS]: {
    holds: INVENTORY,
    read,
    write: (ask) => {
      const { id, doc, next } = ask
      const isSame = !!doc && doc.loKey === next?.loKey && doc.asOf === next?.asOf
      const isInPlace = !next || isSame || id === _hid(next.loCode, String(next.asOf)) || ask.may('garden.edit')
      const isSigned = !next || ask.may('garden.edit') || signs(ask, next.updatedBy, next.updatedByName)
      return mayWrite(ask) && isInPlace && isSigned && ofOwnLot(ask, doc) && ofOwnLot(ask, next) && addsUp(ask)
    },
  },
  // Afterwards only its writer and administrators change it, and a visit never turns into minutes (`loai`).
  [VISITS]: {
    once: true,
    holds: LOT_VISITS,
    read,
    write: (ask) => {
      const { doc, next, caller } = ask
      if (!mayWrite(ask)) return false
      if (doc && !isAdmin(ask) && doc.createdBy !== caller!.uid) return false
      if (!next) return true
      if (!keepsAuthor(ask) || (doc && doc.loai !== next.loai)) return false
      return isAdmin(ask) || (next.loai ? accepts(ask) : ofOwnLot(ask, next))
    },
  },
  [LOT_DOCUMENTS]: {
    read,
    write: (ask) => {
      const { doc, next } = ask
      const isNew = !doc && !!next && signs(ask, next.createdBy, next.nguoi)
      return mayWrite(ask) && (isNew || !next) && ofOwnLot(ask, doc) && ofOwnLot(ask, next)
    },
  },
}
