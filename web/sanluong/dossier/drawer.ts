// The drawer on the screen: header, figures, strip of tabs, body.
import './drawer.css'
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { onBack } from '#components/page/back-button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { keepInSight } from '#components/page/frame'
import { placeBeside } from '#components/page/mount'
import { forget } from '#components/page/drawing'
import { drawNow, failure, redraw, show, skeleton } from '#components/screens'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { thisYear } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { type DossierRecord, visiblePanels } from './record'
import { reloadTab, drawer, type DossierTab, visibleTabs } from './state'

/**
 * `action` is the button's `data-act`; `argument` is its `data-tab` for the action `tab`,
 * otherwise its `data-arg`.
 */
type Perform = (action: string, argument: string) => unknown

/**
 * What had the focus before the drawer came; it gets it back when the drawer closes.
 */
let opener: Element | null = null
let release: (() => void) | undefined

/** Brings the drawer before the page; `perform` is told what was pressed. */
export function showDrawer(perform: Perform, close: () => void) {
  // The box is made once and then only hidden, so its listeners are added once. They keep the
  // `perform` and `close` of the first call, so later calls must pass functions that do the same.
  let box = document.getElementById('sldOv')
  if (!box) {
    box = document.createElement('div')
    box.id = 'sldOv'
    // One listener serves every button, including those that tabs draw later.
    box.addEventListener('click', ({ target }) => {
      const pressed = (target as Element).closest<HTMLElement>('[data-act]')
      // `closest` may climb beyond the box, and a `data-act` out there is not the drawer's.
      if (!pressed || !box!.contains(pressed)) return
      const { act = '', tab = '', arg = '' } = pressed.dataset
      perform(act, act === 'tab' ? tab : arg)
    })
    // On the window: what lies above the drawer has taken the key by then.
    window.addEventListener('keydown', (event) => {
      // During composition Escape belongs to the input method, and a prevented event has already
      // been used by something else.
      if (event.key !== 'Escape' || !drawer.open || event.defaultPrevented || event.isComposing) return
      if (!document.querySelector('#dialogs .modal')) close()
    })
    placeBeside('dialogs').prepend(box)
  }
  // True for a real opening, false when another lot is shown in the open drawer. Otherwise
  // `opener` would become an element inside the drawer, and the back button would be taken a
  // second time.
  const first = box.hidden || !box.childElementCount
  if (first) {
    opener = document.activeElement
    release = onBack(close)
  }
  box.hidden = false
  document.documentElement.style.overflow = 'hidden'
  show('sldOv', view)
  // The panel must be in the document before it can take the focus, and `SanluongDossier.open`
  // scrolls the body right afterwards.
  drawNow()
  if (first) box.querySelector<HTMLElement>('#sldPanel')?.focus()
}

export function hideDrawer() {
  release?.()
  forget('sldOv')
  const box = document.getElementById('sldOv')
  // Hidden, not removed: the next `showDrawer` finds it and knows by this that it is opening anew.
  if (box) box.hidden = true
  document.documentElement.style.overflow = ''
  // The page may have redrawn its list in the meantime, and then the old element is gone. Without
  // `preventScroll` the list could jump.
  if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true })
  opener = null
}

export const scrollUp = () => document.getElementById('sldBody')?.scrollTo(0, 0)

/**
 * Loads again even when the tab stays the same, which is how a tab shows what it has just changed.
 * Only a real change of tab scrolls to the top.
 */
export function openTab(id?: string) {
  if (!drawer.lot) return
  const before = drawer.tab
  drawer.tab = id || visibleTabs()[0]?.id || ''
  reloadTab()
  if (before !== drawer.tab) scrollUp()
}

/**
 * The body is keyed by lot and tab: a change of either builds new elements, so no input or inner
 * state passes from one lot to another, while a refresh of the same lot keeps them.
 */
const view = () => {
  const { lot } = drawer
  if (!lot) return nothing
  const tabs = visibleTabs()
  // Undefined when the chosen tab is hidden or unknown; `body` then says that there is no content.
  const current = tabs.find(({ id }) => id === drawer.tab)
  return html`<div class="sld-back" data-act="close"></div>
    <aside class="k-drawer sld-panel" id="sldPanel" role="dialog" aria-modal="true" aria-label="Hồ sơ lô" tabindex="-1">
      <header class="sld-head">
        <h2 class="h4 m-0" id="sldTitle">Lô <b>${lot.name}</b> <small class="text-secondary">${lot.code}</small></h2>
        <div class="sld-acts" id="sldActs">${buttons(lot)}</div>
      </header>
      <dl class="sld-chips" id="sldChips">${chips(lot)}</dl>
      <nav class="k-groups nav" id="sldTabs" aria-label="Mục của hồ sơ" ${keepInSight()}>
        ${repeat(
          tabs,
          ({ id }) => id,
          (tab) => tabButton(tab, tab === current, lot),
        )}
      </nav>
      <div class="k-scroll" id="sldBody">${keyed(`${lot.key} ${drawer.tab}`, body(current, lot))}</div>
    </aside>`
}

const button = (act: string, icon: string, title: string, tab?: string) =>
  html`<button
    type="button"
    class="btn btn-outline-secondary btn-sm"
    data-act=${act}
    data-tab=${tab ?? nothing}
    title=${title}
    aria-label=${title}
  >
    ${icon}
  </button>`

const buttons = (lot: DossierRecord) => {
  const mayWrite = me.writes
  // Editing is offered for a lot with a catalog document, and for one known only from the map,
  // where `editLo` explains how to create it. A record without a document, such as a lot that has
  // left the catalog, gets no button.
  return [
    button('map', '🗺️', 'Xem trên bản đồ'),
    mayWrite && (lot.loDocId || !lot.lo.idvc_danhmuc_lo) ? button('edit', '✎', 'Sửa danh mục lô') : nothing,
    button('tab', '👷', 'Danh sách công nhân theo từng phần cây (phần 1, phần 2…)', 'phancao'),
    button('pc', '✂️', 'Mở danh sách phần cạo'),
    mayWrite ? button('alert-new', '⚠️', 'Báo cảnh báo cho lô này') : nothing,
    button('export', '⤓', 'Xuất hồ sơ lô ra Excel'),
    button('close', '✕', 'Đóng (Esc)'),
  ]
}

function chips(lot: DossierRecord) {
  const { context } = drawer
  const { lo, plots, mapArea, alerts, doiId, toId } = lot
  // Only an empty string leaves a figure out. Zero panels are shown as 0, while zero open alerts
  // are turned into an empty string and vanish.
  const chip = (label: string, value: unknown, look = '') =>
    value === ''
      ? nothing
      : html`<div class=${look}>
          <dt>${label}</dt>
          <dd>${value}</dd>
        </div>`
  // The map's area goes before the catalog's: with 12.11 on the map and 12 in the catalog, 12.11
  // is shown. Zero counts as missing in both.
  const area = showNumber(mapArea || lo.dienTich || null, 2)
  const certificate = lo.chung_chi === 'CS' ? 'XP' : (lo.chung_chi ?? '')
  return [
    chip('Đội', (context.doiName?.(doiId) ?? '') || doiId || '—'),
    chip('Điểm tiếp nhận', (context.toName?.(toId) ?? '') || toId || '—'),
    chip('Diện tích', area ? `${area} ha` : '—'),
    chip('Năm trồng', yearAndAge(plantingYear(lo) || plots[0]?.year)),
    chip('Phần cạo', visiblePanels(lot, context).list.length),
    chip('Chứng chỉ', certificate),
    chip('QHBC', lo.qhbc ?? '', 'sld-plan'),
    chip('Cảnh báo mở', alerts.length || '', 'sld-alert'),
  ]
}

function yearAndAge(year: string | number | null | undefined) {
  // In 2026 a lot of 2020 reads "2020 · 6 tuổi". A year still to come gives a negative age, and
  // text that is no number gives NaN; both are shown without an age.
  const age = thisYear() - Number(year)
  return year ? (age >= 0 ? `${year} · ${age} tuổi` : String(year)) : '—'
}

function tabButton(tab: DossierTab, isCurrent: boolean, lot: DossierRecord) {
  const { id, icon, label, badge } = tab
  let count: string | number = ''
  // A failing badge costs the tab only its count, not the whole strip. A count of 0 is still
  // shown.
  try {
    count = badge?.(lot, drawer.context) ?? ''
  } catch (error) {
    console.warn(`[${id}]`, error)
  }
  return html`<button
    type="button"
    class=${isCurrent ? 'nav-link active' : 'nav-link'}
    aria-current=${isCurrent ? 'true' : nothing}
    data-act="tab"
    data-tab=${id}
  >
    ${icon} ${label}
    ${count === '' ? nothing : html`<span class="badge rounded-pill text-bg-secondary">${count}</span>`}
  </button>`
}

/**
 * Content that comes at once is not kept, so `render` runs at every drawing. A promise is kept in
 * `drawer.answer`, and the tab is not asked again until that is cleared.
 */
function body(tab: DossierTab | undefined, lot: DossierRecord): unknown {
  if (!tab) return 'Chưa có nội dung.'
  const trouble = (what: string, error: unknown) => failure(`${what}${reasonOf(error)}`, '', reloadTab)
  try {
    if (!drawer.answer) {
      const content = tab.render(lot, drawer.context)
      if (!(content instanceof Promise)) return content ?? nothing
      // A late answer goes into an object that nobody shows any more.
      const of = `${lot.key} ${tab.id}`
      // The old content stands in until the new comes, but only if it was of the same lot and tab;
      // otherwise a skeleton does.
      const answer = { of, content: drawer.before?.of === of ? drawer.before.content : (skeleton() as unknown) }
      drawer.answer = answer
      // The callbacks write into their own `answer`, not into `drawer.answer`, which may belong to
      // another lot by then.
      content
        .then(
          (come: unknown) => (answer.content = come ?? nothing),
          (error: unknown) => {
            console.warn(`[${tab.id}]`, error)
            answer.content = trouble('Lỗi tải: ', error)
          },
        )
        .finally(redraw)
    }
    const { content } = drawer.answer
    // A tab may answer with a function, which is called at each drawing and so can show its
    // present state without loading again. If it throws, the catch below shows the reason.
    return typeof content === 'function' ? (content as () => unknown)() : content
  } catch (error) {
    console.warn(`[${tab.id}]`, error)
    return trouble('Lỗi hiển thị tab này: ', error)
  }
}
