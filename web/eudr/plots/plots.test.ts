/*
 * Checks how pieces of a garden map become plots, how codes of goods lead to them, and how the
 * page's store loads, replaces and keeps them. The first tests pass plain maps and catalogs to the
 * building and searching functions. The later ones fill a test backend and go through `EudrPlots`,
 * whose state outlives a single test, so they force a load or switch to another source before they
 * look at it. Two of them also ask the backend's own finder about lots that were divided or
 * renamed, which rests on records written when map or catalog change.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forgetPlots, plotFinder } from '#backend/eudr/trace/plots'
import { type GardenFeature, type GardenMap, mapDocuments, mapFeature } from '#records/garden-map'
import { FORMER_PLOTS, type PlotOverride } from '#records/plots'
import { type CatalogLot, farmLotKey } from './lot-matching'
import { gardenPlots, overrideKey } from './plot-records'
import { gardenSearch, piecesFound, plotSearch } from './plot-search'
import { EudrPlots } from './plots'
import { EudrToll } from '#eudr/toll/toll'
import { shapesOf } from './core/screening'
import { goneLots } from '#sanluong/lots/core/gone-lots'
import { goesFirst } from '#utils/page/idle'

/**
 * A closed ring with sides of 0.001 degrees: GeoJSON wants the last position to repeat the first.
 * It encloses a triangle, so a point lies inside while its two offsets from the first corner add
 * up to less than 0.001.
 */
const square = (lng: number) => ({
  type: 'Polygon' as const,
  coordinates: [
    [
      [lng, 11.2],
      [lng + 0.001, 11.2],
      [lng, 11.201],
      [lng, 11.2],
    ],
  ],
})
/**
 * The first two letters of the code name the farm, so 'VA-7-2019' gets the team 'VA-5HK-'. Pieces
 * share one outline unless `lng` is given, and `area` is independent of the outline's real size.
 */
const feature = (code: string, name: string, year: number, lng = 106.7, area = 10): GardenFeature =>
  mapFeature({ code, name, team: `${code.slice(0, 2)}-5HK-`, farm: '', area, year, outline: square(lng) })
const mapOf = (...features: GardenFeature[]): GardenMap => ({ type: 'FeatureCollection', features })

/**
 * The second unit has no `prefix`, yet pieces of UB must still find it.
 */
const units = [
  { id: 'DV.VA', idphongban: 'DV.VA', ten_doi: 'Đội sản xuất Veloa', prefix: 'VA' },
  { id: 'DV.UB', idphongban: 'DV.UB', ten_doi: 'Đội SX Ubrel' },
]
/**
 * Codes that do not begin with UB fall to DV.VA. `more` is spread last, so it can replace any of
 * these fields.
 */
const lot = (code: string, name: string, more: Partial<CatalogLot> = {}): CatalogLot => ({
  id: code,
  idvc_danhmuc_lo: code,
  ten_lo: name,
  idphongban: code.startsWith('UB') ? 'DV.UB' : 'DV.VA',
  ...more,
})
/**
 * The first two codes differ by a dot alone: without it both read VA1012022, so a search that
 * drops punctuation cannot tell them apart. The last lot carries its earlier code in `maCu`.
 */
const lots = [
  lot('VA10.12022', '10_1', { chung_chi: 'PEFC', idbophan: 'T1' }),
  lot('VA1012022', '101'),
  lot('VA72005', '7', { chung_chi: 'CS' }),
  lot('UBH132010', 'H13'),
  lot('VA152021', '15', { chung_chi: 'PEFC', maCu: ['VA512021'] }),
]
const points = [{ id: 'T1', idbophan: 'T1', idphongban: 'DV.VA', ten_to: 'Tổ SX 2_Veloa' }]

test('pieces of the map find their lot by farm, name and planting year', () => {
  const map = mapOf(
    feature('VA-10.1-2022', '10.1', 2022),
    feature('VA-101-2022', '101', 2022),
    feature('VA-7-2019', '7', 2019), // replanted
    feature('UB-H13-2010', 'Lô H13', 2010),
    feature('VA-51-2021', '51', 2021), // its code was corrected since
    { type: 'Feature', geometry: null, properties: {} },
    { type: 'Feature', geometry: square(106), properties: null },
  )
  const plots = gardenPlots({ map, lots, units, points, overrides: {} })
  // Seven features give six plots: the one without geometry and properties is dropped, the one
  // with an outline but no properties stays and is named after its zero-based place, 6. Lot 7 of
  // 2005 must not match the piece of 2019, which still gets its team from the farm.
  expect(plots.map(({ id, loCode, team, certificate }) => [id, loCode, team, certificate])).toEqual([
    ['VA-10.1-2022', 'VA10.12022', 'Đội sản xuất Veloa', 'PEFC'],
    ['VA-101-2022', 'VA1012022', 'Đội sản xuất Veloa', undefined],
    ['VA-7-2019', '', 'Đội sản xuất Veloa', undefined],
    ['UB-H13-2010', 'UBH132010', 'Đội SX Ubrel', undefined],
    ['VA-51-2021', 'VA152021', 'Đội sản xuất Veloa', 'PEFC'],
    ['plot_6', '', '', undefined],
  ])
  // The reception point comes from the lot's `idbophan`, T1. Without a verdict the status is
  // pending.
  expect(plots[0]).toMatchObject({ to: 'Tổ SX 2_Veloa', area: 10, year: 2022, status: 'pending', hasGeometry: true })

  const find = plotSearch(plots)
  // Suffixes such as _05 and -B10 are ignored, and a bare name matches in any case, as h13 does.
  // Empty and null codes must find nothing instead of some first plot.
  const found = ['UB-H13-2010_05', 'VA101.2022', 'VA1012022-B10', 'VA10_1-2022', 'h13', 'VA7', '', null].map(
    (code) => find(code)?.id,
  )
  expect(found).toEqual([
    'UB-H13-2010',
    undefined, // letters and digits alone name two lots
    'VA-101-2022',
    'VA-10.1-2022',
    'UB-H13-2010',
    undefined,
    undefined,
    undefined,
  ])
  // The map's "Tổ 5" is one of the lot's former team.
  const gone = lots.map((one) => (one.id === 'VA1012022' ? { ...one, idphongban: 'DV.UB' } : one))
  const { geometry, properties } = map.features[1]!
  const piece = mapOf({ type: 'Feature', geometry, properties: { ...properties, To: 'Tổ 5' } })
  // The piece stays the same and just the catalog differs, so a change in the result comes from
  // the lot's unit.
  const pointIn = (catalog: CatalogLot[]) =>
    gardenPlots({ map: piece, lots: catalog, units, points, overrides: {} }).map(({ loCode, to }) => [loCode, to])
  // The lot is matched in both catalogs. Once it belongs to DV.UB, the map's own label is dropped
  // instead of being shown under the wrong team.
  expect([pointIn(lots), pointIn(gone)]).toEqual([[['VA1012022', 'Tổ 5']], [['VA1012022', '']]])

  // The key is made of farm and lot name without the year, which is how lot 7 of 2005 reaches the
  // piece 7 of 2019.
  const earlier = plotSearch(plots, lots, ({ ten_lo }) => farmLotKey('VELOA', ten_lo))
  // The ground is that of now, and its rubber came from the trees that stood there before.
  const felled = { id: 'VA-7-2019', code: 'VA72005', year: 2005, certificate: 'CS', geometry: plots[2]!.geometry }
  expect(piecesFound(new Map([['VA-7-2019', [plots[2]!]]]), earlier('VA72005'))).toMatchObject([felled])
})

test('goods of a felled lot lead to its ground also when it has left the catalog', () => {
  const plots = gardenPlots({ map: mapOf(feature('VA-7-2027', '7', 2027)), lots: [], units, points, overrides: {} })
  const now = [lot('VA72027', '7')]
  const lo = lot('VA72005', '7', { chung_chi: 'CS' })
  const former = [{ id: 'VA72005', noi: [{ idphongban: 'DV.VA', idbophan: 'T1', den: '2026-12-31' }], lo }]
  // The catalog of now holds just the lot of 2027, so the older code finds nothing until the lots
  // that are gone are added to it.
  expect(gardenSearch(plots, now, units)('VA72005')).toBeUndefined()
  const found = gardenSearch(plots, [...now, ...goneLots(now, former)], units)('VA72005')
  expect(found).toMatchObject({ id: 'VA-7-2027', code: 'VA72005', year: 2005, certificate: 'CS' })

  // Joined to its neighbour 7 of 10 ha; a lot that was larger than what lies there now was divided.
  const of = (dienTich: number) =>
    former.map((one) => ({ ...one, lo: lot('VA82005', '8', { viDo: 11.2003, kinhDo: 106.7003, dienTich }) }))
  // No piece is named 8, so the lot must be found by its point. That lies 0.0003 degrees from the
  // corner both ways, a sum of 0.0006, and thus inside the outline of piece 7.
  const foundOf = (dienTich: number) =>
    gardenSearch(plots, [...now, ...goneLots(now, of(dienTich))], units)('VA82005_B10')
  // 4 ha fit into the piece's 10 ha, so the lot is taken as part of it. 20 ha do not, and no
  // ground is better than a wrong one.
  expect([foundOf(4), foundOf(20)]).toMatchObject([{ id: 'VA-7-2027', code: 'VA82005', year: 2005 }, undefined])
})

test('a verdict holds for the outline that was screened; corrections go before it', () => {
  const broken = vi.spyOn(console, 'warn').mockReturnValue()
  const map = mapOf(feature('VA-7-2019', '7', 2019), feature('VA-8-2019', '8', 2019), feature('VA-9-2019', '9', 2019))
  const records = { lots: [], units, points, overrides: {} }
  const before = gardenPlots({ ...records, map })
  const shapes = shapesOf(before)
  // A verdict carries the shape of the outline it was made for. That shape is what later decides
  // whether it still holds.
  const verdicts = Object.fromEntries(before.map(({ id }) => [id, { risk: 'low' as const, shape: shapes.get(id)! }]))
  // Values come as typed text. '12,5' is read as 12.5 and '2018.7' as 2018, while the empty team,
  // 'abc' and the broken JSON leave the map's values in place. The third correction is a valid
  // outline elsewhere, so the verdict no longer fits and the plot is pending again.
  const corrections: PlotOverride[] = [
    { area: '12,5', year: '2018.7', team: '' },
    { area: 'abc', geometryJson: '{' },
    { geometryJson: JSON.stringify(square(100)) },
  ]
  // Corrections are paired with plots by position, so their order must follow that of the
  // features.
  const overrides = Object.fromEntries(corrections.map((one, at) => [overrideKey(before[at]!), one]))
  const now = gardenPlots({ ...records, map, verdicts, overrides })
  expect(now.map(({ status, area, year, team }) => [status, area, year, team])).toEqual([
    ['compliant', 12.5, 2018, 'Đội sản xuất Veloa'],
    ['compliant', 10, 2019, 'Đội sản xuất Veloa'],
    ['pending', 10, 2019, 'Đội sản xuất Veloa'],
  ])
  // One warning is expected for the whole run, although the second correction holds two unusable
  // values.
  expect(broken).toHaveBeenCalledOnce()

  // The id is the same but the outline moved from 106.7 to 107, so the old verdict must not be
  // shown for it.
  const redrawn = mapOf(feature('VA-7-2019', '7', 2019, 107))
  expect(gardenPlots({ ...records, map: redrawn, verdicts })[0]!.status).toBe('pending')
})

/**
 * Stands behind the stubbed `localStorage`, so tests can plant and inspect the device's copy of
 * the map directly.
 */
const device = new Map<string, string>()
const toasts: string[] = []
beforeEach(() => {
  device.clear()
  // Emptied in place, because the stub below and the tests hold this same array.
  toasts.length = 0
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => device.get(key) ?? null,
    setItem: (key: string, value: string) => device.set(key, value),
    removeItem: (key: string) => device.delete(key),
  })
  vi.stubGlobal('showToast', (text: string, type: string) => toasts.push(`${type}: ${text}`))
})
// Also takes away the page mode and partner that the last test stubs; left in place they would
// turn the store to a partner's plots.
afterEach(() => vi.unstubAllGlobals())

test('a map is uploaded with one version everywhere; a device without network keeps the one it has', async () => {
  const backend = await withBackend()
  // A Blob takes the path of a chosen file, which is read and checked first. Failures do not
  // reject: they show up as a toast.
  const upload = (content: unknown) => EudrPlots.uploadGardenGeoJson(new Blob([JSON.stringify(content)]))
  await upload(mapOf())
  expect(toasts).toEqual(['error: Lỗi tải bản đồ: File không phải FeatureCollection hợp lệ hoặc rỗng'])
  await upload(mapOf(feature('VA-7-2019', '7', 2019, 685_000))) // metres
  // `splice(1)` takes out what came after the first toast, so the next check again starts at index
  // 1.
  expect(toasts.splice(1)).toEqual([expect.stringContaining('không phải kinh độ, vĩ độ')])
  // One bad outline refuses the whole map: the error is the sole toast, with no start or success
  // beside it, and it names the lot to redraw.
  await upload(mapOf(feature('VA-7-2019', '7', 2019), feature('VA-8-2019', '8', 2019, 685_000)))
  expect(toasts.splice(1)).toEqual([
    expect.stringContaining('hãy vẽ lại 1 lô có tọa độ không phải kinh độ, vĩ độ (WGS 84): VA-8-2019'),
  ])
  await upload(mapOf(feature('VA-7-2019', '7', 2019)))
  expect(toasts.slice(1)).toEqual(['info: Đang tải lên 1 lô…', 'success: ✅ Đã tải lên bản đồ vườn: 1 lô'])
  const stored = backend.documents.get('app_settings/gardenGeoJson')!
  expect(stored).toMatchObject({ data: device.get('rubberLotGeoJson'), featureCount: 1 })
  // The small version document must match the stamp on the device, as that pair tells whether the
  // copy is current.
  const version = { updatedAt: device.get('rubberLotGeoJsonStamp'), featureCount: 1 }
  expect(backend.documents.get('app_settings/gardenGeoJsonMeta')).toEqual(version)
  expect(EudrPlots.findPlot('VA-7-2019')?.year).toBe(2019)

  // Elsewhere a newer map was uploaded.
  const newer = mapDocuments(mapOf(feature('VA-8-2019', '8', 2019), feature('VA-9-2019', '9', 2019)), new Date())
  // Just the map document changes here, not its version document, so even a forced load still
  // gives the single plot of the device's copy.
  backend.documents.set('app_settings/gardenGeoJson', newer.document)
  await EudrPlots.ensureLoaded(true)
  expect(EudrPlots.getPlots()).toHaveLength(1)
  const { disableNetwork, enableNetwork, db } = await import('#utils/db')
  await disableNetwork(db)
  await EudrPlots.taiLaiBanDo()
  expect(toasts.at(-1)).toMatch(/^error: Lỗi tải bản đồ: /)
  // A failed reload must leave the copy on the device as it was.
  expect(device.get('rubberLotGeoJson')).toBe(stored.data)
  await enableNetwork(db)
  await EudrPlots.taiLaiBanDo()
  expect(toasts.at(-1)).toBe('success: ✅ Đã tải lại: 2 lô có tọa độ')
})

test('a map that was corrected elsewhere comes to devices that have an older copy', async () => {
  const mapAt = (lng: number, day: string) => mapDocuments(mapOf(feature('VA-7-2019', '7', 2019, lng)), new Date(day))
  const [older, newer] = [mapAt(106.7, '2026-01-02'), mapAt(106.8, '2026-03-04')]
  const stored = ({ document, version }: typeof newer) => ({
    'app_settings/gardenGeoJson': document,
    'app_settings/gardenGeoJsonMeta': version,
  })
  const { documents } = await withBackend(stored(older))
  // The device starts with the same map and stamp as the backend, so it has nothing to fetch until
  // both documents are replaced below.
  device.set('rubberLotGeoJson', older.document.data).set('rubberLotGeoJsonStamp', older.document.updatedAt)
  const outline = () => JSON.stringify(EudrPlots.findPlot('VA-7-2019')?.geometry)
  let rest = () => {}
  // The executor runs at once, so `rest` is already the real resolver. While this promise is open,
  // the look for a newer map is held back and the first load has to answer from the device.
  goesFirst(new Promise<void>((done) => (rest = done)))
  await EudrPlots.ensureLoaded(true)
  expect(outline()).toContain('[106.7,11.2]') // nobody waits for a newer one
  for (const [path, data] of Object.entries(stored(newer))) documents.set(path, { ...data })
  rest()
  await vi.waitFor(async () => {
    await EudrPlots.ensureLoaded(true) // an earlier question may still have been under way
    expect(outline()).toContain('[106.8,11.2]')
  })
})

test('a felled lot is found among those that have left their team', async () => {
  const noi = [{ idphongban: 'DV.VA', idbophan: 'T1', den: '2026-12-31' }]
  // VA72027 merely changed team, so its record has no `lo` and the query for former lots passes it
  // over. VA72005 has one, and its name 7 leads to the piece planted in 2027.
  await withBackend({
    'app_settings/gardenGeoJson': mapDocuments(mapOf(feature('VA-7-2027', '7', 2027)), new Date()).document,
    'cansanluong_doi/DV.VA': units[0]!,
    'cansanluong_lo/VA72027': lot('VA72027', '7'),
    'cansanluong_lo_cu/VA72005': { noi, lo: lot('VA72005', '7') },
    'cansanluong_lo_cu/VA72027': { noi },
  })
  await EudrPlots.ensureLoaded(true)
  expect(EudrPlots.findPlot('VA72005')).toMatchObject({ id: 'VA-7-2027', year: 2005 })
})

test('goods of a lot that was divided under new names keep its ground and its verdict', async () => {
  // The date grows with the index, so the second map is the newer one. Lot 7 is the same in both;
  // lot 8 gives way to 8A and 8B.
  const [was, now] = [
    mapOf(feature('VA-7-2005', '7', 2005), feature('VA-8-2005', '8', 2005)),
    mapOf(feature('VA-7-2005', '7', 2005), feature('VA-8A-2027', '8A', 2027), feature('VA-8B-2027', '8B', 2027)),
  ].map((map, at) => mapDocuments(map, new Date(2026, 1, 1 + at)).document)
  // The shape is computed from the same outline that piece 8 has, so the verdict counts for it.
  const verdicts = { 'VA-8-2005': { risk: 'low', shape: shapesOf([{ id: '8', geometry: square(106.7) }]).get('8') } }
  const { documents, settled } = await withBackend({
    'app_settings/gardenGeoJson': was!,
    'app_settings/eudrWhisp': { results: verdicts },
    'cansanluong_doi/DV.VA': units[0]!,
    'cansanluong_lo/VA72005': lot('VA72005', '7'),
    'cansanluong_lo/VA82005': lot('VA82005', '8', { chung_chi: 'PEFC', dienTich: 10, viDo: 11.2003, kinhDo: 106.7003 }),
  })
  // Map and catalog change together: afterwards neither knows lot 8, and its ground, certificate
  // and verdict must come from what was kept of it.
  documents.commit([{ set: 'app_settings/gardenGeoJson', data: now! }, { delete: 'cansanluong_lo/VA82005' }])
  await settled()
  const found = [{ code: 'VA82005', year: 2005, certificate: 'PEFC', status: 'compliant', area: 10 }]
  forgetPlots()
  // The backend's finder and the page's finder below must give the same answer for this lot.
  expect(plotFinder(documents)('VA82005_B10')).toMatchObject(found)
  await EudrPlots.ensureLoaded(true)
  const [plot] = (await EudrPlots.gardenFinder())('VA82005')
  // The coordinates are nested one level deeper than in the drawn polygon, as in a GeoJSON
  // MultiPolygon.
  expect(plot).toMatchObject({ ...found[0], geometry: { coordinates: [square(106.7).coordinates] } })
})

test.each(['map', 'catalog'])(
  'goods of before a correction of the lot’s code keep its ground; first corrected: %s',
  async (first) => {
    const mapAt = (day: number, ...features: GardenFeature[]) =>
      mapDocuments(mapOf(...features), new Date(2026, 1, day)).document
    const { documents, settled } = await withBackend({
      'app_settings/gardenGeoJson': mapAt(1, feature('VA-51-2021', '51', 2021), feature('VA-8-2005', '8', 2005)),
      'cansanluong_doi/DV.VA': units[0]!,
      'cansanluong_lo/VA512021': lot('VA512021', '51'),
      'cansanluong_lo/VA82005': lot('VA82005', '8'),
    })
    // 6 ha of the 10 ha that lot 8 had, so the area tells below whether the old ground or the part
    // was found.
    const part = feature('VA-8A-2005', '8A', 2005, 106.7, 6)
    const steps = {
      map: () => documents.set('app_settings/gardenGeoJson', mapAt(2, feature('VA-15-2021', '15', 2021), part)),
      catalog: () =>
        documents.commit([
          { delete: 'cansanluong_lo/VA512021' },
          { set: 'cansanluong_lo/VA152021', data: { ...lot('VA152021', '15'), maCu: ['VA512021'] } },
          // Its entry became that of one part.
          { delete: 'cansanluong_lo/VA82005' },
          { set: 'cansanluong_lo/VA8A2005', data: { ...lot('VA8A2005', '8A'), maCu: ['VA82005'] } },
        ]),
    }
    // Waiting after each step lets the backend deal with the first change while the other is still
    // to come, which is where the two orders differ.
    for (const step of first === 'map' ? [steps.map, steps.catalog] : [steps.catalog, steps.map]) {
      step()
      await settled()
    }
    forgetPlots()
    const find = plotFinder(documents)
    // A mere change of code leads to the piece under its new name. The divided lot instead keeps
    // its 10 ha, although `maCu` of 8A points to the same old code.
    expect(find('VA512021_B10')).toMatchObject([{ id: 'VA-15-2021' }])
    expect(find('VA82005')).toMatchObject([{ code: 'VA82005', area: 10 }])
    // The map was a wrong one.
    documents.set('app_settings/gardenGeoJson', mapAt(3, feature('VA-8-2005', '8', 2005)))
    await settled()
    // Lot 8 is on the map again, so the record of its former ground must go.
    expect(documents.get(`${FORMER_PLOTS}/VA82005`)).toBe(null)
  },
)

test('all who ask share one load, and a change of partner brings that partner’s plots', async () => {
  // The key joins partner and plot code. `tollPartnerId` has to be in the record too, as
  // corrections are queried by it.
  await withBackend({ 'eudrPlotOverrides/plots2~GC-001': { tollPartnerId: 'plots2', name: 'Lô nhà' } })
  const getPlots = vi
    .spyOn(EudrToll, 'getPlots')
    .mockImplementation(async (tollPartnerId) => [{ code: 'GC-001', tollPartnerId, whispRisk: 'high' }])
  let partner = 'plots1'
  vi.stubGlobal('getEudrMode', () => 'toll')
  vi.stubGlobal('getTollPartner', () => partner)
  // Both calls come before the partner changes, so the second joins the load that the first began.
  const early = [EudrPlots.ensureLoaded(), EudrPlots.ensureLoaded()]
  partner = 'plots2'
  // The third call starts a load for plots2. When that of plots1 ends it finds itself replaced,
  // leaves the list alone, and its callers wait for the new one, so all three get plots2.
  const lists = await Promise.all([...early, EudrPlots.ensureLoaded()])
  expect(getPlots.mock.calls).toEqual([['plots1'], ['plots2']])
  for (const list of lists)
    expect(list).toMatchObject([{ name: 'Lô nhà', tollPartnerId: 'plots2', status: 'non_compliant' }])
  expect(EudrPlots.getStats()).toMatchObject({ total: 1, non_compliant: 1, withGeo: 0 })
  // Asks for a partner the page no longer shows. The correction belongs to plots2, so here the
  // name falls back to the code.
  expect(await EudrPlots.tollPlotsFor('plots1')).toMatchObject([{ name: 'GC-001', tollPartnerId: 'plots1' }])
})
