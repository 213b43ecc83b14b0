// What supervisors of the latex harvest record.
import { STIMULANTS, TAPPING_DIARY } from '#records/field-diary'
import { FINDINGS, SUPERVISION_ENTRIES } from '#records/supervision-entries'
import type { Data } from '#backend/contract'
import { isDay } from '#utils/dates'
import { mayCheck, signs } from './authors'
import type { Ask, Rules } from './index'
import { isLight, isNotAhead, mayWrite, staff } from './people'
import { insist } from './refusal'

/** Written by the weighing application: past these rules. */
const outside = { read: (ask: Ask) => !!staff(ask), write: () => false }

/** Letters of a sheet with all its trees, many times over. */
const LARGEST = 50_000
const isText = (value: unknown) => typeof value === 'string'
const TEXTS = ['doiTen', 'toId', 'toTen', 'congNhanId', 'congNhan', 'lo', 'ghiChu', 'nguoiNhap']

/** All supervisors' lists show an entry and nobody can take it back: one odd value would break them for good. */
function isEntry(next: Data) {
  const { ngay, doiId, soCay, createdAtMs, loai, viPham, demLoi, diemTru, xepLoai } = next
  if (!isDay(ngay) || !doiId || ![doiId, ...TEXTS.map((name) => next[name])].every(isText)) return false
  if (!Number.isFinite(soCay) || !isNotAhead(createdAtMs)) return false
  if (loai !== 'kiemtra') return loai === undefined && Array.isArray(viPham) && viPham.every(isText)
  const counts = demLoi && typeof demLoi === 'object' ? Object.values(demLoi) : [undefined]
  return isText(xepLoai) && [diemTru, ...counts].every(Number.isFinite)
}

export const rules: Rules = {
  [TAPPING_DIARY]: outside,
  [STIMULANTS]: outside,
  // Findings are added in one's own name and never change.
  [SUPERVISION_ENTRIES]: {
    holds: FINDINGS,
    read: (ask) => !!staff(ask),
    write: (ask) =>
      mayWrite(ask) &&
      ask.may('open.giamsatmu') &&
      !ask.doc &&
      !!ask.next &&
      isLight(ask, LARGEST) &&
      isEntry(ask.next) &&
      signs(ask, ask.next.uid, ask.next.nguoiNhap) &&
      insist(
        mayCheck(ask, { idphongban: ask.next.doiId, idbophan: ask.next.toId }),
        'Chỉ tổ giám sát và người phụ trách đội mới ghi được lỗi của công nhân.',
      ),
  },
}
