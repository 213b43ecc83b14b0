// The supervision page: who is here, the catalogs, and the tab that a link asks for.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { currentTab, goToTab, startFrame } from '#components/page/frame'
import { failure, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import * as page from '#giamsatmu/page'
import { fillCnOptions, fillToOptions } from '#giamsatmu/unit-choice'
import { cnList, readMoves } from '#giamsatmu/who-was-where'
import { accountChip, logout } from '#profile/account'
import { startPage } from '#profile/start'
import { addDays, today } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { whenIdle } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { groups } from './tabs'

/** Given names that are there before anybody has signed in. */
import.meta.glob(['./names/*.ts', '!**/*.test.ts'], { eager: true })
/** What runs from the sign-in on, whichever tab is open. */
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])

/** `args` go to the tab's `open`. A tab that is not there changes nothing. */
export const switchTab = (key: string, ...args: unknown[]) => goToTab(key, ...args)

/** Forgets the yield figures that were kept, and reads anew those in front. What somebody fills in stays. */
async function reloadAll() {
  const [{ forgetYield }, { forgetLots }] = await Promise.all([
    import('#giamsatmu/yield/tables'),
    import('#giamsatmu/yield/lots'),
  ])
  forgetYield()
  forgetLots()
  if (['ov', 'plan', 'yield'].includes(currentTab() ?? '')) await goToTab(currentTab())
}
const reloadButton = () =>
  busyButton('↻', reloadAll, { look: 'btn btn-sm', busy: '', id: 'btnReload', title: 'Tải lại số liệu' })

async function readCatalogs() {
  await page.loadMaster()
  void readMoves().catch((error: unknown) => console.warn('moves', error))
}
async function loadCatalogs() {
  await readCatalogs()
  if (currentTab()) await goToTab(currentTab())
}

let ready = false
const catalogs = () =>
  page.catalogs.failed
    ? html`<div class="px-3 pt-2">
        ${failure('Không tải được danh mục đội và điểm tiếp nhận.', 'Kiểm tra mạng rồi thử lại.', () => void loadCatalogs())}
      </div>`
    : nothing

startFrame({
  title: '📝 Giám sát thu hoạch mủ',
  groups: () => (ready ? groups : []), // without the catalogs they would show codes for names
  box: (key) => `pane-${key}`,
  tabClass: 'gtab',
  paneClass: 'tab-pane',
  user: () => html`${reloadButton()} ${accountChip()}`,
  under: () => html`<div style=${ready ? '' : 'display:none'}><div id="bbNhacKy" hidden></div></div>`,
  between: catalogs,
})

let catalogsRead: Promise<void>

async function open() {
  page.initDates()
  for (const [path, load] of Object.entries(background)) load().catch((error) => console.error(`[${path}]`, error))
  await catalogsRead
  ready = true
  redraw()
  await followLink()
  // What is filled in among the trees is there before the network is gone.
  await whenIdle(10_000)
  const isPhone = navigator.maxTouchPoints > 0
  for (const { key, file } of groups.flatMap(({ tabs }) => tabs))
    if (['bb', 'entry', 'kt', 'bp', 'nv'].includes(key))
      await file()
        .then((tab) => isPhone && tab.prepare?.())
        .catch((error: unknown) => console.warn(`[${key}]`, error))
}

/** `?bb=ID` opens a record of minutes, `?tab=plan` a tab; else the overview. */
async function followLink() {
  const link = new URLSearchParams(location.search)
  const minutes = link.get('bb')
  const tab = (link.get('tab') ?? '').replace(/[^a-z]/g, '')
  if (!(minutes ? await switchTab('bb', minutes) : tab && (await switchTab(tab)))) await goToTab()
}

const types = { ok: 'success', err: 'error', info: 'info' } as const
const toast = (message: unknown, type: keyof typeof types = 'info') => showToast(message, types[type])
const { showFigure: fmt, standsForGroup: _cnDaiDien, cnName, toName, figureTile: kpi, loadMaster, initDates } = page
publish({
  toast,
  esc: escapeHtml,
  fmt,
  today,
  logout,
  switchTab,
  _cnDaiDien,
  cnList,
  cnName,
  fillCnOptions,
  fillToOptions,
  toName,
})
publish({
  kpi,
  nextDay: (day: string) => addDays(day, 1),
  _dayShift: (day: string, days: number) => addDays(day, -days),
  loadMaster,
  reloadAll,
  initDates,
})

startPage({ meanwhile: () => (catalogsRead = readCatalogs()), open, field: true }) // the catalogs need no rights
