// The frame of a page: top bar, groups, tabs, and a section for each opened tab.
import { html, nothing } from 'lit-html'
import { directive, Directive, type ElementPart } from 'lit-html/directive.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { afterFrame } from '#utils/page/idle'
import { breathe } from '#utils/page/slices'
import { linkedTab, tabsInAddress } from './place'
import { drawNow, redraw, show, skeleton, type View } from '#components/screens'
import { offered, openTab, type Tab } from './tab-files'
import { forgetMessages, showToast } from '#components/toast'

export interface TabGroup {
  label: string
  tabs: readonly Tab[]
}

export interface FrameOptions {
  title: unknown
  /** The line under the title: the unit, the day. */
  subtitle?: View
  home?: string
  /** One group alone shows no group bar, one tab alone no tab bar. */
  groups: () => readonly TabGroup[]
  /** The right end of the top bar: `userChip(…)`, or the empty element that the profile widget fills. */
  user?: View
  /** Between top bar and groups: the offline bar, a choice of the factory. */
  under?: View
  /** Between the tabs and what they show: filters that several tabs share. */
  between?: View
  /** Further classes by which others find the tabs of this page and their sections. */
  tabClass?: string
  paneClass?: string
  /** Element id of a tab's section; else `tab-KEY`. */
  box?: (key: string) => string
  /** Called with each tab that comes to the front. */
  onTab?: (key: string) => void
  /** The address names the tab as `#key`, not as `?tab=key`. */
  hash?: boolean
}

let frame: FrameOptions | undefined
let current: Tab | undefined
const seen: Tab[] = []
/** The first tab waits for something: who is here, over a slow network. */
let isLate = false
const latest = new Map<TabGroup['label'], string>()

/** What this person may open. */
const groupsOffered = () =>
  (frame?.groups() ?? []).map(({ label, tabs }) => ({ label, tabs: offered(tabs) })).filter(({ tabs }) => tabs.length)
const tabsOffered = () => groupsOffered().flatMap(({ tabs }) => tabs)
const named = (link: string) => tabsOffered().find((tab) => (tab.link ?? tab.key) === link)?.key

/** Draws the frame into `#page`; `openLinked` opens the first tab. */
export function startFrame(options: FrameOptions) {
  frame = options
  tabsInAddress({
    front: () => current && (tabsOffered().length > 1 ? current.key : ''),
    open: (link) => goToTab(link && named(link)),
    nameOf: (key) => tabsOffered().find((tab) => tab.key === key)?.link ?? key,
    hash: options.hash,
  })
  if (!document.getElementById('page')) {
    const page = document.createElement('div')
    page.id = 'page'
    document.body.prepend(page)
  }
  show('page', view)
  isLate = false
  setTimeout(() => {
    isLate = true
    if (!seen.length) redraw()
  }, 300)
}

/** Brings a tab to the front; `args` go to its `open`. A tab that this person does not have is not opened. */
export async function goToTab(key?: string, ...args: unknown[]) {
  const groups = groupsOffered()
  const group = key ? groups.find(({ tabs }) => tabs.some((tab) => tab.key === key)) : groups[0]
  const tab = group?.tabs.find((one) => one.key === key) ?? group?.tabs[0]
  if (!frame || !group || !tab) return false
  current = tab
  latest.set(group.label, tab.key)
  if (!seen.some((one) => one.key === tab.key)) seen.push(tab)
  if (!tab.fill) scrollTo(0, 0) // before the page is another one: the browser would lay it out for that
  drawNow('page')
  frame.onTab?.(tab.key)
  await openTab(tab.file, boxOf(tab), ...args)
  return true
}

/** For whoever follows a link to a tab that he does not have. */
export const sayClosed = () =>
  showToast(
    'Phần bạn tìm không có ở đây, hoặc chưa mở cho tài khoản của bạn. Cần dùng thì nhờ quản trị viên cấp quyền.',
    'warning',
  )

/** The tab that the address names, if the person has it, else the first one. Whoever has chosen one meanwhile stays there. */
export async function openLinked() {
  const link = linkedTab()
  const linked = named(link)
  if (link && !linked) sayClosed()
  await breathe() // the frame has just been drawn
  return goToTab(current?.key ?? linked)
}

/** The key of the tab in front. */
export const currentTab = () => current?.key

const boxOf = ({ key }: Tab) => frame?.box?.(key) ?? `tab-${key}`

function view() {
  const { title, subtitle, home = '/', user, under, between, tabClass, paneClass } = frame!
  const groups = groupsOffered()
  const group = groups.find(({ tabs }) => tabs.some(({ key }) => key === current?.key)) ?? groups[0]
  document.getElementById('page')!.classList.toggle('k-fill', Boolean(current?.fill))
  return html`${topBar({ title, subtitle: subtitle?.(), home, user: user?.() })} ${under?.()}
  ${
    groups.length > 1
      ? html`<nav class="k-groups nav" aria-label="Nhóm chức năng" ${keepInSight()}>
          ${groups.map(
            ({ label, tabs }) =>
              html`<button
                type="button"
                class=${label === group?.label ? 'nav-link active' : 'nav-link'}
                aria-current=${label === group?.label ? 'true' : nothing}
                @click=${() => goToTab(latest.get(label) ?? tabs[0]?.key)}
              >
                ${label}
              </button>`,
          )}
        </nav>`
      : nothing
  }
  ${group && group.tabs.length > 1 ? tabBar(group.tabs, current?.key, (key) => void goToTab(key), group.label, tabClass) : nothing}
  ${between?.()} ${isLate && !seen.length ? html`<div class="k-main">${skeleton()}</div>` : nothing}
  ${repeat(
    seen,
    ({ key }) => key,
    (tab) =>
      html`<main
        id=${boxOf(tab)}
        data-tab=${tab.key}
        class="${tab.fill ? 'k-tab-fill' : 'k-main'} ${paneClass} ${paneClass && tab.key === current?.key ? 'active' : ''}"
        ?hidden=${tab.key !== current?.key}
        aria-hidden=${tab.key !== current?.key || nothing}
      ></main>`,
  )}`
}

/** The first stop of the Tab key: past bars and menus to what the page shows. */
export const skipLink = () =>
  html`<button type="button" class="btn btn-sm visually-hidden-focusable" @click=${toContent}>Tới nội dung</button>`
function toContent() {
  const content = [...document.querySelectorAll<HTMLElement>('main')].find((one) => !one.hidden && one.offsetParent)
  content?.setAttribute('tabindex', '-1')
  content?.focus()
}

/** The top bar by itself, for pages without tabs. */
export const topBar = (bar: { title: unknown; subtitle?: unknown; home?: string | null; user?: unknown }) =>
  html`<header class="k-top">
      ${skipLink()}
      ${
        bar.home === null
          ? nothing
          : html`<a class="btn btn-sm" href=${bar.home ?? '/'} aria-label="Trang chủ"
              >← <span class="d-none d-lg-inline">Trang chủ</span></a
            >`
      }
      <h1 class="k-title">${bar.title}${bar.subtitle ? html`<small>${bar.subtitle}</small>` : nothing}</h1>
      ${bar.user}
    </header>
    <div id="lineBar" class="no-print"></div>`

/** On phones a bar is wider than the screen: its chosen tab moves into sight, and the page stays where it is. */
class InSight extends Directive {
  private shown: Element | null = null
  override update({ element: bar }: ElementPart) {
    afterFrame(() => {
      const chosen = bar.querySelector('.active')
      if (!chosen || chosen === this.shown || !bar.clientWidth) return
      this.shown = chosen
      const [tab, all] = [chosen.getBoundingClientRect(), bar.getBoundingClientRect()]
      if (tab.left < all.left || tab.right > all.right)
        bar.scrollLeft += (tab.left + tab.right - all.left - all.right) / 2
    })
  }
  render() {}
}
export const keepInSight = directive(InSight)

/** A bar of tabs; inside a tab or a drawer, too. */
export const tabBar = (
  tabs: readonly { key: string; label: unknown; badge?: () => unknown }[],
  chosen: string | undefined,
  choose: (key: string) => void,
  label = 'Mục',
  look = '',
) =>
  html`<nav class="k-tabs nav nav-pills" aria-label=${label} ${keepInSight()}>
    ${tabs.map(
      (tab) =>
        html`<button
          type="button"
          class="${tab.key === chosen ? 'nav-link active' : 'nav-link'} ${look}"
          aria-current=${tab.key === chosen ? 'page' : nothing}
          data-tab=${tab.key}
          @click=${() => {
            forgetMessages()
            choose(tab.key)
          }}
        >
          ${tab.label} ${tab.badge?.()}
        </button>`,
    )}
  </nav>`

/** Who is signed in, at the right end of the top bar; with the ids by which others find its parts. */
export function userChip(user: { name: string; role?: string; photo?: string; onClick?: (event: Event) => void }) {
  const { name, role, photo, onClick } = user
  return html`<button
    type="button"
    class="k-user user-info"
    id="userInfo"
    title="Tài khoản"
    aria-haspopup="menu"
    @click=${onClick}
  >
    <span id="userAvatar"
      >${
        photo
          ? html`<img class="k-avatar" src=${photo} alt="" />`
          : html`<span class="k-avatar" aria-hidden="true">${(name[0] ?? 'U').toUpperCase()}</span>`
      }</span
    >
    <span class="d-none d-lg-block" id="userName">${name}${role ? html` <small>${role}</small>` : nothing}</span>
  </button>`
}
