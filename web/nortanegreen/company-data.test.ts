/*
 * Checks the sample data and the calculation engine against each other. The data is built once and
 * shared by both tests, which only read it. The first pins its size; the second runs the engine
 * and then repeats the allocation in plain loops, without engine code, so that a mistake in either
 * shows up as a difference.
 */
import { expect, it } from 'vitest'
import { companyData, companyDocuments } from './company-data'
import { engineInput } from './engine-input'
import { chayToanBo } from './engine/run'

const data = companyData()

it('the sample period has the size that the start card names', () => {
  const sites = (kind: string) => data.dia_diem.filter((site) => site.loai === kind).length
  expect([data.san_pham.length, sites('NONG_TRUONG'), sites('NHA_MAY')]).toEqual([7, 6, 3])
  // 371 lines are 6 farms × 22 rows, 3 factories × 30, 3 shared contracts, 5 block products × 20
  // and 2 latex products × 23.
  expect([data.he_so_tat_ca.length, data.dong_lci.length]).toEqual([89, 371])
  expect(new Set(data.he_so_tat_ca.map((factor) => factor.ma)).size).toBe(89)
  expect(Object.keys(companyDocuments())).toContain('cfpDuAn/2025/dong_lci/371')
})

it('its footprint equals one computed by hand, in well under a second', () => {
  const result = chayToanBo(engineInput(data), { bat_dinh: { nguong: 0.05, mac_dinh_pct: 20 } })
  expect(result.vet_kiem_toan).toHaveLength(1292)
  expect(result.meta.thoi_gian_tinh_ms).toBeLessThan(500)

  // Some factors have no value. Their lines are waiting for one or are THAM_CHIEU, so the loop
  // skips them before multiplying.
  const value = new Map(data.he_so_tat_ca.map((factor) => [factor.ma, factor.gia_tri]))
  const site = new Map(data.dia_diem.map((place) => [place.id, place.ten]))
  const emission = new Map(data.san_pham.map((product) => [product.id, 0]))
  for (const line of data.dong_lci) {
    // Formic acid is booked by product as well; the sites' totals don't count.
    if (line.trang_thai !== 'OK' || line.loai_dong !== 'PHAT_THAI') continue
    if (line.ef_code === 'EF-CHEM-FORMIC' && !line.san_pham_id) continue
    // A line goes to its own product, to all products, or to those at the receiving sites; flat()
    // lets one name and a list be treated alike.
    const takers = data.san_pham.filter(({ id, dia_diem_id }) => {
      if (line.san_pham_id) return id === line.san_pham_id
      if (line.quy_tac_phan_bo === 'KHOI_LUONG') return true
      return [line.dia_diem_nhan_phan_bo ?? site.get(line.dia_diem_id!)!].flat().includes(site.get(dia_diem_id!)!)
    })
    const mass = takers.reduce((sum, product) => sum + product.san_luong!, 0)
    for (const { id, san_luong } of takers)
      emission.set(id, emission.get(id)! + (line.so_luong! * value.get(line.ef_code!)! * san_luong!) / mass)
  }
  // Compared as a ratio, so the tolerance doesn't depend on the size of the total.
  const total = [...emission.values()].reduce((sum, part) => sum + part, 0)
  expect(result.tong_hop.tong_phat_thai / total).toBeCloseTo(1, 12)
  for (const [at, { id, san_luong }] of data.san_pham.entries())
    expect(result.san_pham[at]!.cfp).toBeCloseTo(emission.get(id)! / (san_luong! * 1000), 12)
})
