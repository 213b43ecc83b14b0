// The fertiliser programme: teams plan and record what lies in their charge, the page's administrators decide and approve.
import {
  FERTILISER_APPROVALS,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_HISTORY,
  FERTILISER_PLANS,
  FERTILISER_RECEIPTS,
} from '#records/fertiliser'
import { COL } from '#records/garden'
import { isGardenAdmin, mayEditCatalogs } from '#sanluong/core/rights'
import { inCharge } from './garden'
import type { Ask, Rules } from './index'
import { staff } from './people'

const read = (ask: Ask) => !!staff(ask)
const admin = (ask: Ask) => isGardenAdmin(staff(ask))

/** All teams, or what both the stored and the new record name as one's own. */
const ownLot = (ask: Ask) =>
  admin(ask) ||
  mayEditCatalogs(staff(ask)) ||
  (!!staff(ask) && [ask.doc, ask.next].every((record) => !record || inCharge(ask, record)))

const stateOf = (ask: Ask, record: Ask['doc']) =>
  (record && ask.get(`${FERTILISER_APPROVALS}/${record.nam}__${record.doi}`)?.trangThai) || 'lap'

/** A team's approval names the team whose code it holds. */
const ownTeam = (ask: Ask) => {
  const { idphongban = '', doi = '' } = (ask.next ?? {}) as { idphongban?: string; doi?: string }
  const unit = idphongban ? ask.get(`${COL.doi}/${idphongban}`) : null
  const code = String(unit?.prefix ?? unit?.maLoPrefix ?? '').toUpperCase()
  return !!code && code === doi && ownLot(ask)
}

export const rules: Rules = {
  // Plans that were handed in or approved are the administrators'.
  [FERTILISER_PLANS]: {
    read,
    write: (ask) =>
      admin(ask) || (ownLot(ask) && [ask.doc, ask.next].every((record) => !record || stateOf(ask, record) === 'lap')),
  },
  [FERTILISER_DIARY]: { read, write: ownLot },
  [FERTILISER_RECEIPTS]: { read, write: ownLot },
  [FERTILISER_CONFIG]: { read, write: admin },
  // A team hands in and takes back; approving and opening again is not its own.
  [FERTILISER_APPROVALS]: {
    read,
    write: (ask) =>
      admin(ask) ||
      (!!ask.next &&
        ask.next.trangThai !== 'duyet' &&
        ask.doc?.trangThai !== 'duyet' &&
        !!ask.next.daDuyet === !!ask.doc?.daDuyet &&
        ownTeam(ask)),
  },
  // Lines are added in one's own name and never change.
  [FERTILISER_HISTORY]: { read, write: (ask) => !!staff(ask) && !ask.doc && ask.next?.by === ask.caller?.uid },
}
