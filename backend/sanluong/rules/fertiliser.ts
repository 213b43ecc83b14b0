// The fertiliser programme: teams plan and record what lies in their charge, the page's administrators decide and approve.
import {
  DIARY_FIELDS,
  type DiaryRow,
  DOSES_FIELDS,
  FERTILISER_APPROVALS,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_HISTORY,
  FERTILISER_PLANS,
  FERTILISER_RECEIPTS,
  type LotPlan,
  FERTILISER_PLAN_FIELDS,
  RECEIPTS_FIELDS,
} from '#records/fertiliser'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { type Unit, unitPrefix } from '#records/units'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { companyStructure, overdose, fertiliserPlanId, thucHien } from '#sanluong/fertiliser/calculations'
import { beyondLotArea } from '#sanluong/lots/core/worked-area'
import { signs } from '#backend/rules/authors'
import { ledThen } from './own-work'
import { inCharge } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { hadLotThen, keepsAuthor, lotOf, lotWorked } from './lot-records'
import { changed, colleagues } from '#backend/rules/people'
import { holdsAll, insist, noFault, noteUnless } from '#backend/rules/refusal'

const admin = (ask: Ask) => ask.may('garden.manage')

const teamCode = (ask: Ask, teamId: unknown) =>
  unitPrefix(teamId ? (ask.get(`${COL.doi}/${teamId as string}`) as Unit | null) : null)

/** Vouchers and imports of former years name their team by its code alone. */
function withTeam(ask: Ask, record: Ask['doc']) {
  if (!record || record.idphongban || !record.doi) return record
  const unit = ask.earlier(COL.doi, 'ten_doi', '>=', '').find((one) => unitPrefix(one) === record.doi)
  return unit ? { ...record, idphongban: unit.idphongban ?? unit.id } : record
}

// ---- who enters what of a team

/** Balances count by the team's code, the diary by the lot: neither may name somebody else's beside one's own team. */
function isHonest(ask: Ask) {
  const next = withTeam(ask, ask.next)
  if (!next) return true
  const lot = lotOf(ask, next.loCode)
  return (
    teamCode(ask, next.idphongban) === next.doi &&
    (!next.loKey || next.loKey === lotKeyOf(next.loCode)) &&
    (!lot || inCharge(ask, lot) || hadLotThen(ask, next.loCode, next.ngay))
  )
}

/** A lot may have gone to another team or point since: its people of now go on with what there is of it. */
const inheritsLot = (ask: Ask, record: NonNullable<Ask['doc']>) =>
  !!ask.doc &&
  ['idphongban', 'idbophan', 'doi'].every((name) => record[name] === ask.doc![name]) &&
  inCharge(ask, lotOf(ask, record.loCode))

/** All teams, or what both the stored and the new record name as one's own. */
const ownLot = (ask: Ask) =>
  admin(ask) ||
  ask.may('garden.edit') ||
  ([ask.doc, ask.next].every((record) => !record || inCharge(ask, withTeam(ask, record)) || inheritsLot(ask, record)) &&
    isHonest(ask))

/** Who has one point of a team in charge also enters what the team received. */
const receives = (ask: Ask) =>
  !ask.doc &&
  !!ask.next?.idphongban &&
  isHonest(ask) &&
  ask.earlier(COL.to, 'idphongban', '==', ask.next.idphongban).some((point) => inCharge(ask, point))

/** A leader has handed the team over while his rows and vouchers of before waited for the network. */
const wasHis = (ask: Ask) =>
  !ask.doc &&
  !!ask.next?.idphongban &&
  ledThen(ask, ask.next.idphongban, ask.next.ngay) &&
  teamCode(ask, ask.next.idphongban) === ask.next.doi
const lotWasHis = (ask: Ask) => wasHis(ask) && lotOf(ask, ask.next!.loCode)?.idphongban === ask.next!.idphongban

// ---- the steps of a team's plan

const approvalOf = (ask: Ask, { nam, doi }: NonNullable<Ask['doc']>) =>
  ask.get(`${FERTILISER_APPROVALS}/${nam as number}__${doi as string}`)

/** What a team does itself: hand in, withdraw, and open an approved plan again for adjustment. */
const OWN_STEPS: Record<string, string> = { lap: 'cho', cho: 'lap', duyet: 'lap' }
const takesOwnStep = (ask: Ask) => {
  const { idphongban, doi, trangThai, daDuyet } = ask.next ?? {}
  return (
    !!doi &&
    teamCode(ask, idphongban) === doi &&
    (ask.may('garden.edit') || inCharge(ask, { idphongban })) &&
    trangThai === OWN_STEPS[(ask.doc?.trangThai as string | undefined) ?? 'lap'] &&
    !!daDuyet === !!ask.doc?.daDuyet &&
    (trangThai !== 'lap' || tellsWhy(ask))
  )
}

/** Who handed a plan in, and who approved it, is whoever does so. */
function signsStep(ask: Ask) {
  const { doc, next } = ask
  if (!next || next.trangThai === doc?.trangThai) return true
  if (next.trangThai === 'cho') return signs(ask, next.guiBy, next.guiByName)
  return next.trangThai !== 'duyet' || signs(ask, next.duyetBy, next.duyetByName)
}

/** A page that turned to another year meanwhile would take the old year's approval along. */
const isOfItsYear = ({ id, next }: Ask) =>
  insist(!next || id === `${next.nam as number}__${next.doi as string}`, 'Năm vừa đổi trên trang. Bấm ↻ rồi làm lại.')

/** Of what was approved, handed in or entered, the history says why it changed: the line stands in the same commit. */
const tellsWhy = ({ doc, next, stored }: Ask, lot?: unknown) => {
  const { doi: team } = (next ?? doc)!
  return noteUnless(
    stored(FERTILISER_HISTORY).some(({ doi, loKey, lyDo }) => !!lyDo && doi === team && (!lot || loKey === lot)),
    'a change without a reason in the history',
  )
}

// ---- what a team may enter

/** Why a team's plan of a lot is refused. */
const keepsPlan = holdsAll<Ask<LotPlan>>({
  'the plan of its team is open': (ask) => {
    const isOpen = [ask.doc, ask.next].every((plan) => !plan || (approvalOf(ask, plan)?.trangThai ?? 'lap') === 'lap')
    return insist(isOpen, 'Kế hoạch đã gửi duyệt: rút lại hoặc xin điều chỉnh rồi sửa.')
  },
  'a lot has one plan a year, and keeps it': (ask) => {
    const [was, { nam, loCode }] = [ask.doc, ask.next!]
    const isItsOwn = was
      ? was.nam === nam && was.loCode === loCode
      : ask.id === fertiliserPlanId(nam, lotKeyOf(loCode)) && !!lotOf(ask, loCode)
    return insist(isItsOwn, 'Lô không có trong danh mục, hoặc đã có kế hoạch của năm này.')
  },
  'what the company plans for a lot stays; a new plan takes it over from last year': (ask) => {
    const [was, is] = [ask.doc, ask.next!]
    const codes = () => [is.loKey, ...((lotOf(ask, is.loCode) as Lot | null)?.maCu ?? []).map(lotKeyOf)]
    const lastYears = () =>
      codes().flatMap(
        (key) => (ask.get(`${FERTILISER_PLANS}/${fertiliserPlanId(is.nam - 1, key)}`) as LotPlan | null) ?? [],
      )
    const isSame = was ? was.cocauKH === is.cocauKH : !is.cocauKH || is.cocauKH === companyStructure(lastYears()[0])
    return insist(isSame, 'Cơ cấu của công ty: nhờ người quản lý chương trình bón phân sửa.')
  },
  'its area is that of its lot': (ask) => {
    const { dt, loCode } = ask.next!
    const isBeyond = ask.doc?.dt !== dt && beyondLotArea(dt, lotOf(ask, loCode)?.dienTich)?.impossible
    const words = 'Diện tích lớn gấp nhiều lần diện tích lô trong danh mục. Sai thì nhờ phòng Kỹ thuật sửa danh mục lô.'
    return insist(!isBeyond, words)
  },
})

/** Why a row of the diary is refused. The programme's progress adds it up with what the lot got before. */
const keepsDiary = holdsAll<Ask<DiaryRow>>({
  'its lot is in the catalog': (ask) => {
    const [was, is] = [ask.doc, ask.next!]
    const isKnown = was ? !was.loKey || !!is.loKey : !!is.loKey && !!lotWorked(ask, is)
    return insist(isKnown, 'Lô không có trong danh mục.')
  },
  'its dose has no digit too many': ({ doc: was, next: is }) => {
    return noFault(was && overdose(was) ? '' : overdose(is!))
  },
  'a lot is not spread many times over': (ask) => {
    const [was, is] = [ask.doc, ask.next!]
    const key = is.loKey || lotKeyOf(is.loCode) // rows of before have none
    const rows = ask.find(FERTILISER_DIARY, 'loKey', '==', key) as unknown as DiaryRow[]
    const lots = thucHien([...rows.filter(({ nam }) => nam === is.nam), is])
    const most = Math.max(...Object.values(lots).flatMap(({ ha }) => Object.values(ha)), Number(is.dtBon) || 0)
    const beyond = beyondLotArea(most, lotWorked(ask, is)?.dienTich)
    return (!!was && is.dtBon <= was.dtBon) || noFault(beyond?.impossible && beyond.text)
  },
})
const WORK = /^(dtBon|loCode|loKey|lan|nam|bao)$/

export const rules: Rules = {
  // Taking a lot out of the plan is the administrators'.
  [FERTILISER_PLANS]: {
    holds: FERTILISER_PLAN_FIELDS,
    read: colleagues,
    write: (ask: Ask<LotPlan>) => {
      const was = ask.doc
      if (admin(ask)) return true
      if (!ask.next || !ownLot(ask) || !keepsPlan(ask)) return false
      return !was || !approvalOf(ask, was)?.daDuyet || tellsWhy(ask, was.loKey)
    },
  },
  [FERTILISER_DIARY]: {
    once: true,
    holds: DIARY_FIELDS,
    read: colleagues,
    write: (ask: Ask<DiaryRow>) => {
      const { doc: was, next: is } = ask
      if (!(ownLot(ask) || lotWasHis(ask)) || !keepsAuthor(ask)) return false
      if (admin(ask)) return true
      const isWork = !!is && changed(ask).some((name) => WORK.test(name))
      return (!isWork || keepsDiary(ask)) && (!was || tellsWhy(ask, (is ?? was).loKey))
    },
  },
  // A wrong voucher is deleted with a reason and entered again, never changed.
  [FERTILISER_RECEIPTS]: {
    once: true,
    holds: RECEIPTS_FIELDS,
    read: colleagues,
    write: (ask) =>
      !(ask.doc && ask.next) &&
      (ownLot(ask) || receives(ask) || wasHis(ask)) &&
      keepsAuthor(ask) &&
      (!ask.doc || admin(ask) || tellsWhy(ask)),
  },
  [FERTILISER_CONFIG]: { holds: DOSES_FIELDS, read: colleagues, write: admin },
  // Approving is the administrators', and a plan that was approved once stays one of which changes need a reason.
  [FERTILISER_APPROVALS]: {
    read: colleagues,
    write: (ask) => signsStep(ask) && (admin(ask) || takesOwnStep(ask)) && isOfItsYear(ask),
  },
  // Lines are added in one's own name and never change.
  [FERTILISER_HISTORY]: {
    read: colleagues,
    write: (ask) => !ask.doc && !!ask.next && signs(ask, ask.next.by, ask.next.byName),
  },
}
