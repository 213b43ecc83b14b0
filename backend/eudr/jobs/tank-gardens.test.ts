import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, doc, setDoc, updateDoc } from '#utils/db'

test('a tank has the garden lots that were weighed for its trucks, whatever a page sends', async () => {
  const day = '2026-12-01'
  const weighed = (lot: string, idbophan: string) => ({
    ngay: day,
    idphongban: 'VA',
    idbophan,
    idvc_phancao: `${lot}_05`,
  })
  const { documents, settled } = await withBackend({
    'cansanluong_doi/VA': { idphongban: 'VA', ten_doi: 'Veloa' },
    'cansanluong_lo/a': { idvc_danhmuc_lo: 'VA12014', chung_chi: 'PEFC' },
    'harvestData/truck': { importDate: day, soXe: '1-10A', donVi: 'Veloa', muNuoc: 4000 },
    'harvestData/late': { importDate: day, soXe: '1-13A', donVi: 'Veloa', muNuoc: 3000 },
    'harvestData/bought': { importDate: day, soXe: 'K1', donVi: 'Veloa', muNuoc: 900, source: 'WEX_PURCHASE' },
    'cansanluong_deliveries/d': { ngay: day, vehicleNo: '10A', idphongban: 'VA', idbophan: 'T1' },
    'cansanluong_deliveries/late': { ngay: day, vehicleNo: '13A', idphongban: 'VA', idbophan: 'T3' },
    'cansanluong_weighings/1': weighed('VA12014', 'T1'),
    'cansanluong_weighings/2': weighed('VA22002', 'T1'),
    'cansanluong_weighings/3': weighed('VA32004', 'T2'),
    'eudrTollTransship/t': {
      tollPartnerId: 'p1',
      plotCodes: ['HT-1'],
      inputShipmentIds: ['s'],
      outputs: [{ weighedKg: 5 }],
    },
    'eudrTollShipments/s': { plotCodes: ['HT-1'], receiptRefs: ['r'] },
    'eudrTollDeliveries/r': { plotCodes: ['HT-1', 'HT-2'] },
    'eudrBlending/oldest': { date: day, plotCodes: ['X'], allocations: [{ deliveryId: 'truck', allocatedKg: 5 }] },
    'eudrBlending/older': { date: day, plotCodes: ['X'], allocations: [{ deliveryId: 'truck', plotCodes: ['X'] }] },
  })
  const truck = { deliveryId: 'truck', doi: 'Veloa', ngay: day, allocatedKg: 900 }
  const gardens = async (id: string) => {
    await settled()
    const { plotCodes, allocations, fills } = documents.get(`eudrBlending/${id}`)!
    return [plotCodes, ...((allocations ?? fills) as { plotCodes: string[] }[]).map((one) => one.plotCodes)]
  }
  const both = ['VA12014', 'VA22002']

  const sent = { date: day, factory: 'A1', coc: 'CS', plotCodes: ['VA12014'], totalWeight: 900 }
  await setDoc(doc(db, 'eudrBlending/new'), { ...sent, allocations: [{ ...truck, plotCodes: ['VA12014'] }] })
  expect(await gardens('new')).toEqual([both, both])
  await updateDoc(doc(db, 'eudrBlending/new'), {
    plotCodes: ['VA12014', 'X'],
    allocations: [{ ...truck, plotCodes: ['VA12014', 'X'] }],
  })
  expect(await gardens('new'), 'as many, but another one').toEqual([both, both])
  const bought = { ...truck, deliveryId: 'bought', plotCodes: both }
  await updateDoc(doc(db, 'eudrBlending/new'), { allocations: [bought] })
  expect(await gardens('new'), 'the gardens of a truck that was taken out again').toEqual([[], []])
  documents.update('eudrBlending/new', { plotCodes: both }) // as it was stored in former days
  await updateDoc(doc(db, 'eudrBlending/new'), { plotCodes: [] })
  expect(await gardens('new')).toEqual([[], []])
  await updateDoc(doc(db, 'eudrBlending/new'), { allocations: [truck] })
  expect(await gardens('new')).toEqual([both, both])
  await setDoc(doc(db, 'eudrBlending/bought'), { ...sent, plotCodes: both, allocations: [bought] })
  expect(await gardens('bought')).toEqual([[], []])
  const marks = ['bought', 'new'].map((id) => !!documents.get(`eudrBlending/${id}`)!.noTrace)
  expect(marks, 'its bales are packed apart').toEqual([true, false])
  await setDoc(doc(db, 'eudrBlending/ngan'), {
    ...sent,
    totalWeight: 0,
    materialType: 'coagulum',
    lastInputDate: day,
    fills: [
      { date: day, subtype: 'chen', vehicleRefs: [truck], plotCodes: ['felled'] },
      { date: day, vehicleRefs: [{ vehicleNo: '9B', doi: 'Veloa', manual: true }], plotCodes: both },
    ],
  })
  expect(await gardens('ngan')).toEqual([both, both, []])
  // Nobody hides a truck, or calls the company's rubber a partner's to certify it.
  for (const hidden of [{ manual: true }, { doi: '' }]) {
    await setDoc(doc(db, 'eudrBlending/hidden'), { ...sent, allocations: [{ ...truck, ...hidden }] })
    expect(await gardens('hidden')).toEqual([both, both])
  }
  const partners = { ...sent, origin: 'toll', tollPartnerId: 'p1', coc: 'PEFC' }
  const certified = setDoc(doc(db, 'eudrBlending/certified'), { ...partners, allocations: [truck] })
  await expect(certified).rejects.toThrow('chở mủ của công ty')
  await setDoc(doc(db, 'eudrBlending/theirs'), {
    ...partners,
    totalWeight: 0,
    materialType: 'coagulum',
    lastInputDate: day,
    fills: [{ date: day, shipmentRefs: ['t#0'], plotCodes: both }],
  })
  expect(await gardens('theirs')).toEqual([
    ['HT-1', 'HT-2'],
    ['HT-1', 'HT-2'],
  ])
  // Its lots would be the company's, too.
  await expect(updateDoc(doc(db, 'eudrBlending/theirs'), { tollPartnerId: '' })).rejects.toThrow('của đối tác khác')
  expect(documents.get('eudrBlending/theirs')!.coc).toBe('PEFC')
  // What it took in before stays as it was found then.
  await updateDoc(doc(db, 'eudrBlending/older'), { plotCodes: ['VA12014'], status: 'done' })
  expect(await gardens('older')).toEqual([['X'], ['X']])
  await updateDoc(doc(db, 'eudrBlending/oldest'), {
    allocations: [{ deliveryId: 'truck', allocatedKg: 4 }],
    totalWeight: 4,
  })
  expect((await gardens('oldest'))[0]).toEqual(['X'])

  const wex = { id: 'truck', ngay: day, soXe: '1-10A' }
  const by = { doi: 'Veloa', suaBoi: 'tester' }
  const late = { ...by, wex: { id: 'late', ngay: day, soXe: '1-13A' }, plotCodes: [] }
  const xe = { 'a`1': { ...by, wex, plotCodes: ['felled'] }, b: { ...by, plotCodes: both }, late }
  await setDoc(doc(db, `latexLyTamNgay/A2_${day}`), { ngay: day, xe })
  await settled()
  expect(documents.get(`latexLyTamNgay/A2_${day}`)?.xe).toMatchObject({
    'a`1': { plotCodes: both },
    b: { plotCodes: [] },
    late: { plotCodes: [] },
  })
  documents.set('cansanluong_weighings/4', weighed('VA42001', 'T3'))
  await updateDoc(doc(db, `latexLyTamNgay/A2_${day}`), { 'xe.late.drc': 30 })
  await settled()
  expect(documents.get(`latexLyTamNgay/A2_${day}`)?.xe).toMatchObject({ late: { plotCodes: ['VA42001'] } })
})

test('the session of a partner’s receipt is corrected after its rubber was stored: compartment and lots name its gardens', async () => {
  const own = { tollPartnerId: 'p' }
  const day = '2026-12-31'
  const wrong = { ...own, plotCodes: ['HT-1'] }
  const right = { plotCodes: ['HT-2'] }
  const { documents, settled } = await withBackend({
    'eudrTollDeliveries/r': wrong,
    'eudrTollShipments/s': { ...wrong, receiptRefs: ['r'] },
    'eudrTollTransship/t': { ...wrong, inputShipmentIds: ['s'], outputs: [{ vehicleNo: '93H', weighedKg: 9 }] },
    'eudrBlending/bin': {
      ...wrong,
      materialType: 'coagulum',
      fills: [
        { date: day, plotCodes: ['HT-1'], shipmentRefs: ['t#0'] },
        { date: '2027-01-02', plotCodes: ['HT-3'], shipmentRefs: ['other#0'] },
      ],
    },
    'eudrFinishedLots/l': {
      ...own,
      totalBales: 9,
      productionDate: day,
      blendingRefs: ['bin'],
      declaredSource: { plotCodes: ['HT-1'] },
    },
  })
  documents.commit(
    ['eudrTollDeliveries/r', 'eudrTollShipments/s', 'eudrTollTransship/t'].map((update) => ({ update, data: right })),
  )
  await settled()
  expect(documents.get('eudrBlending/bin')).toMatchObject({
    plotCodes: ['HT-2', 'HT-3'],
    fills: [{ plotCodes: ['HT-2'] }, { plotCodes: ['HT-3'] }],
  })
  // What it declares too much, people take out.
  expect(documents.get('eudrFinishedLots/l')).toMatchObject({ declaredSource: { plotCodes: ['HT-1', 'HT-2'] } })
})
