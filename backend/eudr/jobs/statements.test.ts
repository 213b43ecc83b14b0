import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { trace } from '#backend/eudr/functions/trace'
import { forgetPlots } from '#backend/eudr/trace/plots'
import { type FiledPlot, filedPlots } from '#records/statements'

const ring = (at: number) => [[at, 11], [at + 0.01, 11], [at + 0.01, 11.01], [at, 11]] // prettier-ignore
const map = (at: number) => ({
  data: JSON.stringify({
    features: [
      {
        type: 'Feature',
        properties: { Malo: 'VA-1', Namtrong: 2010, DOI: 'VA' },
        geometry: { type: 'Polygon', coordinates: [ring(at)] },
      },
    ],
  }),
})

test('a filed statement keeps its gardens, for its papers and for buyers, until it is deleted', async () => {
  const { documents, runJob } = await withBackend({
    'app_settings/gardenGeoJson': map(106),
    'eudrFinishedLots/l': { code: '7', totalBales: 1, declaredSource: { plotCodes: ['VA-1'] } },
    'eudrContainers/c': { containerCode: 'C', lotIds: ['l'], diId: 'i', orderId: 'o' },
    'eudrOrders/o': { orderCode: 'HD' },
    'eudrDDS/d': {
      status: 'draft',
      orderId: 'o',
      diId: 'i',
      plotCodes: ['VA-1', 'lost'],
      prodCountry: 'Mars',
      orderCode: 'X',
    },
  })
  const kept = () => documents.list<FiledPlot>(filedPlots('d')).map(({ data }) => data)
  const shown = (code: string) => JSON.stringify(trace(documents, { code, lot: '', pkg: '', own: true }).plots)
  expect(kept()).toEqual([])
  documents.update('eudrDDS/d', { status: 'submitted' })
  expect(kept()).toMatchObject([{ named: 'VA-1', year: 2010 }])
  // Whatever it said, or left out.
  const facts = {
    riskLevel: 'high',
    missingPlots: ['lost'],
    prodCountry: '', // nobody has entered it yet
    checklist: { country: false },
    orderCode: 'HD',
    origin: 'company',
  }
  expect(documents.get('eudrDDS/d')).toMatchObject(facts)
  // Refused, packed anew and filed again, it speaks of what is there now.
  documents.update('eudrDDS/d', { status: 'rejected' })
  documents.delete('eudrContainers/c')
  documents.set('eudrContainers/c2', { containerCode: 'C', lotIds: ['l'], diId: 'i', orderId: 'o' })
  documents.set('app_settings/eudrSettings', { country: 'Việt Nam' })
  documents.update('eudrDDS/d', { status: 'submitted' })
  expect(documents.get('eudrDDS/d')).toMatchObject({ containerIds: ['c2'], prodCountry: 'Việt Nam' })
  documents.set('app_settings/gardenGeoJson', map(107))
  documents.update('eudrDDS/d', { status: 'approved' })
  // Bales bear the lot's code.
  for (const code of ['C', 'HD', '7']) expect(shown(code)).toContain('[106,11]')

  documents.delete(`${filedPlots('d')}/0`) // as if it had been filed before there were copies
  await runJob('filedPlots')
  expect(kept()).toHaveLength(1)
  documents.delete('eudrDDS/d')
  expect(kept()).toEqual([])
})

test('goods that leave without a statement stay for buyers what they were: gardens, trucks and names', async () => {
  const day = { ngay: '2026-08-01', idphongban: 'VA', idbophan: 'P' }
  const intake = { date: day.ngay, plotCodes: ['VA-1'], shipmentRefs: ['s'] }
  const { documents, runJob, settled } = await withBackend({
    'app_settings/gardenGeoJson': map(106),
    'cansanluong_doi/VA': { idphongban: 'VA', ten_doi: 'Đội A' },
    'cansanluong_to/P': { idbophan: 'P', ten_to: 'Điểm 1' },
    'cansanluong_deliveries/h': { ...day, vehicleNo: '10A' },
    'cansanluong_weighings/w1': { ...day, nuoc: 70, dong: 5 },
    'cansanluong_weighings/w2': { ...day, nuoc: '30' },
    'harvestData/t': { importDate: day.ngay, soXe: '1-10A', donVi: 'Đội A', muNuoc: 100 },
    'eudrBlending/b': { date: day.ngay, allocations: [{ ngay: day.ngay, soXe: '1-10A', doi: 'VA', deliveryId: 't' }] },
    'eudrTollShipments/s': { receiptRefs: ['r'] },
    'eudrTollDeliveries/r': { receptionPointName: 'Điểm X', freshKg: 5 },
    'eudrBlending/n': { materialType: 'coagulum', date: day.ngay, fills: [intake], plotCodes: ['VA-1'] },
    'eudrFinishedLots/l': {
      code: '7',
      totalBales: 1,
      blendingRefs: ['b', 'n'],
      declaredSource: { plotCodes: ['VA-1'] },
    },
    'eudrContainers/c': { containerCode: 'C', lotIds: ['l'], orderId: 'o', status: 'packing' },
    'eudrOrders/o': { orderCode: 'HD' },
  })
  const read = () => ['C', 'HD', '7'].map((code) => trace(documents, { code, lot: '', pkg: '', own: false }))
  documents.update('eudrContainers/c', { status: 'shipped' })
  await settled()
  const before = read()
  expect(before[0]).toMatchObject({
    plots: [{ geometry: { coordinates: [ring(106)] } }],
    trips: [{ team: 'Đội A', points: ['Điểm 1'], weighings: 2, kg: 100 }],
    points: [{ name: 'Điểm X', receipts: [{ freshKg: 5 }] }],
  })
  documents.set('app_settings/gardenGeoJson', map(107))
  documents.delete('cansanluong_weighings/w1')
  documents.update('cansanluong_deliveries/h', { deleted: true })
  documents.update('cansanluong_doi/VA', { ten_doi: 'Đội B' })
  documents.update('eudrTollDeliveries/r', { freshKg: 50 })
  const forgotten = { date: '2026-07-31', plotCodes: ['VA-2'] }
  documents.update('eudrBlending/n', { fills: [intake, forgotten], plotCodes: ['VA-1', 'VA-2'] })
  await runJob('departures')
  forgetPlots()
  expect(read()).toEqual(before)

  // Declared before it leaves, and the statement is withdrawn.
  documents.update('eudrContainers/c', { status: 'packing', diId: 'i' })
  documents.set('eudrDDS/d', { status: 'submitted', orderId: 'o', diId: 'i', plotCodes: ['VA-1'] })
  documents.update('eudrContainers/c', { status: 'shipped' })
  await settled()
  documents.set('app_settings/gardenGeoJson', map(108))
  documents.delete('eudrDDS/d')
  forgetPlots()
  expect(read()[0]).toMatchObject({ plots: [{ geometry: { coordinates: [ring(107)] } }] })

  // Not gone after all: packed anew, it is what it is then.
  documents.update('eudrContainers/c', { status: 'packing' })
  expect(read()[0]).toMatchObject({ plots: [{ geometry: { coordinates: [ring(108)] } }] })
})

test('buyers read as many deliveries from the garden after the goods have left, also of a truck that came twice', async () => {
  const day = { ngay: '2026-08-01', idphongban: 'VA', idbophan: 'P', vehicleNo: '10A' }
  const lot = { totalBales: 1, receptionDate: day.ngay, declaredSource: { plotCodes: ['VA-1'] } }
  const { documents, settled } = await withBackend({
    'app_settings/gardenGeoJson': map(106),
    'cansanluong_lo/VA-1': { idvc_danhmuc_lo: 'VA-1', idphongban: 'VA', ten_lo: 'VA-1', namTrong: 2010 },
    'cansanluong_doi/VA': { idphongban: 'VA', ten_doi: 'Đội A' },
    'cansanluong_deliveries/h1': { ...day, tripNo: 1 },
    'cansanluong_deliveries/h2': { ...day, tripNo: 2 },
    'eudrFinishedLots/l': { ...lot, code: '7' },
    'eudrContainers/c': { containerCode: 'C', lotIds: ['l'], orderId: 'o', status: 'packing' },
    'eudrContainers/d': { containerCode: 'D', lotIds: ['l'], orderId: 'o', status: 'packing' },
    'eudrOrders/o': { orderCode: 'HD' },
  })
  const read = () =>
    ['C', 'HD'].map((code) => trace(documents, { code, lot: '', pkg: '', own: false })?.trips?.map(({ xe }) => xe))
  expect(read()).toEqual([['10A', '10A'], ['10A', '10A']]) // prettier-ignore
  for (const id of ['c', 'd']) documents.update(`eudrContainers/${id}`, { status: 'shipped' })
  await settled()
  expect(read()).toEqual([['10A', '10A'], ['10A', '10A']]) // prettier-ignore
})
