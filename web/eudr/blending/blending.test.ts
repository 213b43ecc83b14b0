/*
 * Runs the blending module against a test backend and checks both what the page's list holds and
 * what was stored. Each test seeds documents by path, reads them through EudrBlending or the truck
 * list, then often changes the backend directly to play another device. The tank list and the read
 * days are shared by all tests here, which is why some empty the list first and others use a day
 * of their own. Clock, network and the open form are shared too, so a test that changes one puts
 * it back before it ends.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, disableNetwork, doc, enableNetwork, setDoc } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import type { Tank } from '#records/blending'
import { EudrBlending } from './blending'
import { addDays, today } from '#utils/dates'
import { changed } from '#utils/news'
import { saveTank } from './save-tank'
import { lineOf } from './core/allocations'
import { tankForm } from './tank-form'
import { allRows, form, truckFoundAgain, readTrucks, showForm, type TankForm } from './tank-form-trucks'
import { readSources } from '#eudr/lots/lot-sources'
import { EudrSanLuongXe, lotsOfTruck } from '#eudr/trucks/trucks'

/**
 * The argument is spread last, so it can override the defaults as well as add to them: tank({ date
 * }) moves the tank to another day and leaves it in A1 as number 1.
 */
const tank = (more: object) => ({ date: '2026-07-19', factory: 'A1', tankNo: 1, ...more })

test('the newest tanks come first, and their status follows what is stored', async () => {
  const backend = await withBackend({
    'eudrBlending/a': tank({ status: 'full' }),
    'eudrBlending/b': tank({ status: 'done', date: '2026-07-20' }),
    'eudrBlending/c': tank({}),
  })
  await EudrBlending.taiMayChu()
  // Tank b is dated a day later than the other two and therefore leads.
  expect(EudrBlending.getItems().map(({ id }) => id)).toEqual(['b', 'c', 'a'])

  // Looks into the backend's documents, not the page's list, so the assertions see what was really
  // written.
  const status = (id: string) => backend.documents.get(`eudrBlending/${id}`)?.status
  // A finished tank must not fall back to processing, and an id without a tank must not stop the
  // others from being marked.
  await EudrBlending.markProcessing(['a', 'b', 'c', 'unknown'])
  expect(['a', 'b', 'c'].map(status)).toEqual(['processing', 'done', 'processing'])
  // Written past the page, whose last own write said processing. The next call has to decide by
  // the stored status and bring the list up to date, or it would undo the other device's work.
  backend.documents.commit([{ set: 'eudrBlending/a', data: { status: 'done' }, merge: true }]) // on another device
  await EudrBlending.markProcessing(['a'])
  expect([status('a'), EudrBlending.getById('a')?.status]).toEqual(['done', 'done'])
  // Tank a goes from done back to full. Tank c is processing at this point and is finished by the
  // next call.
  await EudrBlending.reopenIfDone(['a', 'c'])
  await EudrBlending.markDone(['c'])
  expect(['a', 'c'].map(status)).toEqual(['full', 'done'])
})

test('a factory reads the tanks around its day and its compartments; those of all days when somebody wants them', async () => {
  // Dates are counted back from today, so the distances stay the same whenever the test runs.
  const day = (ago: number) => addDays(today(), -ago)
  const { documents } = await withBackend({
    'eudrBlending/a': tank({ date: day(0) }),
    'eudrBlending/near': tank({ date: day(2), factory: 'A3' }),
    'eudrBlending/old': tank({ date: day(70) }),
    'eudrBlending/oldest': tank({ date: day(800) }),
    'eudrBlending/bin': { date: day(70), factory: 'A1', materialType: 'coagulum' },
    'eudrBlending/other': { date: day(70), factory: 'A4', materialType: 'coagulum' },
  })
  vi.stubGlobal('getEudrFactory', () => 'A1')
  const ids = () => EudrBlending.getItems().map(({ id }) => id)
  // Empties the array in place, which works because getItems() hands out the shared list itself.
  EudrBlending.getItems().splice(0) // an earlier test's
  // The second argument is the moment from which a read counts as fresh; with now, an earlier read
  // of the same day does not satisfy it.
  await EudrBlending.ensureDay(day(0), Date.now())
  // Two days ago is near enough, even in A3; 70 days is not. The compartment of A1 is just as old
  // but comes along, while that of A4 stays out.
  expect(ids()).toEqual(['a', 'near', 'bin'])
  EudrBlending.clearWorkDate()
  // Clearing the date starts the reading without returning a promise, hence the waiting. The ids
  // are sorted because their order is not the point here.
  await vi.waitFor(() => expect(ids().sort()).toEqual(['a', 'bin', 'near', 'old', 'oldest', 'other']))

  documents.commit([{ delete: 'eudrBlending/a' }, { set: 'eudrBlending/new', data: tank({ date: day(1) }) }])
  // Reading the day again has to drop the deleted tank and add the new one, yet keep those the
  // day's read does not cover, such as the one 800 days old.
  await EudrBlending.ensureDay(day(0), Date.now())
  expect(ids().sort()).toEqual(['bin', 'near', 'new', 'old', 'oldest', 'other'])

  documents.update('eudrBlending/bin', { status: 'processing' }) // by another part of the page
  // Sets off the listener in blending-frame, which reads around today as no work date is set. It
  // gives nothing to await, so the result is polled.
  changed('tanks')
  await vi.waitFor(() => expect(EudrBlending.getById('bin')?.status).toBe('processing'))
})

test('the tanks behind a lot are read whatever their day; without them its form stays closed', async () => {
  const { documents } = await withBackend({
    'eudrBlending/open': tank({ date: '2024-02-01', status: 'full' }),
    'eudrBlending/used': tank({ date: '2023-02-01', status: 'done', plotCodes: ['P1'] }),
    'eudrBlending/unknown': tank({ date: '2022-02-01', status: 'done' }),
  })
  EudrBlending.getItems().splice(0) // an earlier test's
  // Finds the full tank although it is years away from any day on view; the two finished ones are
  // not fetched.
  await EudrBlending.ensureStatus('full')
  expect(EudrBlending.getItems().map(({ id }) => id)).toEqual(['open'])
  documents.commit([{ set: 'eudrBlending/open', data: { status: 'done' }, merge: true }])
  // The tank no longer matches the status asked for. It must neither linger as full nor vanish
  // from the list.
  await EudrBlending.ensureStatus('full')
  expect(EudrBlending.getById('open')?.status).toBe('done') // of its day it is still a tank

  // A tank that no longer exists must not keep the form closed for good: once the server has
  // answered, its absence counts as read.
  expect(await readSources(['used', 'deleted'], 'full')).toBe(true)
  expect(EudrBlending.getById('used')?.plotCodes).toEqual(['P1'])
  expect(EudrBlending.areHeld(['used', 'deleted'])).toBe(true)
  await disableNetwork(db)
  // Offline, the tank already held is enough to open the form, while one never read is not. The
  // network returns before the assertion, so a failure here does not leave later tests offline.
  const opens = [await readSources(['used'], 'full'), await readSources(['unknown'], 'full')]
  await enableNetwork(db)
  expect(opens).toEqual([true, false])
})

test('lots are found again from the weighings; when these cannot be read the stored ones stay', async () => {
  const day = '2026-07-12' // a day that no other test has read
  const allocation = { soXe: '1-25A', tripNo: 1, doi: 'Đội Veloa', ngay: day, allocatedKg: 5 }
  // Both weighings share team and day and differ in idbophan. The delivery belongs to P1, so
  // VA92024 is the expected lot and VA82024 would show that the point was ignored. The lot is the
  // part before the underscore.
  const backend = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội Veloa' },
    'cansanluong_weighings/1': { idphongban: 'V', idbophan: 'P1', ngay: day, idvc_phancao: 'VA92024_A3' },
    'cansanluong_weighings/2': { idphongban: 'V', idbophan: 'P2', ngay: day, idvc_phancao: 'VA82024_A3' },
    'cansanluong_deliveries/h1': { idphongban: 'V', idbophan: 'P1', ngay: day, vehicleNo: '25A' },
    'eudrBlending/old': tank({
      plotCodes: ['X'],
      allocations: [{ ...allocation, deliveryId: 'h1', plotCodes: ['X'] }],
    }),
    'eudrBlending/toll': tank({ origin: 'toll', plotCodes: ['T'] }),
  })
  await EudrBlending.taiMayChu()
  const getDocs = FirestoreService.getDocs.bind(FirestoreService)
  const broken = vi
    .spyOn(FirestoreService, 'getDocs')
    .mockImplementation((name, options) =>
      name === 'cansanluong_weighings' ? Promise.reject(new Error('mất mạng')) : getDocs(name, options),
    )
  // A failed read has to surface as an error. Taken for an empty answer, it would overwrite the
  // stored lots with none.
  await expect(EudrBlending.refreshBinPlots('old')).rejects.toThrow('mất mạng')
  expect(backend.documents.get('eudrBlending/old')?.plotCodes).toEqual(['X'])
  broken.mockRestore()

  expect(await EudrBlending.refreshBinPlots('old')).toEqual(['VA92024'])
  // The lots are replaced on the tank and on its allocation alike; the allocated 5 kg stay
  // untouched.
  expect(backend.documents.get('eudrBlending/old')).toMatchObject({
    plotCodes: ['VA92024'],
    allocations: [{ plotCodes: ['VA92024'], allocatedKg: 5 }],
  })
  backend.documents.update('cansanluong_weighings/1', { idvc_phancao: 'VA72024_A3' }) // corrected since
  // The second call must go back to the weighings, not repeat the answer it gave a moment ago.
  expect(await EudrBlending.refreshBinPlots('old')).toEqual(['VA72024'])
  // A toll tank has no trucks to trace here, so its stored lots are the answer. An unknown id
  // gives null, which can be told from a tank without lots.
  expect(await EudrBlending.refreshBinPlots('toll')).toEqual(['T'])
  expect(await EudrBlending.refreshBinPlots('unknown')).toBeNull()
})

test('two tanks that are filled from one truck at the same moment do not share a kilogram', async () => {
  const day = '2026-07-19'
  const backend = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội Veloa' },
    'cansanluong_weighings/1': { idphongban: 'V', idbophan: 'P1', ngay: day, idvc_phancao: 'VA92024_A3' },
    'harvestData/t': { importDate: day, soXe: '1-25A', donVi: 'Veloa', wexDvcs: 'A01', muNuoc: 1000, qkMuNuoc: 300 },
  })
  await EudrSanLuongXe.loadForDate(day)
  await EudrSanLuongXe.load()
  const truck = EudrSanLuongXe.getById('t')!
  // `loaded` is the tank as the form found it; left out, the save creates a new one.
  const save = (id: string, kg: number, loaded?: Tank) =>
    saveTank({
      id,
      loaded,
      fields: { date: day, factory: 'A1', tankNo: 3, grade: 'SVR3L' },
      codeOf: (run) => `H3/${run}`,
      lines: new Map([['t', lineOf(truck, kg)]]),
      lost: () => undefined,
    })
  // Together they want 1400 kg of a truck that brought 1000. Whichever is stored first leaves 300,
  // so the other is refused; which one that is stays open, hence the sorted statuses.
  const results = await Promise.allSettled([save('a', 700), save('b', 700)])
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  const refused = results.find((one) => one.status === 'rejected')!
  expect(String(refused.reason)).toContain('chỉ còn 300 kg')

  const done = await Promise.all([save('c', 100), save('d', 100)])
  // The tank saved above holds the first run number, so these two share out 2 and 3 in either
  // order. Equal codes would shrink the set to one.
  expect(new Set(done.map(({ stored }) => stored.code))).toEqual(new Set(['H3/2', 'H3/3']))
  // The truck's 300 kg dry in 1000 kg fresh make 30 percent, so 100 kg fresh give 30 kg dry.
  expect(backend.documents.get('eudrBlending/c')).toMatchObject({
    totalWeight: 100,
    inputDryKg: 30,
    plotCodes: ['VA92024'],
    vehicleRefs: [{ deliveryId: 't', vehicleNo: '1-25A' }],
  })
  const { stored } = done[0]!
  backend.documents.commit([{ set: 'eudrBlending/c', data: { grade: 'SVRL' }, merge: true }]) // while the form is open
  // The form still says SVR3L, just as it was loaded, so it did not change the grade and the other
  // device's SVRL stays. The weight is the form's own change, and the code is not drawn again.
  await save('c', 50, stored)
  expect(backend.documents.get('eudrBlending/c')).toMatchObject({ grade: 'SVRL', totalWeight: 50, code: stored.code })
  backend.documents.delete('eudrBlending/c')
  // Saving must not bring a deleted tank back to life.
  await expect(save('c', 50, stored)).rejects.toThrow('vừa bị xóa')
})

test('a truck that the factory accepts after midnight has the garden lots of the day before, in the form and in its tank', async () => {
  vi.setSystemTime('2027-01-01T05:00:00Z')
  const [before, day] = ['2026-12-31', '2027-01-01']
  // The two trucks made from this differ in soCt alone, so that number decides between the two
  // days.
  const truck = (soCt: string) => ({ importDate: day, source: 'WEX', soCt, soXe: '1-77H', donVi: 'Velo', muNuoc: 500 })
  const team = { idphongban: 'd9', idbophan: 'd9.1' }
  // Each day gets one delivery and one weighing with a lot of its own; the lot found tells which
  // day was matched.
  const on = (ngay: string, lot: string) => ({
    [`cansanluong_deliveries/${lot}`]: { ...team, ngay, vehicleNo: '77H', nuoc: 500 },
    [`cansanluong_weighings/${lot}`]: { ...team, ngay, idvc_phancao: `${lot}_A1`, nuoc: 500 },
  })
  const { documents, settled } = await withBackend({
    'cansanluong_doi/d9': { idphongban: 'd9', ten_doi: 'Velo' },
    'harvestData/night': truck('270101001'),
    'harvestData/evening': truck('270101002'),
    'factoryReceipts/hand': { date: day, vehicleNo: '61C-123.45', plantation: 'Velo', team: 'd9', netWeight: 600 },
    'factoryReceipts/typed': { date: day, vehicleNo: '93C-9', plantation: 'Velo', team: 'd9', netWeight: 700 },
    'harvestData/ticket': { importDate: day, source: 'WEX', soXe: '1-99', donVi: 'Velo', muNuoc: 700 },
    ...on(before, 'VA12001'),
    ...on(day, 'VA12002'),
  })
  await EudrSanLuongXe.loadForDate(day)
  for (const [id, lot] of Object.entries({ night: 'VA12001', evening: 'VA12002' })) {
    expect(await lotsOfTruck(EudrSanLuongXe.getById(id))).toEqual([lot])
    const allocations = [{ deliveryId: id, soXe: '1-77H', ngay: day, allocatedKg: 500 }]
    // Stored without garden lots. The backend adds them after the write, so the test waits until
    // it has settled before looking.
    await setDoc(doc(db, `eudrBlending/${id}`), tank({ date: day, totalWeight: 500, allocations }))
    await settled()
    expect(documents.get(`eudrBlending/${id}`)?.plotCodes).toEqual([lot])
  }
  // The night shift pours it into the evening's tank; of one that was weighed by hand nobody else knows that.
  showForm({ date: before, factory: '', lines: new Map(), typing: new Map() } as unknown as TankForm)
  // The form stands on the day before. The truck whose lots belong to its own day is not offered
  // there.
  expect(allRows().map(({ truck }) => truck.id)).toEqual(['night', 'ticket', 'hand'])
  tankForm.selectAllVisible()
  // Selecting all takes the truck whose number places it in that night and leaves the other two
  // rows to a deliberate choice.
  expect([...form!.lines.keys()]).toEqual(['night'])
  showForm()
  const allocations = [{ deliveryId: 'hand', soXe: '61C-123.45', ngay: day, allocatedKg: 600 }]
  await setDoc(doc(db, 'eudrBlending/hand'), tank({ date: before, totalWeight: 600, allocations }))
  await settled()
  // The tank's date decides for a truck weighed by hand: the tank is dated the day before, so it
  // gets that day's lot.
  expect(documents.get('eudrBlending/hand')?.plotCodes).toEqual(['VA12001'])
  vi.useRealTimers()
  await withBackend() // signed in today
  await EudrBlending.ensureDay(before, Infinity) // what was read in 2027 would be the newest for years
})

test('a truck that turned round to a factory of the other area is not found again for a tank of this one', async () => {
  const day = '2026-07-09'
  const truck = { importDate: day, source: 'WEX', soXe: '1-66H', donVi: 'Velo', muNuoc: 500 }
  await withBackend({ 'harvestData/turned': { ...truck, wexDvcs: 'A02' } })
  // Its id, gone, matches no stored truck, so plate, day, trip and weight are what is left to find
  // it by.
  const line = { kg: 500, soXe: '1-66H', ngay: day, tripNo: 1 }
  for (const [factory, found] of Object.entries({ A1: undefined, A3: 'turned' })) {
    showForm({ date: day, factory, lines: new Map([['gone', line]]) } as unknown as TankForm)
    await readTrucks()
    // Found again may mean either a direct replacement or a row that has taken over the kilograms;
    // both count.
    expect(truckFoundAgain('gone')?.id ?? [...allRows()].find(({ kg }) => kg)?.truck.id).toBe(found)
  }
  showForm()
})

test('without a network a day has not "no trucks", and a truck not "no lots"', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const day = '2026-06-07'
  const truck = { _doiCode: 'd7', ngay: day }
  await withBackend({
    'harvestData/off': { importDate: day, soXe: '1-25A', donVi: 'Veloa', wexDvcs: 'A01', muNuoc: 1000 },
    'cansanluong_weighings/w': { idphongban: 'd7', ngay: day, idvc_phancao: 'VA12005_A1' },
    'cansanluong_weighings/v': { idphongban: 'd8', idbophan: 'd8.1', ngay: day, idvc_phancao: 'VA12006_A1' },
  })
  await disableNetwork(db)
  try {
    // Both calls must fail instead of answering with an empty list, which would read as a fact
    // about the day.
    await expect(EudrSanLuongXe.loadForDate(day)).rejects.toThrow()
    await expect(lotsOfTruck(truck)).rejects.toThrow()
  } finally {
    await enableNetwork(db)
  }
  // The same question succeeds once the network is back, so the failure was not remembered as an
  // answer.
  expect(await lotsOfTruck(truck)).toEqual(['VA12005'])
  // A truck carries latex of two teams.
  expect(await lotsOfTruck({ ...truck, _points: ['d7.1', 'd8.1'] })).toEqual(['VA12006'])
  await EudrSanLuongXe.loadForDate(day)
  expect(EudrSanLuongXe.forFactory('', day)).toHaveLength(1)
})
