/*
 * Fills a backend with records that are wrong in one way each, beside others that look alike but
 * are right, and runs the assistant's scan over them. The findings are then compared as a whole,
 * so a finding too many fails the test just as a lost one does. Each line must also be readable by
 * the rules that the page uses. A second, narrower job then runs on the same data and may change
 * only the hand-overs.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { findingsOf } from '#components/assistant/work-rules'
import { addDays, showShortDay, today } from '#utils/dates'
import type { StoredWork } from './records'

/**
 * Days are counted back from today, so the records stay recent whenever the test runs; a negative
 * number gives a day to come.
 */
const day = (back: number) => addDays(today(), -back)
const [one, two] = [day(1), day(2)]
const dm = showShortDay

test('each scan finds what is wrong, in lines that the page can read', async () => {
  const weighing = { ngay: one, idphongban: 'V', idbophan: 'V1', idnhanvien: 'CN1', nuoc: 100, nuoc_tsc: 30 }
  const slip = { ngay: one, idphongban: 'V', idbophan: 'V1', vehicleNo: '61C-1', nuoc: 300 }
  const panel = { idphongban: 'V', idbophan: 'V1', nhom: 'Phần chính', ngay_hieuluc: '2026-01-01' }
  const sample = { factory: 'A1', grade: 'SVR 10', materialSuffix: 'K', sampleDate: two }
  const lot = { factory: 'A1', product: 'SVR10', materialSuffix: 'K' }
  // 03:00 UTC is 10:00 in Vietnam, so the closing falls on the same day in both.
  const campaign = { factory: 'A4', nganClosed: true, nganClosedAt: `${two}T03:00:00Z`, trolleys: [] }
  // V1 has three weighings of 100 that count and a slip of 300, so it is in order; the deleted
  // fourth would upset that. V2 has 100 + 500 and no slip. CN2 leaves in 30 days, so his expired
  // panel is reported, under V2 where he now works; CN3 has left, so his is not. Sample 1 agrees
  // with its lot although one writes 'SVR 10' and the other 'SVR10', sample 2 differs by a day,
  // and sample 3 finds a lot with another suffix. Compartment n1 took in 1000 and gave 900, a loss
  // of 10 %.
  const backend = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa' },
    'cansanluong_to/V1': { idbophan: 'V1', idphongban: 'V', ten_to: 'Tổ SX 1_Veloa' },
    'cansanluong_to/V2': { idbophan: 'V2', idphongban: 'V', ten_to: 'Tổ SX 2_Veloa' },
    'cansanluong_workers/CN1': { idnhanvien: 'CN1', ten_nhanvien: 'An' },
    'cansanluong_workers/CN2': {
      idnhanvien: 'CN2',
      ten_nhanvien: 'Bê',
      idphongban: 'V',
      idbophan: 'V2', // he moved
      ngay_nghi_viec: day(-30),
    },
    'cansanluong_workers/CN3': { idnhanvien: 'CN3', ten_nhanvien: 'Chi', ngay_nghi_viec: two },
    'cansanluong_weighings/1': weighing,
    'cansanluong_weighings/2': { ...weighing, nuoc_tsc: '3,5' },
    'cansanluong_weighings/3': { ...weighing, nuoc_tsc: null },
    'cansanluong_weighings/4': { ...weighing, nuoc_tsc: 3, deleted: true },
    'cansanluong_weighings/5': { ...weighing, idbophan: 'V2', chen: 500 },
    'cansanluong_deliveries/1': slip,
    'cansanluong_deliveries/2': { ...slip, ngay: two }, // nothing was weighed that day: an older machine's date
    'cansanluong_phancao/1': { ...panel, idvc_phancao: 'VA1_A01' },
    'cansanluong_phancao/2': { ...panel, idvc_phancao: 'VA1_A02', idnhanvien: 'CN1' },
    'cansanluong_phancao/3': { ...panel, idvc_phancao: 'VA1_A03', idnhanvien: 'CN2', ngay_hethieuluc: two },
    'cansanluong_phancao/4': { ...panel, idvc_phancao: 'VA1_A04', idnhanvien: 'CN3', ngay_hethieuluc: two },
    'qualitySamples/1': { ...sample, batchNM: '1' },
    'qualitySamples/2': { ...sample, batchNM: '2' },
    'qualitySamples/3': { ...sample, batchNM: '3' },
    'eudrFinishedLots/1': { ...lot, batchNM: '1', productionDate: two },
    'eudrFinishedLots/2': { ...lot, batchNM: '2', productionDate: one },
    'eudrFinishedLots/3': { ...lot, batchNM: '3', productionDate: two, materialSuffix: 'H' },
    'productionLineRecords/1': { ...campaign, storageCompartment: 'n1', storageBinLabel: 'Ngăn 1 · Lần 2' },
    'eudrBlending/n1': { date: two, materialType: 'coagulum', inputDryKg: 1000 },
    'eudrFinishedLots/4': { factory: 'A4', totalWeight: 900, blendingRefs: ['n1'], productionDate: two },
  })
  await backend.runJob('assistant scan')
  const items = () => backend.documents.list<StoredWork>('hoiAIViec')
  // The ids join the kind of finding and the unit, so a unit has one document per kind with all
  // its lines inside.
  expect(Object.fromEntries(items().map(({ id, data }) => [id, data.chiTiet]))).toEqual({
    'tsc_sai|V': [`${dm(one)} · An · TSC 3,5`],
    'tsc_thieu|V': [`${dm(one)}: 1 lượt, 100 kg`],
    'phan_cao_trong|V': ['VA1_A01 · Tổ SX 1_Veloa'],
    'phan_cao_het_han|V': [`Bê · Tổ SX 2_Veloa · hết hiệu lực ${dm(two)}`],
    'gn_chua_giao|V': [`${dm(one)} · Tổ SX 2_Veloa · cân 600 kg · KHÔNG có phiếu giao nào`],
    'lo_chua_nhap|A1': [`Lô 3K · SVR 10 · ${dm(two)}`],
    'ngay_sx_lech|A1': [`Lô 2K · SVR 10 · QLCL ${dm(two)} ≠ app ${dm(one)}`],
    'ngan_hao_hut|A4': ['Ngăn 1 · Lần 2 · hao hụt 10 %'],
  })
  // The page takes the lines apart again, so a change in their wording must be matched in
  // `findingsOf`.
  for (const { id, data } of items()) expect(findingsOf({ id, so: data.so }, data.chiTiet), id).not.toEqual([])

  // The evening looks at the vehicles only: the missing slip has come, another one is short.
  backend.documents.set('cansanluong_deliveries/3', { ...slip, idbophan: 'V2', nuoc: 100, chen: 300 })
  await backend.runJob('assistant scan of hand-overs')
  // The other seven findings must outlast the narrower job, though it doesn't look for them.
  expect(items()).toHaveLength(8)
  // The new slip covers the 100 of the first kind but only 300 of the 500 of the second, so the
  // same document now holds a line about the difference.
  expect(items().find(({ id }) => id === 'gn_chua_giao|V')!.data.chiTiet).toEqual([
    `${dm(one)} · Tổ SX 2_Veloa · mủ tạp cân 500 kg, giao 300 kg`,
  ])
})
