// The carbon footprint: who finds the page in the menu reads it; data belong to those with the role for it, and not while
// the period is locked. Whole periods are copied, filled and deleted by the server's functions alone.
import type { FileRule } from '#backend/files/contract'
import {
  BANG_NAP_KHI_MO,
  CARBON_ENTERPRISES,
  CARBON_FACTORS,
  CARBON_HOLDS,
  CARBON_PERIODS,
  type CarbonPeriod,
  type EvidenceFile,
  KEPT_FACTORS,
  PERIOD_FIGURES,
} from '#records/carbon'
import { type CarbonRight, isClosed, isLocked, LOCKED, PERIOD_STATES, RIGHTS_OF } from '#nortanegreen/rights'
import { nameOfPerson } from '#records/personnel'
import { thisYear } from '#utils/dates'
import { ALL, type May } from '#utils/account/rights'
import { codeKey } from '#utils/text'
import { twins } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { type Asker, changed, staff } from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'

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
const signs = (ask: Ask, name: unknown) => name === nameOfPerson(staff(ask))

const DAY = 86_400_000
/** "2025-12-31 23:59:59" by a device's clock. Lists begin with the latest. */
const isOfToday = (time: unknown) =>
  insist(
    Math.abs(Date.parse(`${String(time).replace(' ', 'T')}Z`) - Date.now()) < DAY,
    'Đồng hồ của máy này sai ngày: chỉnh lại rồi lưu lại.',
  )

const edits = (ask: Ask) =>
  holds(ask, 'sua_du_lieu') &&
  insist(isOpen(ask, ask.above.period!), `${LOCKED}. Nhờ người quản trị mở lại kỳ, rồi lưu lần nữa.`)

/** Two products under one code share one figure, also when two people add them at the same time. */
const product = (ask: Ask) =>
  edits(ask) &&
  insist(!twins(ask, `${CARBON_PERIODS}/${ask.above.period}/san_pham`, 'ma', true).length, 'Mã này đã có sản phẩm khác')

/** A record points at a file of its own period, and names who attached it. */
const attachment = (ask: Ask) => {
  const [doc, next] = [ask.doc, ask.next] as (EvidenceFile | null)[]
  const isOwn = next?.nguoi_dinh_kem === (doc ? doc.nguoi_dinh_kem : nameOfPerson(staff(ask)))
  return edits(ask) && (!next || (isOwn && next.duong_dan === `cfp/${ask.above.period}/${next.ma_bam}`))
}

/** Dossiers and saved runs name a period by its code. `others`: of all enterprises. */
export function faultOfPeriod(period: Partial<CarbonPeriod>, others: readonly Partial<CarbonPeriod>[]): string {
  const { ma, ky_du_lieu, doanh_nghiep_id } = period
  const twin = others.find(
    (one) => String(one.doanh_nghiep_id) === String(doanh_nghiep_id) && codeKey(one.ma) === codeKey(ma),
  )
  if (twin) return `Mã kỳ ${twin.ma!} đã có: "${twin.ten ?? ''}". Hãy đặt mã khác.`
  // The next year is prepared in December.
  const year = ky_du_lieu?.match(/(?<!\d)\d{4}(?!\d)/g)?.find((one) => Number(one) > thisYear() + 1)
  return year ? `Kỳ dữ liệu: năm ${year} còn ở xa. Hãy xem lại.` : ''
}

/** What is asked of a period. */
const keepsPeriod = holdsAll<Ask<CarbonPeriod>>({
  'its code is given once, for a year that is near': (ask) => {
    const isNamed = changed(ask).some((name) => ['ma', 'ky_du_lieu', 'doanh_nghiep_id'].includes(name))
    const others = () => ask.earlier(CARBON_PERIODS, 'ma', '>', '').filter(({ id }) => id !== ask.id)
    return noFault(isNamed ? faultOfPeriod(ask.next!, others() as Partial<CarbonPeriod>[]) : '')
  },
  'administrators say that it is verified': (ask) => {
    const isVerified = ask.next!.trang_thai === 'DA_THAM_TRA' && changed(ask).includes('trang_thai')
    const words = `Chỉ tài khoản quản trị ghi được trạng thái "${PERIOD_STATES.DA_THAM_TRA}".`
    return insist(!isVerified || holds(ask, 'quan_tri'), words)
  },
  'a closed period is opened before its figures change': (ask) => {
    const names: readonly string[] = PERIOD_FIGURES
    const isChanged = isLocked(ask.doc) && isLocked(ask.next) && changed(ask).some((name) => names.includes(name))
    const words = 'Kỳ báo cáo đang khóa số liệu: chuyển về "Đang làm" rồi mới sửa.'
    return insist(!isChanged, words)
  },
})

function writesPeriod(ask: Ask<CarbonPeriod>) {
  const mayChange = holds(ask, isLocked(ask.doc) ? 'quan_tri' : 'sua_du_lieu')
  return !!ask.next && mayChange && keepsPeriod(ask)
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
    write: (ask) => holds(ask, 'sua_du_lieu'),
  },
  ...Object.fromEntries(
    BANG_NAP_KHI_MO.map((name) => [
      below(name),
      {
        read,
        write: edits,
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
      !ask.doc && !!ask.next && edits(ask) && signs(ask, ask.next.nguoi_tinh) && isOfToday(ask.next.tinh_luc),
  },
  [below('nhat_ky')]: {
    read,
    write: (ask) =>
      !ask.doc &&
      !!ask.next &&
      holds(ask, 'sua_du_lieu') &&
      !!periodOf(ask, ask.above.period!) &&
      signs(ask, ask.next.nguoi) &&
      isOfToday(ask.next.luc),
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
