/*
 * Checks the lot list from stored table to screen: closing the year's table, adding later days,
 * searching by lot or worker, and judging lots against their garden group. The first two tests
 * feed the output of `baseTable` into `withDays`, which joins rows by lot key. The other two start
 * from lots made by the `lot` helper.
 */
import { expect, test } from 'vitest'
import type { Panel } from '#records/panels'
import { collectedPerTree, judgeByGroup } from './collection'
import { baseTable, findLots, laterDays, withDays, type ShownLot } from './lot-table'

const lot = (code: string, qk: number, more: Partial<ShownLot> = {}): ShownLot => ({
  code,
  ten_lo: code.slice(2),
  dienTich: 2,
  idphongban: 'J',
  idbophan: 'J.1',
  qk,
  byLoai: { nuoc: qk, chen: 0, dong: 0, day: 0 },
  n: 1,
  nangsuat: qk / 2,
  ...more,
})

test('the table closes before the day of its computation, and each later day comes on top once', () => {
  const rows = [
    { id: 'JV1', data: { code: 'JV1', year: 2026, qk: 10, n: 3, dienTich: 4 } },
    { id: 'JV2', data: { qk: 5 } },
    { id: 'JV3', data: { year: 2025, qk: 7 } },
  ]
  const state = { asOf: '2026-10-10', computedAt: new Date('2026-10-09T19:15:00Z') } // 02:15 on the 10th
  // JV3 drops out for its year, while JV2 has none and stays. JV2 also takes its area from the
  // index: 5 kg on 5 ha gives 1.
  const { lots, base } = baseTable(rows, state, { JV2: { dienTich: 5, idbophan: 'J.2' } }, 2026)
  expect(lots).toMatchObject([
    { code: 'JV1', qk: 10, nangsuat: 2.5 },
    { code: 'JV2', idbophan: 'J.2', nangsuat: 1 },
  ])
  // `asOf` names the 10th, but the run took place during that day, so the 9th is the last whole
  // one.
  expect(base).toMatchObject({ ngayChot: '2026-10-09', chayLuc: '10/10/2026 02:15' })
  expect(laterDays(base, '2026-10-10')).toEqual({ from: '2026-10-10', to: '2026-10-10' })
  expect(laterDays(base, '2026-10-09')).toBeUndefined()
  expect(laterDays({ ...base, ngayChot: '' }, '2026-10-10')).toBeUndefined()

  const later = [lot('JV1', 6, { n: 2 }), lot('JV9', 8)]
  const all = withDays(lots, later)
  // The table's area wins over that of the later row: JV1 has 10 + 6 = 16 kg on 4 ha, not 2, hence
  // 4.
  expect(all.map(({ code, qk, n, nangsuat }) => [code, qk, n, nangsuat])).toEqual([
    ['JV1', 16, 5, 4],
    ['JV2', 5, 0, 1],
    ['JV9', 8, 1, 4],
  ])
  // A second call gives the same sums only if the first left its inputs unchanged.
  expect(withDays(lots, later)).toEqual(all)
})

test('a lot whose code was corrected since the table was computed stands there once, under its own code', () => {
  const rows = [{ id: 'JV1', data: { code: 'JV1', qk: 10 } }]
  const { lots } = baseTable(rows, {}, { JV5: { maCu: ['JV1'], idbophan: 'J.2' } }, 2026)
  // `maCu` turns the stored JV1 into JV5 before the days are added; otherwise the 10 and 6 kg
  // would stand in two rows.
  expect(withDays(lots, [lot('JV5', 6)])).toMatchObject([{ code: 'JV5', qk: 16, idbophan: 'J.2' }])
})

test('a search finds lots by code and name, and by whoever had a panel there in those days', () => {
  const lots = [lot('JV1.22010', 1), lot('JV2.22011', 2), lot('KV1.22010', 3, { idphongban: 'K', idbophan: 'K.1' })]
  const panel = (lot: string, idnhanvien: string, ten_congnhan: string, from: string, to?: string): Panel => ({
    idvc_phancao: `${lot}_A1`,
    idvc_danhmuc_lo: lot,
    idphongban: `${lot[0]}`,
    idbophan: `${lot[0]}.1`,
    idnhanvien,
    ten_congnhan,
    ngay_hieuluc: from,
    ngay_hethieuluc: to,
  })
  const periods = [
    panel('JV1.22010', 'CN1', 'Điểu Thị Hà', '2026-01-01', '2026-03-31'),
    panel('JV2.22011', 'CN1', 'Điểu Thị Hà', '2026-04-01'),
    panel('KV1.22010', 'CN2', 'Lê Hạ', '2026-01-01'),
    panel('KV9.22010', 'CN3', 'Trần Bé', '2026-01-01'),
  ]
  const find = (text: string, more = {}) => {
    const days = { from: '2026-05-01', to: '2026-05-31' }
    const found = findLots(lots, { text, team: '', point: '', ...days, ...more }, periods, () => '')
    return [found.lots.map(({ code, _cn }) => (_cn ? `${code} ${_cn}` : code)), found.workers.length, found.workerLots]
  }
  expect(find('jv-1_2-2010')).toEqual([['JV1.22010'], 0, 0])
  expect(find('2010')).toEqual([['JV1.22010', 'KV1.22010'], 0, 0])
  // A worker's id must match whole. The panel on JV1 ended in March, before the days searched, so
  // only JV2 is found.
  expect(find('cn1')).toEqual([['JV2.22011 Điểu Thị Hà'], 1, 1])
  // A panel still counts on its last day, so starting at 31 March brings JV1 back.
  expect(find('thi ha', { from: '2026-03-31' })[0]).toHaveLength(2)
  expect(find('hạ')).toEqual([['JV2.22011 Điểu Thị Hà', 'KV1.22010 Lê Hạ'], 2, 2])
  expect(find('ha', { team: 'K' })).toEqual([['KV1.22010 Lê Hạ'], 1, 1])
  // The worker has a panel, but its lot KV9 is not in the list: one worker, no lots.
  expect(find('bé')).toEqual([[], 1, 0])
})

test('a lot is judged by its trees beside its group, once it was weighed often enough', () => {
  const catalog = Array.from({ length: 8 }, (_, i) => ({
    idvc_danhmuc_lo: `JV${i}`,
    loaiVuon: i === 7 ? 'TL' : 'kd',
    nhomVuon: i < 5 ? 'I' : '',
    slcc: 100,
  }))
  const panels = catalog.map(({ idvc_danhmuc_lo }) => ({ idvc_phancao: `${idvc_danhmuc_lo}_A1`, idvc_danhmuc_lo }))
  const yields = [100, 100, 100, 80, 60, 50, 900, 100]
  const lots = yields.map((qk, i) => lot(`JV${i}`, qk, { n: i === 6 ? 1 : 8 }))
  const found = judgeByGroup(collectedPerTree(lots, catalog, panels))
  expect(found.map(({ code, nhom, chuan, band }) => [code, nhom, chuan, band])).toEqual([
    ['JV5', '?', 0.9, 'red'], // alone in its group: the standard of all
    ['JV4', 'I', 1, 'red'],
    ['JV3', 'I', 1, 'yellow'],
    ...['JV0', 'JV1', 'JV2'].map((code) => [code, 'I', 1, 'green']),
  ])
})
