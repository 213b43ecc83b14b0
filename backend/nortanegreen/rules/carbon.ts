// The carbon footprint: who finds the page in the menu reads it; data belong to those with the role for it, and not while
// the period is locked. Whole periods are copied, filled and deleted by the server's functions alone.
import type { FileRule } from '#backend/files/contract'
import type { Data } from '#backend/services'
import {
  BANG_NAP_KHI_MO,
  CARBON_ENTERPRISES,
  CARBON_FACTORS,
  CARBON_HOLDS,
  CARBON_PERIODS,
  CARBON_ROOTS,
  type CarbonLogEntry,
  type CarbonPeriod,
  type EvidenceFile,
  KEPT_FACTORS,
  PERIOD_FIGURES,
} from '#records/carbon'
import { type CarbonRight, isClosed, isLocked, NHAN_TRANG_THAI, RIGHTS_OF } from '#nortanegreen/rights'
import { same, storedJson } from '#nortanegreen/store/entries'
import { userName } from '#utils/current-user'
import { today } from '#utils/dates'
import { ALL, type May } from '#utils/account/rights'
import { codeKey } from '#utils/text'
import { isRenamed, withCode } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { areFew, type Asker, changed, staff } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

const APP = 'nortanegreen'

/** Whoever finds the page in the menu looks and exports, unless his account here is closed. */
const looks = (ask: Asker, may: May | undefined = ask.may) =>
  may(`open.${APP}`) && (may(ALL) || !isClosed(staff(ask)?.appRolesCache?.[APP]))

const holds = (ask: Asker, right: CarbonRight, sees = ask.may) =>
  looks(ask, sees) && (right === 'xuat' || ask.may(`${APP}.${right}`))

/** The caller's rights in this application. `sees`: also auditors do. */
export const carbonRights = (ask: Asker & { sees: May }): CarbonRight[] =>
  RIGHTS_OF.QUAN_TRI.filter((right) => holds(ask, right, ask.sees))

const read = (ask: Asker) => looks(ask)

const periodOf = (ask: Pick<Asker, 'get'>, id: string) => ask.get(`${CARBON_PERIODS}/${id}`) as CarbonPeriod | null
const isOpen = (ask: Pick<Asker, 'get'>, id: string) => {
  const period = periodOf(ask, id)
  return !!period && !isLocked(period)
}
/** Entries tell who did it: nobody signs for somebody else. */
const signs = (ask: Ask, name: unknown) => name === userName(staff(ask))

const logOf = (period: unknown) => `${CARBON_PERIODS}/${String(period)}/nhat_ky`
/** The page writes into the log of the period that is open, also what it changes beside the periods. */
const allLogs = (ask: Ask) => [ask.id, ...ask.earlier(CARBON_PERIODS, 'ma', '>', '').map(({ id }) => id)].map(logOf)

/** Verifiers go by the log: a change comes with an entry that names each field of it. What it says is true: `isTrue`. */
function isTold(ask: Ask, table: string, logs = [logOf(ask.above.period)]) {
  const told = logs
    .flatMap((log) => ask.stored(log) as unknown as CarbonLogEntry[])
    .filter(({ bang, ban_ghi_id }) => bang === table && ban_ghi_id === ask.id)
  const named = new Set(told.flatMap(({ sau }) => Object.keys(storedJson(sau))))
  return insist(
    ask.next ? changed(ask).every((name) => named.has(name)) : told.some(({ hanh_dong }) => hanh_dong === 'XOA'),
    'Thay đổi này thiếu dòng nhật ký: tải lại trang rồi làm lại.',
  )
}

const DAY = 86_400_000
/** "2025-12-31 23:59:59" by a device's clock. Lists begin with the latest, and show some hundred. */
const isOfToday = (time: unknown) => Math.abs(Date.parse(`${String(time).replace(' ', 'T')}Z`) - Date.now()) < DAY

/** Of no weight: the page does not say what they were. */
const STAMPS = ['id', 'tao_luc', 'sua_luc']

/** An entry says what stood there before this commit, and what it leaves. */
function isTrue(ask: Ask) {
  const { bang, ban_ghi_id, hanh_dong, truoc, sau, luc } = ask.next as unknown as CarbonLogEntry
  if (hanh_dong === 'TINH') return bang === 'lan_tinh' && isOfToday(luc)
  const path = `${CARBON_ROOTS[bang] ?? `${CARBON_PERIODS}/${ask.above.period}/${bang}`}/${ban_ghi_id}`
  const [before, after] = [ask.get(path), ask.after(path)]
  const [was, is] = [storedJson(truoc), storedJson(sau)]
  const tells = (told: Data, record: Data | null, names: string[]) =>
    names.every((name) => STAMPS.includes(name) || same(told[name], record?.[name]))
  return (
    insist(isOfToday(luc), 'Đồng hồ của máy này sai ngày: chỉnh lại rồi lưu lại.') &&
    insist(
      hanh_dong === 'XOA'
        ? !!before && !after && tells(was, before, Object.keys(before))
        : !!after && tells(is, after, Object.keys(is)) && tells(was, before, Object.keys(is)),
      'Số liệu vừa được người khác sửa: xem lại rồi lưu lại.',
    )
  )
}

const edits = (ask: Ask) => holds(ask, 'sua_du_lieu') && isOpen(ask, ask.above.period!)
const table = (name: string) => (ask: Ask) => edits(ask) && isTold(ask, name)

/** Two products under one code share one figure, also when two people add them at the same time. */
const product = (ask: Ask) =>
  table('san_pham')(ask) &&
  insist(
    !isRenamed(ask, 'ma') ||
      !withCode(ask, `${CARBON_PERIODS}/${ask.above.period}/san_pham`, 'ma', ask.next!.ma, true).length,
    'Mã này đã có sản phẩm khác',
  )

/** A record points at a file of its own period. */
const attachment = (ask: Ask) => {
  const next = ask.next as EvidenceFile | null
  const isOwn = !next || (ask.doc?.nguoi_dinh_kem ?? userName(staff(ask))) === next.nguoi_dinh_kem
  return (
    edits(ask) &&
    isOwn &&
    (!next || next.duong_dan === `cfp/${ask.above.period}/${next.ma_bam}`) &&
    table('tep_dinh_kem')(ask)
  )
}

/** Dossiers and saved runs name a period by its code. `others`: of all enterprises. */
export function faultOfPeriod(period: Partial<CarbonPeriod>, others: readonly Partial<CarbonPeriod>[]): string {
  const { ma, ky_du_lieu, doanh_nghiep_id } = period
  const twin = others.find(
    (one) => String(one.doanh_nghiep_id) === String(doanh_nghiep_id) && codeKey(one.ma) === codeKey(ma),
  )
  if (twin) return `Mã kỳ ${twin.ma!} đã có: "${twin.ten ?? ''}". Hãy đặt mã khác.`
  // The next year is prepared in December.
  const year = ky_du_lieu?.match(/(?<!\d)\d{4}(?!\d)/g)?.find((one) => Number(one) > Number(today().slice(0, 4)) + 1)
  return year ? `Kỳ dữ liệu: năm ${year} còn ở xa. Hãy xem lại.` : ''
}

/** Administrators open a closed period again before its figures change, and say that somebody has verified them. */
function writesPeriod(ask: Ask) {
  const [doc, next] = [ask.doc, ask.next] as (CarbonPeriod | null)[]
  if (!next || !holds(ask, isLocked(doc) ? 'quan_tri' : 'sua_du_lieu')) return false
  const isSettled = isLocked(doc) && isLocked(next)
  const isNamed = ['ma', 'ky_du_lieu', 'doanh_nghiep_id'].some((name) => changed(ask).includes(name))
  const others = () => ask.earlier(CARBON_PERIODS, 'ma', '>', '').filter(({ id }) => id !== ask.id)
  const fault = isNamed ? faultOfPeriod(next, others() as Partial<CarbonPeriod>[]) : ''
  const verifies = next.trang_thai === 'DA_THAM_TRA' && doc?.trang_thai !== next.trang_thai
  return (
    insist(!fault, fault) &&
    insist(
      !verifies || holds(ask, 'quan_tri'),
      `Chỉ tài khoản quản trị ghi được trạng thái "${NHAN_TRANG_THAI.DA_THAM_TRA}".`,
    ) &&
    insist(
      !isSettled || !changed(ask).some((name) => PERIOD_FIGURES.includes(name as keyof CarbonPeriod)),
      'Kỳ báo cáo đang khóa số liệu: chuyển về "Đang làm" rồi mới sửa.',
    ) &&
    (!doc || isTold(ask, 'du_an', allLogs(ask)))
  )
}

const below = (name: string) => `${CARBON_PERIODS}/{period}/${name}`

export const rules: Rules = {
  [CARBON_PERIODS]: { holds: CARBON_HOLDS.du_an, read, write: writesPeriod },
  [CARBON_ENTERPRISES]: {
    read,
    write: (ask) =>
      holds(ask, 'quan_tri') &&
      (!!ask.next || !ask.find(CARBON_PERIODS, 'doanh_nghiep_id', '==', Number(ask.id)).length),
  },
  [CARBON_FACTORS]: {
    holds: CARBON_HOLDS.he_so_phat_thai,
    read,
    write: (ask) => holds(ask, 'sua_du_lieu') && isTold(ask, 'he_so_phat_thai', allLogs(ask)),
  },
  ...Object.fromEntries(
    BANG_NAP_KHI_MO.map((name) => [
      below(name),
      {
        read,
        write: table(name),
        holds: name in CARBON_HOLDS ? CARBON_HOLDS[name as keyof typeof CARBON_HOLDS] : undefined,
      },
    ]),
  ),
  [below('san_pham')]: { holds: CARBON_HOLDS.san_pham, read, write: product },
  [below('tep_dinh_kem')]: { read, write: attachment },
  [below(KEPT_FACTORS)]: { read, write: () => false },
  [below('lan_tinh')]: {
    read,
    write: (ask) =>
      !ask.doc &&
      !!ask.next &&
      edits(ask) &&
      signs(ask, ask.next.nguoi_tinh) &&
      isOfToday(ask.next.tinh_luc) &&
      areFew(ask, `${CARBON_PERIODS}/${ask.above.period}/lan_tinh`), // the server reckons each anew
  },
  [below('nhat_ky')]: {
    read,
    write: (ask) =>
      !ask.doc &&
      !!ask.next &&
      holds(ask, 'sua_du_lieu') &&
      !!periodOf(ask, ask.above.period!) &&
      signs(ask, ask.next.nguoi) &&
      isTrue(ask),
  },
  [below('dang_nhap')]: {
    read,
    write: (ask) => read(ask) && ask.id === ask.caller?.uid && (!ask.next || ask.next.uid === ask.id),
  },
}

/** Evidence is never replaced; the server deletes what no record lists any more. */
export const carbonFiles: FileRule = {
  read,
  write: (ask) =>
    !!ask.next &&
    !ask.file &&
    ask.rest.length === 2 &&
    /^[0-9a-f]{64}$/.test(ask.rest[1]!) &&
    holds(ask, 'sua_du_lieu') &&
    isOpen(ask, ask.rest[0]!),
}
