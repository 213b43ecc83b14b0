/*
 * Checks rules of the commitments, reviews and risks on plain objects, without a screen or a
 * backend. The days and years that matter are passed in or written in the records, so the results
 * do not depend on when the tests run. Some fixtures are partial records cast to their type.
 */
import { expect, test } from 'vitest'
import type { Commitment, ManagementReview, RiskRound } from '#records/laboratory-registers'
import { withoutCommitment } from './commitments/core/commitments-rules'
import { carriedOver, mergedInputs } from './reviews/core/reviews-rules'
import { missingInRound, nextCode } from './risks/core/risks-rules'

test('colleagues without a promise in force are named', () => {
  const people = [
    { id: 'a', hoTen: 'Lan' },
    { id: 'b', hoTen: 'Hùng' },
    { id: 'c', name: 'Mai', status: 'inactive' },
    { id: 'd', hoTen: 'Tú' },
  ]
  // Lan is matched by name despite capitals and blanks, as the first promise has no user id. The
  // promise under Tú's id is one of a contractor and does not cover him, and Mai, who is inactive,
  // is not named at all.
  const all = [
    { doiTuong: 'nhansu', userId: '', hoTen: ' LAN ', hieuLucDen: '2026-05-10' },
    { doiTuong: 'nhansu', userId: 'b', hoTen: 'Hùng', hieuLucDen: '2026-05-09' },
    { doiTuong: 'nhathau', userId: 'd', hoTen: 'Tú', hieuLucDen: '' },
  ] as Commitment[]
  const left = (day: string) => withoutCommitment(people, all, day).map(({ id }) => id)
  // The last day still counts: Lan is covered on 2026-05-10 and named the day after.
  expect(left('2026-05-10')).toEqual(['b', 'd'])
  expect(left('2026-05-11')).toEqual(['a', 'b', 'd'])
})

test('a review takes over what the one before it left undone', () => {
  const decision = (noiDung: string, more = {}) => ({ noiDung, loai: '', nguoiThucHien: 'Lan', ...more })
  // Both reviews are of 2025, so the date of the meeting decides which is the last; the decision
  // named old must not come through.
  const reviews = [
    {
      nam: 2025,
      ngayHop: '2026-01-15',
      quyetDinh: [decision('x', { trangThai: 'xong' }), decision('y'), decision('z', { trangThai: 'dang' })],
    },
    { nam: 2025, ngayHop: '2025-06-01', quyetDinh: [decision('old')] },
  ] as unknown as ManagementReview[]
  const { dauVao, quyetDinh } = carriedOver(reviews)
  expect(dauVao).toEqual({ d: { daXet: true, ghi: 'Theo dõi 2 quyết định chưa hoàn thành của kỳ 2025' } })
  expect(quyetDinh.map(({ noiDung, loai, trangThai, ghiChu }) => [noiDung, loai, trangThai, ghiChu])).toEqual([
    ['y', 'hieuluc', 'chua', 'Chuyển tiếp từ kỳ 2025'],
    ['z', 'hieuluc', 'dang', 'Chuyển tiếp từ kỳ 2025'],
  ])
  expect(carriedOver([])).toEqual({ dauVao: {}, quyetDinh: [] })
})

test('two people fill in the inputs of one review', () => {
  // Input a was filled in by the colleague and b by me, both from empty, so neither may overwrite
  // the other.
  const [empty, theirs, mine] = ['', 'của họ', 'của tôi'].map((ghi) => ({ daXet: !!ghi, ghi }))
  expect(mergedInputs({ a: empty!, b: empty! }, { a: empty!, b: mine! }, { a: theirs!, b: empty! })).toEqual({
    a: theirs,
    b: mine,
  })
})

test('rounds are numbered in their year, and approved when nothing is missing', () => {
  // The next number follows 07 and is not a count of the rounds; a code without a number is passed
  // over.
  const rounds = ['RR-01/2026', 'RR-07/2026', 'không số'].map((maDot) => ({ nam: 2026, maDot }))
  expect([nextCode(rounds, 2026), nextCode(rounds, 2027)]).toEqual(['RR-08/2026', 'RR-01/2027'])
  const round = {
    trangThai: 'daduyet',
    ngayThucHien: '2026-02-01',
    nguoiThucHien: 'Lan',
    ketLuan: 'ổn',
    ngayPheDuyet: '2026-02-03',
  }
  expect(missingInRound(round as RiskRound)).toEqual(['bảng nhận diện rủi ro đính kèm', 'người phê duyệt'])
})
