// What supervisors of the latex harvest record.
import { isDeepStrictEqual } from 'node:util'
import { STIMULANTS, TAPPING_DIARY } from '#records/field-diary'
import {
  SUPERVISION_ENTRY_FIELDS,
  type InspectedTree,
  type InspectionEntry,
  SUPERVISION_ENTRIES,
} from '#records/supervision-entries'
import type { Data } from '#backend/contract'
import { KT_CAY, KT_MIENG_TEN, KT_SAU } from '#giamsatmu/technique/core/scale'
import { isInspected, scoreSheet } from '#giamsatmu/technique/core/score'
import { isDay } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import { mayCheck } from '#backend/sanluong/rules/own-work'
import { weighingRule } from '#backend/thumua/rules/stations'
import type { Rules } from '#backend/rules/index'
import { colleagues, isAdmin, isNotAhead } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

const isText = (value: unknown) => typeof value === 'string'
const TEXTS = ['doiTen', 'toId', 'toTen', 'congNhanId', 'congNhan', 'lo', 'ghiChu', 'nguoiNhap']

/** Below zero no depth would be a fault. */
const isReading = (value: unknown) => value === null || (Number.isFinite(value) && (value as number) > 0)
const isTree = (tree: Partial<InspectedTree> | null) =>
  Array.isArray(tree?.doSau) &&
  tree.doSau.every(isReading) &&
  isReading(tree.haoDamCm ?? null) &&
  Array.isArray(tree.loi) &&
  tree.loi.every(isText)

/** Points and grade follow from the trees: the month's sheet counts tappers by them. */
function isScored(next: Data) {
  const { cay, mieng, tuoiCao, diemTru, xepLoai, demLoi } = next as unknown as InspectionEntry
  if (!Array.isArray(cay) || cay.length !== KT_CAY || !cay.every(isTree) || !isInspected(cay)) return false
  if (!Object.hasOwn(KT_MIENG_TEN, mieng) || !Object.hasOwn(KT_SAU, tuoiCao)) return false
  const { total, grade, counts } = scoreSheet(cay, mieng, tuoiCao)
  const isSame = isDeepStrictEqual([diemTru, xepLoai, demLoi], [total, grade, counts])
  return insist(isSame, 'Điểm trừ và xếp loại không khớp với các cây đã ghi: tải lại trang rồi chấm lại.')
}

/** All supervisors' lists show an entry and nobody can take it back: one odd value would break them for good. */
function isEntry(next: Data) {
  const { ngay, doiId, soCay, createdAtMs, loai, viPham } = next
  if (!isDay(ngay) || !doiId || ![doiId, ...TEXTS.map((name) => next[name])].every(isText)) return false
  if (!Number.isFinite(soCay) || !isNotAhead(createdAtMs)) return false
  return loai === 'kiemtra' ? isScored(next) : loai === undefined && Array.isArray(viPham) && viPham.every(isText)
}

export const rules: Rules = {
  [TAPPING_DIARY]: weighingRule,
  [STIMULANTS]: weighingRule,
  // Findings are added in one's own name and never change; administrators delete them.
  [SUPERVISION_ENTRIES]: {
    holds: SUPERVISION_ENTRY_FIELDS,
    read: colleagues,
    write: (ask) =>
      ask.next
        ? ask.may('open.giamsatmu') &&
          !ask.doc &&
          isEntry(ask.next) &&
          signs(ask, ask.next.uid, ask.next.nguoiNhap) &&
          insist(
            mayCheck(ask, { idphongban: ask.next.doiId, idbophan: ask.next.toId }, ask.next.ngay),
            'Chỉ tổ giám sát và người phụ trách đội mới ghi được lỗi của công nhân.',
          )
        : isAdmin(ask),
  },
}
