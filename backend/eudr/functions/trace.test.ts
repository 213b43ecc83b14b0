import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { trace } from './trace'

const square = (at: number) => [
  [
    [at, 11],
    [at + 0.01, 11],
    [at + 0.01, 11.01],
    [at, 11],
  ],
]
const map = {
  features: ['VA-1', 'VA-2'].map((Malo, at) => ({
    type: 'Feature',
    properties: { Malo, Namtrong: 2010, DOI: 'VA' },
    geometry: { type: 'Polygon', coordinates: square(106 + at) },
  })),
}
const lot = (code: string, plot: string, more: object = {}) => ({
  code,
  factory: 'A1',
  product: 'SVR3L',
  totalBales: 144,
  balesPerPackage: 36,
  packagesPerLot: 4,
  baleWeight: 35,
  declaredSource: { plotCodes: [plot] },
  ...more,
})
const stored = {
  'app_settings/gardenGeoJson': { data: JSON.stringify(map) },
  'eudrFinishedLots/a': lot('7K', 'VA-1', { blendingRefs: ['h'] }),
  'eudrFinishedLots/b': lot('8', 'VA-2'),
  'eudrFinishedLots/c': lot('8', 'VA-2', { factory: 'A3' }),
  'eudrFinishedLots/gone': lot('7K', 'VA-1', { deletedAt: new Date() }),
  'eudrBlending/h': {
    date: '2026-08-01',
    code: 'H1',
    allocations: [{ ngay: '2026-08-01', soXe: '51c-123', doi: 'VA' }],
  },
  'eudrContainers/open': {
    containerCode: 'C-1',
    lotEntries: [{ lotId: 'a', bales: 20, weight: 700 }],
    lotIds: ['a'],
    orderId: 'o',
  },
  'eudrOrders/o': { orderCode: 'HD 1', buyerName: 'X', documents: [{ type: 'Hóa đơn', url: 'https://x.vn' }] },
}
const hidden = { containerCode: 'C-2', lotIds: ['a'], publicTraceGeo: false }
const ask = (code: string, more: object = {}) => ({ code, lot: '', pkg: '', own: false, ...more })

test('strangers get no plot that any container of the lot withholds, by whatever code they ask', async () => {
  const { documents } = await withBackend(stored)
  const open = trace(documents, ask('c-1'))
  expect(open).toMatchObject({ kind: 'found', order: { orderCode: 'HD 1' }, documents: [] })
  expect(open.plots).toMatchObject([{ code: 'VA-1', geometry: { type: 'Polygon' } }])
  expect(open.tanks).toMatchObject([{ kind: 'tank', code: 'H1', vehicles: [{ xe: '51c-123' }] }])

  documents.set('eudrContainers/hidden', hidden)
  for (const asked of [ask('C-1'), ask('C-2'), ask('HD 1'), ask('7K'), ask('', { lot: 'a', pkg: 'B' }), ask('VA-1')]) {
    expect(JSON.stringify(trace(documents, asked))).not.toContain('coordinates')
    expect(JSON.stringify(trace(documents, { ...asked, own: true }))).toContain('coordinates')
  }
  expect(trace(documents, ask('VA-2'))).toMatchObject({ kind: 'found', plots: [{ code: 'VA-2' }] })

  // The company's lot beside a partner's
  const toll = { tollPartnerId: 'p' }
  documents.set('eudrFinishedLots/his', lot('9HT', 'HT-1', toll))
  documents.set('eudrContainers/mixed', { containerCode: 'C-3', lotIds: ['his', 'b'], publicTraceGeo: false, ...toll })
  expect(trace(documents, ask('C-3')).plots).toBeUndefined()
})

test('a lot number that several lots carry is a question; an id with a package is an answer', async () => {
  const { documents } = await withBackend(stored)
  expect(trace(documents, ask('8'))).toMatchObject({ kind: 'choose', choices: [{ id: 'b' }, { id: 'c' }] })
  expect(trace(documents, ask('', { lot: 'c', pkg: 'D' }))).toMatchObject({
    code: '8',
    lot: { package: 'D', factory: 'A3' },
  })
  expect(trace(documents, ask('nothing')).kind).toBe('none')
  expect(trace(documents, ask('', { lot: 'gone' })).kind).toBe('none')

  // What was found once is not what stands there for good.
  documents.delete('eudrFinishedLots/b')
  expect(trace(documents, ask('8'))).toMatchObject({ kind: 'found', lot: { id: 'c' } })
  documents.commit([
    { update: 'eudrFinishedLots/c', data: { deletedAt: new Date() } },
    { set: 'eudrFinishedLots/new', data: lot(' nothing', 'VA-2') },
  ])
  expect(trace(documents, ask('8')).kind).toBe('none')
  expect(trace(documents, ask('NOTHING'))).toMatchObject({ kind: 'found', lot: { id: 'new' } })
})

test('the company’s people see the statement that holds, and what is attached to the records of the chain', async () => {
  const { documents } = await withBackend({
    ...stored,
    'eudrOrders/o': { orderCode: 'HD 1', ddsId: 'old', documents: [{ type: 'Hóa đơn', url: 'https://x.vn' }] },
    'eudrDDS/old': { code: 'DDS-1', orderId: 'o', deletedAt: new Date() },
    'eudrDDS/new': { code: 'DDS-2', orderId: 'o' },
    'eudrDocuments/d': { refType: 'dds', refId: 'new', name: 'Xác nhận', url: 'https://y.vn' },
    'eudrDocuments/e': { refType: 'dds', refId: 'old', name: 'Cũ', url: 'https://z.vn' },
  })
  const { statement, documents: listed } = trace(documents, ask('C-1', { own: true }))
  expect(statement?.code).toBe('DDS-2')
  expect(listed.map(({ name }) => name)).toEqual(['Hóa đơn', 'Xác nhận'])
  expect(trace(documents, ask('C-1')).documents).toEqual([])
})

test('a container shows the statement of its own delivery, or that of the whole contract', async () => {
  const { documents } = await withBackend({
    ...stored,
    'eudrContainers/open': { containerCode: 'C-1', orderId: 'o', diId: 'd1' },
    'eudrContainers/later': { containerCode: 'C-2', orderId: 'o', diId: 'd2' },
    'eudrDDS/1': { code: 'DDS-1', orderId: 'o', diId: 'd1' },
  })
  const shown = () => ['C-1', 'C-2'].map((code) => trace(documents, ask(code)).statement?.code)
  expect(shown()).toEqual(['DDS-1', undefined])
  documents.set('eudrDDS/0', { code: 'DDS-0', orderId: 'o' })
  expect(shown()).toEqual(['DDS-1', 'DDS-0'])

  // Strangers read what was filed, and of these containers alone.
  documents.update('eudrDDS/1', { euReferenceNumber: '25FR' })
  const read = (code: string, own = false) => trace(documents, ask(code, { own })).statement
  expect([read('C-1')?.euReferenceNumber, read('C-1', true)?.euReferenceNumber]).toEqual(['', '25FR'])
  documents.update('eudrDDS/1', { status: 'submitted', containerIds: ['open'] })
  documents.delete('eudrDDS/0')
  documents.set('eudrContainers/hung', { containerCode: 'C-4', orderId: 'o' })
  expect([read('C-1'), read('C-4')]).toMatchObject([{ euReferenceNumber: '25FR' }, undefined])
})

test('a contract shows the statement of each of its deliveries, and which container it is about', async () => {
  const { documents } = await withBackend({
    ...stored,
    'eudrContainers/open': { containerCode: 'C-1', orderId: 'o', diId: 'd1' },
    'eudrContainers/later': { containerCode: 'C-2', orderId: 'o', diId: 'd2' },
    'eudrContainers/last': { containerCode: 'C-3', orderId: 'o', diId: 'd3' },
    'eudrDDS/1': { code: 'DDS-1', orderId: 'o', diId: 'd1', status: 'submitted', containerIds: ['open'] },
    'eudrDDS/2': { code: 'DDS-2', orderId: 'o', diId: 'd2', status: 'submitted', containerIds: ['later'] },
  })
  documents.update('eudrOrders/o', { ddsId: '2' })
  const { statement, further, containers } = trace(documents, ask('HD 1'))
  expect([statement?.code, further?.map(({ code }) => code)]).toEqual(['DDS-2', ['DDS-1']])
  const about = Object.fromEntries(containers.map((one) => [one.containerCode, one.statement]))
  expect(about).toEqual({ 'C-1': 'DDS-1', 'C-2': 'DDS-2', 'C-3': '' })
  for (const [id, date] of Object.entries({ last: '2026-03-02', later: '2026-03-09', open: '2026-03-10' }))
    documents.update(`eudrContainers/${id}`, { date })
  const inOrder = trace(documents, ask('HD 1')).containers.map(({ containerCode }) => containerCode)
  expect(inOrder, 'as they were packed').toEqual(['C-3', 'C-2', 'C-1'])
})

test('a lot shows its own published result: its number returns each year, in other factories, grades and sources', async () => {
  const made = { batchNM: '7', materialSource: 'k', productionDate: '2026-08-02' }
  const result = (certNumber: string, more: object = {}) => ({
    ...made,
    factory: 'NMVALT', // the site of A1
    grade: 'SVR 3L',
    indicators: [],
    finalPdfUrl: 'https://x.vn/final.pdf',
    certNumber,
    ...more,
  })
  const { documents } = await withBackend({
    ...stored,
    'eudrFinishedLots/a': lot('7K', 'VA-1', { ...made, grade: 'SVR 5' }), // typed beside its product
    'qualityLotResults/a': result('own'),
    'qualityLotResults/b': result('year', { productionDate: '2025-08-02' }),
    'qualityLotResults/c': result('factory', { factory: 'A3' }),
    'qualityLotResults/d': result('grade', { grade: 'SVR 5' }),
    'qualityLotResults/e': result('source', { materialSource: '' }),
  })
  for (const asked of [ask('7K'), ask('C-1')]) {
    const { results } = trace(documents, asked)
    expect(results.map(({ certNumber }) => certNumber)).toEqual(['own'])
    expect(JSON.stringify(results)).not.toContain('final.pdf') // it names the lots of others
  }
  // Filled up in January, a lot keeps the number of the old year, and its results.
  documents.set('eudrFinishedLots/old', lot('7K', 'VA-1', { ...made, productionDate: '2026-01-03', year: 2025 }))
  expect(trace(documents, ask('', { lot: 'old' })).results).toMatchObject([{ certNumber: 'year' }])
  // Another lot got this grade since, and so the same name.
  documents.set('eudrFinishedLots/b', lot('7K', 'VA-1', { ...made, productionDate: '2026-09-09' }))
  const resultsOf = (id: string) => trace(documents, ask('', { lot: id })).results.length
  expect([resultsOf('a'), resultsOf('b')]).toEqual([1, 0])
  // Whoever gets a tested lot's number later gets none of its results; it keeps them under its new one.
  documents.update('qualityLotResults/a', { lotId: 'a' })
  documents.update('eudrFinishedLots/a', { batchNM: '8', code: '8K' })
  expect([resultsOf('a'), resultsOf('b')]).toEqual([1, 0])
  // Nor does another grade, which the factory may give it, hide that it failed: also of older results, which name no lot.
  documents.update('eudrFinishedLots/a', { product: 'SVRL' })
  documents.update('qualityLotResults/d', { productionDate: '2026-09-09', grade: 'SVR 3L' })
  documents.update('eudrFinishedLots/b', { product: 'SVRL' })
  expect([resultsOf('a'), resultsOf('b')]).toEqual([1, 1])
  const [{ grade, labelled } = {}] = trace(documents, ask('', { lot: 'a' })).results
  expect([grade, labelled]).toEqual(['SVR 3L', 'SVRL'])
  // Two makers may have given bought lots one number: which of them failed nobody knows, and neither is sold as good.
  for (const [id, productionDate] of [['c', '2026-05-05'] as const, ['d', '2026-06-06'] as const])
    documents.set(
      `eudrFinishedLots/${id}`,
      lot('7K', 'VA-1', { ...made, product: 'SVR20', origin: 'external', productionDate }),
    )
  documents.update('qualityLotResults/e', { grade: 'SVR 20', materialSource: made.materialSource, status: 'A' })
  expect([resultsOf('c'), resultsOf('d')]).toEqual([0, 0])
  documents.update('qualityLotResults/e', { status: 'RH' })
  expect([resultsOf('c'), resultsOf('d')]).toEqual([1, 1])
})

test('what a partner says of the company’s things does not count', async () => {
  const forged = { tollPartnerId: 'p1' }
  const { documents } = await withBackend({
    ...stored,
    'eudrContainers/0': { ...hidden, ...forged, containerCode: 'C-1', billNo: 'forged' },
    'eudrOrders/0': { orderCode: 'HD 1', buyerName: 'forged', ...forged },
    'eudrDDS/0': { orderId: 'o', status: 'approved', euReferenceNumber: 'forged', ...forged },
    'eudrPlotOverrides/VA1': { team: 'forged', ...forged },
    'eudrPlotOverrides/VA-1': { team: 'forged', ...forged },
    'cansanluong_lo/VA9': { idvc_danhmuc_lo: 'VA9' }, // nobody has drawn it yet
    'eudrFinishedLots/9': lot('9Z', 'VA9'),
    'eudrTollPartners/p1': { name: 'forged' },
    'app_settings/eudrTollGeo_p1': {
      geojson: JSON.stringify([{ type: 'Feature', properties: { MALO: 'VA9' }, geometry: { type: 'Polygon', coordinates: square(50) } }]), // prettier-ignore
    },
  })
  expect(trace(documents, ask('9Z')).plots).toMatchObject([{ code: 'VA9', unknown: true }])
  for (const code of ['C-1', 'HD 1', '7K']) {
    const answer = trace(documents, ask(code))
    expect(answer.plots).toMatchObject([{ code: 'VA-1' }])
    expect(JSON.stringify(answer)).not.toContain('forged')
  }
})

test('a partner’s lot takes neither the company’s name nor its results', async () => {
  const made = { batchNM: '7', productionDate: '2026-08-02', tollPartnerId: 'p1' }
  const result = { factory: 'A1', grade: 'SVR 3L', batchNM: '7', productionDate: '2026-08-02', indicators: [] }
  const { documents } = await withBackend({
    ...stored,
    'materialSourceSettings/default': { sources: [{ id: 'k' }, { id: 'p', partnerId: 'p1' }] },
    'eudrTollPartners/p1': { name: 'Một' },
    'eudrFinishedLots/x': lot('7X', 'VA-1', { ...made, materialSource: 'k' }),
    'eudrFinishedLots/y': lot('7Y', 'VA-1', { ...made, materialSource: 'p' }),
    'eudrContainers/x': { containerCode: 'C-X', lotIds: ['x'], tollPartnerId: 'p1' },
    'qualityLotResults/k': { ...result, materialSource: 'k', certNumber: 'company' },
    'qualityLotResults/p': { ...result, materialSource: 'p', certNumber: 'partner' },
  })
  const certificates = (code: string) => trace(documents, ask(code)).results.map(({ certNumber }) => certNumber)
  expect([certificates('7X'), certificates('7Y')]).toEqual([[], ['partner']])
  expect(trace(documents, ask('C-X')).containers).toMatchObject([{ partner: 'Một' }])
})

test('a partner’s lot shows neither what the company weighed nor plots that the company keeps to itself', async () => {
  const partner = { tollPartnerId: 'p1' }
  const truck = { ngay: '2026-08-01', soXe: '1-10A', deliveryId: 'w' }
  const weighed = { ngay: '2026-08-01', idphongban: 'VA', idbophan: 'T1' }
  const { documents } = await withBackend({
    ...stored,
    'eudrContainers/hidden': { ...hidden, lotIds: ['a'] },
    'cansanluong_doi/VA': { idphongban: 'VA', ten_doi: 'Đội Veloa' },
    'cansanluong_to/T1': { idbophan: 'T1', ten_to: 'Tổ 1' },
    'cansanluong_to/T2': { idbophan: 'T2', ten_to: 'Tổ 2' },
    'harvestData/w': { importDate: '2026-08-01', soXe: '1-10A', donVi: 'Veloa' },
    'cansanluong_deliveries/d': { ...weighed, vehicleNo: '10A', tripNo: 1 },
    'cansanluong_deliveries/old': { ...weighed, vehicleNo: '10A', idbophan: 'T2' },
    'cansanluong_deliveries/undone': { ...weighed, vehicleNo: '10A', idbophan: 'T2', version: 2, deleted: true },
    'cansanluong_weighings/1': { ...weighed, nuoc: 40, chen: 7 },
    'eudrBlending/h': { date: '2026-08-01', allocations: [truck] },
    'eudrBlending/p': {
      ...partner,
      materialType: 'coagulum',
      date: '2026-08-09',
      fills: [
        { date: '2026-08-01', shipmentRefs: ['s'] },
        { date: '2026-08-09', shipmentRefs: ['after'] },
      ],
    },
    'eudrTollShipments/s': { receiptRefs: ['mine', 'other'] },
    'eudrTollShipments/after': { receiptRefs: ['after'] },
    'eudrTollDeliveries/after': { ...partner, receptionPointName: 'After the lot was made', freshKg: 5 },
    'eudrTollDeliveries/mine': { ...partner, receptionPointName: 'Mine', freshKg: 5 },
    'eudrTollDeliveries/other': { tollPartnerId: 'p2', receptionPointName: 'Other', freshKg: 5 },
    'eudrTollPartners/p1': { name: 'Một' },
    'eudrContainers/theirs': { ...partner, containerCode: 'C-P', lotIds: ['mine'], diId: 'i' },
    'eudrDDS/filed': { ...partner, status: 'submitted', diId: 'i' },
    'app_settings/eudrTollGeo_p1': {
      geojson: JSON.stringify([{ type: 'Feature', properties: { MALO: 'VA-2' }, geometry: { type: 'Polygon', coordinates: square(50) } }]), // prettier-ignore
    },
    'eudrFinishedLots/mine': lot('P', 'VA-2', {
      ...partner,
      productionDate: '2026-08-02',
      blendingRefs: ['p'],
      vehicleRefs: [truck],
      declaredSource: { plotCodes: ['VA-1', 'VA-2'] },
    }),
  })
  expect(trace(documents, ask('7K')).trips).toMatchObject([{ points: ['Tổ 1'], weighings: 1, kg: 40 }])
  const { trips, points, plots, lot: made } = trace(documents, ask('P'))
  expect(made!.receptionDate).toBe('2026-08-01')
  expect(trips).toMatchObject([{ xe: '1-10A', points: [], weighings: 0, kg: 0 }])
  expect(points.map(({ name }) => name)).toEqual(['Mine'])
  expect(plots).toMatchObject([{ code: 'VA-2', geometry: { coordinates: square(50) } }])
  expect(trace(documents, ask('VA-1')).kind).toBe('none')
  documents.update('eudrTollPartners/p1', { name: 'Hai' })
  const declared = trace(documents, ask('C-P'))
  expect([declared.containers[0]!.partner, declared.plots![0]!.team], 'as it was declared').toEqual(['Một', '🤝 Một'])
})

test('nothing takes the place of a container, a lot or a statement that buyers ask for', async () => {
  const partners = { tollPartnerId: 'p1' }
  const { documents } = await withBackend({
    ...stored,
    'eudrOrders/p': { orderCode: 'C-1', buyerName: 'Y', ...partners },
    'eudrContainers/p': { containerCode: '7K', ...partners },
    'eudrContainers/empty': { containerCode: '7k' },
    'eudrOrders/empty': { orderCode: '7K', buyerName: 'Nobody' },
    'eudrContainers/other': { containerCode: 'C-3', orderId: 'o3' },
    'eudrDDS/real': { code: 'D', orderId: 'o', diId: 'i', status: 'submitted', netMassKg: 700 },
    'eudrDDS/elsewhere': { code: 'F', diId: 'j', status: 'approved', netMassKg: 5 },
    'eudrDDS/empty': { code: 'E', orderId: 'o', diId: 'none', status: 'approved', netMassKg: 0 },
  })
  documents.update('eudrOrders/o', { ddsId: 'empty', containerIds: ['open', 'other'] })
  expect(trace(documents, ask('C-1'))).toMatchObject({ order: { buyerName: 'X' }, containers: [{ count: 1 }] })
  expect(trace(documents, ask('7K')).lot?.code).toBe('7K')
  const shown = () => trace(documents, ask('HD 1'))
  const { containers, statement } = shown()
  expect([containers.map(({ containerCode }) => containerCode), statement?.code]).toEqual([['C-1'], 'D'])
  documents.update('eudrOrders/o', { ddsId: 'elsewhere' })
  expect(shown().statement?.code).not.toBe('F')
})
