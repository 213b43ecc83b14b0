// Weighings, hand-overs and accepted harvest, the assignment ledger, and the plans that yield is measured by.
import type { Data } from '#backend/contract'
import { type AssignmentLine, ASSIGNMENTS, ASSIGNMENT_FIELDS, TRANSFERS, TRANSFERS_FIELDS } from '#records/assignments'
import { ATTENDANCE_MONTHS } from '#records/attendance-months'
import { DRIVER_CONFIRMATIONS, HANDOVERS } from '#records/handovers'
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { COL } from '#records/garden'
import { HARVEST, TYPED_TRUCK_FIELDS } from '#records/harvest'
import { FORMER_PLACES } from '#records/lots'
import { GARDENS_FIELDS, OUTSIDE_GARDENS } from '#records/outside-gardens'
import { FORMER_PLOTS } from '#records/plots'
import { PLAN_FIGURES_FIELDS, YEAR_PLANS, RUBBER_RETURNS, RETURNED_RUBBER_FIELDS } from '#records/plans'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { FORMER_TEAMS } from '#records/units'
import { WEIGHINGS } from '#records/weighings'
import { FORMER_CODES } from '#records/workers'
import { LOT_YIELD, POINT_DAYS, WORKER_DAYS, WORKER_YIELD, YIELD_STATE } from '#records/yield-tables'
import { readTruck, typedTwice } from '#eudr/trucks/core/truck-days'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { heldProblem, isInUse, type RegisteredGarden } from '#sanluong/outside/core/outside-codes'
import { normCode } from '#utils/text'
import { isInTank, isOneTruck, mayFillTanks } from '#backend/sanxuat/rules/factory-goods'
import { weighingRule } from '#backend/thumua/rules/stations'
import { hasRealFigures, inCharge, isPossible, isSigned, tapperFault } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { lotOf } from './lot-records'
import { changed, colleagues, isAdmin, isJustNow, isWeighingStation } from '#backend/rules/people'
import { holdsAll, insist, noFault, noteUnless } from '#backend/rules/refusal'
import { keepsWorkersOf } from './workforce'

/** Written by the server, or by the drivers' own application: past these rules. */
const outside = { read: colleagues, write: () => false }
const gardenAdmin = { read: colleagues, write: (ask: Ask) => ask.may('garden.manage') }

/**
 * Team and point come straight from a stored record, hence unknown; the ledger hands them to
 * inCharge as idphongban and idbophan.
 */
type Place = [team: unknown, point: unknown]
/** A leader writes what was and stays the team's; of a transfer one of both sides is enough. Nothing in these books goes. */
const ledger = (places: (record: Data) => Place[], mayEnd: (ask: Ask) => boolean = () => false) => ({
  read: colleagues,
  write: (ask: Ask) => {
    // Each place can be answered for in two ways: by being in charge of it, or by keeping the
    // workers of its team, for which the point does not count.
    const isOwn = (record: Data) =>
      places(record).some(
        ([idphongban, idbophan]) => inCharge(ask, { idphongban, idbophan }) || keepsWorkersOf(ask, idphongban),
      )
    if (ask.may('garden.edit')) return true
    // A delete has no next and ends here as false. The record must be the caller's own both before
    // and after the write, or a leader could pull in a line of another team or push one away; a
    // new record is simply looked at twice. mayEnd is asked last, when ownership has failed.
    return !!ask.next && isSigned(ask) && ([ask.doc ?? ask.next, ask.next].every(isOwn) || mayEnd(ask))
  },
})

const OF_LINE = ['phanCaoId', 'phien', 'idnhanvien', 'doiId'] as const
/** Why a line of the ledger is refused. Attendance and history go by it, and who gives the panel to the next tapper. */
const keepsLine = holdsAll<Ask<AssignmentLine>>({
  'what it said stays': ({ doc: was, next: is, may }) => {
    // A new line has nothing to keep. In an old one all four must stay strictly equal, so giving a
    // panel to another tapper takes a line of its own, unless the caller holds garden.edit.
    const isSame = !was || OF_LINE.every((name) => was[name] === is![name])
    return insist(isSame || may('garden.edit'), 'Dòng của sổ phân công không sửa được: giao lại phần cạo.')
  },
  'its panel is that of its team': ({ doc, next, may, find }) => {
    const { phanCaoId, doiId } = next!
    // The catalog is searched only for a new line from somebody without garden.edit. In the other
    // cases the list is empty, and the next step lets an empty list pass.
    const panels = doc || may('garden.edit') ? [] : find(COL.phancao, 'idvc_phancao', '==', phanCaoId)
    // One match is enough, since one panel may stand in the catalog several times, a document for
    // each period.
    const isOwn = !panels.length || panels.some((panel) => panel.idphongban === doiId)
    return insist(isOwn, 'Phần cạo của đội khác.')
  },
  'its tapper works here': (ask) => {
    const { trangThai, idnhanvien, tuNgay } = ask.next!
    // Closing or correcting an older line must work even after its tapper has left, so tapperFault
    // is asked only about a new active line, with the day on which it begins.
    const isNew = !ask.doc && trangThai === 'active' && !ask.may('garden.edit')
    return noFault(isNew ? tapperFault(ask, idnhanvien, tuNgay) : '')
  },
  // Two devices may give it to two at the same moment. The catalog may name a panel twice, too.
  'a panel has one tapper': ({ doc: was, next, find }) => {
    const is = next!
    // The search is made when a line becomes active, whether new or reopened; one that was active
    // already is left alone. Unlike the three rules above, garden.edit opens no way round this
    // one.
    if (is.trangThai !== 'active' || was?.trangThai === 'active' || is.source === 'seed') return true
    const lines = find(ASSIGNMENTS, 'phanCaoId', '==', is.phanCaoId) as unknown as AssignmentLine[]
    // With panel P active in session A for CN00001, a line for CN00002 in A is refused. The same
    // panel in session B passes, and so does a second line for CN00001, because the tapper must
    // differ.
    const other = lines.find(
      ({ trangThai, phien, idnhanvien }) =>
        trangThai === 'active' && phien === is.phien && idnhanvien !== is.idnhanvien,
    )
    const name = other?.tenNhanVien || other?.idnhanvien
    return insist(!other, `Phần cạo ${is.phanCaoId} đang đứng tên ${name}: tải lại trang rồi giao lại.`)
  },
})

const ofEnding = new Set('trangThai denNgay lyDo closedSrc updatedAt'.split(' '))
/** Whoever hands over a panel, or moves its tapper, ends the line, whichever team it was written for. */
function mayEndLine(ask: Ask) {
  const { doc, next, find } = ask
  // Only an existing line can be ended, and the same write may change nothing but the fields of
  // ofEnding, so panel, tapper and team cannot be altered on the way.
  if (!doc || next?.trangThai !== 'closed' || !changed(ask).every((name) => ofEnding.has(name))) return false
  // Tapper and panel are looked up as the catalogs have them now, not as the line was written. If
  // a tapper has moved from one team to another, the leader of the new team can thus close the
  // line of the old one.
  const held = [
    ...find(COL.workers, 'idnhanvien', '==', doc.idnhanvien),
    ...find(COL.phancao, 'idvc_phancao', '==', doc.phanCaoId),
  ]
  return held.some((record) => inCharge(ask, record) || keepsWorkersOf(ask, record.idphongban))
}

/**
 * Codes are compared in normalised form. Empty ones are dropped, or two gardens without a further
 * code would seem to share one.
 */
const codesOf = ({ ma, maWexKhac }: RegisteredGarden) => [ma, ...maWexKhac].map(normCode).filter(Boolean)
/**
 * The empty lists stand before the spread, so the record's own lists replace them; ma stands after
 * it and falls back to the record's id, then to that of the document.
 */
const gardenOf = (id: string, garden: Data) =>
  ({ lo: [], maWexKhac: [], ...garden, ma: garden.ma || garden.id || id }) as unknown as RegisteredGarden
/**
 * The garden itself is left out of the others by its id, or it would clash with its own code and
 * lots. next has to be there, which is why a delete does not reach keepsGarden.
 */
const gardensOf = ({ id, doc, next, find }: Ask) => ({
  was: doc && gardenOf(id, doc),
  is: gardenOf(id, next!),
  others: find(OUTSIDE_GARDENS, 'idphongban', '>=', '')
    .filter((one) => one.id !== id)
    .map((one) => gardenOf(id, one)),
})

/** Why an outside garden is refused: trucks are credited by its codes, and their rubber to its lots. */
const keepsGarden = holdsAll<Ask>({
  'a team names its own lots': (ask) => {
    const { was, is } = gardensOf(ask)
    // A lot that the garden had before stays allowed even if it now belongs to another team; only
    // added lots must be of the garden's team.
    const isOwn = (code: string) => was?.lo.includes(code) || lotOf(ask, code)?.idphongban === is.idphongban
    return insist(ask.may('garden.edit') || is.lo.every(isOwn), 'Chọn lô của đội mình.')
  },
  'its code is given once': (ask) => {
    const { was, is, others } = gardensOf(ask)
    const twin = others.find(({ ma }) => normCode(ma) === normCode(is.ma))
    // Two gardens that already share a code can still be edited as long as the code stays; the
    // clash counts once a garden is new or changes its code.
    return insist(!twin || normCode(was?.ma) === normCode(is.ma), `Mã ${twin?.ma} đã có — mở dòng đó để sửa.`)
  },
  'what the weighbridge wrote for another garden gives to this one who keeps the catalogs': (ask) => {
    const { was, is, others } = gardensOf(ask)
    // Codes the garden had before are not questioned again, so an old overlap does not block a
    // change to its other fields.
    const fresh = codesOf(is).filter((code) => !was || !codesOf(was).includes(code))
    const holder = others.find((one) => codesOf(one).some((code) => fresh.includes(code)))
    return insist(!holder || ask.may('garden.edit'), `Mã WEX này đã thuộc vườn ${holder?.ma}.`)
  },
  // A stopped garden gives its lots free: before it is used again they may be another one's.
  'a lot is of one garden in use': (ask) => {
    const { was, is, others } = gardensOf(ask)
    const lots = (garden: RegisteredGarden | null) => (garden && isInUse(garden) && garden.lo) || []
    // A stopped garden holds nothing here, so taking it into use again checks its lots anew. One
    // in use with lots 1 and 2 that adds lot 3 has only lot 3 checked.
    const held = new Set(lots(was).map(lotKeyOf))
    const fresh = lots(is).filter((lot) => !held.has(lotKeyOf(lot)))
    const named = fresh.map((code) => ({ idvc_danhmuc_lo: code, ten_lo: String(lotOf(ask, code)?.ten_lo ?? '') }))
    return noFault(fresh.length ? heldProblem(named, '', others) : '')
  },
})

/** Two people type one truck at the same moment: its latex would come in twice. */
function isTypedOnce({ id, next, find }: Ask) {
  // Only trucks of the same importDate are compared, stored and new ones read by the same
  // readTruck.
  const trucks = find(HARVEST, 'importDate', '==', next!.importDate).map((one) => readTruck(one as { id: string }))
  return noFault(typedTwice(trucks, readTruck({ ...next, id })))
}

const lines = ledger(({ doiId, toId }) => [[doiId, toId]], mayEndLine)

/**
 * Keys are the first part of a record's path, so YIELD_STATE, which is a longer path, is cut at
 * its slash.
 */
export const rules: Rules = {
  [WEIGHINGS]: weighingRule,
  [HANDOVERS]: weighingRule,
  [TAPPING_PLANS]: weighingRule,
  [FORMER_CODES]: outside,
  [FORMER_TEAMS]: outside,
  [FORMER_PLACES]: outside,
  [FORMER_PLOTS]: outside,
  [ATTENDANCE_MONTHS]: outside,
  [DRIVER_CONFIRMATIONS]: outside,
  ...Object.fromEntries(
    [LOT_YIELD, YIELD_STATE.split('/')[0]!, WORKER_DAYS, WORKER_YIELD, POINT_DAYS].map((name) => [name, outside]),
  ),
  [HARVEST]: {
    once: [FACTORY_RECEIPTS, HANDOVERS],
    read: colleagues,
    // There are three ways through. A truck typed in by hand can only be deleted: the first branch
    // returns before garden.manage is asked, so that right does not let anybody edit one either. A
    // new typed truck has its own conditions, and the rest falls to the last line.
    write: (ask) => {
      const { caller, doc, next } = ask
      const typed = (record: typeof doc) => record?.manual === true && record.source === 'WEX_PURCHASE'
      // Purchase trucks are typed in by whoever fills tanks; they are deleted by the same person or an administrator.
      if (typed(doc))
        return (
          !next &&
          (isAdmin(ask) || doc!.createdBy === caller?.uid) &&
          insist(!isInTank(ask), 'Xe này đã phân bổ vào hồ: gỡ khỏi hồ trước khi xóa.')
        )
      // A missing createdBy counts as the caller's own, but another person's name is refused. The
      // comparison with the day's other trucks comes last, after the checks that need only this
      // record.
      if (!doc && typed(next))
        return (
          mayFillTanks(ask) &&
          isOneTruck(ask) &&
          noteUnless(isJustNow(next!.createdAt), 'typed at another time') &&
          (next!.createdBy ?? caller?.uid) === caller?.uid &&
          isPossible(TYPED_TRUCK_FIELDS, next!) &&
          isTypedOnce(ask)
        )
      // Harvest that is not typed ends here, also when a write would turn such a record into a
      // typed one, because the branch above takes new records only.
      return ask.may('garden.manage')
    },
  },
  HarvestData: outside, // older imports
  [OUTSIDE_GARDENS]: {
    holds: GARDENS_FIELDS,
    outsiders: { read: isWeighingStation },
    read: colleagues,
    // Without garden.edit one must be in charge of the garden before and after the write, and
    // cannot delete it. keepsGarden binds the holders of garden.edit too, apart from the rules
    // that exempt them.
    write: (ask) =>
      (ask.may('garden.edit') ||
        (!!ask.next && [ask.doc ?? ask.next, ask.next].every((record) => inCharge(ask, record)))) &&
      (!ask.next || keepsGarden(ask)),
  },
  [ASSIGNMENTS]: {
    holds: ASSIGNMENT_FIELDS,
    read: colleagues,
    // Who may write is settled first, then what the line may say. keepsLine reads next without
    // asking whether it is there, so a delete must not reach it.
    write: (ask: Ask<AssignmentLine>) => lines.write(ask) && (!ask.next || keepsLine(ask)),
  },
  [TRANSFERS]: {
    holds: TRANSFERS_FIELDS,
    ...ledger(({ tuDoi, tuTo, denDoi, denTo }) => [
      [tuDoi, tuTo],
      [denDoi, denTo],
    ]),
  },
  [YEAR_PLANS]: {
    read: colleagues,
    write: (ask) => gardenAdmin.write(ask) && hasRealFigures(ask, PLAN_FIGURES_FIELDS),
  },
  [RUBBER_RETURNS]: { ...gardenAdmin, holds: RETURNED_RUBBER_FIELDS },
}
