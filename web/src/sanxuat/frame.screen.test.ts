import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { forget } from '#components/page/drawing'
import { drawNow } from '#components/screens'
import { SxPerm } from '#sanxuat/perm'
import { holdView } from '#sanxuat/view-held'
import { modules, publish } from '#utils/modules'
import { applyTabPermissions, followRights, initFactorySelector, showTab, startFrame, switchFactory } from './frame'
import { tabs } from './tabs'

const open = vi.fn()
for (const tab of tabs)
  tab.file = async () => ({ view: () => tab.key, open: () => open(tab.key, modules.currentFactory) })
const see = { v: 1, c: 0, e: 0, d: 0 } as const
const work = { v: 1, c: 1, e: 1, d: 0 } as const

function be(rights: object | undefined, link = '') {
  sessionStorage.clear()
  vi.stubGlobal('location', new URL(`https://suite.example/app-sanxuat${link}`))
  publish({ currentUser: { id: 'ca1', uid: 'ca1' }, __sxLienKet: undefined })
  vi.spyOn(SxPerm, 'getUser').mockReturnValue(rights)
  initFactorySelector()
  return applyTabPermissions()
}
const shown = () => {
  drawNow()
  return [...document.querySelectorAll<HTMLElement>('.tab')].filter((tab) => !tab.hidden).map((tab) => tab.dataset.tab)
}

beforeEach(() => {
  document.body.innerHTML = '<div id="page"></div>'
  vi.stubGlobal('scrollTo', () => {})
  startFrame()
})
afterAll(() => {
  forget('page')
  publish({ currentUser: undefined, currentFactory: undefined, currentEudrFactory: undefined, __sxLienKet: undefined })
})

test('tabs follow the rights and the kind of the factory', async () => {
  await be({ tabs: { mes: work, kcs: see }, factories: ['A1', 'A2'] })
  expect([modules.currentFactory, modules.currentEudrFactory]).toEqual(['A1', 'A1'])
  expect(shown()).toEqual(['mes', 'kcs'])
  await showTab('kcs')
  await switchFactory('A2') // it makes no block rubber: the tab in front goes
  expect(shown()).toEqual(['mes', 'lytam', 'vattu'])
  expect(open).toHaveBeenLastCalledWith('mes', 'A2')
  expect(document.querySelector('[data-tab=quantri]')).toHaveProperty('dataset.permhide', '1')
  expect(await showTab('quantri')).toBe(false)
  await switchFactory('B9')
  expect(modules.currentFactory).toBe('A2')
})

test('a browser that keeps nothing opens the page all the same', async () => {
  const refuse = () => {
    throw new DOMException('full', 'QuotaExceededError')
  }
  vi.stubGlobal('sessionStorage', { clear() {}, getItem: () => null, setItem: refuse })
  await be({ tabs: { mes: work }, factories: ['A1'] })
  expect([modules.currentFactory, shown()]).toEqual(['A1', ['mes']])
})

test('a form that is open keeps its factory until it is closed, also when the person loses that factory', async () => {
  await be({ tabs: { mes: work }, factories: ['A1'] })
  document.body.insertAdjacentHTML('beforeend', '<div role="dialog"><input type="hidden" id="batchProduct" /></div>')
  vi.spyOn(SxPerm, 'getUser').mockReturnValue({ tabs: { mes: work }, factories: ['A4'] })
  await followRights()
  expect(modules.currentFactory).toBe('A1')
  document.querySelector('[role=dialog]')!.remove()
  await vi.waitFor(() => expect(modules.currentFactory).toBe('A4'), 3000)
})

test('what is being stored of a table is stored for its factory: another one comes into view afterwards', async () => {
  await be({ tabs: { mes: work }, factories: ['A1', 'A3'] })
  let answer = () => {}
  const answered = new Promise<void>((done) => (answer = done))
  const stored = holdView(() => answered.then(() => modules.currentFactory))
  const told = vi.fn()
  publish({ showToast: told })
  const switched = switchFactory('A3')
  // Over a slow network the person reads why it does not come yet.
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith(expect.stringContaining('Đang lưu'), 'info'), 3000)
  answer()
  expect(await stored).toBe('A1')
  await switched
  expect(modules.currentFactory).toBe('A3')
})

test('a link opens its tab at its factory, once, and only what the person may open', async () => {
  await be({ tabs: { mes: work, donggoi: see }, factories: ['A3', 'A1'] }, '?nm=A1&tab=5')
  expect(open).toHaveBeenLastCalledWith('donggoi', 'A1')
  await showTab(2)
  await applyTabPermissions()
  expect(open).toHaveBeenLastCalledWith('mes', 'A1')

  await be({ tabs: { mes: work }, factories: ['A3'] }, '?nm=A1&tab=7')
  expect(open).toHaveBeenLastCalledWith('mes', 'A3')
  expect(document.getElementById('factorySelector')!.hidden).toBe(true)
})

test('who only watches sees every factory; who has a right but no factory works at A3', async () => {
  const offered = () => [...document.querySelectorAll<HTMLOptionElement>('#factorySelect option')].map((o) => o.value)
  await be(undefined)
  drawNow()
  expect(offered()).toEqual(['A1', 'A2', 'A3', 'A4'])
  await be({ tabs: { mes: work } })
  drawNow()
  expect(offered()).toEqual(['A3'])
})
