// Supervision minutes: who may write which part of them, by the state in which they are stored. Completed minutes, digital
// signatures and signed files are written by the server alone.
import { isDeepStrictEqual } from 'node:util'
import { BB_KHOI, COMMENT } from '#giamsatmu/minutes/core/blocks'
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
import { addDays, isDay, today } from '#utils/dates'
import { documentId } from '#utils/text'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { isNameOf } from '#backend/rules/names'
import { isOwnFile } from '#backend/rules/own-files'
import { changed, isAdmin, isLately, isNotAhead, mayWrite, staff } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

const PDF = ['pdfUrl', 'pdfPath', 'pdfVersion', 'pdfPages', 'oKy', 'pdfLuc']
const GROUP = ['toTruongUid', 'toTruongTen', 'thanhVien', 'thanhVienUids', 'dsxUids']
/** With every change. */
const TRACES = ['updatedAt', 'updatedBy']

const within = (names: readonly string[], allowed: readonly string[]) => names.every((name) => allowed.includes(name))

const isText = (value: unknown) => typeof value === 'string'

/** All of them are reminded every morning until they have signed. */
const MOST_MEMBERS = 60

/** The two lists of account ids decide on rights: they say what the members say. */
const isMirrored = (next: SupervisionMinutes) => {
  const members: unknown = next.thanhVien ?? []
  if (
    !Array.isArray(members) ||
    members.length > MOST_MEMBERS ||
    !members.every((one) => isText(one?.uid) && isText(one.ten))
  )
    return false
  const { thanhVienUids, dsxUids } = membership(next.thanhVien ?? [])
  return isDeepStrictEqual([next.thanhVienUids, next.dsxUids], [thanhVienUids, dsxUids])
}

/**
 * Members sign under the names that stand here: nobody enters himself as the head of a team. Names of before stay as they
 * were written.
 */
const WRONG_NAME = 'Tên trong tổ giám sát không khớp với hồ sơ nhân sự: lập lại tổ giám sát.'
function isNamed(ask: Ask, next: SupervisionMinutes) {
  const people = ({ toTruongUid = '', toTruongTen = '', thanhVien = [] }: Partial<SupervisionMinutes>) => [
    { uid: toTruongUid, ten: toTruongTen },
    ...thanhVien,
  ]
  const before = people((ask.doc ?? {}) as Partial<SupervisionMinutes>)
  return insist(
    people(next).every(
      ({ uid, ten }) => before.some((one) => one.uid === uid && one.ten === ten) || isNameOf(ask, uid, ten),
    ),
    WRONG_NAME,
  )
}

/** The minutes wait for everybody who can sign. */
const waitsForAll = (ask: Ask, { thanhVien = [] }: Partial<SupervisionMinutes>) =>
  thanhVien.every(({ uid, khongKy }) => {
    if (khongKy === undefined) return true
    const person = ask.get(`${PERSONNEL}/${uid}`) as Personnel | null
    return khongKy === true && !(person && canAct(person))
  })

/** Nothing else changes in the group once somebody has signed. */
function passesOver(ask: Ask, before: SupervisionMinutes, next: SupervisionMinutes, names: string[]) {
  const members = ({ thanhVien = [] }: Partial<SupervisionMinutes>) =>
    thanhVien.map((member) => ({ ...member, khongKy: undefined }))
  return (
    mayPassOver(before, ask.caller!.uid, isAdmin(ask)) &&
    within(names, ['thanhVien', ...TRACES]) &&
    isDeepStrictEqual(members(before), members(next)) &&
    waitsForAll(ask, next)
  )
}

/** The file that people sign lies with the minutes, where nobody takes it away. */
const hasOwnPdf = (ask: Ask, { pdfUrl: url, pdfPath: path }: SupervisionMinutes) =>
  (!url && !path) || isOwnFile(ask, [`${SUPERVISION_MINUTES}/${ask.id}/`], { url, path })

/** A code ends with a number that was given out: with an invented one nobody else would get the next. */
function hasGivenCode(ask: Ask, { maBienBan: code }: SupervisionMinutes) {
  const [, start, number] = /^(.+-)(\d+)$/.exec(code) ?? []
  if (!code) return true
  const given = start && ask.after(`${MINUTES_NUMBERS}/${documentId(start)}`)?.so
  return (
    Number(number) > 0 &&
    Number(number) <= Number(given) &&
    !ask.find(SUPERVISION_MINUTES, 'maBienBan', '==', code).length
  )
}

/** A log only gets entries of the person who writes; two of the same second are one. */
function growsBy<Entry extends { uid: string; boi: string }>(ask: Ask, before: Entry[] = [], after: Entry[] = []) {
  return (
    isDeepStrictEqual(after.slice(0, before.length), before) &&
    after.slice(before.length).every(({ uid, boi }) => signs(ask, uid, boi))
  )
}

/** Everybody's lists and the reminders read these as they stand. */
const TEXTS = 'maBienBan toGiamSatId toGiamSatTen doiId doiTen diemGiao toId toTen toTruongUid toTruongTen nguoiLap'
const isWhole = (next: SupervisionMinutes) =>
  isDay(next.ngay) &&
  next.ngay <= addDays(today(), 1) &&
  TEXTS.split(' ').every((name) => isText(next[name as keyof SupervisionMinutes])) &&
  isNotAhead(next.createdAtMs)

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
    isWhole(next) &&
    isMirrored(next) &&
    waitsForAll(ask, next) &&
    hasGivenCode(ask, next) &&
    isNamed(ask, next)
  )
}

/** Blocks belong to who enters them; the production side adds its comments. */
function maySaveBlocks(ask: Ask, before: SupervisionMinutes, next: SupervisionMinutes, names: string[]) {
  const { uid } = ask.caller!
  const blocks = names.filter((name) => name in BB_KHOI)
  if (!within(names, [...blocks, 'lichSu', ...TRACES])) return false
  if (!growsBy(ask, before.lichSu, next.lichSu)) return false
  return blocks.every((block) => {
    const [old, now] = [before, next].map((one) => (one as unknown as Record<string, MinutesBlock>)[block] ?? null)
    if (bbCoQuyen(before, uid, block)) return signs(ask, now?._boi, now?._ten)
    return bbCoQuyenO(before, uid, block, COMMENT) && within(changed({ doc: old!, next: now! }), [COMMENT])
  })
}

/** One's own rows, with a confirmation that claims no digital signature. */
function maySign(ask: Ask, before: SupervisionMinutes, next: SupervisionMinutes, names: string[]) {
  const { uid } = ask.caller!
  if (bbTrangThai(before) !== 'choKy' || !within(names, ['chuKy', ...TRACES])) return false
  insist(!staleToSign(before), staleToSign(before))
  return changed({ doc: before.chuKy, next: next.chuKy }).every((key) => {
    const row = bbDanhSachKy(before).find(({ kyKey }) => kyKey === key)
    const { cach, vai, ten, luc } = (next.chuKy[key] ?? {}) as Partial<MinutesSignature>
    const isOwnRow = row?.uid === uid && !signatureOf(before, row) && key === bbKyKey(uid, vai!)
    return isOwnRow && cach === 'dientu' && isNameOf(ask, uid, ten) && isLately(luc)
  })
}

/** Nobody else could finish the minutes of a leader who has left. */
function standsIn(ask: Ask, { toTruongUid }: SupervisionMinutes) {
  const leader = toTruongUid ? (ask.get(`${PERSONNEL}/${toTruongUid}`) as Personnel | null) : null
  return isAdmin(ask) && !(leader && canAct(leader))
}

function mayChange(ask: Ask) {
  const before = ask.doc as unknown as SupervisionMinutes
  const next = ask.next as unknown as SupervisionMinutes
  const { uid } = ask.caller!
  const names = changed(ask)
  const leads = bbLaToTruong(before, uid)
  const unsigned = !bbDaCoChuKy(before) && !bbDaCoChuKy(next)

  if (names.includes('trangThai')) {
    if (next.trangThai === 'choKy')
      return (
        leads &&
        bbTrangThai(before) === 'nhap' &&
        unsigned &&
        next.xacNhan?.uid === uid &&
        isNameOf(ask, uid, next.xacNhan.boi) &&
        isLately(next.xacNhan.luc) &&
        hasOwnPdf(ask, next) &&
        (!names.includes('maBienBan') || hasGivenCode(ask, next)) &&
        next.thanhVien.length > 0 &&
        within(names, ['trangThai', 'soBienBan', 'xacNhan', 'maBienBan', ...PDF, ...TRACES])
      )
    return (
      next.trangThai === 'nhap' &&
      mayReopen(before, uid, isAdmin(ask)) &&
      !bbDaCoChuKy(next) &&
      !next.pdfUrl &&
      (next.lichSuKy?.length ?? 0) > (before.lichSuKy?.length ?? 0) &&
      growsBy(ask, before.lichSuKy, next.lichSuKy) &&
      within(names, ['trangThai', 'chuKy', 'lichSuKy', ...PDF, ...TRACES])
    )
  }
  if (names.includes('chuKy')) return maySign(ask, before, next, names)
  if (names.some((name) => name in BB_KHOI)) return maySaveBlocks(ask, before, next, names)
  // A new version of the PDF, before anybody has signed one.
  if (names.includes('pdfVersion'))
    return (
      leads &&
      bbTrangThai(before) === 'choKy' &&
      unsigned &&
      next.pdfVersion === (before.pdfVersion ?? 0) + 1 &&
      hasOwnPdf(ask, next) &&
      within(names, [...PDF, ...TRACES])
    )
  if (names.includes('maBienBan'))
    return leads && !before.maBienBan && within(names, ['maBienBan', ...TRACES]) && hasGivenCode(ask, next)
  return (
    passesOver(ask, before, next, names) ||
    (mayArrange(before, uid, standsIn(ask, before)) &&
      within(names, [...GROUP, 'phanCong', ...TRACES]) &&
      isMirrored(next) &&
      (!names.includes('thanhVien') || waitsForAll(ask, next)) &&
      isNamed(ask, next))
  )
}

const MOST_A_DAY = 20
const isNext = (number: number, last: number) => number > last && number <= last + MOST_A_DAY

export const rules: Rules = {
  [SUPERVISION_MINUTES]: {
    read: (ask) => !!staff(ask),
    write(ask) {
      if (!mayWrite(ask)) return false
      const { uid } = ask.caller!
      if (!ask.next) return bbXoaDuoc(ask.doc, uid, isAdmin(ask))
      if (!ask.doc) return ask.may('open.giamsatmu') && mayBegin(ask)
      return mayChange(ask)
    },
  },
  // Numbers only rise, those of a group and a day by few: far ahead there would be none for the others.
  [MINUTES_NUMBERS]: {
    read: (ask) => !!staff(ask),
    write: (ask) =>
      mayWrite(ask) &&
      ask.may('open.giamsatmu') &&
      Number.isInteger(ask.next?.so) &&
      Object.keys(ask.next!).length === 1 &&
      isNext(Number(ask.next!.so), Number(ask.doc?.so ?? 0)),
  },
}

/** `giamsatBienBan/ID/…`: the leader adds versions; what is there stays as it is. */
export function mayStorePdf(ask: FileAsk) {
  const [id = ''] = ask.rest
  const minutes = ask.get(`${SUPERVISION_MINUTES}/${id}`)
  return (
    mayWrite(ask) &&
    !ask.file &&
    ask.next?.type === 'application/pdf' &&
    !!minutes &&
    mayArrange(minutes, ask.caller!.uid)
  )
}
