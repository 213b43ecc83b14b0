/*
 * Runs `doubtsOf` on small hand-made rows against a register of one worker and compares the whole
 * list of lines, so a case also fixes which doubts come first and that no others appear. The
 * unit's name is filled in before each call, since the line about a move prints it.
 */
import { expect, test } from 'vitest'
import { refill, ALLDOIS } from '#sanluong/page'
import { type ComparedFile, doubtsOf } from './incoming-workers'

const worker = {
  id: 'CN1',
  idnhanvien: 'CN1',
  ten_nhanvien: 'Trần An',
  idphongban: 'V',
  chuc_vu: 'Tổ trưởng',
  ngay_sinh: '1990-05-01',
}
/** A row of somebody who is known, unless `more` says otherwise. */
const row = (record: object, more: Partial<ComparedFile> = {}): ComparedFile => {
  // A code given in `record` replaces the default in both places, while `worker` stays CN1: so
  // 'cn1' is still somebody known.
  const all = { maNV: 'CN1', ...record }
  return { record: all, maNV: all.maNV, worker, file: { diaChi: 'Thôn 1' }, news: all, place: {}, ...more }
}
/**
 * Spread last in `row`, these undefined values take away the default worker and file; only who
 * lacks both counts as new.
 */
const stranger = { worker: undefined, file: undefined }
/**
 * Same folded name and same birthday as CN1. As the only row it makes everybody unknown, so no
 * line about new codes is expected beside the one about the second code.
 */
const an = { maNV: 'CN9', hoTen: 'TRẦN AN', ngaySinh: '1990-05-01' }

test.each<[what: string, people: ComparedFile[], says: (string | RegExp)[]]>([
  ['the same name in other letters', [row({ hoTen: 'TRAN AN' })], []],
  ['codes that slipped by a row', [row({ maNV: 'cn1', hoTen: 'Bình' })], [/tên khác/, 'cn1: Trần An → Bình']],
  [
    'a new one among known ones',
    [row({}), row({ maNV: 'CN8', hoTen: 'Chi' }, stranger)],
    [/^1 mã chưa có/, 'CN8: Chi'],
  ],
  ['nobody known: a first import', [row({ maNV: 'CN8', hoTen: 'Chi' }, stranger)], []],
  ['somebody under a second code', [row(an, stranger)], [/^1 mã mới trùng họ tên/, 'CN9: TRẦN AN']],
  ['emptied cells', [row({ chucVu: '', diaChi: '', queQuan: '' })], [/^2 chỗ/, 'CN1: mất chức vụ', 'CN1: mất địa chỉ']],
  [
    'out of the teams',
    [row({}, { place: { idphongban: '' } })],
    [/^1 chỗ/, /Đội Veloa$/, /^1 người chuyển đội/, /→ —, 2 phần cạo/],
  ],
  ['another point of the team', [row({}, { place: { idphongban: 'V', idbophan: 'V2' } })], []],
  [
    'no bank account for one of two',
    [row({ cccd: '1', soTaiKhoan: '' }), row({ cccd: '', soTaiKhoan: '' })],
    [/^Số tài khoản: 1 ô trống/],
  ],
])('before personnel files are stored somebody looks at %s', (_, people, says) => {
  refill(ALLDOIS, [{ id: 'V', idphongban: 'V', ten_doi: 'Đội Veloa' }])
  const found = doubtsOf(people, [worker], '2026-10-14', { panelsOf: () => 2, seesPersonalData: true })
  expect(found).toEqual(says.map((text) => (typeof text === 'string' ? text : expect.stringMatching(text))))
})
