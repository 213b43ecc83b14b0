// The catalogs and configuration of the garden-and-yield page. Everybody who works here reads them.
import type { Get } from '#backend/documents/typed'
import type { Data } from '#backend/contract'
import { type AssignmentLine, ASSIGNMENTS } from '#records/assignments'
import type { Declaration } from '#records/declaration'
import { COL, type ManagerMap } from '#records/garden'
import { LOTS } from '#records/lots'
import { type Panel, PANELS } from '#records/panels'
import { DRC_FACTORS } from '#records/coefficients'
import { FUND_PRICES, PAY_PRICES, UNIT_PRICES } from '#records/pay-prices'
import { COL_HR } from '#records/personnel-files'
import type { Personnel } from '#records/personnel'
import { lotId } from '#sanluong/core/lot-key'
import { ownTeams } from '#sanluong/core/rights'
import {
  FORMER_POINTS,
  FORMER_UNITS,
  type FormerPoints,
  type FormerUnits,
  type ReceptionPoint,
  type Unit,
  UNIT_HELD,
} from '#records/units'
import { heldSince, leavingFault } from '#sanluong/panels/core/hand-over-day'
import { takenCode, takenUnitCode, unitFault } from '#sanluong/settings/core/unit-rules'
import { fileId, MOST_SKIPPED, placeOf, prefixOf } from '#sanluong/workforce/core/worker-codes'
import { faultsOf } from '#utils/documents/declared'
import { hasLeft, type Worker, WORKER_DAYS } from '#records/workers'
import { addDays, dayOf, today } from '#utils/dates'
import type { Right } from '#utils/account/rights'
import { codeKey, isDocumentId } from '#utils/text'
import { withCode } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { type Asker, changed, isAdmin, LATE, mayWrite, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { codeUse, hasRecords, spelt } from './worker-codes'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { hrGrant, keepsWorkersOf } from './workforce'
import { codeNow } from '#backend/rules/workplace'

const read = (ask: Ask) => !!staff(ask)
/** Auditors are refused before a rule is asked. */
const by = (right: Right) => ({ read, write: (ask: Ask) => ask.may(right) })

/** Teams and reception points in the caller's own charge. Who keeps the catalogs of all has none. */
export function chargesOf({ caller, get }: Asker) {
  const list = (name: string) => (get(`${COL.config}/${name}`) as ManagerMap | null)?.map?.[caller!.uid] ?? []
  const teams = [...ownTeams(get(`categoryPersonnel/${caller!.uid}`) as Personnel | null), ...list('doi_managers')]
  return { teams, points: list('to_managers') }
}

/** Is the record's team or reception point among them? A point beside the name of another team opens nothing of that team. */
export function inCharge(ask: Asker, record: Ask['doc']) {
  const { teams, points } = chargesOf(ask)
  const { idphongban, idbophan } = (record ?? {}) as { idphongban?: string; idbophan?: string }
  if (idphongban && teams.includes(idphongban)) return true
  if (!idbophan || !points.includes(idbophan)) return false
  const { idphongban: team } = ask.get(`${COL.to}/${idbophan}`) ?? {}
  return !idphongban || !team || team === idphongban
}

const names = 'createdBy updatedBy archivedBy restoredBy reopenedBy nguoiThucHien'.split(' ')
/** A leader's entries bear his own name; what others have signed keeps theirs. */
export const isSigned = ({ caller, doc, next }: Ask) =>
  names.every((name) => !next?.[name] || next[name] === doc?.[name] || next[name] === caller?.uid)

/** An import that is undone puts back what stands in these. */
const ofImport = /Import$|^(importId|prevSnapJson|prevFields|closedPrevHet)$/
/** A leader ends no period: from that day on nobody would be on the lists of attendance and weighing. */
const keepsPeriod = (ask: Ask) =>
  noted(
    !changed(ask).some((name) => ofImport.test(name)) && (!ask.next!.ngay_hethieuluc || !!ask.doc?.ngay_hethieuluc),
    'the end of a running panel, or marks of an import',
  )

/**
 * Stations weigh by the code that a panel bears, and wages follow: it is that of somebody who still works here when he takes it
 * over. That may be told late.
 */
export function namesWorker({ doc, next, get, find, after }: Ask, since: string) {
  const named = String(next?.idnhanvien ?? '')
  if (!named || named === doc?.idnhanvien) return true
  const code = codeNow(get, named) // telephones without a line still have his former one
  // Older ones are known by their ids alone.
  const older = isDocumentId(code) ? after(`${COL.workers}/${code}`) : null
  const workers = [...find(COL.workers, 'idnhanvien', '==', code), ...(older ? [older] : [])] as Partial<Worker>[]
  const lately = addDays(today(), -LATE)
  const day = since > lately ? since : lately
  return insist(
    workers.some((worker) => !hasLeft(worker, day)),
    `Không có công nhân ${code} đang làm việc: chọn lại người nhận phần cạo.`,
  )
}

/**
 * Who is in charge of a team or point changes its panels, but neither makes nor deletes them, nor gives them to another
 * team. Panels are deleted from the trash and by the undo of an import: both are for administrators.
 */
function mayWritePanel(ask: Ask) {
  const { doc, next } = ask
  if (!next) return ask.may('garden.manage')
  if (next.la_archived && !doc?.la_archived && !ask.may('garden.manage') && !keepsTwin(ask)) return false
  // Weighings and ledger know it by its code.
  const isSame = !changed(ask).some((name) => name === 'idvc_phancao' || name === 'idvc_danhmuc_lo')
  // Without its team it is on no team's lists.
  const hasTeam = !doc?.idphongban || !!next.idphongban
  return (
    ask.may('garden.edit') ||
    (!!doc &&
      isSame &&
      hasTeam &&
      keepsPeriod(ask) &&
      runsAlone(ask) &&
      isOwnPoint(ask) &&
      isSigned(ask) &&
      namesWorker(ask, heldSince(next as unknown as Panel)) &&
      [doc, next].every((record) => inCharge(ask, record)))
  )
}

/** Does another period of the panel run in the same days? */
function hasTwin({ find }: Ask, record: Data | null) {
  const panel = record as unknown as Panel
  const endOf = ({ ngay_hethieuluc }: Panel) => dayOf(ngay_hethieuluc) || '9999'
  return (find(COL.phancao, 'idvc_phancao', '==', panel.idvc_phancao) as unknown as Panel[]).some(
    (other) =>
      !other.la_archived && dayOf(other.ngay_hieuluc) <= endOf(panel) && dayOf(panel.ngay_hieuluc) <= endOf(other),
  )
}

/** In the trash a panel is on no list of attendance any more: others put only one of two equal ones there. */
const keepsTwin = (ask: Ask) => noted(hasTwin(ask, ask.doc), 'the only panel of its code goes into the trash')

/**
 * Back from the trash, open again after its end, or begun sooner, beside another period: the latex of its trees would count twice,
 * and the days at work of those who tapped it before would be this team's.
 */
function runsAlone(ask: Ask) {
  const { doc, next } = ask
  const isBack = !!doc?.la_archived || (!!doc?.ngay_hethieuluc && doc.ngay_hethieuluc !== next!.ngay_hethieuluc)
  const isSooner = dayOf(next!.ngay_hieuluc as string) < dayOf(doc?.ngay_hieuluc as string)
  return insist(
    !(isBack || isSooner) || !!next!.la_archived || !hasTwin(ask, next),
    'Phần cạo đang có kỳ khác trong những ngày đó.',
  )
}

/** A team leader moves workers between the team's reception points, and changes nothing else about them. */
const ofTransfer = new Set(['idbophan', 'updatedAt', 'updatedBy'])
const ofTrash = new Set('la_archived archivedAt archivedBy archiveReason restoredAt restoredBy'.split(' '))

const PAID = 'Người này đã có phiếu cân: thành tài khoản đại diện thì mất lương. Nhờ người giữ danh mục vườn cây đổi.'
const OF_GROUP =
  'Tài khoản đại diện này đã có phiếu cân của cả tổ: thành công nhân thì một người lĩnh lương của tổ. Nhờ người giữ danh mục vườn cây đổi.'
/**
 * Accounts that stand for a group are on no pay list, nor in one of former months: what was weighed under the code would
 * no longer be paid, or all of it to one person. '' if nothing changes.
 */
export const payFault = (wasGroup: unknown, isGroup: unknown) =>
  !wasGroup === !isGroup ? '' : isGroup ? PAID : OF_GROUP
function keepsPay(ask: Ask) {
  const fault = payFault(ask.doc?.la_daidien, ask.next?.la_daidien)
  return insist(!fault || !ask.find(COL.weighings, 'idnhanvien', '==', codeOf(ask)).length, fault)
}

function mayWriteWorker(ask: Ask) {
  const { doc, next } = ask
  const isEditor = ask.may('garden.edit')
  if (!next) {
    // Weighings and days at work would lose their worker.
    return ask.may('garden') || (isEditor && !hasRecords(ask, codeOf(ask)))
  }
  // The server's functions alone change a code: weighings, panels and files follow it.
  if (doc?.idnhanvien && doc.idnhanvien !== next.idnhanvien) return false
  // Without one the record's id is the code.
  const code = String(next.idnhanvien || ask.id)
  if (
    code !== (doc && codeOf(ask)) &&
    (isCodeTaken(ask) || !runsOn({ ...ask, next: { idnhanvien: code } }, workerBook))
  )
    return false
  if (!doc && !!hrGrant(ask) && !keepsFileOf(ask)) return false
  if (isEditor) return true
  if (!staff(ask) || !isSigned(ask)) return false
  const names = changed(ask)
  if (!doc)
    return (
      keepsWorkersOf(ask, next.idphongban) || (!next.idphongban && !!next.phongBanHS && mayWrite(ask) && !!hrGrant(ask))
    )
  if (
    keepsWorkersOf(ask, doc.idphongban) &&
    keepsWorkersOf(ask, next.idphongban) &&
    !names.some((name) => ofTrash.has(name))
  )
    return keepsPay(ask)
  return inCharge(ask, doc) && names.every((name) => ofTransfer.has(name)) && isOwnPoint(ask)
}
/** Does the reception point that a record names belong to the team that it names? */
export const isAtItsTeam = ({ earlier }: Pick<Ask, 'earlier'>, { idphongban, idbophan }: Data) =>
  earlier(COL.to, 'idbophan', '==', idbophan).some((point) => point.idphongban === idphongban)

/** A worker, or a panel, goes to a reception point of its own team. */
const isOwnPoint = (ask: Ask) =>
  !ask.next!.idbophan || ask.next!.idbophan === ask.doc!.idbophan || isAtItsTeam(ask, ask.next!)
/** The commit that records it may close his lines. */
function leavesLater({ id, doc, next, earlier }: Ask) {
  const day = dayOf((next as Partial<Worker> | null)?.ngay_nghi_viec)
  if (!day || next!.ngay_nghi_viec === doc?.ngay_nghi_viec) return true
  const code = (next!.idnhanvien as string | undefined) || id
  const fault = leavingFault(day, earlier(ASSIGNMENTS, 'idnhanvien', '==', code) as unknown as AssignmentLine[])
  return insist(!fault, fault)
}
const codeOf = ({ doc, id }: Ask) => (doc?.idnhanvien as string | undefined) || id

/**
 * A code belongs to one worker: who takes another's gets his kilograms and days, his file and his bank account. Weighings also name
 * outside gardens and people whom the register has lost: whoever keeps the catalogs says whose they are.
 */
function isCodeTaken({ id, next, after, find, may }: Ask) {
  const others = ((path) => (path === `${COL.workers}/${id}` ? null : after(path))) as Get
  const use = codeUse({ get: others, find }, spelt(String(next!.idnhanvien ?? '') || id))
  return use === 'worker' || (use === 'records' && !may('garden.edit'))
}
const workerBook: NumberBook = {
  name: COL.workers,
  placeOf: (worker) => placeOf(String(worker.idnhanvien || worker.id || '')),
  ofSeries: (kind) => ['idnhanvien', '>=', prefixOf(kind)],
  skips: MOST_SKIPPED,
  begins: 999_999_999,
}
/** The file goes where the worker is, with identity card and bank account: who makes the worker there must keep it. */
function keepsFileOf(ask: Ask) {
  const file = ask.get(`${COL_HR.nhansu}/${fileId(String(ask.next!.idnhanvien ?? '') || ask.id)}`)
  return !file || (!file.idphongban && !ask.next!.idphongban) || keepsWorkersOf(ask, file.idphongban)
}

/** Whoever keeps the workers of a team takes the panels of those who leave it, and gives them to nobody. */
const ofFreeing = new Set('idnhanvien ten_congnhan trongChoPhan freedAt freedReason updatedAt'.split(' '))
const frees = (ask: Ask) =>
  !!ask.doc &&
  !!ask.next &&
  !ask.next.idnhanvien &&
  keepsWorkersOf(ask, ask.doc.idphongban) &&
  changed(ask).every((name) => ofFreeing.has(name))

const ofReturning = new Set('idnhanvien ten_congnhan trongChoPhan assignedAt updatedAt'.split(' '))
/** He gives one back to whom a transfer took it from, with the way back, if nobody has got it since. */
const returns = (ask: Ask) => {
  const { doc, next, find } = ask
  if (!doc?.freedAt || doc.idnhanvien || !next?.idnhanvien || !keepsWorkersOf(ask, doc.idphongban)) return false
  const lines = find(ASSIGNMENTS, 'phanCaoId', '==', doc.idvc_phancao) as Partial<AssignmentLine>[]
  const isHis = ({ idnhanvien, lyDo = '', denNgay }: Partial<AssignmentLine>) =>
    idnhanvien === next.idnhanvien && lyDo.startsWith('luanchuyen') && !!denNgay && addDays(denNgay, 1) === doc.freedAt
  return changed(ask).every((name) => ofReturning.has(name)) && lines.some(isHis)
}

/** Lots are found by the letters of their team, harvest by its name: with those of another one its gardens would be theirs. */
function isOneOfAKind({ id, doc, next, find, stored, get }: Ask) {
  if (!next) return true
  const { map: gone = {} } = (get(`${COL.config}/${FORMER_UNITS}`) ?? {}) as FormerUnits
  const former = doc ? undefined : gone[(next.idphongban || id) as string]
  const taken = former && takenUnitCode({ ...next, idphongban: (next.idphongban || id) as string }, former)
  insist(!taken, taken ?? '')
  // Units are found as they were before the commit, which may bring two of a kind.
  const others = [...find(COL.doi, 'ten_doi', '>=', ''), ...stored(COL.doi).filter((one) => one.id !== id)]
  const of = (unit: Data): Partial<Unit> => ({ ...unit, idphongban: (unit.idphongban || unit.id) as string })
  const fault = unitFault(of({ ...next, id }), others.map(of), doc && of({ ...doc, id }))
  return insist(!fault, fault)
}

/** Harvest, workers, leaders and faces are those of a code: with another one's a team would have that one's. */
const keepsCode = (field: 'idphongban' | 'idbophan', { id, doc, next }: Ask) =>
  insist(
    !doc || !next || (next[field] || id) === (doc[field] || id),
    'Mã đơn vị, điểm tiếp nhận không đổi được: cần mã khác thì lập mục mới.',
  )

/** A closed point's code is given to no other one. */
function isNoOthers({ id, doc, next, get }: Ask) {
  if (doc || !next) return true
  const point = { ...next, idbophan: next.idbophan || id } as ReceptionPoint
  const former = get(`${COL.config}/${FORMER_POINTS}`) as FormerPoints | null
  const before = former?.map?.[point.idbophan]
  const fault = before && takenCode(point, before)
  return insist(!fault, fault ?? '')
}

/** The page has asked before; somebody may have come meanwhile, and no list would show him any more. */
const hasNobody = (field: 'idphongban' | 'idbophan', { id, doc, next, find }: Ask) =>
  !!next ||
  insist(
    !find(COL.workers, field, '==', doc?.[field] || id).length,
    'Còn công nhân thuộc đơn vị hoặc điểm tiếp nhận này. Chuyển họ sang chỗ khác rồi xóa.',
  )

/** Areas are added up by lot: entered under two ids one would have its hectares twice. */
function isOnlyLot(ask: Ask) {
  const { id, doc, next, after } = ask
  // An older one is known by its id alone.
  const [was, is] = [doc, next].map((lot) => lot && String(lot.idvc_danhmuc_lo || id))
  if (!is || codeKey(is) === codeKey(was)) return true
  const place = lotId(is)
  const older = isDocumentId(place) && place !== id && after(`${COL.lo}/${place}`)
  const isTaken = (!!older && !older.idvc_danhmuc_lo) || withCode(ask, COL.lo, 'idvc_danhmuc_lo', is).length > 0
  return insist(!isTaken, `Lô ${is} đã có trong danh mục.`)
}

const figuresIn = (value: unknown, names: object): [name: string, figure: unknown][] =>
  value && typeof value === 'object'
    ? Object.entries(value).flatMap(([name, one]) => (name in names ? [[name, one]] : figuresIn(one, names)))
    : []

/**
 * For prices and plans, which lie in maps by month, source or team: of the declared figures that were not there before, at
 * whatever depth, none is impossible.
 */
export function hasRealFigures({ doc, next }: Ask, declaration: Declaration) {
  const known = new Set(figuresIn(doc, declaration.holds).map((one) => one.join()))
  const faults = figuresIn(next, declaration.holds)
    .filter((one) => !known.has(one.join()))
    .flatMap(([name, figure]) => faultsOf(declaration, { [name]: figure }))
  const fault = faults.find(({ unlikely }) => !unlikely)
  return insist(!fault, fault?.text ?? '')
}
const isPriced = (ask: Ask) => (ask.id !== UNIT_PRICES && ask.id !== FUND_PRICES) || hasRealFigures(ask, PAY_PRICES)

export const rules: Rules = {
  [COL.doi]: {
    holds: UNIT_HELD,
    read,
    write: (ask) =>
      ask.may('garden.edit') && keepsCode('idphongban', ask) && hasNobody('idphongban', ask) && isOneOfAKind(ask),
  },
  [COL.to]: {
    read,
    write: (ask) =>
      ask.may('garden.edit') && keepsCode('idbophan', ask) && isNoOthers(ask) && hasNobody('idbophan', ask),
  },
  [COL.lo]: { holds: LOTS, read, write: (ask) => ask.may('garden.edit') && isOnlyLot(ask) },
  [COL.workers]: { holds: WORKER_DAYS, read, write: (ask) => mayWriteWorker(ask) && leavesLater(ask) },
  [COL.phancao]: { holds: PANELS, read, write: (ask) => mayWritePanel(ask) || frees(ask) || returns(ask) },
  [COL.phiencao]: by('garden.manage'),
  [COL.heso]: { ...by('garden.manage'), holds: DRC_FACTORS },
  [COL.config]: {
    read,
    write: (ask) =>
      (ask.id === UNIT_PRICES || ask.id === FORMER_UNITS
        ? ask.may('garden.edit')
        : /^(doi|to)_managers$/.test(ask.id)
          ? ask.may('garden.grantTeams') && changed(ask).every((name) => name === 'map' || name === 'updatedAt')
          : ask.may('garden.manage')) && isPriced(ask),
  },
  // Rights to personal data are given by administrators alone.
  [COL.rights]: {
    read,
    write: isAdmin,
  },
}
