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
import { _loKeyOf, lotId } from '#sanluong/core/lot-key'
import { isGardenAdmin, mayEditCatalogs } from '#sanluong/core/rights'
import { inCharge } from './garden'
import type { Ask, Rules } from './index'
import { staff } from './people'

const read = (ask: Ask) => !!staff(ask)
const admin = (ask: Ask) => isGardenAdmin(staff(ask))

const teamCode = (ask: Ask, idphongban: unknown) => {
  const unit = idphongban ? ask.get(`${COL.doi}/${idphongban as string}`) : null
  return String(unit?.prefix ?? unit?.maLoPrefix ?? '').toUpperCase()
}

/** Who has only a point in charge writes for the team that the point belongs to. */
const isOfPoint = (ask: Ask, { idphongban, idbophan }: NonNullable<Ask['next']>) =>
  !idbophan ||
  inCharge(ask, { idphongban }) ||
  ask.earlier(COL.to, 'idbophan', '==', idbophan).some((point) => point.idphongban === idphongban)

/** Balances count by the team's code, the diary by the lot: neither may name somebody else's beside one's own team. */
function isHonest(ask: Ask) {
  const { next } = ask
  if (!next) return true
  const lot = next.loCode ? ask.get(`${COL.lo}/${lotId(next.loCode)}`) : null
  return (
    teamCode(ask, next.idphongban) === next.doi &&
    isOfPoint(ask, next) &&
    (!next.loCode || !next.loKey || next.loKey === _loKeyOf(next.loCode)) &&
    (!lot || inCharge(ask, lot))
  )
}

/** All teams, or what both the stored and the new record name as one's own. */
const ownLot = (ask: Ask) =>
  admin(ask) ||
  mayEditCatalogs(staff(ask)) ||
  (!!staff(ask) && [ask.doc, ask.next].every((record) => !record || inCharge(ask, record)) && isHonest(ask))

/** Who has one point of a team in charge also enters what the team received. */
const receives = (ask: Ask) =>
  !ask.doc &&
  !!ask.next?.idphongban &&
  !!staff(ask) &&
  isHonest(ask) &&
  ask.earlier(COL.to, 'idphongban', '==', ask.next.idphongban).some((point) => inCharge(ask, point))

const stateOf = (ask: Ask, record: Ask['doc']) =>
  (record && ask.get(`${FERTILISER_APPROVALS}/${record.nam}__${record.doi}`)?.trangThai) || 'lap'

/** A team's approval names the team whose code it holds, and is not for who has only a point of it in charge. */
const ownTeam = (ask: Ask) => {
  const { idphongban = '', doi = '', nam } = (ask.next ?? {}) as { idphongban?: string; doi?: string; nam?: number }
  const code = teamCode(ask, idphongban)
  return (
    !!code &&
    code === doi &&
    ask.id === `${nam}__${doi}` &&
    (mayEditCatalogs(staff(ask)) || inCharge(ask, { idphongban }))
  )
}
/** What a team does itself: hand in, withdraw, and open an approved plan again for adjustment. */
const OWN_STEPS: Record<string, string> = { lap: 'cho', cho: 'lap', duyet: 'lap' }

export const rules: Rules = {
  // Plans that were handed in or approved are the administrators', and so is taking a lot out of the plan.
  [FERTILISER_PLANS]: {
    read,
    write: (ask) =>
      admin(ask) ||
      (!!ask.next && ownLot(ask) && [ask.doc, ask.next].every((record) => !record || stateOf(ask, record) === 'lap')),
  },
  [FERTILISER_DIARY]: { read, write: ownLot },
  // A wrong voucher is deleted with a reason and entered again, never changed.
  [FERTILISER_RECEIPTS]: { read, write: (ask) => !(ask.doc && ask.next) && (ownLot(ask) || receives(ask)) },
  [FERTILISER_CONFIG]: { read, write: admin },
  // Approving is the administrators', and a plan that was approved once stays one of which changes need a reason.
  [FERTILISER_APPROVALS]: {
    read,
    write: (ask) =>
      admin(ask) ||
      (!!ask.next &&
        ask.next.trangThai === OWN_STEPS[(ask.doc?.trangThai as string | undefined) ?? 'lap'] &&
        !!ask.next.daDuyet === !!ask.doc?.daDuyet &&
        ownTeam(ask)),
  },
  // Lines are added in one's own name and never change.
  [FERTILISER_HISTORY]: { read, write: (ask) => !!staff(ask) && !ask.doc && ask.next?.by === ask.caller?.uid },
}
