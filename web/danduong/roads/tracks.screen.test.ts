/*
 * Checks how tracks pass from one driver's device to his colleagues and how their arrivals become
 * the entrance of a lot. Tracks are saved or shared as one user and read as another by changing
 * `page.currentUser`, while the backend goes on judging writes by the identity given to
 * `withBackend`. Answers once read stay in the memory of the tracks module, so the tests that ask
 * for shared tracks use lot codes of their own and call `forgetShared` before they ask again.
 * Device storage and the page's state are reset after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { takeCorrectedCodes } from '#danduong/map/alerts'
import { page } from '#danduong/page'
import type { Lot, LngLat } from '#danduong/routing/route'
import { SHARED_ROUTES } from '#records/shared-routes'
import { addDoc, collection, db, deleteDoc, doc, updateDoc } from '#utils/db'
import { saveRecordedRoute } from './recorded'
import {
  forgetShared,
  getCloudRoutesForLot,
  getLotEntrancePoint,
  getSavedRoutesForLot,
  leadsTo,
  shareTracks,
} from './tracks'

afterEach(() => {
  localStorage.clear()
  Object.assign(page, { currentUser: null, currentPosition: undefined, recordedRoutePoints: [] })
})

test('the way to a lot is kept and shared; whoever drives there next finds it, and the mean of all arrivals', async () => {
  document.body.innerHTML = '<div id="toast"></div>'
  const toast = () => document.getElementById('toast')!.textContent
  const backend = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  page.currentUser = { id: 'lan', name: 'Lan' }
  const lot = { name: 'VA-1', farm: 'Veloa', lotId: 'VA1', center: [20.02, 10.01] as [number, number] }
  // The track has `count` points, 0.001 degrees apart from longitude 10 on; `end` is where the
  // driver stands when he saves.
  const drive = (count: number, end: LngLat) => {
    page.recordedRoutePoints = Array.from({ length: count }, (_, i) => [10 + i / 1000, 20] as LngLat)
    page.currentPosition = { longitude: end[0], latitude: end[1], accuracy: 5, heading: null }
    saveRecordedRoute(lot)
  }
  // Four points are too few to be kept; five are enough.
  drive(4, [10, 20])
  expect(getSavedRoutesForLot('VA1')).toEqual([])
  const stored = () => backend.documents.list(SHARED_ROUTES)
  for (const count of [5, 6, 7, 8]) {
    drive(count, [10, 20])
    await vi.waitFor(() => expect(stored()).toHaveLength(count - 4)) // else the newest may be another
  }
  // Newest first, and three at most: the fourth drive has pushed out the one of 5 points.
  expect(getSavedRoutesForLot('VA1').map(({ pointCount }) => pointCount)).toEqual([8, 7, 6])
  // This replaces the whole store, tracks of VA1 included. The null entry is dropped, and the
  // track without a line gets an empty one, hence lengths 0 and 1.
  localStorage.setItem('savedRoutes', JSON.stringify({ VA2: [{ lotName: 'VA-2' }, null, { coordinates: [[10, 20]] }] }))
  expect(getSavedRoutesForLot('VA2').map(({ coordinates }) => coordinates.length)).toEqual([0, 1]) // older ones
  await vi.waitFor(() => expect(toast()).toBe('💾 Đã lưu & chia sẻ đường đi đến VA-1'))
  expect(await getCloudRoutesForLot('VA1')).toEqual([]) // one's own are there already

  await shareTracks([{ lotKey: 'VA1', lotName: 'VA-1', farm: '', arrivalLng: 10.04, arrivalLat: 20 }])
  localStorage.clear()
  // The empty list just read for Lan would otherwise be served to Mai as well.
  forgetShared('VA1', true)
  page.currentUser = { id: 'mai' }
  // The arrival shared last has no line and is passed over, so the drive of 8 points comes first.
  const [found] = await getCloudRoutesForLot('VA1')
  expect(found).toMatchObject({ savedByName: 'Lan', isCloud: true, pointCount: 8 })
  expect(found!.coordinates[7]).toEqual([10.007, 20])
  const entrance = await getLotEntrancePoint('VA1')
  // Four arrivals at 10 and one at 10.04 give 40 + 10.04 = 50.04, divided by 5: 10.008.
  expect([entrance!.count, entrance!.coord[0].toFixed(3)]).toEqual([5, '10.008'])
  // Marked at home, by mistake: it leads nobody there.
  page.currentUser = { id: 'lan' }
  await shareTracks([{ lotKey: 'VA1', lotName: 'VA-1', farm: '', arrivalLng: 106, arrivalLat: 21 }])
  forgetShared('VA1', true)
  // With a centre given, arrivals must lie within 5 km of it. The five earlier ones do, the one at
  // 106, 21 does not, so count and mean stay the same.
  expect(await getLotEntrancePoint('VA1', [lot.center[1], lot.center[0]])).toEqual(entrance)

  // Nobody shares in another's name, changes a track or takes it away.
  const { id } = stored()[0]!
  const refused = { code: 'permission-denied' }
  await expect(addDoc(collection(db, SHARED_ROUTES), { lotKey: 'VA1', savedBy: 'mai' })).rejects.toMatchObject(refused)
  await expect(updateDoc(doc(db, SHARED_ROUTES, id), { coordsEncoded: '' })).rejects.toMatchObject(refused)
  await expect(deleteDoc(doc(db, SHARED_ROUTES, id))).rejects.toMatchObject(refused)
})

test('nobody fills what all phones load: a driver shares as much as he can drive', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'fills', role: 'user' } })
  page.currentUser = { id: 'fills' }
  // 21 characters repeated 7,000 times make 147,000 for one track. Thirteen, 1,911,000 in all, are
  // taken, and the fourteenth is refused.
  const coordsEncoded = '106.700000,11.200000;'.repeat(7000)
  const place = { lotKey: 'VA9', lotName: 'VA-9', farm: '', arrivalLng: null, arrivalLat: null }
  const stored = () => documents.list(SHARED_ROUTES).length
  for (let count = 1; count <= 13; count++) {
    await shareTracks([{ ...place, coordsEncoded }])
    await vi.waitFor(() => expect(stored()).toBe(count))
  }
  await expect(shareTracks([{ ...place, coordsEncoded }]).then(() => stored())).rejects.toThrow(/permission/)
})

test('ways of colleagues that a weak network brings late are still offered', async () => {
  await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  page.currentUser = { id: 'lan' }
  const way = { coordsEncoded: '106.7,11.2;106.8,11.2', distance: 9, pointCount: 2 }
  await shareTracks([{ lotKey: 'VA4', lotName: 'VA-4', farm: '', arrivalLng: null, arrivalLat: null, ...way }])
  page.currentUser = { id: 'mai' }
  // The patience of `inTime` ends in a microtask instead of after 3 seconds, before the backend
  // can answer.
  const patience = vi.spyOn(globalThis, 'setTimeout').mockImplementation((end) => {
    queueMicrotask(end as () => void)
    return 0 as never
  })
  const late = vi.fn()
  const inTime = getCloudRoutesForLot('VA4', late)
  // The call has set its timer before its first `await`, so the real `setTimeout` can come back at
  // once; `vi.waitFor` below needs it.
  patience.mockRestore()
  expect(await inTime).toEqual([])
  await vi.waitFor(() => expect(late).toHaveBeenCalledWith([expect.objectContaining({ distance: 9 })]))

  // A new map has the lot under its corrected code.
  takeCorrectedCodes([{ idvc_danhmuc_lo: 'VA-5', maCu: ['VA-4'] }])
  // No `late` is passed here, so this asks only because the late answer has ended the pause that
  // the timeout began. VA5 has no kept answer, and the query finds the track under its older code.
  expect(await getCloudRoutesForLot('VA5')).toMatchObject([{ distance: 9 }])
  // The corrected codes outlive a test, so they are emptied for those that follow.
  takeCorrectedCodes([])
})

test('who marks the entrance at the right place corrects a wrong mark, and those who were led to it', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  page.currentUser = { id: 'lan' }
  const centre: LngLat = [106.77, 11.2]
  // The edge is fixed, so an arrival counts up to 500 m from 106.769. Here 0.001 degrees of
  // longitude are about 109 m.
  const edgeAt = (): LngLat => [106.769, 11.2]
  const arrive = async (arrivalLng: number, isManualEntrance?: true) => {
    const before = documents.list(SHARED_ROUTES).length
    const place = { lotKey: 'VA3', lotName: 'VA-3', farm: '', arrivalLng, arrivalLat: 11.2 }
    await shareTracks([{ ...place, ...(isManualEntrance && { isManualEntrance }) }])
    await vi.waitFor(() => expect(documents.list(SHARED_ROUTES)).toHaveLength(before + 1))
    // Without this the entrance found before would be answered again for ten minutes.
    forgetShared('VA3', true)
    return (await getLotEntrancePoint('VA3', centre, edgeAt))?.coord[0]
  }
  expect(await arrive(106.762, true)).toBeUndefined() // pressed on the way, 760 m from the lot
  expect(await arrive(106.766, true)).toBe(106.766)
  expect(await arrive(106.766)).toBe(106.766)
  // The new mark lies about 270 m from the old one. Only arrivals within 100 m of the last mark
  // count, so both at 106.766 drop out.
  expect(await arrive(106.7685, true)).toBe(106.7685)
  // One of the morning, made without a network, comes behind its correction.
  const late = { lotKey: 'VA3', arrivalLng: 106.766, arrivalLat: 11.2, isManualEntrance: true }
  // The earlier of `savedAt` and `createdAt` dates a mark, so this one counts as the oldest
  // although it arrives last.
  documents.set(`${SHARED_ROUTES}/late`, { ...late, savedAt: '2020-01-01T01:00:00Z', createdAt: new Date() })
  forgetShared('VA3', true)
  expect((await getLotEntrancePoint('VA3', centre, edgeAt))?.coord[0]).toBe(106.7685)
})

test('drivers who come from two sides send nobody into the trees between them', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  page.currentUser = { id: 'lan' }
  for (const [i, arrivalLng] of [106.768, 106.7721, 106.7719].entries())
    documents.set(`${SHARED_ROUTES}/${i}`, { lotKey: 'VA6', arrivalLng, arrivalLat: 11.2, createdAt: new Date(i) })
  // Each point is its own edge here, so all three are near and the lot counts as outlined. The two
  // in the east lie 22 m apart and outnumber the one in the west; a mean of all three would be
  // 106.7707.
  const entrance = await getLotEntrancePoint('VA6', [106.77, 11.2], (from) => from)
  expect([entrance!.count, entrance!.coord[0].toFixed(4)]).toEqual([2, '106.7720'])
})

test('a way that was saved before its driver was there leads nobody to the lot', () => {
  const [west, east, south, north] = [106.77, 106.774, 11.2, 11.204]
  const ring = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
    [west, south],
  ]
  const _feature = {
    type: 'Feature',
    properties: {},
    geometry: { type: 'Polygon', coordinates: [ring] },
  } as const
  const lot = { name: 'VA-1', center: [11.202, 106.772] as [number, number], _feature } as unknown as Lot
  const way = (...lngs: number[]) => ({ coordinates: lngs.map((lng): LngLat => [lng, 11.202]) })
  // One end near the lot is enough: 106.776 lies about 220 m east of the edge at 106.774.
  expect(leadsTo(lot, way(106.8, 106.776))).toBe(true)
  // Here the nearer end is about 1,750 m from the edge, beyond the 500 m allowed.
  expect(leadsTo(lot, way(106.8, 106.79))).toBe(false)
  // `_navTarget` takes the place of the edge. The nearer end, 106.8, is about 1,090 m from it.
  expect(leadsTo({ name: 'Tổ 1', center: [11.202, 106.79], _navTarget: [106.79, 11.202] }, way(106.8, 106.776))).toBe(
    false,
  )
})
