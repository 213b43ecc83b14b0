// Quality reports: compilers draw them up and hand them in, approvers do the rest, and nothing published is changed.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { APPROVAL_SETTINGS, QUALITY_REPORTS } from '#records/quality-reports'
import type { Ask, Rules } from './index'
import { worksInLab } from './laboratory'
import { changed, isAdmin, staff } from './people'

/** Named in the approval settings. */
export const isNamed = (ask: Ask, list: 'tkklUids' | 'tpknUids') =>
  isAdmin(ask) || !!(ask.get(APPROVAL_SETTINGS)?.[list] as string[] | undefined)?.includes?.(ask.caller?.uid ?? '')

const has = (report: Data, ...states: string[]) => states.includes(String(report.status))

/** Of a published report: that a lot was withdrawn, or another report took its place. */
const afterwards = new Set(['status', 'needsAmendment', 'lotsSnapshot', 'history', 'updatedAt'])

const stepsOf = ({ history }: Data) => (Array.isArray(history) ? (history as unknown[]) : [])
/** What happened to a report stays told. */
const keepsHistory = (doc: Data, next: Data) =>
  isDeepStrictEqual(stepsOf(next).slice(0, stepsOf(doc).length), stepsOf(doc))

function writes(ask: Ask) {
  const { doc, next } = ask
  if (!worksInLab(ask)) return false
  if (!doc) return isNamed(ask, 'tkklUids') && has(next!, 'DRAFT') && next!.createdBy === ask.caller?.uid
  const isDraft = has(doc, 'DRAFT', 'REJECTED')
  if (!next) return isAdmin(ask) && isDraft
  if (!keepsHistory(doc, next)) return false
  if (isDraft) return isNamed(ask, 'tkklUids') && has(next, 'DRAFT', 'REJECTED', 'PENDING_APPROVAL')
  const isOut = has(doc, 'PUBLISHED', 'AMENDED', 'SUPERSEDED')
  return isNamed(ask, 'tpknUids') && (!isOut || changed(ask).every((field) => afterwards.has(field)))
}

export const rules: Rules = { [QUALITY_REPORTS]: { read: (ask) => !!staff(ask), write: writes } }
