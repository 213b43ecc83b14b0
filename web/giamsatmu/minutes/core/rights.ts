// Who may do what with the minutes of a supervision. The page asks before it offers anything, the server before it writes.
import type { MinutesBlock, MinutesMember, MinutesRole, SupervisionMinutes } from '#records/supervision-minutes'
import { rightNow } from '#utils/server/server-clock'
import { BB_KHOI, COMMENT_FIELD } from './blocks'
import { stampMs } from './values'

/** Null: nobody has saved a block yet. */
export type Minutes = Partial<SupervisionMinutes> | null | undefined

export const blockOf = (minutes: Minutes, block: string) =>
  ((minutes as Record<string, MinutesBlock> | null | undefined)?.[block] ?? {}) as MinutesBlock

const ranks: Record<MinutesRole, [rank: number, label: string]> = {
  tt: [0, 'Tổ trưởng tổ giám sát'],
  tv: [1, 'Thành viên tổ giám sát'],
  doi: [2, 'Đội trưởng đội sản xuất'],
  nvdsx: [3, 'Nhân viên đội sản xuất'],
}
export const roles = Object.keys(ranks) as MinutesRole[]
export const bbTenVai = (role: MinutesRole) => ranks[role]?.[1] ?? role
export const bbHangVai = (role: MinutesRole) => ranks[role]?.[0] ?? roles.length

/** Members of older records have no role. */
export const bbVaiMa = ({ uid, vai }: MinutesMember, minutes: Minutes): MinutesRole =>
  vai ?? (uid === minutes?.toTruongUid ? 'tt' : 'tv')

const onProductionSide = (role: MinutesRole | undefined) => role === 'doi' || role === 'nvdsx'

/** The member list with the two lists of account ids that always go with it. */
export const membership = (members: MinutesMember[]) => ({
  thanhVien: members,
  thanhVienUids: [...new Set(members.map(({ uid }) => uid))],
  dsxUids: [...new Set(members.filter(({ vai }) => onProductionSide(vai)).map(({ uid }) => uid))],
})

// ---- signatures

export interface SigningRow {
  stt: number
  ten: string
  uid: string
  vai: MinutesRole
  /** Its entry in `chuKy`. */
  kyKey: string
  /** Its box on the sheet and in `oKy`. */
  oKey: string
  khongKy?: true
}

export const bbKyKey = (uid: string, role: MinutesRole) => `${uid}#${role}`

/** One for each member and role, in the order in which they sign. */
export function bbDanhSachKy(minutes: Minutes): SigningRow[] {
  const rows = new Map<string, Omit<SigningRow, 'stt'>>()
  for (const member of minutes?.thanhVien ?? []) {
    const { uid, ten, khongKy } = member
    const vai = bbVaiMa(member, minutes)
    rows.set(bbKyKey(uid, vai), { ten, uid, vai, kyKey: bbKyKey(uid, vai), oKey: `${uid}_${vai}`, khongKy })
  }
  return [...rows.values()]
    .sort((a, b) => bbHangVai(a.vai) - bbHangVai(b.vai))
    .map((row, at) => ({ stt: at + 1, ...row }))
}

export const signatureOf = (minutes: Minutes, { kyKey }: Pick<SigningRow, 'kyKey'>) => minutes?.chuKy?.[kyKey]
export const bbDaCoChuKy = (minutes: Minutes) => Object.keys(minutes?.chuKy ?? {}).length > 0
export function bbChuKyDu(minutes: Minutes) {
  return bbDanhSachKy(minutes).some((row) => signatureOf(minutes, row)) && !awaitedRows(minutes).length
}
/** Rows that still have to be signed. */
export const awaitedRows = (minutes: Minutes) =>
  bbDanhSachKy(minutes).filter((row) => !row.khongKy && !signatureOf(minutes, row))
export const unsignedRows = (minutes: Minutes, uid: string) => awaitedRows(minutes).filter((row) => row.uid === uid)

/** The PDF was built before the last change of a block, or before somebody joined the group. */
export function isStale(minutes: Minutes) {
  if (!minutes?.pdfLuc) return false
  const { pdfLuc } = minutes
  const changes = Object.keys(BB_KHOI).map((block) => stampMs(blockOf(minutes, block)._luc))
  // A time to come is from a phone whose clock was wrong in a garden without a network: no new paper would ever be later.
  return (
    changes.some((at) => at > pdfLuc && at <= rightNow()) ||
    bbDanhSachKy(minutes).some(({ oKey }) => !minutes.oKy?.[oKey])
  )
}
/** The first signature freezes the content: its paper has to say the same, and cannot be built anew afterwards. */
export const staleToSign = (minutes: Minutes) =>
  !bbDaCoChuKy(minutes) && isStale(minutes)
    ? 'Bản PDF chưa có nội dung vừa sửa: tổ trưởng bấm “🔄 Dựng lại bản PDF” rồi mới ký.'
    : ''

// ---- states and rights

/** Fully signed minutes are completed, whatever their stored state still says. */
export function bbTrangThai(minutes: Minutes) {
  const state = minutes?.trangThai ?? 'nhap'
  return state === 'choKy' && bbChuKyDu(minutes) ? 'hoanThanh' : state
}

/** Before the minutes exist, whoever fills in the form acts as leader. */
export const bbLaToTruong = (minutes: Minutes, uid: string) => !!uid && (!minutes || minutes.toTruongUid === uid)
/** Older minutes have their members without the two lists. */
export const accountsOf = (minutes: Minutes) => {
  const { thanhVienUids, dsxUids } = membership(minutes?.thanhVien ?? [])
  return { all: minutes?.thanhVienUids ?? thanhVienUids, production: minutes?.dsxUids ?? dsxUids }
}
export const bbLaThanhVien = (minutes: Minutes, uid: string) => accountsOf(minutes).all.includes(uid)
export const bbLaDSX = (minutes: Minutes, uid: string) => accountsOf(minutes).production.includes(uid)

/** The content holds still once somebody has signed it. */
export const isFrozen = (minutes: Minutes) => bbTrangThai(minutes) === 'hoanThanh' || bbDaCoChuKy(minutes)

/** May the person edit this block now? */
export function bbCoQuyen(minutes: Minutes, uid: string, block: string) {
  if (isFrozen(minutes)) return false
  if (bbLaToTruong(minutes, uid)) return true
  return bbTrangThai(minutes) === 'nhap' && bbLaThanhVien(minutes, uid) && minutes?.phanCong?.[block] === uid
}
/** The production side comments on every item of a draft. */
export const bbCoQuyenO = (minutes: Minutes, uid: string, block: string, field: string) =>
  bbCoQuyen(minutes, uid, block) ||
  (field === COMMENT_FIELD && bbLaDSX(minutes, uid) && bbTrangThai(minutes) === 'nhap' && !isFrozen(minutes))

/** Why somebody may not save a block; '' if he may. */
export function whyNotSaved(minutes: Minutes, uid: string, block: string) {
  if (bbCoQuyenO(minutes, uid, block, COMMENT_FIELD)) return ''
  if (bbTrangThai(minutes) === 'hoanThanh') return 'Biên bản đã đủ chữ ký và khoá — không sửa được nữa.'
  if (bbDaCoChuKy(minutes)) return FROZEN_TEXT
  if (bbTrangThai(minutes) === 'choKy') return 'Biên bản đã xác nhận — chỉ tổ trưởng sửa được'
  return 'Chỉ tổ trưởng và người được giao nhập mục này: nhờ tổ trưởng bấm “👤 Giao”.'
}
export const FROZEN_TEXT =
  'Đã có người ký — nội dung bị đóng băng để khớp với bản PDF đã ký. Cần sửa thì tổ trưởng bấm “Mở lại để sửa” (huỷ hết chữ ký).'

/** May the person choose who belongs to the group? An administrator names another leader for one who is ill or has left. */
export const mayArrange = (minutes: Minutes, uid: string, admin = false) =>
  (admin || bbLaToTruong(minutes, uid)) && !isFrozen(minutes)

/** May the person have the minutes go on without somebody who can no longer sign? What others have signed stays. */
export const mayPassOver = (minutes: Minutes, uid: string, admin: boolean) =>
  bbTrangThai(minutes) === 'choKy' && (admin || bbLaToTruong(minutes, uid))

/** Minutes that all have signed are opened by administrators alone. */
export const mayReopen = (minutes: Minutes, uid: string, admin: boolean) =>
  bbTrangThai(minutes) === 'hoanThanh' ? admin : bbTrangThai(minutes) === 'choKy' && bbLaToTruong(minutes, uid)

/** The leader who drew them up, or an administrator. */
export const bbXoaDuoc = (minutes: Minutes, uid: string, admin: boolean) =>
  !!minutes && (admin || (minutes.uid === uid && minutes.toTruongUid === uid))
