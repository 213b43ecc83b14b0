/*
 * Runs the production tables on small hand-made slips: the comparison with an earlier delivery,
 * the choice of lots, and the list of later corrections. The slips go straight into `production`,
 * and `chosenLots` joins in only through the `counts` rule, as a caller would wire it.
 */
import { expect, test } from 'vitest'
import type { Weighing } from '#records/weighings'
import { chosenLots, corrections, production } from './production'

const day = '2026-11-19'
/**
 * The name is the code in capitals, so a result shows whether it was taken from the slip or from
 * `nameOf`, which returns the code unchanged.
 */
const slip = (idnhanvien: string, nuoc: number, ngay = day, more: Partial<Weighing> = {}): Weighing => ({
  ngay,
  idnhanvien,
  ten_nvns: idnhanvien.toUpperCase(),
  idvc_danhmuc_lo: 'L1',
  nuoc,
  ...more,
})
const rules = {
  day,
  counts: () => true,
  lotOf: ({ idvc_danhmuc_lo = '' }: Weighing) => idvc_danhmuc_lo,
  nameOf: (worker: string) => worker,
}

test('each tapper stands beside his last delivery, the steepest fall first', () => {
  // The two slips of "much" add up to 7.5 against 10, exactly the 25% at which the warning turns
  // to capitals; 7.6 is a fall of 24% and stays below it. "scrap" brought only kind `day`, which
  // weighs nothing in either table.
  const slips = [
    slip('new', 5),
    slip('less', 7.6),
    slip('much', 7),
    slip('much', 0.5),
    slip('same', 10),
    slip('more', 12),
    slip('scrap', 0, day, { day: 4 }),
    slip('bucket', 3, day, { nguon: 'trangthung' }),
    slip('away', 6, '2026-11-15'),
    slip('less', 10, '2026-11-15'),
    slip('same', 10, '2026-11-15'),
    slip('much', 10, '2026-11-17'),
    slip('more', 10, '2026-11-17'),
    slip('more', 99, '2026-11-09'), // too long ago
  ]
  // The total of 26 for 15 November is 10 of "less", 10 of "same" and 6 of "away", who is listed
  // because he has no row today.
  const { nuoc, tap, _doiChieu } = production(slips, rules)
  expect(nuoc.map(({ ma, truoc, nay, cach, canhBao, nang }) => [ma, truoc, nay, cach, canhBao, nang])).toEqual([
    ['much', 10, 7.5, 2, 'GIẢM 25%', true],
    ['less', 10, 7.6, 4, 'giảm 24%', false],
    ['same', 10, 10, 4, 'không đổi', false],
    ['more', 10, 12, 2, 'tăng 20%', false],
    ['new', '', 5, 0, 'mới có sản lượng', false],
  ])
  expect(tap).toEqual([])
  // Two days have two tappers each: the first tapper among the slips of the day decides.
  expect(_doiChieu.nuoc).toMatchObject({
    ngay: '2026-11-15',
    tongNgay: 26,
    loai: [{ ma: 'away', kg: 6, nay: 'hôm nay không cân' }],
    ngoai: [{ ten: 'BUCKET', kg: 3 }],
  })
})

test('a delivery is compared with the last one of the same tapping session', () => {
  const of = (day: string, nuoc: number, idphiencao: string) => slip('a', nuoc, day, { idphiencao })
  // The slip of the 18th is nearer but belongs to session B, so it is passed over for the 10 kg of
  // the 15th. Without an earlier C, the nearest delivery would be taken.
  const slips = [of(day, 9, 'C'), of('2026-11-18', 3, 'B'), of('2026-11-15', 10, 'C')]
  const { nuoc, _doiChieu } = production(slips, rules)
  expect([nuoc[0]!.truoc, nuoc[0]!.truocNgay, _doiChieu.nuoc!.tongNgay]).toEqual([10, '2026-11-15', 10])
})

test('a choice of lots holds for its day and point; a kind without a ticked lot has an empty table', () => {
  const block = { _loNgay: day, _loTo: 'P', _loChonNuoc: ['L1'], _loChonTap: [], _loKhongTap: true }
  expect(chosenLots(block, 'nuoc', day, 'P')).toEqual(['L1'])
  expect(chosenLots(block, 'tap', day, 'P')).toEqual([])
  expect([chosenLots(block, 'nuoc', '2026-11-20', 'P'), chosenLots(block, 'tap', day, 'Q')]).toEqual([null, null])
  // With no list and no "none" mark for the kind, the common list _loChon applies.
  expect(chosenLots({ ...block, _loChonNuoc: [], _loChon: ['L9'] }, 'nuoc', day, 'P')).toEqual(['L9'])
  // null means that no choice holds, hence every lot counts; an empty list lets none through.
  const counts = (lot: string, kind: 'nuoc' | 'tap') => chosenLots(block, kind, day, 'P')?.includes(lot) ?? true
  // The 2 kg of cup latex from "a" come from the chosen lot L1, yet stay out because `tap` has no
  // ticked lot.
  const slips = [slip('a', 5, day, { chen: 2 }), slip('b', 5, day, { idvc_danhmuc_lo: 'L2' })]
  const { nuoc, tap } = production(slips, { ...rules, counts })
  expect([nuoc.map(({ ma }) => ma), tap]).toEqual([['a'], []])
})

test('what the station has corrected since is named, also latex that went to another tapper', () => {
  // Three cases in one pair: a's weight was corrected, b is unchanged and gets no line, and the 7
  // kg of c now stand under d.
  const [filled, now] = [
    [slip('a', 95), slip('b', 20), slip('c', 7)],
    [slip('a', 139.5), slip('b', 20), slip('d', 7)],
  ].map((slips) => production(slips, rules)) as [ReturnType<typeof production>, ReturnType<typeof production>]
  // Tappers of both tables are gone through, the earlier table first, so one who vanished and one
  // who is new each get a line.
  expect(corrections(filled, now)).toEqual([
    'A (mủ nước): 95,0 kg → 139,5 kg',
    'C (mủ nước): 7,0 kg → không có',
    'D (mủ nước): không có → 7,0 kg',
  ])
  expect(corrections(now, now)).toEqual([])
})
