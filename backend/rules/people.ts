// Who a caller is, for all rules. An account alone is nobody: anybody can make one.
import { isDeepStrictEqual } from 'node:util'
import type { StationType } from '#backend/identity/contract'
import type { Caller, Data } from '#backend/services'
import { isEmployed, type Personnel, PERSONNEL, roleOf } from '#records/personnel'
import { addDays, dayOf, today } from '#utils/dates'
import { ALL, type May } from '#utils/account/rights'
import { insist } from './refusal'

export interface Known {
  caller: Caller | null
  /** A document of the store, by its path. */
  get: (path: string) => Data | null
}
export interface Asker extends Known {
  may: May
}

/** The record of somebody who works here now; null for partners, leavers and strangers. */
export function staff({ caller, get }: Known): Personnel | null {
  if (!caller || caller.claims.userType === 'partner') return null
  const person = get(`${PERSONNEL}/${caller.uid}`) as Personnel | null
  return person && isEmployed(person) ? person : null
}

/** As a rule: everybody who works here. Nobody else gets as far as a rule (`./gate`). */
export const colleagues = () => true

/** Auditors see everything and change nothing. */
export function mayWrite(ask: Known) {
  const person = staff(ask)
  return !!person && roleOf(person) !== 'auditor'
}

/** For `read`: administrators and auditors, whosever a record is. */
export const seesAll = (ask: Asker) => isAdmin(ask) || staff(ask)?.role === 'auditor'

/** Not as long as somebody else, who is none, knows his password. */
export function isAdmin(ask: Asker) {
  const person = staff(ask)
  return !!person && roleOf(person) === 'admin' && ask.may(ALL)
}

/** The processing partner that the caller works for; empty for everybody else. */
export function partnerOf({ caller, get }: Known) {
  const { userType, partnerId } = caller?.claims ?? {}
  if (userType !== 'partner' || typeof partnerId !== 'string') return ''
  const person = get(`${PERSONNEL}/${caller!.uid}`) // some stand among the people, where an account is closed
  return !person || isEmployed(person) ? partnerId : ''
}

export const isPartner = (ask: Known) => !!partnerOf(ask)

const isOf =
  (type: StationType) =>
  ({ caller }: Known) =>
    caller?.claims.userType === type
/** The program of a reception point, and of a station that buys latex. `identity/command` makes their accounts. */
export const isWeighingStation = isOf('weighing')
export const isPurchaseStation = isOf('purchase')
export const isStation = (ask: Known) => isWeighingStation(ask) || isPurchaseStation(ask)

/** Anybody can make one: for what is his own. */
export const anyAccount = ({ caller }: Known) => !!caller

/** Who is about: the document's id is the caller's account. */
export const isOwn = ({ caller, id }: { caller: Caller | null; id: string }) => !!caller && caller.uid === id

/** Between the server's times in a record and its own clock, ms. */
const JUST_NOW = 5 * 60_000
/** A time that the server gave just now, not one of former days. */
export const isJustNow = (time: unknown) => time instanceof Date && Math.abs(Date.now() - +time) < JUST_NOW

export { LATE_DAYS } from '#records/lots'

const DAY = 86_400_000
/** A time in ms of the writer's own clock: one that ran further ahead would keep the entry on top of all lists. */
export const isNotAhead = (time: unknown) => Number.isFinite(time) && (time as number) < Date.now() + DAY

/** A text of the writer's own clock, which may be a day wrong; `days`: how long it may have waited for the network. */
export function isLately(time: unknown, days = 1): boolean {
  const day = typeof time === 'string' ? dayOf(time) : ''
  const isRight = day >= addDays(today(), -days) && day <= addDays(today(), 1)
  return insist(isRight, 'Ngày giờ trên máy này không đúng: chỉnh lại đồng hồ rồi thử lại.')
}

/** Lists of such records lie on everybody's device: no single one fills it. `most`: letters of the whole record. */
export const isLight = ({ next }: { next: Data | null }, most: number) => JSON.stringify(next).length <= most

/**
 * For records that the server tells others of, or looks up at length, before it goes on: thousands in one commit would
 * hold everybody up.
 */
export const areFew = ({ stored }: { stored: (collection: string) => unknown[] }, collection: string, most = 1) =>
  stored(collection).length <= most

/** The names of the top-level fields that a write changes. */
export function changed({ doc, next }: { doc: Data | null; next: Data | null }): string[] {
  const names = new Set([...Object.keys(doc ?? {}), ...Object.keys(next ?? {})])
  return [...names].filter((name) => !isDeepStrictEqual(doc?.[name], next?.[name]))
}
