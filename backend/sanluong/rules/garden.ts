// The catalogs and configuration of the garden-and-yield page. Everybody who works here reads them, and so do the stations.
import type { Get } from '#backend/documents/typed'
import type { Data } from '#backend/contract'
import { ASSIGNMENTS } from '#records/assignments'
import type { Declaration } from '#records/declaration'
import { COL, type ManagerMap } from '#records/garden'
import { LOT_FIELDS } from '#records/lots'
import { type Panel, PANEL_FIELDS } from '#records/panels'
import { DRC_FACTOR_FIELDS } from '#records/coefficients'
import { FUND_PRICES, PAY_PRICES_FIELDS, UNIT_PRICES } from '#records/pay-prices'
import { COL_HR } from '#records/personnel-files'
import type { Personnel } from '#records/personnel'
import { lotId } from '#sanluong/core/lot-key'
import { ownTeams, seesPay } from '#sanluong/core/rights'
import {
  FORMER_POINTS,
  FORMER_UNITS,
  type FormerPoints,
  type FormerUnits,
  type Unit,
  UNIT_FIELDS,
} from '#records/units'
import { heldSince } from '#sanluong/panels/core/hand-over-day'
import { takenPointCode, takenUnitCode, unitFault } from '#sanluong/settings/core/unit-rules'
import { personnelFileId, MOST_SKIPPED, kindAndNumber, workerCodePrefix } from '#sanluong/workforce/core/worker-codes'
import { faultsOf } from '#utils/documents/declared'
import { hasLeft, type Worker, WORKER_DAYS_FIELDS } from '#records/workers'
import { addDays, dayOf, today } from '#utils/dates'
import { codeKey, isDocumentId } from '#utils/text'
import { withCode } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import {
  type Asker,
  changed,
  colleagues,
  isAdmin,
  isStation,
  isWeighingStation,
  LATE_DAYS,
} from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'
import { codeUse, hasRecords, spelt } from './worker-codes'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { hrGrant, keepsWorkersOf } from './workforce'
import { codeNow } from '#backend/rules/workplace'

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

/**
 * Stations weigh by the code that a panel bears, and wages follow: it is that of somebody who still works here when he takes it
 * over. That may be told late.
 */
export function tapperFault({ get, find, after }: Ask, named = '', since = ''): string {
  if (!named) return ''
  const code = codeNow(get, named) // telephones without a network still have his former one
  // Older ones are known by their ids alone.
  const older = isDocumentId(code) ? after(`${COL.workers}/${code}`) : null
  const workers = [...find(COL.workers, 'idnhanvien', '==', code), ...(older ? [older] : [])] as Partial<Worker>[]
  const lately = addDays(today(), -LATE_DAYS)
  const isHere = workers.some((worker) => !hasLeft(worker, since > lately ? since : lately))
  return isHere ? '' : `Không có công nhân ${code} đang làm việc: chọn lại người nhận phần cạo.`
}

/** Does another period of the panel run in the same days? */
function hasTwin({ find }: Ask, panel: Panel) {
  const endOf = ({ ngay_hethieuluc }: Panel) => dayOf(ngay_hethieuluc) || '9999'
  return (find(COL.phancao, 'idvc_phancao', '==', panel.idvc_phancao) as unknown as Panel[]).some(
    (other) =>
      !other.la_archived && dayOf(other.ngay_hieuluc) <= endOf(panel) && dayOf(panel.ngay_hieuluc) <= endOf(other),
  )
}

/** Why a panel is refused to the team that has it. */
const keepsPanel = holdsAll<Ask<Panel>>({
  'weighings, ledger and lists know it by its code, lot and team': ({ doc, next }) => {
    const [was, is] = [doc!, next!]
    const isSame = was.idvc_phancao === is.idvc_phancao && was.idvc_danhmuc_lo === is.idvc_danhmuc_lo
    const words = 'Mã, lô, đội của phần cạo: nhờ người giữ danh mục vườn cây đổi.'
    return insist(isSame && (!was.idphongban || is.idphongban), words)
  },
  'its reception point is of its team': (ask) => {
    const { idbophan } = ask.next!
    const isOwn = !idbophan || idbophan === ask.doc!.idbophan || isAtItsTeam(ask, ask.next!)
    return insist(isOwn, 'Điểm tiếp nhận của đội khác.')
  },
  // From that day on nobody would be on the lists of attendance and weighing.
  'who keeps the catalog ends it': ({ doc, next }) =>
    insist(!next!.ngay_hethieuluc || doc!.ngay_hethieuluc, 'Nhờ người giữ danh mục vườn cây kết thúc phần cạo.'),
  // Back from the trash, open again or begun sooner: the latex of its trees would count twice.
  'it has one period at a time': (ask) => {
    const [was, is] = [ask.doc!, ask.next!]
    const isBack = was.la_archived || (!!was.ngay_hethieuluc && was.ngay_hethieuluc !== is.ngay_hethieuluc)
    const isMore = !is.la_archived && (isBack || dayOf(is.ngay_hieuluc) < dayOf(was.ngay_hieuluc))
    return insist(!isMore || !hasTwin(ask, is), 'Phần cạo đang có kỳ khác trong những ngày đó.')
  },
  'its tapper works here': (ask) => {
    const is = ask.next!
    return noFault(ask.doc!.idnhanvien === is.idnhanvien ? '' : tapperFault(ask, is.idnhanvien, heldSince(is)))
  },
})

/** Whoever keeps the workers of a team takes the panels of those who leave or move, and gives them back to them alone. */
const OF_TAPPER = new Set('idnhanvien ten_congnhan trongChoPhan freedAt freedReason assignedAt updatedAt'.split(' '))
function givesBack(ask: Ask) {
  const { doc, next, find } = ask
  if (!keepsWorkersOf(ask, doc!.idphongban) || !changed(ask).every((name) => OF_TAPPER.has(name))) return false
  const had = () => find(ASSIGNMENTS, 'phanCaoId', '==', doc!.idvc_phancao).map(({ idnhanvien }) => idnhanvien)
  return !next!.idnhanvien || (!doc!.idnhanvien && had().includes(next!.idnhanvien as string))
}

/** Who has a team or point in charge changes its panels. They are made by the catalog's keepers, deleted by administrators. */
function mayWritePanel(ask: Ask<Panel>) {
  const { doc: was, next: is } = ask
  if (!is || ask.may('garden.manage')) return ask.may('garden.manage')
  const isKeeper = ask.may('garden.edit')
  const leads = () => [ask.doc, ask.next].every((record) => inCharge(ask, record)) && isSigned(ask)
  if (!isKeeper && !(was && (leads() || givesBack(ask)))) return false
  // In the trash it is on no list of attendance any more.
  const isKept = !is.la_archived || was?.la_archived || (!!was && hasTwin(ask, was))
  insist(isKept, 'Nhờ quản trị viên bỏ phần cạo vào thùng rác.')
  return isKeeper || keepsPanel(ask)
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

/** Why a worker's record is refused, whoever writes it. */
const keepsWorker = holdsAll<Ask<Worker>>({
  "weighings, panels and files follow a code that the server's function changes": ({ doc: was, next: is }) =>
    insist(!was?.idnhanvien || was.idnhanvien === is!.idnhanvien, 'Đổi mã công nhân bằng nút 🔄 Đổi mã.'),
  // Weighings also name outside gardens and people whom the register has lost: whoever keeps the catalogs says whose they are.
  'nobody else has his code': (ask) => {
    const code = String(ask.next!.idnhanvien || ask.id)
    if (ask.doc && codeOf(ask) === code) return true
    const others = ((path) => (path === `${COL.workers}/${ask.id}` ? null : ask.after(path))) as Get
    const use = codeUse({ get: others, find: ask.find }, spelt(code))
    runsOn({ ...ask, next: { idnhanvien: code } }, workerBook)
    const isFree = use !== 'worker' && (use !== 'records' || ask.may('garden.edit'))
    return insist(isFree, `Mã ${code} đã là của người khác.`)
  },
})

function mayWriteWorker(ask: Ask<Worker>) {
  const { doc, next } = ask
  const isEditor = ask.may('garden.edit')
  // Weighings and days at work would lose their worker.
  if (!next) return ask.may('garden') || (isEditor && !hasRecords(ask, codeOf(ask)))
  if (!isEditor && !(isSigned(ask) && (doc ? mayMove(ask) : mayAdd(ask)))) return false
  const isThere = !!doc && (doc.idphongban === next.idphongban || !keepsWorkersOf(ask, next.idphongban))
  return (isThere || !hrGrant(ask) || keepsFileOf(ask)) && keepsWorker(ask)
}
const mayAdd = (ask: Ask) =>
  keepsWorkersOf(ask, ask.next!.idphongban) || (!ask.next!.idphongban && !!ask.next!.phongBanHS && !!hrGrant(ask))
function mayMove(ask: Ask) {
  const names = changed(ask)
  const keeps = [ask.doc, ask.next].every((worker) => keepsWorkersOf(ask, worker!.idphongban))
  if (keeps && !names.some((name) => ofTrash.has(name))) return keepsPay(ask)
  return inCharge(ask, ask.doc) && names.every((name) => ofTransfer.has(name)) && isOwnPoint(ask)
}
/** Does the reception point that a record names belong to the team that it names? */
export const isAtItsTeam = ({ earlier }: Pick<Ask, 'earlier'>, { idphongban, idbophan }: Data) =>
  earlier(COL.to, 'idbophan', '==', idbophan).some((point) => point.idphongban === idphongban)

const isOwnPoint = (ask: Ask) =>
  !ask.next!.idbophan || ask.next!.idbophan === ask.doc!.idbophan || isAtItsTeam(ask, ask.next!)
const codeOf = ({ doc, id }: Ask) => (doc?.idnhanvien as string | undefined) || id

const workerBook: NumberBook = {
  name: COL.workers,
  placeOf: (worker) => kindAndNumber(String(worker.idnhanvien || worker.id || '')),
  ofSeries: (kind) => ['idnhanvien', '>=', workerCodePrefix(kind)],
  skips: MOST_SKIPPED,
  begins: 999_999_999,
}
/**
 * The file goes where the worker is, with identity card and bank account: who makes the worker there, or moves him to where he
 * keeps the files himself, must keep it.
 */
function keepsFileOf(ask: Ask) {
  const file = ask.get(`${COL_HR.nhansu}/${personnelFileId(String(ask.next!.idnhanvien ?? '') || ask.id)}`)
  return insist(
    !file || (!file.idphongban && !ask.next!.idphongban) || keepsWorkersOf(ask, file.idphongban),
    'Hồ sơ nhân sự của người này do đơn vị khác giữ: nhờ người giữ hồ sơ của đơn vị đó chuyển.',
  )
}

/** Why a team or a reception point is refused. Harvest, workers, leaders and faces are those of its code. */
const keepsPlace = (field: 'idphongban' | 'idbophan') =>
  holdsAll<Ask>({
    'its code stays': ({ id, doc, next }) =>
      insist(
        !doc || !next || (next[field] || id) === (doc[field] || id),
        'Mã đơn vị, điểm tiếp nhận không đổi được: cần mã khác thì lập mục mới.',
      ),
    // Somebody may have come since the page asked, and no list would show him any more.
    'nobody works there any more when it goes': ({ id, doc, next, find }) =>
      insist(
        next || !find(COL.workers, field, '==', doc?.[field] || id).length,
        'Còn công nhân thuộc đơn vị hoặc điểm tiếp nhận này. Chuyển họ sang chỗ khác rồi xóa.',
      ),
    'what is closed keeps its code': ({ id, doc, next, get }) => {
      if (doc || !next) return true
      const code = String(next[field] || id)
      const unit = (get(`${COL.config}/${FORMER_UNITS}`) as FormerUnits | null)?.map?.[code]
      const point = (get(`${COL.config}/${FORMER_POINTS}`) as FormerPoints | null)?.map?.[code]
      return noFault(
        field === 'idphongban'
          ? unit && takenUnitCode({ ...next, idphongban: code }, unit)
          : point && takenPointCode({ idphongban: '', ...next, idbophan: code }, point),
      )
    },
    // Lots are found by the letters of their team, harvest by its name. One commit may bring two of a kind.
    'no other team has its letters or name': ({ id, doc, next, find, stored }) => {
      if (!next || field === 'idbophan') return true
      const others = [...find(COL.doi, 'ten_doi', '>=', ''), ...stored(COL.doi).filter((one) => one.id !== id)]
      const of = (unit: Data): Partial<Unit> => ({ ...unit, idphongban: (unit.idphongban || unit.id) as string })
      return noFault(unitFault(of({ ...next, id }), others.map(of), doc && of({ ...doc, id })))
    },
  })
const [keepsUnit, keepsPoint] = [keepsPlace('idphongban'), keepsPlace('idbophan')]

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
  const fresh = figuresIn(next, declaration.holds).filter((one) => !known.has(one.join()))
  return fresh.every(([name, figure]) => isPossible(declaration, { [name]: figure }))
}
export const isPossible = (declaration: Declaration, record: object) => faultsOf(declaration, record).every(noFault)
const isPrice = ({ id }: Ask) => id === UNIT_PRICES || id === FUND_PRICES
const isPriced = (ask: Ask) => !isPrice(ask) || hasRealFigures(ask, PAY_PRICES_FIELDS)

/** What the reception points' program downloads. */
const catalog = { read: colleagues, outsiders: { read: isWeighingStation } }
const STATION_SETTINGS = ['heso_tsc_drc', 'thung', 'cycle_reset']

export const rules: Rules = {
  [COL.doi]: {
    holds: UNIT_FIELDS,
    read: colleagues,
    write: (ask) => ask.may('garden.edit') && keepsUnit(ask),
    outsiders: { read: isStation },
  },
  [COL.to]: { ...catalog, write: (ask) => ask.may('garden.edit') && keepsPoint(ask) },
  [COL.lo]: { ...catalog, holds: LOT_FIELDS, write: (ask) => ask.may('garden.edit') && isOnlyLot(ask) },
  [COL.workers]: { ...catalog, holds: WORKER_DAYS_FIELDS, write: mayWriteWorker },
  [COL.phancao]: { ...catalog, holds: PANEL_FIELDS, write: mayWritePanel },
  [COL.phiencao]: { ...catalog, write: (ask) => ask.may('garden.manage') },
  [COL.heso]: { ...catalog, holds: DRC_FACTOR_FIELDS, write: (ask) => ask.may('garden.manage') },
  [COL.config]: {
    read: (ask) => seesPay(ask.may) || !isPrice(ask),
    outsiders: { read: (ask) => isWeighingStation(ask) && STATION_SETTINGS.includes(ask.id) },
    write: (ask) =>
      (ask.id === UNIT_PRICES || ask.id === FORMER_UNITS
        ? ask.may('garden.edit')
        : /^(doi|to)_managers$/.test(ask.id)
          ? ask.may('garden.grantTeams') && changed(ask).every((name) => name === 'map' || name === 'updatedAt')
          : ask.may('garden.manage')) && isPriced(ask),
  },
  // Rights to personal data are given by administrators alone.
  [COL.rights]: { read: colleagues, write: isAdmin },
}
