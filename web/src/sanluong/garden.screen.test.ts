import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { drawNow } from '#components/screens'
import { SanluongAlerts, type Alert } from '#sanluong/alerts/alerts'
import { frame, switchTab } from '#sanluong/frame'
import { LOS, PCS, refill } from '#sanluong/page'
import type { Plot } from '#records/plots'
import { Permissions } from '#utils/account/permissions'
import { modules, publish } from '#utils/modules'
import { startFrame, switchGroup, switchHrTab } from './frame'
import { slOpenFromMap } from './garden'
import { tabsByLink } from './tabs'
import { kpiFigures } from '#sanluong/map/map-kpis'
import { lotsForTitles } from '#sanluong/land-titles/land-titles'

const plot = (loCode: string, code = loCode, more = {}): Plot => {
  const geometry = { type: 'Polygon' as const, coordinates: [] }
  const names = { name: `Lô ${code}`, team: 'Đội bản đồ', to: '', idphongban: '', idbophan: '' }
  return { id: code, loCode, code, ...names, area: 5, year: null, geometry, ...more }
}
const lot = (code: string) => ({ id: code, idvc_danhmuc_lo: code, ten_lo: code, dienTich: 3 })
const page = () => document.getElementById('page')!
const shownTabs = () =>
  [...page().querySelectorAll<HTMLElement>('#subTabs [data-tab]:not([hidden])')].map((tab) => tab.dataset.tab)

const opened: string[] = []
const tab = (text: string) => ({ view: () => text, open: () => opened.push(text) })

beforeEach(() => {
  document.body.innerHTML = '<div id="page"></div>'
  refill(LOS, ['VA1', 'VA2'].map(lot))
  refill(PCS, [{ id: 'p', idvc_phancao: 'p', idvc_danhmuc_lo: 'VA1' }])
  Object.assign(frame, { known: true, mode: 'sanluong', tab: 'map', mayGiamSat: false })
  return () => {
    refill(LOS, [])
    refill(PCS, [])
  }
})
const { EudrPlots } = modules
afterEach(() => {
  Permissions.take([])
  publish({ EudrPlots, openAlertDetail: undefined })
})

test('tabs: rights hide them, groups remember theirs', async () => {
  for (const [key, one] of tabsByLink) one.file = async () => tab(key!)
  startFrame()
  await switchTab('quyhoach')
  expect(frame.tab).toBe('map')
  expect(shownTabs()).toContain('alert')
  expect(shownTabs()).not.toContain('quyhoach')
  await switchTab('dienbien')
  expect(frame.tab).toBe('map')

  // Nobody reads "none" while the lots are still on their way.
  let arrive = () => {}
  const lots = new Promise<void>((done) => (arrive = done))
  frame.readyFor = (key) => (key === 'lo' ? lots : undefined)
  void switchTab('lo')
  await switchTab('map')
  expect(opened.at(-1)).toBe('map')
  const opening = switchTab('lo')
  drawNow()
  expect(document.getElementById('tab-lo')!.textContent).not.toContain('lo')
  arrive()
  await opening
  expect(opened.at(-1)).toBe('lo')
  await switchGroup('vuon')
  expect(frame.tab).toBe('map')
  await switchGroup('cat')
  expect(document.getElementById('tab-lo')!.hidden).toBe(false)
  expect(document.getElementById('tab-map')!.hidden).toBe(true)

  Permissions.take(['planning.see'])
  await switchGroup('vuon')
  drawNow()
  expect(shownTabs()).toContain('quyhoach')

  expect(await switchHrTab('luong')).toBe(false)
  Permissions.take(['garden.doi:V'])
  expect(await switchHrTab('luong')).toBe(true)
})

test('key figures count a lot once, whatever its pieces', () => {
  expect(kpiFigures([])).toEqual({ lots: 2, hectares: 6, active: 1, ktcb: 1, unknown: 0 })
  const plots = [
    plot('VA1', 'VA-1'),
    plot('VA1', 'VA-1'),
    plot('VA2'),
    plot('', 'XX-9'),
    plot('VA3', '', { geometry: undefined }),
  ]
  expect(kpiFigures(plots)).toMatchObject({ lots: 3, active: 1, ktcb: 1, unknown: 1 })
  publish({ EudrPlots: { getPlots: () => plots } })
  expect(lotsForTitles().map(({ code, doiName }) => `${code} ${doiName}`)).toEqual(['VA1 ', 'VA2 ', 'XX-9 Đội bản đồ'])
})

test('an alert to handle: the overdue one first, whichever code of the lot it names', async () => {
  const alerts = [
    { id: 'other', lotId: 'VA2', status: 'active' },
    { id: 'pending', lotId: 'VA1', status: 'pending' },
    { id: 'late', lotId: 'va-1', status: 'active' },
  ]
  const openAlertDetail = vi.fn()
  publish({ openAlertDetail })
  vi.spyOn(SanluongAlerts, 'getActive').mockReturnValue(alerts as Alert[])
  vi.spyOn(SanluongAlerts, 'isOverdue').mockImplementation((alert) => (alert as Alert).id === 'late')
  await slOpenFromMap(plot('VA1', 'VA-1'), 'handle')
  expect(openAlertDetail).toHaveBeenCalledWith('late')
  expect(SanluongAlerts.getActive()[0]!.id).toBe('other')
})
