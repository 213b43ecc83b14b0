/*
 * Drives the map's layers with made-up lots and reads the outcome from the last call of
 * SanluongMap.setTheme, from currentColouring or from the text on the page. Yield tiers, search
 * and field categories are plain functions and are checked directly. The planning and weather
 * tests replace loading, time or the minute clock, so that failures, late changes and midnight can
 * be played through. Each test starts with the same three lots and ends on the status layer,
 * because the current layer and the published modules are shared between tests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { SanluongMap } from './lot-map'
import { mapParts } from './map-layers'
import { refill, TOS } from '#sanluong/page'
import type { Plot } from '#records/plots'
import { modules, publish } from '#utils/modules'
import { changed } from '#utils/news'
import { currentColouring } from './map-colouring'
import { setMapLayer, yieldTiers } from './map-fill'
import { findLots, type FoundLot } from './map-search'
import { fieldCategories, setThemeLayer } from './map-themes'
import { setWeatherLayer } from './map-weather'
import './weather-panel'

/**
 * The real module, kept before beforeEach publishes a stub in its place; afterEach puts it back.
 */
const { EudrPlots } = modules
/**
 * Only the fields that these tests need; the cast hides that the rest is missing.
 */
const plot = (code: string, idbophan: string) =>
  ({
    id: code,
    code,
    loCode: code,
    name: code,
    idbophan,
    geometry: { type: 'Polygon', coordinates: [] },
  }) as Partial<Plot> as Plot

// VA1 and VA2 belong to a reception point each and VA3 to none, which gives the weather test all
// three cases.
beforeEach(() => {
  refill(
    TOS,
    ['to1', 'to2'].map((id) => ({ id, idbophan: id, idphongban: 'd', ten_to: `Tổ SX ${id}` })),
  )
  publish({ EudrPlots: { getPlots: () => [plot('VA1', 'to1'), plot('VA2', 'to2'), plot('VA3', '')] } })
})
// The layer is changed first, while the stubbed lots and the names are still there.
afterEach(async () => {
  await setMapLayer('status')
  refill(TOS, [])
  publish({ EudrPlots })
  vi.useRealTimers()
})

test('yield tiers: the fifty best and the fifty weakest of the year', () => {
  // Yields fall from 1000 by one per lot, so the rank of a lot is the number in its code.
  const rows = (count: number) =>
    Object.fromEntries(
      Array.from({ length: count }, (_, at) => [`VA-${at}`, { qk: 10, nangsuat: 1000 - at, year: 2026 }]),
    )
  const count = (tiers: Map<string, string>) =>
    ['high', 'mid', 'low'].map((tier) => [...tiers.values()].filter((one) => one === tier).length)
  // The best are taken first and the weakest from what is left: 60 lots give 50 high and 10 low,
  // and 50 lots leave nothing for the other tiers.
  expect([130, 60, 50].map((lots) => count(yieldTiers(rows(lots))))).toEqual([
    [50, 30, 50],
    [50, 0, 10],
    [50, 0, 0],
  ])
  const more = {
    VA0: { qk: 1, nangsuat: 1, year: 2026 }, // the same lot as VA-0
    VAX: { qk: 0, nangsuat: 9999, year: 2026 },
    VAY: { qk: 5, nangsuat: 9999, year: 2025 },
  }
  const tiers = yieldTiers({ ...rows(130), ...more })
  // VA0 keeps the tier of VA-0 despite its own yield of 1. VAX with a `qk` of 0 and VAY of an
  // earlier year get none, though their yields are the highest.
  expect(['VA0', 'VAX', 'VAY'].map((key) => tiers.get(key))).toEqual(['high', undefined, undefined])
})

test('search: codes that begin so, then lots on the map, then by code', () => {
  const lot = (code: string, onMap = true, doi = ''): [string, FoundLot] => [
    code,
    { code, ten: '', doi, to: '', onMap, area: 0 },
  ]
  // XX1A holds the text but does not begin with it, 1A1 is not on the map, and QB7 has it only in
  // its team's name.
  const lots = new Map([lot('XX1A'), lot('1A10'), lot('1A2'), lot('1A1', false), lot('QB7', true, 'Đội 1A')])
  const found = (text: string) => findLots(text, lots).map(({ code }) => code)
  // Case and hyphen do not count, and numbers sort by size: 1A2 comes before 1A10.
  expect(found('1-a')).toEqual(['1A2', '1A10', '1A1', 'XX1A'])
  expect(found('đội 1')).toEqual(['QB7'])
  expect(found('?')).toEqual([])
  // The mark `own` lifts a lot above 1A2, which otherwise comes first.
  lots.get('1A10')!.own = true
  expect(found('1a')[0], 'several teams have a lot of this number').toBe('1A10')
})

test('a field as a theme: rare values share a colour, years keep their order', () => {
  const times = (value: string, count: number) => Array<string>(count).fill(value)
  // 'C' occurs twice, one short of a colour of its own, and the empty value is not counted at all.
  const text = fieldCategories({ k: 'giong', t: 'text' }, [...times('A', 5), ...times('B', 3), 'C', 'C', ''], String)
  expect(Object.values(text).map(({ label }) => label)).toEqual(['A', 'B', 'Khác', 'Không có dữ liệu'])
  const years = [...times('2010', 3), ...times('2004', 4), ...times('2007', 9)]
  const axis = fieldCategories({ k: 'namTrong', t: 'year' }, years, String)
  // Checks `ord` and not the order of the keys, since an object lists keys that look like integers
  // in ascending order anyway.
  expect([2004, 2007, 2010].map((year) => axis[year]!.ord)).toEqual([2004, 2007, 2010])
  // From 3 lots for v0 to 42 for v39: each value is frequent enough, so only the limit of 30 cuts
  // them.
  const many = Array.from({ length: 40 }, (_, at) => times(`v${at}`, 3 + at)).flat()
  expect(Object.keys(fieldCategories({ k: 'giong', t: 'text' }, many, String))).toHaveLength(30 + 2)
})

test('a roadmap that cannot be read is no empty one, and the map keeps its layer', async () => {
  await setMapLayer('alert')
  vi.spyOn(SanluongQuyHoach, 'isLoaded').mockReturnValue(false)
  vi.spyOn(SanluongQuyHoach, 'load').mockRejectedValue(new Error('no network'))
  // Not awaited yet: the promise settles only after the dialog has been closed, so awaiting it
  // here would hang.
  const done = setThemeLayer('__qh')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Không tải được lộ trình quy hoạch'))
  document.querySelector<HTMLButtonElement>('[role=alertdialog] button, .modal button')!.click()
  await done
  expect(currentColouring().name).toBe('alert')
})

test('a value that is corrected while the map shows its field gets a colour of its own', async () => {
  vi.spyOn(EudrPlots!, 'ensureLoaded').mockResolvedValue([])
  const setTheme = vi.spyOn(SanluongMap, 'setTheme')
  const lots = ['VA1', 'VA2', 'VA3'].map((code) => ({ ...plot(code, 'to1'), giong: 'GT1' }))
  publish({ EudrPlots: { getPlots: () => lots } })
  await setThemeLayer('giong')
  // The lots are changed in place, so the map's stub returns the corrected values without being
  // published again.
  for (const lot of lots) lot.giong = 'GT 1'
  changed('plots')
  // The third argument of setTheme holds the categories, keyed by value.
  expect(Object.keys(setTheme.mock.lastCall![2])).toContain('GT 1')
})

test('a roadmap that is imported anew colours the map that shows it', async () => {
  const link = (namBanGiao: number) => ({ id: 'a', loKey: 'VA1', maLo: 'VA1', dienTich: 4, namBanGiao }) as never
  vi.spyOn(SanluongQuyHoach, 'isLoaded').mockReturnValue(true)
  vi.spyOn(SanluongQuyHoach, 'load').mockResolvedValue()
  const links = vi.spyOn(SanluongQuyHoach, 'getLinks').mockReturnValue([link(2027)])
  const setTheme = vi.spyOn(SanluongMap, 'setTheme')
  // Runs the key function that the map got last, the second argument of setTheme, on one lot.
  const year = () => setTheme.mock.lastCall![1](plot('VA1', 'to1'))
  await setThemeLayer('__qh')
  expect(year()).toBe('2027')
  links.mockReturnValue([link(2029)])
  changed('roadmap')
  await vi.waitFor(() => expect(year()).toBe('2029'))
})

test('the weather of today follows the declarations and moves on at midnight; that of a past day stays', async () => {
  vi.setSystemTime('2031-05-01T23:59:00+07:00') // before the sign-in, which does not last for years
  const told = (ngay: string, idbophan: string, tinh_trang: string) => ({ ngay, idbophan, tinh_trang })
  // 'khong_biet' is no known kind of weather, so to2 counts as undeclared at first: one point of
  // two.
  const { documents } = await withBackend({
    'cansanluong_thoitiet/a': told('2031-05-01', 'to1', 'mua_to'),
    'cansanluong_thoitiet/b': told('2031-05-01', 'to2', 'khong_biet'),
    'cansanluong_thoitiet/c': told('2031-05-02', 'to2', 'nang'),
  })
  // Takes hold of the layer's minute tick, so that the test can run it by hand instead of waiting.
  let minute = () => {}
  const every = globalThis.setInterval // the back end in this process has timers, too
  vi.spyOn(globalThis, 'setInterval').mockImplementation(((tick: () => void, ms: number) => {
    if (ms === 60_000) minute = tick
    return every(tick, ms)
  }) as never)
  const setTheme = vi.spyOn(SanluongMap, 'setTheme')
  // The keys of VA1, VA2 and VA3 under the key function set last; undefined before the first
  // painting.
  const keys = () => {
    const keyOf = setTheme.mock.lastCall?.[1]
    return modules.EudrPlots!.getPlots().map((one) => keyOf?.(one))
  }
  document.body.innerHTML = '<div id="over"></div>'
  show('over', () => mapParts.overMap?.())
  // drawNow carries out a pending redraw, and the spaces of the template are folded so that whole
  // phrases can be compared.
  const panel = () => {
    drawNow()
    return document.getElementById('over')!.textContent!.replace(/\s+/g, ' ')
  }

  setWeatherLayer()
  await vi.waitFor(() => expect(panel()).toContain('1/2 điểm SX đã khai báo · ● tự cập nhật, lúc 23:59'))
  expect(panel()).toContain('Chưa khai: 1 điểm SX (lô để trong suốt)')
  expect(panel()).toContain('1 lô trên bản đồ chưa gán điểm SX')
  expect(keys()).toEqual(['mua_to', '—', '__noto'])
  documents.set('cansanluong_thoitiet/b', told('2031-05-01', 'to2', 'am_u'))
  await vi.waitFor(() => expect(keys()).toEqual(['mua_to', 'am_u', '__noto']))

  vi.setSystemTime('2031-05-02T00:00:30+07:00')
  minute()
  await vi.waitFor(() => expect(panel()).toContain('Thời tiết 02/05/2031'))
  // On the new day only to2 has declared, so VA1 loses the rain of the day before.
  expect(keys()).toEqual(['—', 'nang', '__noto'])
  // Choosing a past day ends the following of today; the next tick must leave it alone.
  setWeatherLayer('2031-05-01')
  await vi.waitFor(() => expect(panel()).toContain('Thời tiết 01/05/2031'))
  vi.setSystemTime('2031-05-03T00:00:30+07:00')
  minute()
  expect(panel()).toContain('Thời tiết 01/05/2031')
  forget('over')
})
