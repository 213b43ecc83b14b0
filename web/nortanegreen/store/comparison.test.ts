/*
 * Checks the comparison of two small hand-made runs: the differences per product and per group,
 * their order, the headline figures, and the error when one run is missing.
 */
import { expect, test } from 'vitest'
import { type ComparedRun, soSanhKetQua } from './comparison'

/**
 * The headline figures follow from the id: run 1 has a `cfp_binh_quan` of 1 and period 10, run 2
 * has 2 and period 20.
 */
const run = (id: number, products: Record<string, number>, groups: Record<string, number>): ComparedRun => ({
  id,
  du_an_id: id * 10,
  phien_ban_engine: '1',
  ket_luan_qa: null,
  so_dong_nguon: 1,
  ghi_chu: null,
  tinh_luc: '2025-01-01 00:00:00',
  cfp_binh_quan: id,
  tong_phat_thai: id * 100,
  tong_san_luong: 100,
  ket_qua: {
    san_pham: Object.entries(products).map(([ma, cfp]) => ({ ma, cfp, san_luong_kg: 1, tong_phat_thai: cfp })),
    diem_nong: { theo_nhom: Object.entries(groups).map(([ten, phat_thai]) => ({ ten, phat_thai })) },
  },
})

test('products and groups of one run only, and a footprint of 0', () => {
  const a = run(1, { A: 2, Z: 0, OLD: 5 }, { Điện: 10, Phân: 4, Cũ: 3 })
  const b = run(2, { NEW: 7, A: 3, Z: 1 }, { Mới: 2, Phân: 4, Điện: 30 })
  const { san_pham, nhom, tong_hop, a: head } = soSanhKetQua(a, b, (id) => ({ id, ma: `K${id}`, ten: '' }))
  // A goes from 2 to 3, so its share is 1 / 2 = 0.5; Z starts at 0 and has a difference but no
  // share.
  expect(san_pham.map(({ ma, lech, lech_pct, chi_co_o }) => [ma, lech, lech_pct, chi_co_o])).toEqual([
    ['A', 1, 0.5, null],
    ['Z', 1, null, null],
    ['OLD', null, null, 'A'],
    ['NEW', null, null, 'B'],
  ])
  // The largest change comes first whatever its sign: 20, 3, 2, 0.
  expect(nhom.map(({ ten, lech, lech_pct }) => [ten, lech, lech_pct])).toEqual([
    ['Điện', 20, 2],
    ['Cũ', -3, -1],
    ['Mới', 2, null],
    ['Phân', 0, 0],
  ])
  expect(tong_hop).toMatchObject({ cfp_a: 1, cfp_b: 2, lech: 1, lech_pct: 1 })
  expect(head.du_an?.ma).toBe('K10')
  expect(() => soSanhKetQua(a, null)).toThrow('Không tìm thấy lần tính cần so sánh')
})
