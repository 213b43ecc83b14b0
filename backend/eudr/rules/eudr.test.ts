import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { ACCESS_SWITCH } from '#records/channels'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { PERSONNEL } from '#records/personnel'
import { PARTNER_SCOPED } from '#records/traceability'
import { flagsOf } from '#sanxuat/core/rights'
import { or } from 'firebase/firestore'
import * as sdk from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { sum } from '#utils/numbers'

const { collection, collectionGroup, db, deleteDoc, doc, getCountFromServer, getDoc, getDocs, limit, query } = sdk
const { onSnapshot, orderBy, setDoc, updateDoc, where, writeBatch } = sdk

const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    (error: { code: string }) => error.code,
  )
/** What the server says to a listener; the device's own copy comes first and does not count. */
const heard = (target: sdk.Query | sdk.DocumentReference) =>
  new Promise<string>((tell) => {
    const stop = onSnapshot(
      target as sdk.Query,
      { includeMetadataChanges: true },
      ({ metadata }) => {
        if (!metadata.fromCache) tell('ok')
      },
      (error) => tell(error.code),
    )
    stops.push(stop)
  })
const stops: (() => void)[] = []

afterEach(() => {
  for (const stop of stops.splice(0)) stop()
  vi.unstubAllGlobals()
})

test('a partner reaches its own records of every shared collection, and nobody else’s by any road', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  const records = { 'p1~own': 'p1', others: 'p2', company: '', unmarked: undefined }
  const documents = Object.fromEntries(
    PARTNER_SCOPED.flatMap((name) =>
      Object.entries(records).map(([id, tollPartnerId]) => [
        `${name}/${id}`,
        tollPartnerId === undefined ? { kg: 7 } : { kg: 7, tollPartnerId },
      ]),
    ),
  )
  const backend = await withBackend(documents, { as: { uid: 'an', claims: { userType: 'partner', partnerId: 'p1' } } })
  vi.stubGlobal('eudrIsPartner', true)
  vi.stubGlobal('eudrPartnerId', 'p1')

  for (const name of PARTNER_SCOPED) {
    const all = collection(db, name)
    const mine = where('tollPartnerId', '==', 'p1')
    const foreign = ['others', 'company', 'unmarked'].map((id) => doc(all, id))

    const found = await FirestoreService.getDocs(name, { where: [['kg', '==', 7]], orderBy: 'date', limit: 5 })
    expect(found.map(({ id }) => id)).toEqual(['p1~own'])
    const allowed = [
      getDocs(query(all, mine, where('kg', '>', 1))),
      getDoc(doc(all, 'p1~own')),
      setDoc(doc(all, 'p1~new'), { kg: 1, tollPartnerId: 'p1', diId: 'p1~own' }),
      updateDoc(doc(all, 'p1~own'), { kg: 8 }),
      deleteDoc(doc(all, 'p1~new')),
    ]
    const isFactorys = /Blending|FinishedLots/.test(name)
    const written = isFactorys ? 'permission-denied' : 'ok'
    const expected = ['ok', 'ok', written, written, 'ok', 'ok']
    expect(await Promise.all([...allowed.map(outcome), heard(query(all, mine))])).toEqual(expected)

    const refused = [
      getDocs(all),
      getDocs(query(all, where('kg', '==', 999))), // an empty answer would tell that there is none
      getDocs(query(all, orderBy('kg'), limit(1))),
      getDocs(query(all, where('tollPartnerId', 'in', ['p1', 'p2']))),
      getDocs(query(all, where('tollPartnerId', '==', 'p2'))),
      getDocs(query(all, or(mine, where('kg', '==', 7)))),
      getDocs(collectionGroup(db, name)),
      getCountFromServer(all),
      setDoc(doc(all, 'p1~new'), { kg: 1 }),
      setDoc(doc(all, 'p1~new'), { kg: 1, tollPartnerId: 'p2' }),
      updateDoc(doc(all, 'p1~own'), { tollPartnerId: 'p2' }),
      writeBatch(db).update(doc(all, 'p1~own'), { kg: 9 }).update(doc(all, 'others'), { kg: 9 }).commit(),
      ...(isFactorys ? [deleteDoc(doc(all, 'p1~own'))] : []),
      ...foreign.flatMap((ref) => [
        getDoc(ref),
        setDoc(ref, { tollPartnerId: 'p1' }),
        updateDoc(ref, { tollPartnerId: 'p1' }),
        deleteDoc(ref),
      ]),
    ]
    const listeners = [heard(all), heard(query(all, where('kg', '==', 999))), ...foreign.map((ref) => heard(ref))]
    const answers = await Promise.all([...refused.map(outcome), ...listeners])
    expect(answers.map((answer, i) => `${name} ${i} ${answer}`)).toEqual(
      answers.map((_, i) => `${name} ${i} permission-denied`),
    )
  }
  expect(backend.documents.get('eudrDDS/others')).toMatchObject({ kg: 7, tollPartnerId: 'p2' })

  backend.documents.set('eudrTollPartners/p1', { name: 'P', deletedAt: new Date() })
  const [own, map] = [doc(db, 'eudrTollDeliveries/p1~own'), doc(db, 'app_settings/eudrTollGeo_p1')]
  const still = [getDoc(own), updateDoc(own, { kg: 9 }), setDoc(map, { geojson: '[]' })]
  expect(await Promise.all(still.map(outcome))).toEqual(['ok', 'permission-denied', 'permission-denied'])
})

test('a partner’s records speak of that partner alone, and what the factory accepted keeps its source', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const own = { tollPartnerId: 'p1' }
  const both = (bales: number) => ({
    lotIds: ['mine', 'company'],
    lotEntries: [
      { lotId: 'mine', bales: 1 },
      { lotId: 'company', bales },
    ],
  })
  const backend = await withBackend(
    {
      'eudrFinishedLots/company': { code: '1', totalBales: 90, tollPartnerId: '' },
      'eudrFinishedLots/mine': { code: '2', totalBales: 9, ...own },
      'eudrContainers/both': {
        containerCode: 'C-1',
        ...both(1),
        ...own,
      },
      'eudrOrders/company': { orderCode: 'HD-1', tollPartnerId: '' },
      'eudrDDS/mine': { status: 'submitted', ...own },
      'eudrDDS/approved': { status: 'approved', ...own },
      // What the company packed, filed and attached for the partner
      [`${PERSONNEL}/clerk`]: { email: 'clerk@x', department: 'VP' },
      'eudrContainers/left': {
        containerCode: 'C-2',
        status: 'shipped',
        sealCode: 'S',
        publicTraceGeo: true,
        createdBy: 'clerk@x',
        ...own,
      },
      'eudrFinishedLots/packed': { code: '3', totalBales: 9, ...own },
      'eudrContainers/packed': { containerCode: 'C-3', lotIds: ['packed'], createdBy: 'clerk@x', ...own },
      'eudrOrders/planned': { orderCode: 'HD-9', createdBy: 'clerk@x', ...own },
      'eudrDDS/filed': { status: 'submitted', diId: 'di', createdBy: 'clerk@x', ...own },
      'eudrDDS/his': { status: 'submitted', diId: 'di', ...own },
      'eudrDocuments/paper': { refType: 'dds', refId: 'filed', createdBy: 'clerk@x', ...own },
      'eudrTollDeliveries/r': { plotCodes: ['x'], ...own },
      'eudrTollDeliveries/r2': { plotCodes: ['x'], ...own },
      'eudrTollDeliveries/free': own,
      'eudrTollShipments/s': { plotCodes: ['x'], receiptRefs: ['r'], ...own },
      'eudrTollShipments/s2': { plotCodes: ['x'], receiptRefs: ['r2'], ...own },
      'eudrTollTransship/t': { plotCodes: ['x'], inputShipmentIds: ['s'], outputs: [{ weighedKg: 5 }], ...own },
      'eudrTollStock/p1': { saves: 1, createdBy: 'clerk@x', ...own },
      'eudrTollTransship/t2': { plotCodes: ['x'], inputShipmentIds: ['s2'], outputs: [{ vehicleNo: 'a' }], ...own },
    },
    { as: { uid: 'an', claims: { userType: 'partner', partnerId: 'p1' } } },
  )
  const add = (name: string, data: object) => setDoc(doc(db, name, 'made'), { ...data, ...own })
  const other = { ngay: '2026-12-01' }
  const attempts: [allowed: boolean, what: () => Promise<unknown>][] = [
    [false, () => add('eudrContainers', { lotEntries: [{ lotId: 'company', bales: 1 }], publicTraceGeo: false })],
    [false, () => add('eudrContainers', { lotIds: ['mine', 'company'] })],
    [false, () => add('eudrContainers', { lotIds: ['mine'], lotEntries: [{ lotId: 'mine', bales: 10 }] })],
    [true, () => add('eudrContainers', { lotIds: ['mine'], lotEntries: [{ lotId: 'mine', bales: 8 }] })],
    [false, () => updateDoc(doc(db, 'eudrContainers/both'), both(80))], // which the company packed beside its lot
    [false, () => updateDoc(doc(db, 'eudrContainers/both'), { lotEntries: [] })],
    [true, () => updateDoc(doc(db, 'eudrContainers/both'), { billNo: 'BL' })],
    [true, () => updateDoc(doc(db, 'eudrFinishedLots/mine'), { packVersion: 1 })],
    [false, () => deleteDoc(doc(db, 'eudrFinishedLots/mine'))],
    // The company's number, its bales, its gardens
    [false, () => add('eudrFinishedLots', { code: '1', materialSource: 'congty' })],
    [false, () => updateDoc(doc(db, 'eudrFinishedLots/mine'), { hoBanh: { batch: 1000 } })],
    [false, () => updateDoc(doc(db, 'eudrFinishedLots/mine'), { declaredSource: { plotCodes: ['VA-1'] } })],
    [false, () => add('eudrDDS', { orderId: 'company', status: 'draft' })],
    [false, () => add('eudrDDS', { diId: 'di', status: 'approved' })],
    [false, () => add('eudrDDS', { status: 'draft' })],
    [true, () => add('eudrDeliveryInstructions', { diCode: 'CT' })],
    [false, () => updateDoc(doc(db, 'eudrDDS/mine'), { status: 'approved' })],
    [false, () => deleteDoc(doc(db, 'eudrDDS/approved'))],
    [true, () => add('eudrDDS', { diId: 'made', status: 'draft' })],
    [false, () => updateDoc(doc(db, 'eudrDDS/made'), { diId: '' })],
    [false, () => updateDoc(doc(db, 'eudrDDS/made'), { plotCodes: ['VA-1'], status: 'submitted' })],
    [false, () => updateDoc(doc(db, 'eudrDDS/made'), { operatorName: 'Công ty' })],
    [true, () => updateDoc(doc(db, 'eudrDDS/his'), { euReferenceNumber: '25FR' })],
    [false, () => updateDoc(doc(db, 'eudrDDS/filed'), { euReferenceNumber: '25FR' })],
    [false, () => deleteDoc(doc(db, 'eudrDDS/filed'))],
    [false, () => deleteDoc(doc(db, 'eudrDocuments/paper'))],
    [false, () => updateDoc(doc(db, 'eudrContainers/left'), { sealCode: 'T' })],
    [false, () => updateDoc(doc(db, 'eudrContainers/left'), { publicTraceGeo: false })],
    [false, () => deleteDoc(doc(db, 'eudrOrders/planned'))],
    // Nor is it emptied until no list shows it.
    [false, () => updateDoc(doc(db, 'eudrContainers/packed'), { containerCode: '' })],
    [false, () => updateDoc(doc(db, 'eudrContainers/packed'), { lotIds: [] })],
    [true, () => updateDoc(doc(db, 'eudrContainers/packed'), { billNo: 'BL' })],
    [false, () => setDoc(doc(db, 'eudrBales/company-A'), { lotId: 'mine', ...own })],
    [true, () => setDoc(doc(db, 'eudrBales/mine-A'), { lotId: 'mine', ...own })],
    [false, () => updateDoc(doc(db, 'eudrBales/mine-A'), { trolleyAllocations: [{ trolleyNo: 1, soBanh: 36 }] })],
    [false, () => add('eudrDocuments', { refType: 'lot', refId: 'company' })],
    [true, () => add('eudrDocuments', { refType: 'lot', refId: 'mine' })],
    [false, () => add('eudrPlotOverrides', { team: 'X' })],
    [true, () => setDoc(doc(db, 'eudrPlotOverrides/p1~HT-1'), { team: 'X', ...own })],
    [false, () => updateDoc(doc(db, 'eudrPlotOverrides/p1~HT-1'), { geometryJson: '{}' })],
    [false, () => updateDoc(doc(db, 'eudrTollTransship/t'), other)],
    [false, () => updateDoc(doc(db, 'eudrTollShipments/s'), other)],
    [false, () => deleteDoc(doc(db, 'eudrTollShipments/s'))],
    [false, () => deleteDoc(doc(db, 'eudrTollDeliveries/r'))],
    [true, () => updateDoc(doc(db, 'eudrTollTransship/t2'), other)],
    [true, () => updateDoc(doc(db, 'eudrTollShipments/s2'), other)],
    [false, () => deleteDoc(doc(db, 'eudrTollDeliveries/r2'))], // its truck would have brought nobody's rubber
    [false, () => updateDoc(doc(db, 'eudrTollDeliveries/free'), { createdBy: 'clerk@x' })], // as if the company had
    [true, () => deleteDoc(doc(db, 'eudrTollDeliveries/free'))],
    // The company counted a save, or made a package, before: both are written anew.
    [true, () => setDoc(doc(db, 'eudrTollStock/p1'), { saves: 2, createdBy: 'an', ...own })],
  ]
  for (const [at, [allowed, attempt]] of attempts.entries())
    expect([at, await outcome(attempt())]).toEqual([at, allowed ? 'ok' : 'permission-denied'])
  expect(backend.documents.get('eudrTollShipments/s')).toMatchObject({ plotCodes: ['x'] })
  await expect(updateDoc(doc(db, 'eudrTollShipments/s'), other)).rejects.toThrow('nhờ công ty sửa')
})

test('no more leaves a partner’s points than came there, once, and from plots of its own', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const own = { tollPartnerId: 'p1' }
  await withBackend(
    {
      'cansanluong_lo/VA1': { idvc_danhmuc_lo: 'VA1' },
      'eudrTollDeliveries/r': { freshKg: 1700, plotCodes: ['HT-1'], ...own },
      'eudrTollShipments/s': { freshKg: 700, receiptRefs: ['r'], allocations: [{ receiptId: 'r', kg: 700 }], ...own },
      'eudrTollTransship/t': { inputShipmentIds: ['s'], outputs: [], ...own },
    },
    { as: { uid: 'an', claims: { userType: 'partner', partnerId: 'p1' } } },
  )
  const add = (name: string, data: object) => setDoc(doc(db, name, 'made'), { ...data, ...own })
  const plotCodes = ['HT-1']
  const send = (kg: number, more = {}) =>
    add('eudrTollShipments', {
      freshKg: kg,
      plotCodes,
      receiptRefs: ['r'],
      allocations: [{ receiptId: 'r', kg }],
      ...more,
    })
  await expect(send(50_000)).rejects.toThrow('1.700 kg, mà các xe lấy 50.700 kg')
  const lowered = updateDoc(doc(db, 'eudrTollDeliveries/r'), { freshKg: 600 })
  await expect(lowered).rejects.toThrow('600 kg, mà các xe lấy 700 kg')
  await expect(send(9, { plotCodes: ['VA1'] })).rejects.toThrow('lô vườn của công ty')
  await send(1000)
  await expect(add('eudrTollTransship', { inputShipmentIds: ['s', 'made'] })).rejects.toThrow('đã sang xe khác')
  await add('eudrTollTransship', { plotCodes, inputShipmentIds: ['made'], outputs: [{ vehicleNo: 'a' }] })
  await expect(add('eudrTollDeliveries', { plotCodes: ['VA1'] })).rejects.toThrow('lô vườn của công ty')
  await add('eudrTollDeliveries', { plotCodes: ['HT-9'] })
  // Everybody's statements look through it.
  await expect(setDoc(doc(db, 'app_settings/eudrTollGeo_p1'), { geojson: '[null]' })).rejects.toThrow('lô thứ 1')
})

test('by no spelling, remark or later map does a partner’s rubber lead to the company’s gardens', async () => {
  const ring = (lng: number) => [
    [lng, 11],
    [lng + 0.01, 11],
    [lng + 0.01, 11.01],
    [lng, 11],
  ]
  const plot = (properties: object, type = 'Polygon', lng = 106) => ({
    type: 'Feature',
    properties,
    geometry: type ? { type, coordinates: [ring(lng)] } : null,
  })
  await withBackend(
    {
      'eudrTollPartners/p1': { name: 'Hưng Thịnh', code: 'HT' },
      'cansanluong_lo/a': { idvc_danhmuc_lo: 'VA-1' },
      'app_settings/gardenGeoJson': {
        data: JSON.stringify({ features: ['VA-1', 'VA-2'].map((Malo) => plot({ Malo }, 'Polygon', 107)) }),
      },
    },
    { as: { uid: 'an', claims: { userType: 'partner', partnerId: 'p1' } } },
  )
  const map = (...features: object[]) =>
    setDoc(doc(db, 'app_settings/eudrTollGeo_p1'), { geojson: JSON.stringify(features) })
  const receive = (...plotCodes: string[]) =>
    setDoc(doc(collection(db, 'eudrTollDeliveries')), { tollPartnerId: 'p1', freshKg: 900, plotCodes })
  await map(plot({}), plot({ note: 'VA-1' }), plot({ code: 'VA-2' }, ''))
  for (const code of ['VA-1', 'VA.1', 'VA-1_05', 'VA-2'])
    await expect(receive(code), code).rejects.toThrow('lô vườn của công ty')
  await receive('HT-001', 'HT-900')
  const many = writeBatch(db)
  for (let n = 0; n < 30; n++)
    many.set(doc(collection(db, 'eudrTollDeliveries')), { tollPartnerId: 'p1', freshKg: 900, plotCodes: ['HT-001'] })
  const reading = vi.spyOn(JSON, 'parse')
  await many.commit()
  const maps = reading.mock.calls.filter(([text]) => String(text).startsWith('[{"type":"Feature"'))
  reading.mockRestore()
  expect(maps.length, 'a large map takes long to read').toBeLessThan(10)
  await map(plot({}), plot({ code: 'VA-1' }))
  await receive('VA-1')

  const old = plot({ code: 'VA-1' })
  await expect(map(old, plot({ code: 'N' }, 'Polygon', 107.001))).rejects.toThrow(
    'N nằm trên vườn của công ty (lô VA-1)',
  )
  const apart = (...pieces: number[]) => ({
    ...plot({ code: 'N' }),
    geometry: { type: 'MultiPolygon', coordinates: pieces.map((lng) => [ring(lng)]) },
  })
  await expect(map(old, apart(106.2, 107.001, 106.3))).rejects.toThrow('N nằm trên vườn của công ty')
  await map(old, apart(106.2, 106.3))
  await map(old, plot({ code: 'N' }, 'Polygon', 107.009)) // neighbours' borders cross a little
  const slip = plot({ code: 'S' })
  slip.geometry!.coordinates[0]![1]![0] = 16.01
  await expect(map(old, slip)).rejects.toThrow('Lô S có đỉnh nằm cách xa')
})

test('a partner’s rubber is sold under that partner’s contract, and the company’s under its own', async () => {
  const own = { tollPartnerId: 'p1', origin: 'toll' }
  await withBackend({
    'eudrFinishedLots/ours': { code: '1', totalBales: 9 },
    'eudrFinishedLots/theirs': { code: '1HT', totalBales: 9, ...own },
    'eudrOrders/ours': { orderCode: 'A', channel: 'standard' },
    'eudrOrders/theirs': { orderCode: 'B', channel: 'standard', ...own },
    'eudrDeliveryInstructions/i': { diCode: 'CT', orderId: 'theirs', ...own },
  })
  const pack = (lot: string, orderId: string, more: object) => {
    const goods = { lotIds: [lot], lotEntries: [{ lotId: lot, bales: 3, weight: 99 }], publicTraceGeo: false }
    return setDoc(doc(db, `eudrContainers/${lot}`), { containerCode: lot.toUpperCase(), orderId, ...goods, ...more })
  }
  expect(await outcome(pack('theirs', 'ours', {}))).toBe('permission-denied')
  await expect(pack('theirs', 'ours', own)).rejects.toThrow('theo hợp đồng riêng')
  await expect(pack('ours', 'theirs', {})).rejects.toThrow('theo hợp đồng riêng')
  await pack('ours', 'ours', {})
  await pack('theirs', 'theirs', { ...own, diId: 'i' })
})

test('a lot stays as large as what left of it in containers, and a contract while it is declared', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { documents } = await withBackend({
    'eudrFinishedLots/l': { code: '7', totalBales: 144 },
    'eudrContainers/c': { lotIds: ['l'], lotEntries: [{ lotId: 'l', bales: 50, weight: 1750 }] },
    'eudrOrders/o': { orderCode: 'HD' },
    'eudrDDS/d': { orderId: 'o' },
  })
  const change = (data: object) => outcome(updateDoc(doc(db, 'eudrFinishedLots/l'), data))
  expect(await change({ totalBales: 49 })).toBe('permission-denied')
  expect(await change({ totalBales: 50 })).toBe('ok')
  expect(await change({ baleWeight: 35, totalWeight: 17_500 })).toBe('permission-denied')
  expect(await change({ deletedAt: new Date() })).toBe('permission-denied')
  expect(await outcome(deleteDoc(doc(db, 'eudrOrders/o')))).toBe('permission-denied')
  documents.update('eudrDDS/d', { deletedAt: new Date() })
  documents.update('eudrContainers/c', { lotIds: [] })
  expect(await outcome(deleteDoc(doc(db, 'eudrOrders/o')))).toBe('ok')
  expect(await change({ deletedAt: new Date() })).toBe('ok')
})

test('nothing leaves twice, whoever stores the container', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const { documents } = await withBackend({
    'eudrFinishedLots/l': { code: '7', totalBales: 144 },
  })
  const packed = (code: string, bales: number) => ({
    containerCode: code.toUpperCase(),
    lotIds: ['l'],
    lotEntries: [{ lotId: 'l', bales }],
  })
  const pack = (id: string, bales: number) => setDoc(doc(db, 'eudrContainers', id), packed(id, bales))
  const both = writeBatch(db)
    .set(doc(db, 'eudrContainers/a'), packed('a', 144))
    .set(doc(db, 'eudrContainers/b'), packed('b', 1))
  expect(await outcome(both.commit())).toBe('permission-denied')
  expect(await outcome(pack('a', 100))).toBe('ok')
  await expect(pack('b', 45)).rejects.toThrow('Lô 7 chỉ còn 44 trong kho.')
  expect(await outcome(pack('b', 44))).toBe('ok')
  documents.update('eudrFinishedLots/l', { totalBales: 140 }) // as if it had been wrong before
  expect(await outcome(updateDoc(doc(db, 'eudrContainers/b'), { billNo: 'BL' }))).toBe('ok')
  await expect(setDoc(doc(db, 'eudrContainers/c'), packed('a', 0))).rejects.toThrow('Đã có container A.')
  const odd = (data: object) => outcome(setDoc(doc(db, 'eudrContainers/c'), data))
  expect(await odd({ lotEntries: [{ lotId: 'l', bales: 1 }] })).toBe('permission-denied')
})

test('what the store gave out by vouchers does not leave again in a container', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const lot = { factory: 'A1', product: 'SVR3L', baleWeight: 33.33, totalBales: 144, totalWeight: 4799.52 }
  const former = { ...lot, code: '7K', productionDate: '2025-03-01' }
  await withBackend({
    'eudrFinishedLots/old': former,
    'eudrFinishedLots/new': { ...former, productionDate: '2026-03-01' },
  })
  const voucher = { type: 'out', product: 'SVR 3L', factory: 'A1', date: new Date('2026-04-01'), createdBy: 'tester' }
  const give = (id: string, more: object) => setDoc(doc(db, 'warehouseItems', id), { ...voucher, ...more })
  await expect(give('a', { batchNo: '7k', quantity: 5100 })).rejects.toThrow('Lô 7K chỉ còn 4.799,52 kg trong kho')
  await give('heavy', { batchNo: '7k', quantity: 4812 }) // as the scale of the gate has it
  await deleteDoc(doc(db, 'warehouseItems/heavy'))
  await give('a', { batchNo: '7k', quantity: 4000 })
  await expect(give('b', { batchNo: '7K', quantity: 1100 })).rejects.toThrow('Lô 7K chỉ còn 799,52 kg')
  await give('c', { batchNo: '7K', quantity: 4000, date: new Date('2025-04-01') }) // that was last year's
  await give('d', { batchNo: 'of somebody else', quantity: 9000 })
  const back = { type: 'in', batchNo: '7K', quantity: 4000 }
  await expect(give('back', { ...back, quantity: 5000 })).rejects.toThrow('nhập lại nhiều hơn đã xuất')
  await give('back', back)
  const neverLeft = deleteDoc(doc(db, 'warehouseItems/a'))
  await expect(neverLeft, 'the lot would hold 8.8 t').rejects.toThrow('nhập lại nhiều hơn đã xuất')
  await give('again', { batchNo: '7K', quantity: 4000 })
  await expect(deleteDoc(doc(db, 'warehouseItems/back'))).rejects.toThrow('chỉ còn 799,52 kg')
  await deleteDoc(doc(db, 'warehouseItems/again'))
  await deleteDoc(doc(db, 'warehouseItems/back'))
  const pack = (bales: number) =>
    setDoc(doc(db, 'eudrContainers/c'), {
      lotIds: ['new'],
      lotEntries: [{ lotId: 'new', bales, weight: bales * 33.33 }],
    })
  await expect(pack(25)).rejects.toThrow('chỉ còn 24 trong kho (120 đã xuất theo phiếu kho).')
  const weighs = (baleWeight: number) => updateDoc(doc(db, 'eudrFinishedLots/new'), { baleWeight })
  await weighs(37)
  await expect(pack(25), 'fewer of heavier bales').rejects.toThrow('chỉ còn 24 trong kho')
  await weighs(33.33)
  await pack(24)
  const smaller = updateDoc(doc(db, 'eudrFinishedLots/new'), { totalBales: 130, totalWeight: 4332.9 })
  await expect(smaller, 'each of them would fit').rejects.toThrow('Kho đã xuất 4.000 kg')
  // The lot is told later.
  await expect(give('e', { batchNo: '7K', quantity: 300 })).rejects.toThrow('Lô 7K chỉ còn')
})

test('capitals and blanks make no other code', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const lot = { factory: 'A3', product: 'SVR3L', year: 2026, batchNM: '7', code: '7K' }
  await withBackend({
    'eudrOrders/o': { orderCode: 'HD 1/12-Eu', tollPartnerId: '' },
    'eudrFinishedLots/l': lot,
    'eudrContainers/theirs': { containerCode: 'CONT-2', tollPartnerId: 'p1' },
  })
  const order = (orderCode: string) => setDoc(doc(db, 'eudrOrders/new'), { orderCode, tollPartnerId: '' })
  await expect(order('hd1/12-eU')).rejects.toThrow('Đã có hợp đồng HD 1/12-Eu.')
  await order('HD 11/2-EU')
  await setDoc(doc(db, 'eudrContainers/c'), { containerCode: 'CONT-1', orderId: 'o', status: 'shipped' })
  await expect(setDoc(doc(db, 'eudrContainers/d'), { containerCode: 'cont-1' })).rejects.toThrow('Đã có container')
  await setDoc(doc(db, 'eudrContainers/e'), { containerCode: 'CONT-2' }) // a partner numbers its own
  await expect(deleteDoc(doc(db, 'eudrOrders/o'))).rejects.toThrow('Hợp đồng đã có container xuất')
  const make = (more: object, id = 'new') => setDoc(doc(db, `eudrFinishedLots/${id}`), { ...lot, ...more })
  await expect(make({ code: '7k', factory: 'A4' })).rejects.toThrow('Đã có lô 7K năm 2026') // one store
  for (const other of [{ year: 2025 }, { factory: 'A1' }, { product: 'SVR5' }]) await make(other)
  await make({ origin: 'external' }, 'bought')
})

test('what a statement declares stays as it was filed', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await withBackend({ 'eudrDDS/d': { plotCodes: ['x'] } })
  const change = (data: object) => outcome(updateDoc(doc(db, 'eudrDDS/d'), data))
  expect(await change({ plotCodes: ['x', 'y'], status: 'submitted' })).toBe('ok')
  expect(await change({ plotCodes: ['x'] })).toBe('permission-denied')
  expect(await change({ status: 'draft' })).toBe('permission-denied')
  expect(await change({ status: 'approved', signedBy: 'Giám đốc' })).toBe('permission-denied')
  expect(await change({ status: 'approved', euReferenceNumber: '25FR' })).toBe('ok')
  expect(await change({ status: 'submitted' })).toBe('permission-denied')
})

test('a tank stays while lots that were made from it are there', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { documents } = await withBackend({
    'eudrBlending/t': { tankNo: 1 },
    'eudrFinishedLots/l': { code: '7', blendingRefs: ['t'] },
  })
  const remove = () => outcome(deleteDoc(doc(db, 'eudrBlending/t')))
  expect(await remove()).toBe('permission-denied')
  documents.update('eudrFinishedLots/l', { deletedAt: new Date() })
  expect(await remove()).toBe('ok')
})

test('what has left the company stays as it was declared, until the statement is withdrawn', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const lot = {
    code: '7',
    product: 'SVR3L',
    totalBales: 144,
    declaredSource: { plotCodes: ['x'] },
    blendingRefs: ['t'],
  }
  const container = {
    containerCode: 'C',
    diId: 'i',
    lotIds: ['l'],
    lotEntries: [{ lotId: 'l', bales: 144, weight: 5 }],
  }
  const truck = { deliveryId: 'truck', allocatedKg: 9000, ngay: '2026-12-01' }
  const { documents } = await withBackend({
    'eudrFinishedLots/l': lot,
    'eudrBlending/t': { allocations: [truck], status: 'done', date: '2026-12-01' },
    'eudrContainers/c': container,
    'eudrDeliveryInstructions/i': { diCode: 'CT', orderId: 'o' },
    'eudrOrders/o': { orderCode: 'HD', buyerName: 'K' },
    'eudrDDS/d': { orderId: 'o', diId: 'i', plotCodes: ['x'], netMassKg: 4 },
  })
  const change = (path: string, data: object) => outcome(updateDoc(doc(db, path), data))
  const all = () =>
    Promise.all([
      change('eudrFinishedLots/l', { product: 'SVR5' }),
      change('eudrFinishedLots/l', { totalBales: 150 }),
      change('eudrContainers/c', { containerCode: 'D' }),
      change('eudrBlending/t', { allocations: [{ ...truck, soXe: '60C-1' }] }),
      change('eudrBlending/t', { date: '2026-12-02' }), // buyers read it
      outcome(setDoc(doc(db, 'eudrContainers/more'), { diId: 'i', orderId: 'o', lotIds: [] })),
      outcome(deleteDoc(doc(db, 'eudrDeliveryInstructions/i'))),
    ])
  expect(await change('eudrDDS/d', { status: 'submitted' })).toBe('permission-denied') // a kilogram came after the draft
  expect(await change('eudrOrders/o', { buyerName: 'L' })).toBe('permission-denied') // from the draft on
  const atOnce = writeBatch(db)
  atOnce.update(doc(db, 'eudrDDS/d'), { status: 'submitted', netMassKg: 5 })
  atOnce.update(doc(db, 'eudrBlending/t'), { allocations: [{ ...truck, soXe: '60C-1' }] })
  expect(await outcome(atOnce.commit()), 'gardens that its lot does not know yet').toBe('permission-denied')
  const filed = { status: 'submitted', netMassKg: 5 }
  expect(await change('eudrDDS/d', { ...filed, submittedAt: new Date('2026-12-01') }), 'dated back').toBe(
    'permission-denied',
  )
  expect(await change('eudrDDS/d', { ...filed, submittedAt: sdk.serverTimestamp() })).toBe('ok')
  expect(new Set(await all())).toEqual(new Set(['permission-denied']))
  for (const path of ['eudrContainers/c', 'eudrFinishedLots/l'])
    expect(await change(path, { tollPartnerId: 'p1' })).toBe('permission-denied') // buyers would read his name
  expect(await change('eudrFinishedLots/l', { plotCodes: ['x'] })).toBe('permission-denied') // declared without
  expect(await change('eudrFinishedLots/l', { notes: 'x', packVersion: 2, hsCode: '4001' })).toBe('ok') // it had none
  expect(await change('eudrContainers/c', { billNo: 'BL', status: 'shipped' })).toBe('ok')

  expect(await outcome(deleteDoc(doc(db, 'eudrDDS/d')))).toBe('ok')
  expect(await change('eudrContainers/c', { containerCode: 'D' })).toBe('permission-denied') // it is on the sea
  expect(await change('eudrContainers/c', { status: 'packing' })).toBe('ok')
  expect(new Set(await all())).toEqual(new Set(['ok']))
  expect(documents.get('eudrFinishedLots/l')).toMatchObject({ product: 'SVR5' })
})

test('while everybody may do all, what others trust in is not everybody’s', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const office = { role: 'user', department: 'x' }
  const filed = { diId: 'j', status: 'submitted', createdBy: 'an@x' }
  const partners = { tollPartnerId: 'p1', createdBy: 'partner@x' }
  const own = { tollPartnerId: 'p1', createdBy: 'binh@x' }
  const records = {
    'categoryPersonnel/binh': { ...office, email: 'binh@x' },
    'appConfig/companyStamp': { imageBase64: 'AA' },
    'eudrDDS/draft': { diId: 'i', plotCodes: [], netMassKg: 0, createdBy: 'an@x' },
    'eudrDDS/twin': { diId: 'i', plotCodes: [], netMassKg: 0, createdBy: 'an@x' },
    'eudrDDS/filed': filed,
    'eudrDDS/answered': { ...filed, euReferenceNumber: '25FR' },
    'eudrDeliveryInstructions/i': { diCode: 'CT' },
    'eudrDDS/partner': { ...partners, diId: 'k', plotCodes: [], netMassKg: 0 },
    'eudrDocuments/proof': { refType: 'dds', refId: 'filed' },
    'eudrOrders/partner': { ...partners, orderCode: 'P', buyerName: 'K' },
    'eudrOrders/colleague': { ...own, orderCode: 'C' },
    'eudrTollDeliveries/r': partners,
    'eudrTollPartners/p1': { name: 'P' },
    'eudrContainers/gone': { containerCode: 'C', status: 'shipped', orderId: 'gone' },
    'eudrContainers/packed': { orderId: 'partner', tollPartnerId: 'p1' },
    'app_settings/partnerPlots_p1': {},
  }
  const change = (path: string, data: object) => outcome(updateDoc(doc(db, path), data))
  const remove = (path: string) => outcome(deleteDoc(doc(db, path)))
  const attempts = async () => [
    await outcome(getDoc(doc(db, 'appConfig/companyStamp'))),
    await remove('eudrDocuments/proof'),
    await change('eudrOrders/partner', { buyerName: 'L' }),
    await remove('eudrTollDeliveries/r'),
    await change('eudrTollPartners/p1', { deletedAt: '2026-12-01' }),
    await change('eudrDDS/partner', { status: 'submitted' }),
  ]
  await withBackend(records, { as: { uid: 'clerk', ...office } as never })
  expect(new Set(await attempts())).toEqual(new Set(['permission-denied']))
  expect(await change('eudrDDS/filed', { status: 'approved' })).toBe('permission-denied')
  expect(await change('eudrDDS/draft', { createdBy: 'clerk@test.example' })).toBe('permission-denied')
  expect(await outcome(setDoc(doc(db, 'eudrConfig/access'), { enabled: false }))).toBe('permission-denied')
  // All lots of that source would be the new partner's.
  const partner = (more: object) => outcome(setDoc(doc(db, 'eudrTollPartners/new'), { name: 'N', ...more }))
  expect([await partner({ materialSuffix: 'TM' }), await partner({ materialSuffix: '' })]).toEqual([
    'permission-denied',
    'ok',
  ])
  // The day's work goes on.
  expect(await change('eudrDDS/filed', { euReferenceNumber: '25FR' })).toBe('ok')
  expect(await change('eudrDDS/answered', { euReferenceNumber: '26FR' })).toBe('ok') // a colleague's slip
  expect(await change('eudrContainers/gone', { status: 'packing' })).toBe('ok') // the same
  expect(await change('eudrOrders/partner', { status: 'delivering', containerIds: ['packed'] })).toBe('ok')
  expect(await change('eudrOrders/colleague', { buyerName: 'L' })).toBe('ok')
  const file = { status: 'submitted', updatedBy: 'clerk@test.example' }
  // Two people press the button at the same moment.
  expect([await change('eudrDDS/draft', file), await change('eudrDDS/twin', file)]).toEqual(['ok', 'permission-denied'])

  const appRolesCache = { eudr: { customPermissions: { granted: ['dds:create'] } } }
  await withBackend(records, { as: { uid: 'clerk', ...office, appRolesCache } as never })
  expect(await attempts()).toEqual(['ok', 'permission-denied', 'ok', 'ok', 'ok', 'ok'])
  expect(await change('eudrDDS/filed', { signedPdfUrl: 'https://x' })).toBe('permission-denied')
  // Papers bear the day of the filing, and goods their owner.
  expect(await change('eudrDDS/filed', { submittedAt: sdk.serverTimestamp() })).toBe('permission-denied')
  expect(await change('eudrDDS/filed', { status: 'rejected' })).toBe('permission-denied') // its goods would be free again
  expect(await remove('eudrTollPartners/p1')).toBe('permission-denied')
})

test('strangers learn nothing of the gardens that a statement declares', async () => {
  const records = { 'eudrDDS/d': { status: 'submitted', tollPartnerId: '' }, 'eudrDDS/d/plots/0': { named: 'x' } }
  await withBackend(records, { as: null })
  expect(await outcome(getDocs(collection(db, 'eudrDDS/d/plots')))).toBe('permission-denied')
})

test('who may only look changes nothing that is sold, once rights count', async () => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
  const may = async (granted: string[]) => {
    const records = { 'eudrConfig/access': { enabled: true }, 'eudrOrders/o': { orderCode: 'HD' } }
    const appRolesCache = { eudr: { customPermissions: { granted } } }
    await withBackend(records, { as: { uid: 'x', role: 'user', appRolesCache } as never })
    return [
      await outcome(setDoc(doc(db, 'eudrContainers/c'), { containerCode: 'C', publicTraceGeo: true })),
      await outcome(updateDoc(doc(db, 'eudrOrders/o'), { buyerName: 'K' })),
      await outcome(setDoc(doc(db, 'eudrConfig/channels'), { profiles: {} })),
    ]
  }
  const refused = 'permission-denied'
  expect(await may(['containers:view', 'orders:view'])).toEqual([refused, refused, refused])
  expect(await may(['containers:view', 'containers:create'])).toEqual(['ok', 'ok', 'ok'])
})

test('the company’s stamp reaches only who issues statements', async () => {
  const stamp = { 'appConfig/companyStamp_hanhchinh': { imageBase64: 'AA' }, 'appConfig/else': { n: 1 } }
  const switched = { 'eudrConfig/access': { enabled: true } }
  const may = async (appRolesCache: object) => {
    await withBackend({ ...stamp, ...switched }, { as: { uid: 'x', role: 'user', appRolesCache } as never })
    expect(await outcome(getDoc(doc(db, 'appConfig/else')))).toBe('ok')
    const one = await outcome(getDoc(doc(db, 'appConfig/companyStamp_hanhchinh')))
    return [one, await outcome(getDocs(collection(db, 'appConfig')))]
  }
  const refused = ['permission-denied', 'permission-denied']
  expect(await may({})).toEqual(refused)
  expect(await may({ eudr: { customPermissions: { granted: ['lots:view'] } } })).toEqual(refused)
  expect(await may({ eudr: { customPermissions: { granted: ['dds:create'] } } })).toEqual(['ok', 'ok'])
})

test('no detour frees what was declared or has left, or makes more of a lot than there is', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const appRolesCache = { eudr: { customPermissions: { granted: ['blending:edit'] } } }
  const lot = { baleWeight: 10, totalBales: 100, totalWeight: 1000, declaredSource: { plotCodes: ['x'] } }
  const packed = (lotId: string, bales: number) => ({
    lotIds: [lotId],
    lotEntries: [{ lotId, bales, weight: bales * 10 }],
  })
  const told = { shippedBales: 7, eudrShippedBales: 5, shippedWeight: 70, eudrShippedWeight: 50 }
  const hand = { bales: 2, weight: 20 }
  const fromContainer = { src: 'eudr', containerId: 'full', bales: 5, weight: 50 }
  const draft = { diId: 'i', plotCodes: ['x'], netMassKg: 50, createdBy: 'clerk@test.example' }
  await withBackend(
    {
      'eudrFinishedLots/l': { ...lot, code: '7', shipments: [hand], shippedBales: 2, shippedWeight: 20 },
      'eudrFinishedLots/gone': { ...lot, code: '8', blendingRefs: ['t'] },
      'eudrBlending/t': { plotCodes: ['x'] },
      'eudrContainers/left': { containerCode: 'L', status: 'shipped', ...packed('gone', 100) },
      'eudrContainers/full': { containerCode: 'F', diId: 'i', ...packed('l', 5) },
      'eudrContainers/empty': { containerCode: 'E', diId: 'i', lotIds: [], lotEntries: [] },
      'eudrDeliveryInstructions/i': { diCode: 'CT' },
      'eudrDDS/d': draft,
    },
    { as: { uid: 'clerk', role: 'user', department: 'x', appRolesCache } as never },
  )
  const change = (path: string, data: object) => outcome(updateDoc(doc(db, path), data))
  const tell = (more: object) => change('eudrFinishedLots/l', { ...told, shipments: [hand, fromContainer], ...more })
  expect(await tell({ shipments: [{ bales: -100 }, fromContainer] })).toBe('permission-denied')
  expect(await tell({ shippedWeight: 900_000 })).toBe('permission-denied')
  expect(await tell({})).toBe('ok')

  const marked = { deletedAt: 'x' }
  expect(await change('eudrContainers/full', marked)).toBe('permission-denied')
  expect(await outcome(setDoc(doc(db, 'eudrDDS/second'), { ...draft, ...marked }))).toBe('permission-denied')
  expect(await change('eudrBlending/t', { materialType: 'coagulum' })).toBe('permission-denied')

  expect(await change('eudrContainers/empty', packed('l', 1))).toBe('ok')
  expect(await change('eudrContainers/empty', { lotIds: [], lotEntries: [] })).toBe('ok')
  expect(await change('eudrDDS/d', { status: 'submitted' })).toBe('ok')
  expect(await change('eudrContainers/empty', packed('l', 1))).toBe('permission-denied')
  expect(await change('eudrContainers/empty', { billNo: 'BL' })).toBe('ok')
})

test('a partner’s trucks carry what this partner weighed in, and nothing that nobody finds', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const own = { tollPartnerId: 'p1' }
  await withBackend(
    {
      'eudrTollDeliveries/r': { freshKg: 100, plotCodes: ['HT-1'], ...own },
      'eudrTollDeliveries/theirs': { freshKg: 9000, plotCodes: ['HT-2'], tollPartnerId: 'p2' },
      'eudrTollShipments/s': { freshKg: 100, plotCodes: ['HT-1'], ...own },
      'eudrTollShipments/theirs': { freshKg: 9000, plotCodes: ['HT-2'], tollPartnerId: 'p2' },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  const write = (path: string, data: object) => outcome(setDoc(doc(db, path), { ...data, ...own }))
  const from = (receipts: Record<string, number>) => {
    const allocations = Object.entries(receipts).map(([receiptId, kg]) => ({ receiptId, kg }))
    return { freshKg: sum(Object.values(receipts)), receiptRefs: Object.keys(receipts), allocations }
  }
  const outputs = [{ vehicleNo: 'V', weighedKg: 90 }]
  const reloaded = (...inputShipmentIds: string[]) => ({ inputShipmentIds, outputs })
  const plotCodes = ['HT-1']
  const refused = 'permission-denied'
  const ways: [what: string, path: string, data: object, expected: string][] = [
    ['a receipt that there is not', 'eudrTollShipments/a', from({ nothing: 20_000 }), refused],
    ['beside one that there is', 'eudrTollShipments/a', { ...from({ r: 1, nothing: 20_000 }), plotCodes }, refused],
    ['of another partner', 'eudrTollShipments/a', { ...from({ theirs: 9000 }), plotCodes: ['HT-2'] }, refused],
    ['its own', 'eudrTollShipments/a', { ...from({ r: 100 }), plotCodes }, 'ok'],
    ['a load that there is not', 'eudrTollTransship/t', reloaded('nothing'), refused],
    ['a load of another partner', 'eudrTollTransship/t', { ...reloaded('theirs'), plotCodes: ['HT-2'] }, refused],
    ['its own load', 'eudrTollTransship/t', { ...reloaded('s'), plotCodes }, 'ok'],
  ]
  const found = []
  for (const [what, path, data] of ways) found.push([what, await write(path, data)])
  expect(found).toEqual(ways.map(([what, , , expected]) => [what, expected]))
})

test('the factory’s scales weigh the vehicles of a partner that are there, and bring no further ones', async () => {
  const outputs = [{ vehicleNo: 'V1' }, { vehicleNo: 'V2' }]
  const { documents } = await withBackend(
    {
      [ACCESS_SWITCH]: { enabled: true },
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: { lan: { tabs: { tiepnhan: flagsOf('VCE') } } } },
      'eudrTollShipments/s': { tollPartnerId: 'p1', freshKg: 2000 },
      'eudrTollTransship/t': { tollPartnerId: 'p1', inputShipmentIds: ['s'], outputs },
      'eudrBlending/bin': {
        tollPartnerId: 'p1',
        materialType: 'coagulum',
        inputDryKg: 500,
        fills: [{ shipmentRefs: ['t#0'], freshKg: 1000, dryKg: 500, drc: 50 }],
      },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  const weigh = (...weighed: object[]) => outcome(updateDoc(doc(db, 'eudrTollTransship/t'), { outputs: weighed }))
  const first = { vehicleNo: 'V1', weighedKg: 1000, drc: 50, dryKg: 500 }
  expect(await weigh(first, outputs[1]!, { vehicleNo: 'V3', weighedKg: 900 })).toBe('permission-denied')
  expect(await weigh(first, outputs[1]!)).toBe('ok')
  await expect(updateDoc(doc(db, 'eudrTollTransship/t'), { outputs })).rejects.toThrow('đã nhập vào ngăn')
  // Weighed anew, also once lots were made of it.
  const lot = {
    code: '1',
    totalBales: 14,
    totalWeight: 490,
    baleWeight: 35,
    blendingRefs: ['bin'],
    tollPartnerId: 'p1',
  }
  documents.set('eudrFinishedLots/made', lot)
  expect(await weigh({ ...first, weighedKg: 990, dryKg: 495 }, outputs[1]!)).toBe('ok')
  expect(documents.get('eudrBlending/bin')).toMatchObject({ totalWeight: 990, inputDryKg: 495 })
})

test('what the company taps and buys does not become a partner’s by a slip in the list of sources', async () => {
  const sources = [
    { id: 'cty', name: 'Công ty', suffix: '' },
    { id: 'tm', name: 'Thu mua', suffix: 'TM' },
    { id: 'ht', name: 'Hưng Thịnh', suffix: 'HT', partnerId: 'p1' },
    { id: 'sx', name: 'Sông Xanh', suffix: 'SX' },
  ]
  await withBackend({
    'materialSourceSettings/default': { sources },
    'eudrTollPartners/p2': { name: 'Sông Xanh' },
  })
  const link = (at: number) => {
    const { id: materialSourceId, suffix: materialSuffix } = sources[at]!
    return outcome(updateDoc(doc(db, 'eudrTollPartners/p2'), { materialSourceId, materialSuffix }))
  }
  expect([await link(0), await link(1), await link(2), await link(3)]).toEqual([
    'permission-denied',
    'permission-denied',
    'permission-denied',
    'ok',
  ])
  // Nor in the laboratory's own list.
  const inList = (at: number) => {
    const linked = sources.map((one, place) => (place === at ? { ...one, partnerId: 'p2' } : one))
    return outcome(updateDoc(doc(db, 'materialSourceSettings/default'), { sources: linked }))
  }
  expect([await inList(0), await inList(1), await inList(3)]).toEqual(['permission-denied', 'permission-denied', 'ok'])
})
