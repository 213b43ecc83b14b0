// Weighings, hand-overs and accepted harvest, the assignment ledger, and the plans that yield is measured by.
import type { Data } from '#backend/contract'
import { type AssignmentLine, ASSIGNMENTS, LINES, TRANSFERS, TRANSFERS_HELD } from '#records/assignments'
import { ATTENDANCE_MONTHS } from '#records/attendance-months'
import { DRIVER_CONFIRMATIONS, HANDOVERS } from '#records/handovers'
import { COL } from '#records/garden'
import { HARVEST, type HarvestRecord, TYPED_TRUCKS } from '#records/harvest'
import { FORMER_PLACES } from '#records/lots'
import { GARDENS_HELD, OUTSIDE_GARDENS } from '#records/outside-gardens'
import { FORMER_PLOTS } from '#records/plots'
import { PLAN_FIGURES, PLANS, RETURNED, RETURNED_RUBBER } from '#records/plans'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { FORMER_TEAMS, type Unit } from '#records/units'
import { WEIGHINGS } from '#records/weighings'
import { FORMER_CODES } from '#records/workers'
import { LOT_YIELD, POINT_DAYS, WORKER_DAYS, WORKER_YIELD, YIELD_STATE } from '#records/yield-tables'
import { readTruck, typedTwice } from '#eudr/trucks/core/truck-days'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { heldProblem, inUse, type RegisteredGarden } from '#sanluong/outside/core/outside-codes'
import { teamOfUnit } from '#sanluong/core/unit-team'
import { vehicleOf } from '#sanluong/transport/core/wex-vehicle'
import { addDays, daysFrom, today } from '#utils/dates'
import { faultsOf } from '#utils/documents/declared'
import { dryRubber } from '#utils/dry-rubber'
import { showNumber, sum } from '#utils/numbers'
import { normCode } from '#utils/text'
import { isInTank, mayFillTanks } from '#backend/sanxuat/rules/factory-goods'
import { hasRealFigures, inCharge, isSigned, namesWorker } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { lotOf } from './lot-records'
import { changed, isAdmin, mayWrite, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { keepsWorkersOf } from './workforce'

const read = (ask: Ask) => !!staff(ask)
/** Written by applications outside the suite, or by the server: past these rules. */
const outside = { read, write: () => false }
const gardenAdmin = { read, write: (ask: Ask) => ask.may('garden.manage') }

type Place = [team: unknown, point: unknown]
/** A leader writes what was and stays the team's; of a transfer one of both sides is enough. Nothing in these books goes. */
const ledger = (places: (record: Data) => Place[], mayEnd: (ask: Ask) => boolean = () => false) => ({
  read,
  write: (ask: Ask) => {
    const isOwn = (record: Data) =>
      places(record).some(
        ([idphongban, idbophan]) => inCharge(ask, { idphongban, idbophan }) || keepsWorkersOf(ask, idphongban),
      )
    if (ask.may('garden.edit')) return true
    return !!staff(ask) && !!ask.next && isSigned(ask) && ([ask.doc ?? ask.next, ask.next].every(isOwn) || mayEnd(ask))
  },
})

/** A line says who tapped a panel of the team, and goes on saying so: attendance and history count by it. */
function isOfPanel(ask: Ask) {
  const { doc, next, find } = ask
  if (doc || !next)
    return noted(!doc || !changed(ask).some((name) => OF_LINE.has(name)), 'a line of the ledger rewritten')
  const panels = find(COL.phancao, 'idvc_phancao', '==', next.phanCaoId)
  const isOwn = !panels.length || panels.some(({ idphongban }) => idphongban === next.doiId)
  return (
    noted(isOwn, 'a panel of another team') &&
    (next.trangThai !== 'active' || namesWorker(ask, String(next.tuNgay ?? '')))
  )
}
/** Two devices that give one panel to two tappers at the same moment: the later one looks again. */
function isOnlyTapper({ doc, next, find }: Ask) {
  // In any other state a line has a tapper for the history, and none for who gives the panel to the next one.
  if (next && (!doc || doc.trangThai !== next.trangThai) && !['active', 'closed'].includes(String(next.trangThai)))
    return noted(false, 'a line neither open nor closed')
  // The catalog may name a panel twice, and older lines stay as they are.
  if (next?.trangThai !== 'active' || doc?.trangThai === 'active' || next.source === 'seed') return true
  const others = find(ASSIGNMENTS, 'phanCaoId', '==', next.phanCaoId) as Partial<AssignmentLine>[]
  const other = others.find(
    ({ trangThai, phien, idnhanvien }) =>
      trangThai === 'active' && phien === next.phien && idnhanvien !== next.idnhanvien,
  )
  const name = other?.tenNhanVien || other?.idnhanvien
  return insist(!other, `Phần cạo ${String(next.phanCaoId)} đang đứng tên ${name}: tải lại trang rồi giao lại.`)
}
const OF_LINE = new Set('phanCaoId phien idnhanvien doiId'.split(' '))

const ofEnding = new Set('trangThai denNgay lyDo closedSrc updatedAt'.split(' '))
/** Whoever hands over a panel, or moves its tapper, ends the line, whichever team it was written for. */
function mayEndLine(ask: Ask) {
  const { doc, next, find } = ask
  if (!doc || next?.trangThai !== 'closed' || !changed(ask).every((name) => ofEnding.has(name))) return false
  const held = [
    ...find(COL.workers, 'idnhanvien', '==', doc.idnhanvien),
    ...find(COL.phancao, 'idvc_phancao', '==', doc.phanCaoId),
  ]
  return held.some((record) => inCharge(ask, record) || keepsWorkersOf(ask, record.idphongban))
}

/** The rubber of an outside garden is credited to its lots: they are the team's own. */
function hasOwnLots(ask: Ask) {
  const lots = (record: Data | null) => (Array.isArray(record?.lo) ? (record.lo as unknown[]) : [])
  const known = lots(ask.doc)
  return lots(ask.next).every((code) => known.includes(code) || lotOf(ask, code)?.idphongban === ask.next!.idphongban)
}

/** A stopped garden gives its lots free: before it is used again they may be another one's. */
function hasFreeLots(ask: Ask) {
  const { id, doc, next, find } = ask
  const lots = (garden: Data | null) =>
    garden && inUse(garden) && Array.isArray(garden.lo) ? (garden.lo as string[]) : []
  const held = new Set(lots(doc).map(_loKeyOf))
  const fresh = lots(next).filter((lot) => !held.has(_loKeyOf(lot)))
  if (!fresh.length) return true
  const others = find(OUTSIDE_GARDENS, 'idphongban', '>=', '').filter((garden) => garden.id !== id)
  const named = fresh.map((code) => ({ idvc_danhmuc_lo: code, ten_lo: String(lotOf(ask, code)?.ten_lo ?? '') }))
  const problem = heldProblem(
    named,
    '',
    others.map((garden) => ({ ...garden, ma: garden.ma || garden.id }) as RegisteredGarden),
  )
  return insist(!problem, problem)
}

/** Trucks are credited by the garden's codes: with another one's its latex would be this one's. */
function hasOwnCode(ask: Ask) {
  const { id, doc, next, find } = ask
  const codeOf = (garden: Data) => normCode(garden.ma || garden.id)
  const codesOf = (garden: Data) => [codeOf(garden), ...((garden.maWexKhac ?? []) as string[]).map(normCode)]
  const known = doc ? codesOf({ ...doc, id }) : []
  const fresh = next ? codesOf({ ...next, id }).filter((code) => code && !known.includes(code)) : []
  if (!fresh.length) return true
  const others = find(OUTSIDE_GARDENS, 'idphongban', '>=', '').filter((garden) => garden.id !== id)
  const code = codeOf({ ...next, id })
  const twin = fresh.includes(code) && others.find((garden) => codeOf(garden) === code)
  insist(!twin, `Mã ${String(twin && (twin.ma ?? code))} đã có — mở dòng đó để sửa.`)
  // Who keeps the catalogs may give one garden what the weighbridge wrote for another.
  const holder = ask.may('garden.edit')
    ? undefined
    : others.find((one) => codesOf(one).some((own) => fresh.includes(own)))
  insist(!holder, `Mã WEX này đã thuộc vườn ${String(holder?.ma ?? holder?.id)}.`)
  const unit = ask.may('garden.edit') ? '' : othersUnit(ask, fresh)
  return insist(!unit, `WEX ghi mã này cho mủ của ${unit}: nhờ người giữ danh mục vườn cây khai vườn này.`)
}

const LATELY = 31 // days
/** Whose latex the weighbridge has written under these codes lately: whoever enters the garden first would be credited with it. */
function othersUnit({ next, find }: Ask, codes: readonly string[]) {
  const teams = find(COL.doi, 'ten_doi', '>=', '') as unknown as (Unit & { id: string })[]
  const isOthers = (unit = '') => {
    const team = teamOfUnit(unit, teams)
    return !!team && (team.idphongban || team.id) !== next!.idphongban
  }
  const trucks = daysFrom(addDays(today(), -LATELY), today()).flatMap(
    (day) => find(HARVEST, 'importDate', '==', day) as unknown as HarvestRecord[],
  )
  return trucks.find(
    (truck) => truck.source !== 'WEX_PURCHASE' && codes.includes(vehicleOf(truck).garden) && isOthers(truck.donVi),
  )?.donVi
}

const DRY = ['qkMuNuoc', 'qkMuChen', 'qkMuDay', 'qkMuDong'] as const
const SCRAP = [
  ['muChen', 'qkMuChen'],
  ['muDay', 'qkMuDay'],
  ['muDong', 'qkMuDong'],
] as const
function isTruck({ next }: Ask) {
  const truck = next as unknown as HarvestRecord
  const fault = faultsOf(TYPED_TRUCKS, truck).find(({ unlikely }) => !unlikely)
  const dry = sum(DRY.map((kind) => Number(truck[kind]) || 0))
  const latex = dryRubber(Number(truck.muNuoc) || 0, Number(truck.drc) || 0)
  return (
    insist(!fault, fault?.text ?? '') &&
    insist(
      Math.abs((Number(truck.qkMuNuoc) || 0) - latex) <= 1,
      `Quy khô của mủ nước theo DRC là ${showNumber(latex)} kg.`,
    ) &&
    noted(
      SCRAP.every(([fresh, dried]) => (Number(truck[dried]) || 0) <= (Number(truck[fresh]) || 0)),
      'dry rubber of nothing',
    ) &&
    insist(Math.abs((Number(truck.tongQKho) || dry) - dry) <= 1, 'Tổng quy khô khác tổng các loại mủ.') &&
    noted(!truck.month || truck.importDate.startsWith(truck.month), 'a truck of another month than its day')
  )
}

/** Two people type one truck at the same moment: its latex would come in twice. */
function isTypedOnce({ id, next, find }: Ask) {
  const trucks = find(HARVEST, 'importDate', '==', next!.importDate).map((one) => readTruck(one as { id: string }))
  const twice = typedTwice(trucks, readTruck({ ...next, id }))
  return insist(!twice, twice)
}

const lines = ledger(({ doiId, toId }) => [[doiId, toId]], mayEndLine)

export const rules: Rules = {
  [WEIGHINGS]: outside,
  [TAPPING_PLANS]: outside,
  [FORMER_CODES]: outside,
  [FORMER_TEAMS]: outside,
  [FORMER_PLACES]: outside,
  [FORMER_PLOTS]: outside,
  [ATTENDANCE_MONTHS]: outside,
  [HANDOVERS]: outside,
  [DRIVER_CONFIRMATIONS]: outside,
  ...Object.fromEntries(
    [LOT_YIELD, YIELD_STATE.split('/')[0]!, WORKER_DAYS, WORKER_YIELD, POINT_DAYS].map((name) => [name, outside]),
  ),
  [HARVEST]: {
    read,
    write: (ask) => {
      const { caller, doc, next } = ask
      const typed = (record: typeof doc) => record?.manual === true && record.source === 'WEX_PURCHASE'
      // Purchase trucks are typed in by whoever fills tanks; they are deleted by the same person or an administrator.
      if (typed(doc))
        return (
          !next &&
          (isAdmin(ask) || (mayWrite(ask) && doc!.createdBy === caller?.uid)) &&
          insist(!isInTank(ask), 'Xe này đã phân bổ vào hồ: gỡ khỏi hồ trước khi xóa.')
        )
      if (!doc && typed(next))
        return (
          mayFillTanks(ask) &&
          noted(!ask.id.includes('|'), 'in the place of all small purchases of a day') &&
          (next!.createdBy ?? caller?.uid) === caller?.uid &&
          isTruck(ask) &&
          isTypedOnce(ask)
        )
      return ask.may('garden.manage')
    },
  },
  HarvestData: outside, // older imports
  [OUTSIDE_GARDENS]: {
    holds: GARDENS_HELD,
    read,
    write: (ask) =>
      (ask.may('garden.edit') ||
        (!!staff(ask) &&
          hasOwnLots(ask) &&
          !!ask.next &&
          [ask.doc ?? ask.next, ask.next].every((record) => inCharge(ask, record)))) &&
      hasOwnCode(ask) &&
      hasFreeLots(ask),
  },
  [ASSIGNMENTS]: {
    holds: LINES,
    read,
    write: (ask) => lines.write(ask) && (ask.may('garden.edit') || isOfPanel(ask)) && isOnlyTapper(ask),
  },
  [TRANSFERS]: {
    holds: TRANSFERS_HELD,
    ...ledger(({ tuDoi, tuTo, denDoi, denTo }) => [
      [tuDoi, tuTo],
      [denDoi, denTo],
    ]),
  },
  [PLANS]: { read, write: (ask) => gardenAdmin.write(ask) && hasRealFigures(ask, PLAN_FIGURES) },
  [RETURNED]: { ...gardenAdmin, holds: RETURNED_RUBBER },
}
