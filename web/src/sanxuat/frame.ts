// The frame of the factory page: the factory it works for, and the tabs that the person's rights and the kind of factory
// give. A tab's file is loaded at its first opening and its `open` runs at every one, also after a change of the factory.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { topBar } from '#components/page/frame'
import { alsoWaits } from '#components/page/offline-bar'
import { inAddress, tabsInAddress } from '#components/page/place'
import { drawNow, empty, failure, redraw, show } from '#components/screens'
import { openTab } from '#components/page/tab-files'
import { accountChip } from '#profile/account'
import type {} from '#eudr/blending/blending'
import { type FactoryCode, factories } from '#records/factories'
import { factoriesAtWork } from '#sanxuat/core/rights'
import {
  FACTORY_PROCESS,
  getFactoryName,
  getFactoryProcess,
  getFactoryProducts,
  setCurrentFactory,
  worksCoagulum,
} from '#sanxuat/page'
import { showReadOnlyBanner } from '#sanxuat/monitor'
import { SxPerm } from '#sanxuat/perm'
import { viewHeld, whenStored } from '#sanxuat/view-held'
import { keepInTab, tabText } from '#utils/device-store'
import { afterFrame } from '#utils/page/idle'
import { networkIsAway } from '#utils/network'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { type FactoryTab, tabs } from './tabs'
import { changed, onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { heldSaves } from '#utils/documents/when-saved'

const FACTORY = 'currentFactory' // this browser tab's, also on the traceability page
const codes = Object.keys(factories)

let offered: string[] = []
let current: FactoryTab | undefined
const opened: FactoryTab[] = []

export function startFrame() {
  tabsInAddress({
    front: () => current?.key,
    open: (number) => (number ? showTab(Number(number)) : reopen()),
    nameOf: (key) => String(tabs.findIndex((tab) => tab.key === key)),
  })
  inAddress('nm', { read: () => modules.currentFactory, take: (code) => offered.includes(code) && switchFactory(code) })
  show('page', view)
}

alsoWaits.push(heldSaves)
onChanged('heldSaves', (left) => {
  redraw()
  if (!left && !networkIsAway()) notify('Những gì lưu tạm trên máy đã gửi xong.', 'success')
})

// ---- the factory

function factoriesOfUser() {
  if (SxPerm.isAdmin() || SxPerm.isMonitorOnly()) return codes
  const id = me.id
  return factoriesAtWork(
    SxPerm.getUser(id)?.factories,
    modules.TabAdmin?.getUserFactories(id),
    Permissions.getAppScopes('sanxuat').factories,
  )
}

/** The factories that this person may choose, and the one that was last chosen in this browser tab. */
export function initFactorySelector() {
  offered = factoriesOfUser()
  const last = tabText(FACTORY) ?? ''
  takeFactory(offered.includes(last) ? last : offered[0]!)
}

function takeFactory(code: string) {
  setCurrentFactory(code)
  keepInTab(FACTORY, code)
  updateFactoryUI()
}

export async function switchFactory(code: string) {
  if (!Object.hasOwn(factories, code)) return
  if (viewHeld()) await whenStored()
  takeFactory(code)
  await reopen()
}

/** Everything that looks different from factory to factory. */
function updateFactoryUI() {
  publish({ currentProductionLine: 'all' }) // until the processing tab knows it
  changed('factory')
  drawNow()
  const details = document.getElementById('batchTableDetails')
  if (details) details.hidden = worksCoagulum()
  const tanks: { applyMaterialUI?: () => unknown; render: () => unknown } | undefined = modules.EudrBlending
  try {
    tanks?.applyMaterialUI?.()
    tanks?.render()
  } catch (error) {
    console.error('[EudrBlending]', error)
  }
  filterProductsByFactory()
}

/** The batch form offers what is made here. */
function filterProductsByFactory() {
  const made: readonly string[] = getFactoryProducts()
  const list = document.getElementById('batchProduct') // of a line record it is a hidden field
  if (!(list instanceof HTMLSelectElement) || !made.length) return
  for (const option of list.options) if (option.value) option.hidden = option.disabled = !made.includes(option.value)
}

// ---- tabs

const isOffered = (tab: FactoryTab) => SxPerm.canTab(tab.key) && (tab.for?.() ?? true)

/** By position or key; `args` go to the tab's `open`. A tab that is not offered stays closed. */
export async function showTab(which: number | string, ...args: unknown[]) {
  const tab = typeof which === 'number' ? tabs[which] : tabs.find(({ key }) => key === which)
  if (!tab || !isOffered(tab)) return false
  current = tab
  if (!opened.includes(tab)) opened.push(tab)
  scrollTo(0, 0)
  drawNow('page')
  afterFrame(() => showActiveTab(document.getElementById('sxTabs'), '.active'))
  await openTab(tab.file, `tab-${tab.key}`, ...args)
  return true
}

/** The tab in front, for the factory as it is now; where that has no use for it, the first one. */
const reopen = () => showTab(current && isOffered(current) ? current.key : (tabs.find(isOffered)?.key ?? ''))

/** After the rights are known. Once per page it follows the link: `?nm=A1&tab=5`. */
export async function applyTabPermissions() {
  redraw()
  if (modules.__sxLienKet) {
    if (current && !isOffered(current)) await reopen()
    return
  }
  publish({ __sxLienKet: true })
  const link = new URLSearchParams(location.search)
  const [factory, wanted] = [link.get('nm') ?? '', link.get('tab') ?? '']
  if (factory !== modules.currentFactory && offered.includes(factory)) takeFactory(factory)
  if (!/^\d+$/.test(wanted) || !(await showTab(+wanted))) await reopen()
}

let whenClosed: ReturnType<typeof setTimeout> | undefined

/** Rights that were changed while the page is open hold at once. */
export async function followRights() {
  clearTimeout(whenClosed)
  showReadOnlyBanner()
  const now = factoriesOfUser()
  const leaves = !now.includes(modules.currentFactory ?? '')
  // What was typed for one factory would be stored for the next.
  if (leaves && document.querySelector('[role=dialog]')) return void (whenClosed = setTimeout(followRights, 1000))
  const same = now.join() === offered.join()
  offered = now
  if (!same && leaves) return switchFactory(now[0]!)
  await applyTabPermissions()
}

/** Brings the marked element of a strip that is wider than the screen to its middle. */
export function showActiveTab(strip: HTMLElement | null, marked: string) {
  const element = strip?.querySelector<HTMLElement>(marked)
  if (!strip || !element || strip.scrollWidth <= strip.clientWidth + 4) return
  strip.scrollLeft = Math.max(0, element.offsetLeft - (strip.clientWidth - element.offsetWidth) / 2)
}

// ---- screens

function view() {
  if (!modules.currentFactory)
    return html`${topBar({ title: '🏭 Nhà máy' })}
      <p class="k-state" role="status">Đang mở…</p>`
  const name = getFactoryName()
  const { type, chain } = getFactoryProcess()
  return html`${topBar({
      title: html`<span class=${offered.length > 1 ? 'd-none d-md-inline' : ''}>🏭 Nhà máy</span>`, // phones: the choice says it
      subtitle: html`<span class="d-none d-md-inline" title=${chain}>${name}${type && ` • ${type}`}</span>`,
      user: html`${selector()}${accountChip()}`,
    })}
    <nav class="k-tabs nav nav-pills position-relative" id="sxTabs" aria-label="Mục">${tabs.map(tabButton)}</nav>
    ${
      SxPerm.unread
        ? html`<div class="p-2">
            ${failure('Chưa đọc được phân quyền nhà máy.', 'Hiện chỉ xem được số liệu.', () => SxPerm.load(true).then(followRights, console.warn))}
          </div>`
        : nothing
    }
    ${
      tabs.some(isOffered)
        ? nothing
        : empty('Chưa có phần nào mở cho tài khoản này.', html`<a href="/">← Trang chủ</a>`)
    }
    ${repeat(
      opened,
      ({ key }) => key,
      (tab) =>
        html`<main
          class="k-main"
          id="tab-${tab.key}"
          ?hidden=${tab !== current}
          aria-hidden=${tab !== current || nothing}
        ></main>`,
    )}`
}

const selector = () =>
  html`<div id="factorySelector" ?hidden=${offered.length < 2}>
    <select
      class="form-select"
      id="factorySelect"
      aria-label="Nhà máy"
      @change=${({ target }: Event) => switchFactory((target as HTMLSelectElement).value)}
    >
      ${choices(
        offered.map((code) => {
          const { icon, type } = FACTORY_PROCESS[code as FactoryCode]
          const { shortName } = factories[code as FactoryCode]
          return { value: code, label: `${icon} ${code} · ${shortName}${type && ` (${type})`}` }
        }),
        modules.currentFactory ?? '',
      )}
    </select>
  </div>`

const tabButton = (tab: FactoryTab) =>
  html`<button
    type="button"
    class=${tab === current ? 'nav-link tab active' : 'nav-link tab'}
    id=${tab.key === 'candoi' ? 'tabBtnCanDoi' : nothing}
    aria-current=${tab === current ? 'page' : nothing}
    data-tab=${tab.key}
    data-permhide=${SxPerm.canTab(tab.key) ? nothing : '1'}
    ?hidden=${!isOffered(tab)}
    @click=${() => showTab(tab.key)}
  >
    ${tab.label}
    ${
      tab.key === 'mes'
        ? html`<span id="tab2FactoryLabel" class="d-none d-md-inline"
            >— ${getFactoryName()} (${modules.currentFactory})</span
          >`
        : nothing
    }
  </button>`

publish({
  initFactorySelector,
  switchFactory,
  updateFactoryUI,
  filterProductsByFactory,
  _applyLatexTabs: redraw,
  applyTabPermissions,
  showTab,
  _scrollActiveIntoView: showActiveTab,
})
declare module '#utils/modules' {
  interface Modules {
    _scrollActiveIntoView: typeof showActiveTab
    showTab: typeof showTab
    /** The link that the page was opened with has been followed. */
    __sxLienKet: boolean
  }
}
