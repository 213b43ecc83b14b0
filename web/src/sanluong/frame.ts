// The frame of the page: the choice of the mode, the top bar, and the tabs of both modes. A tab's file is loaded at its
// first opening; afterwards its section is only hidden and shown.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { sayClosed, skipLink } from '#components/page/frame'
import { tabsInAddress } from '#components/page/place'
import { drawNow, failure, redraw, show } from '#components/screens'
import { offered, openTab } from '#components/page/tab-files'
import { frame, type PageMode } from '#sanluong/frame'
import { tellStillComing } from '#sanluong/when-read'
import { unreadCatalogs } from '#sanluong/page'
import { afterFrame } from '#utils/page/idle'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { accountChip } from '#profile/account'
import { alignTableHeads } from './table-heads'
import { GROUPS, HR_TABS, tabsByLink } from './tabs'

const lastTabOfGroup: Record<string, string> = {}
const opened: string[] = []

export function startFrame() {
  tabsInAddress({
    // Until a link has been followed the address says what will be opened.
    front: () => (frame.mode ? inFront() : linked.pending ? undefined : ''),
    open: (key) => (key ? openByLink(key) : backToMode()),
  })
  show('page', view)
}

const HR = 'hr-'
const inFront = () => (frame.mode === 'nhansu' ? HR + frame.hrTab : frame.tab)
/** A link leads into a tab by itself: nobody is asked for a mode meanwhile. */
export const linked = { pending: true }

/** Enters the mode of a tab, and opens it: `lo`, `hr-luong`. */
export const openByLink = (key: string) =>
  key.startsWith(HR) ? modules.chooseMode?.('nhansu', key.slice(HR.length)) : modules.chooseMode?.('sanluong', key)

/** While the catalogs are still on their way. */
export const fetchTab = (key: string) =>
  tabsByLink
    .get(key)
    ?.file()
    .catch(() => {})

// ---- tabs

const groupOf = (key: string) => GROUPS.find((group) => offered(group.tabs).some((tab) => tab.key === key))

/** Who asks for a tab that is not for him reads so, and gets the map. */
export async function switchTab(key: string) {
  if (tabsByLink.get(key)?.for?.() === false) {
    sayClosed()
    key = 'map'
  }
  const group = groupOf(key)
  if (!group) return false
  frame.tab = lastTabOfGroup[group.key] = key
  await bring(key, `tab-${key}`)
  return true
}

/** Opens a group on the sub-tab that was last open in it. */
export async function switchGroup(key: string) {
  const group = GROUPS.find((one) => one.key === key)
  const tab = lastTabOfGroup[key] ?? (group && offered(group.tabs)[0]?.key)
  if (tab) await switchTab(tab)
}

export async function switchHrTab(key: string) {
  if (!offered(HR_TABS).some((tab) => tab.key === key)) {
    sayClosed()
    return false
  }
  frame.hrTab = key
  await bring(HR + key, HR + key)
  return true
}

async function bring(link: string, section: string) {
  if (!opened.includes(section)) opened.push(section)
  scrollTo(0, 0)
  drawNow('page')
  // On phones the bars are wider than the screen.
  afterFrame(() => {
    for (const tab of document.querySelectorAll('#page .nav-link.active'))
      tab.scrollIntoView({ block: 'nearest', inline: 'center' })
  })
  // It draws nothing before: what is not there yet would count as none.
  const whole = () => Promise.all([tabsByLink.get(link)!.file(), frame.readyFor(link)]).then(([file]) => file)
  await openTab(whole, section)
  afterFrame(() => alignTableHeads(document.getElementById(section)))
}

async function callTab(tab: string, name: string, ...args: unknown[]) {
  const named = () => (modules as Record<string, unknown>)[name] as ((...args: unknown[]) => unknown) | undefined
  await tellStillComing(tab)
  try {
    if (!named()) await tabsByLink.get(tab)?.file()
  } catch (error) {
    console.error(`[${tab}]`, error)
  }
  if (named()) return named()!(...args)
  notify('Chưa tải xong mô-đun — tải lại trang rồi thử lại.', 'warning')
}

// ---- screens

const titles: Record<PageMode, [title: string, sub: string]> = {
  sanluong: ['🌿 Quản Lý Lô & Sản Lượng Vườn Cây', 'Danh mục lô • Phần cạo • Sản lượng • Cảnh báo'],
  nhansu: [
    '👥 Quản Lý Nhân Sự & Tiền Lương',
    'Danh sách công nhân toàn công ty · chuyển đội/điểm tiếp nhận · tiền lương',
  ],
}

const view = () =>
  html`${frame.known ? nothing : html`<div class="k-state" role="status">${lateWord}</div>`} ${chooser()} ${topBar()}
    ${
      frame.mode && frame.dataReady && unreadCatalogs.size
        ? html`<div class="p-2">
            ${failure('Chưa tải được đủ danh mục vườn cây.', 'Số liệu, nút bấm trên trang có thể thiếu.', frame.retry)}
          </div>`
        : nothing
    }
    <div id="appWrap" ?hidden=${frame.mode !== 'sanluong'}>${gardenTabs()} ${sections('tab-', frame.tab)}</div>
    <div id="hrWrap" ?hidden=${frame.mode !== 'nhansu'}>${hrTabs()} ${sections('hr-', frame.hrTab)}</div>`

let lateWord = ''
setTimeout(() => {
  lateWord = 'Đang kiểm tra tài khoản…'
  redraw()
}, 600)

const mode = (key: PageMode, icon: string, name: string, text: string) =>
  html`<button type="button" class="k-app text-start" data-mode=${key} @click=${() => modules.chooseMode?.(key)}>
    <span class="k-icon" aria-hidden="true">${icon}</span><b>${name}</b><small>${text}</small>
  </button>`

const chooser = () =>
  html`<div id="slModeScreen" ?hidden=${!frame.known || !!frame.mode}>
    <header class="k-hero">
      <h1 class="h3 m-0 text-center">🌿 Quản Lý Sản Lượng & Nhân Sự Vườn Cây</h1>
      <span ?hidden=${linked.pending}>Chọn chế độ làm việc</span>
    </header>
    <main class="container py-4" style="max-width:46rem">
      <div class="row row-cols-1 row-cols-sm-2 g-3" ?hidden=${linked.pending}>
        <div class="col d-grid">
          ${mode(
            'sanluong',
            '🌿',
            'Sản lượng',
            'Bản đồ vườn cây · danh mục lô · phần cạo · năng suất theo lô · cảnh báo',
          )}
        </div>
        <div class="col d-grid">
          ${mode(
            'nhansu',
            '👥',
            'Nhân sự',
            'Danh sách công nhân toàn công ty · chuyển đội/điểm tiếp nhận · tiền lương',
          )}
        </div>
      </div>
      <p class="text-md-center mt-4 mb-0"><a class="btn btn-link" href="/">← Trang chủ</a></p>
    </main>
  </div>`

function topBar() {
  const [title, sub] = titles[frame.mode ?? 'sanluong']
  return html`<header class="k-top" id="slTopbar" ?hidden=${!frame.mode}>
      ${skipLink()}
      <a class="btn btn-sm" href="/" aria-label="Trang chủ">← <span class="d-none d-lg-inline">Trang chủ</span></a>
      <button type="button" class="btn btn-sm" aria-label="Đổi chế độ" @click=${backToMode}>
        ⊞ <span class="d-none d-lg-inline">Đổi chế độ</span>
      </button>
      <h1 class="k-title">
        <span id="slTitle">${title}</span><small class="d-none d-md-block" id="slSub">${sub}</small>
      </h1>
      ${accountChip()}
    </header>
    <div id="lineBar" class="no-print"></div>`
}

function backToMode() {
  frame.mode = undefined
  redraw()
}

function gardenTabs() {
  const groups = GROUPS.filter((group) => offered(group.tabs).length)
  const current = groupOf(frame.tab)
  return html`<nav class="k-groups nav" id="groupTabs" aria-label="Nhóm chức năng">
      ${repeat(
        groups,
        ({ key }) => key,
        ({ key, label, badge }) =>
          html`<button
            type="button"
            class=${key === current?.key ? 'nav-link active' : 'nav-link'}
            aria-current=${key === current?.key ? 'true' : nothing}
            data-group=${key}
            @click=${() => switchGroup(key)}
          >
            ${label} ${badge?.()}
          </button>`,
      )}
    </nav>
    <nav class="k-tabs nav nav-pills" id="subTabs" aria-label=${current?.label ?? 'Mục'}>
      ${repeat(
        groups.flatMap((group) => offered(group.tabs).map((tab) => ({ ...tab, group }))),
        ({ key }) => key,
        ({ key, label, badge, group }) =>
          html`<button
            type="button"
            class=${key === frame.tab ? 'nav-link active' : 'nav-link'}
            aria-current=${key === frame.tab ? 'page' : nothing}
            data-tab=${key}
            data-group=${group.key}
            ?hidden=${group !== current}
            @click=${() => switchTab(key)}
          >
            ${label} ${badge?.()}
          </button>`,
      )}
    </nav>`
}

const hrTabs = () =>
  html`<nav class="k-tabs nav nav-pills" aria-label="Nhân sự">
    ${offered(HR_TABS).map(
      ({ key, label }) =>
        html`<button
          type="button"
          class=${key === frame.hrTab ? 'nav-link active' : 'nav-link'}
          aria-current=${key === frame.hrTab ? 'page' : nothing}
          data-hrtab=${key}
          @click=${() => switchHrTab(key)}
        >
          ${label}
        </button>`,
    )}
  </nav>`

const sections = (prefix: string, current: string) =>
  repeat(
    opened.filter((id) => id.startsWith(prefix)),
    (id) => id,
    (id) => {
      const isBehind = id !== prefix + current
      return html`<main class="k-main" id=${id} ?hidden=${isBehind} aria-hidden=${isBehind || nothing}></main>`
    },
  )

Object.assign(frame, { switchTab, callTab })
publish({ switchTab, switchGroup, switchHrTab, backToMode })
declare module '#utils/modules' {
  interface Modules {
    chooseMode: (mode: PageMode, tab?: string) => Promise<void>
  }
}
