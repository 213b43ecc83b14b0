// Supervision minutes: who may take which step with them, by the state in which they are stored. Completed minutes, digital
// signatures and signed files are written by the server alone.
import { isDeepStrictEqual } from 'node:util'
import { BB_KHOI, COMMENT_FIELD } from '#giamsatmu/minutes/core/blocks'
import {
  bbCoQuyen,
  bbCoQuyenO,
  bbDaCoChuKy,
  bbDanhSachKy,
  bbKyKey,
  bbLaToTruong,
  bbTrangThai,
  bbXoaDuoc,
  blockOf,
  mayArrange,
  mayPassOver,
  mayReopen,
  membership,
  signatureOf,
  staleToSign,
} from '#giamsatmu/minutes/core/rights'
import type { FileAsk } from '#backend/files/contract'
import {
  MINUTES_NUMBERS,
  type MinutesBlock,
  type MinutesSignature,
  SUPERVISION_MINUTES,
  type SupervisionMinutes,
} from '#records/supervision-minutes'
import { canAct, type Personnel, PERSONNEL } from '#records/personnel'
import { addDays, today } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { isNameOf } from '#backend/rules/names'
import { isOwnFile } from '#backend/rules/own-files'
import { changed, colleagues, isAdmin, isLately } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

// ---- what holds at every step

/** The two lists of account ids decide on rights: they say what the members say. */
const isMirrored = ({ thanhVien, thanhVienUids, dsxUids }: SupervisionMinutes) => {
  const said = membership(thanhVien)
  return isDeepStrictEqual([thanhVienUids, dsxUids], [said.thanhVienUids, said.dsxUids])
}

/** Members sign under the names that stand here: nobody enters himself as the head of a team. Names of before stay. */
function isNamed(ask: Ask, next: SupervisionMinutes) {
  const people = ({ toTruongUid = '', toTruongTen = '', thanhVien = [] }: Partial<SupervisionMinutes>) => [
    { uid: toTruongUid, ten: toTruongTen },
    ...thanhVien,
  ]
  const before = people((ask.doc ?? {}) as Partial<SupervisionMinutes>)
  const isKnown = ({ uid, ten }: { uid: string; ten: string }) =>
    before.some((one) => one.uid === uid && one.ten === ten) || isNameOf(ask, uid, ten)
  return insist(people(next).every(isKnown), 'Tên trong tổ giám sát không khớp với hồ sơ nhân sự: lập lại tổ giám sát.')
}

const canSign = (ask: Ask, uid: string) => {
  const person = ask.get(`${PERSONNEL}/${uid}`) as Personnel | null
  return !!person && canAct(person)
}
/** The minutes wait for everybody who can sign. */
const waitsForAll = (ask: Ask, { thanhVien = [] }: Partial<SupervisionMinutes>) =>
  thanhVien.every(({ uid, khongKy }) => !khongKy || !canSign(ask, uid))

/** The file that people sign lies with the minutes, where nobody takes it away. */
const hasOwnPdf = (ask: Ask, { pdfUrl: url, pdfPath: path }: SupervisionMinutes) =>
  (!url && !path) || isOwnFile(ask, [`${SUPERVISION_MINUTES}/${ask.id}/`], { url, path })

const hasFreeCode = (ask: Ask, { maBienBan: code }: SupervisionMinutes) =>
  insist(
    !code || !ask.find(SUPERVISION_MINUTES, 'maBienBan', '==', code).length,
    `Số biên bản ${code} đã có: bấm lưu lại để lấy số khác.`,
  )

/** A log only gets entries of the person who writes. */
const growsBy = <Entry extends { uid: string; boi: string }>(ask: Ask, before: Entry[] = [], after: Entry[] = []) =>
  isDeepStrictEqual(after.slice(0, before.length), before) &&
  after.slice(before.length).every(({ uid, boi }) => signs(ask, uid, boi))

// ---- the steps

function mayBegin(ask: Ask) {
  const next = ask.next as unknown as SupervisionMinutes
  const { trangThai, chuKy, pdfUrl, xacNhan, lichSuKy } = next
  const isDraft = trangThai === 'nhap' && !Object.keys(chuKy ?? {}).length && !pdfUrl && !xacNhan && !lichSuKy
  const blocks = Object.keys(BB_KHOI).map((block) => blockOf(next, block))
  return (
    isDraft &&
    signs(ask, next.uid, next.nguoiLap) &&
    blocks.every(({ _boi, _ten }) => !_boi || signs(ask, _boi, _ten)) &&
    growsBy(ask, [], next.lichSu) &&
    insist(next.ngay <= addDays(today(), 1), 'Ngày của biên bản chưa tới: xem lại ngày.') &&
    isMirrored(next) &&
    waitsForAll(ask, next) &&
    hasFreeCode(ask, next) &&
    isNamed(ask, next)
  )
}

interface Step {
  was: SupervisionMinutes
  is: SupervisionMinutes
  uid: string
  /** Fields that change. */
  names: string[]
}
const PDF = ['pdfUrl', 'pdfPath', 'pdfVersion', 'pdfPages', 'oKy', 'pdfLuc']
const GROUP = ['toTruongUid', 'toTruongTen', 'thanhVien', 'thanhVienUids', 'dsxUids', 'phanCong']
/** With every change. */
const TRACES = ['updatedAt', 'updatedBy']
const isUnsigned = ({ was, is }: Step) => !bbDaCoChuKy(was) && !bbDaCoChuKy(is)

/** What is done with minutes: the first step whose field changes is meant, and changes no others than its own. */
const STEPS: readonly { by: (step: Step) => boolean; fields: string[]; may: (step: Step, ask: Ask) => boolean }[] = [
  {
    // The leader confirms his draft: now the others sign.
    by: ({ names, is }) => names.includes('trangThai') && is.trangThai === 'choKy',
    fields: ['trangThai', 'soBienBan', 'xacNhan', 'maBienBan', ...PDF],
    may: (step, ask) =>
      bbLaToTruong(step.was, step.uid) &&
      bbTrangThai(step.was) === 'nhap' &&
      isUnsigned(step) &&
      step.is.xacNhan?.uid === step.uid &&
      isNameOf(ask, step.uid, step.is.xacNhan.boi) &&
      isLately(step.is.xacNhan.luc) &&
      hasOwnPdf(ask, step.is) &&
      (!step.names.includes('maBienBan') || hasFreeCode(ask, step.is)) &&
      step.is.thanhVien.length > 0,
  },
  {
    // Opened again: all signatures go, and the log says who did so.
    by: ({ names }) => names.includes('trangThai'),
    fields: ['trangThai', 'chuKy', 'lichSuKy', ...PDF],
    may: ({ was, is, uid }, ask) =>
      is.trangThai === 'nhap' &&
      mayReopen(was, uid, isAdmin(ask)) &&
      !bbDaCoChuKy(is) &&
      !is.pdfUrl &&
      (is.lichSuKy?.length ?? 0) > (was.lichSuKy?.length ?? 0) &&
      growsBy(ask, was.lichSuKy, is.lichSuKy),
  },
  {
    // One's own rows, with a confirmation that claims no digital signature.
    by: ({ names }) => names.includes('chuKy'),
    fields: ['chuKy'],
    may: ({ was, is, uid }, ask) =>
      bbTrangThai(was) === 'choKy' &&
      insist(!staleToSign(was), staleToSign(was)) &&
      changed({ doc: was.chuKy, next: is.chuKy }).every((key) => {
        const row = bbDanhSachKy(was).find(({ kyKey }) => kyKey === key)
        const { cach, vai, ten, luc } = (is.chuKy[key] ?? {}) as Partial<MinutesSignature>
        const isOwnRow = row?.uid === uid && !signatureOf(was, row) && key === bbKyKey(uid, vai!)
        return isOwnRow && cach === 'dientu' && isNameOf(ask, uid, ten) && isLately(luc)
      }),
  },
  {
    // Blocks belong to who enters them; the production side adds its comments.
    by: ({ names }) => names.some((name) => name in BB_KHOI),
    fields: [...Object.keys(BB_KHOI), 'lichSu'],
    may: ({ was, is, uid, names }, ask) =>
      growsBy(ask, was.lichSu, is.lichSu) &&
      names
        .filter((name) => name in BB_KHOI)
        .every((block) => {
          const [old, now] = [was, is].map((one) => (one as unknown as Record<string, MinutesBlock>)[block] ?? null)
          if (bbCoQuyen(was, uid, block)) return signs(ask, now?._boi, now?._ten)
          const isComment = changed({ doc: old!, next: now! }).every((name) => name === COMMENT_FIELD)
          return isComment && bbCoQuyenO(was, uid, block, COMMENT_FIELD)
        }),
  },
  {
    // A new version of the PDF, before anybody has signed one.
    by: ({ names }) => names.includes('pdfVersion'),
    fields: PDF,
    may: (step, ask) =>
      bbLaToTruong(step.was, step.uid) &&
      bbTrangThai(step.was) === 'choKy' &&
      isUnsigned(step) &&
      step.is.pdfVersion === (step.was.pdfVersion ?? 0) + 1 &&
      hasOwnPdf(ask, step.is),
  },
  {
    by: ({ names }) => names.includes('maBienBan'),
    fields: ['maBienBan'],
    may: ({ was, is, uid }, ask) => bbLaToTruong(was, uid) && !was.maBienBan && hasFreeCode(ask, is),
  },
  {
    // Somebody can no longer sign: nothing else changes in the group.
    by: ({ was, names }) =>
      bbTrangThai(was) === 'choKy' && names.every((name) => name === 'thanhVien' || TRACES.includes(name)),
    fields: ['thanhVien'],
    may: ({ was, is, uid }, ask) => {
      const members = ({ thanhVien }: SupervisionMinutes) => thanhVien.map((one) => ({ ...one, khongKy: undefined }))
      const isSame = isDeepStrictEqual(members(was), members(is))
      return isSame && mayPassOver(was, uid, isAdmin(ask)) && waitsForAll(ask, is)
    },
  },
  {
    // The group, and who enters what.
    by: () => true,
    fields: GROUP,
    may: ({ was, is, uid }, ask) =>
      mayArrange(was, uid, isAdmin(ask)) && isMirrored(is) && waitsForAll(ask, is) && isNamed(ask, is),
  },
]

function mayChange(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as unknown as [SupervisionMinutes, SupervisionMinutes]
  const step: Step = { was, is, uid: ask.caller!.uid, names: changed(ask) }
  const { fields, may } = STEPS.find(({ by }) => by(step))!
  return step.names.every((name) => fields.includes(name) || TRACES.includes(name)) && may(step, ask)
}

export const rules: Rules = {
  [SUPERVISION_MINUTES]: {
    read: colleagues,
    write(ask) {
      if (!ask.next) return bbXoaDuoc(ask.doc, ask.caller!.uid, isAdmin(ask))
      return ask.doc ? mayChange(ask) : ask.may('open.giamsatmu') && mayBegin(ask)
    },
  },
  // The last number of a group and a day. They only rise, and not so far that the page finds no next one.
  [MINUTES_NUMBERS]: {
    read: colleagues,
    write(ask) {
      const step = Number(ask.next?.so) - Number(ask.doc?.so ?? 0)
      return isAdmin(ask) || (ask.may('open.giamsatmu') && step > 0 && step <= 20)
    },
  },
}

/** `giamsatBienBan/ID/…`: the leader adds versions; what is there stays as it is. */
export function mayStorePdf(ask: FileAsk) {
  const [id = ''] = ask.rest
  const minutes = ask.get(`${SUPERVISION_MINUTES}/${id}`)
  return !ask.file && ask.next?.type === 'application/pdf' && !!minutes && mayArrange(minutes, ask.caller!.uid)
}
