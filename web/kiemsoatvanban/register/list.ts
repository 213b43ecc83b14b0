// The register of laws: search, filters, pages, and the way to a law by its number and back.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { goToTab } from '#components/page/frame'
import { openMenu } from '#components/page/menu'
import { drawNow, empty, failure, redraw, skeleton } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { formatDateVN } from '#kiemsoatvanban/core/format'
import { typeChoices, typeLabel } from '#kiemsoatvanban/document-types/labels'
import { type LegalEntry, page } from '#kiemsoatvanban/page'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { deleteDuplicateDocs, deleteIncompleteDocs, deleteLegalDoc, seedLegalDocs } from './clean-up'
import { CONTENT_CHOICES, filterLaws, STATUS_CHOICES } from './core/filter'
import { allAmending, effectiveReplacement } from './core/law'
import { quickCreateDoc } from '#kiemsoatvanban/updates/quick-add'
import { updates } from '#kiemsoatvanban/updates/state'
import { updatesView } from '#kiemsoatvanban/updates/view'
import { showLegalDetail } from './detail'
import { isLoading, lawByNumber, loading, loadLegalDocs } from './documents'
import { editLegalDoc, openLegalDocModal } from './editor'
import { lawState } from './state'

/**
 * With 45 matching laws there are three pages, and the third holds rows 41 to 45.
 */
const dbPerPage = 20
const PAUSE_MS = 250
/**
 * list() draws its rows through this and navigateToDoc() tells it which row to reach, so both must
 * share the one instance.
 */
const further = unroll()

/**
 * The neutral filter, with pages counted from 1. It is copied, not assigned, because
 * navigateToDoc() may write to `filter.search` and that must not alter these defaults.
 */
const all = { search: '', status: '', type: '', content: '', page: 1 }
/**
 * Changes by the user put a new object here instead of altering the old one: dbNavHistory keeps
 * references, and an altered object would change what the way back restores.
 */
let filter = { ...all }
/** What the list showed before somebody followed a number. */
const dbNavHistory: (typeof filter)[] = []

export const open = () => void loadLegalDocs()

let typing: ReturnType<typeof setTimeout> | undefined
/**
 * Each call cancels the one still waiting. Keys pressed at 0, 100 and 200 ms lead to one redraw,
 * at about 450 ms.
 */
export function debounceLegalSearch() {
  clearTimeout(typing)
  typing = setTimeout(filterLegalDocs, PAUSE_MS)
}

/** The list is drawn from the filters. */
export const filterLegalDocs = () => redraw()

/**
 * Makes the handler for one select. The page returns to 1 because a page number from the longer
 * list means nothing in the new one.
 */
function choose(name: 'status' | 'type' | 'content') {
  return ({ target }: Event) => {
    filter = { ...filter, [name]: (target as HTMLSelectElement).value, page: 1 }
    redraw()
  }
}

/**
 * The filter takes the text at once and only the drawing waits, so a redraw for another reason in
 * the meantime already uses the new text.
 */
function search({ target }: Event) {
  filter = { ...filter, search: (target as HTMLInputElement).value, page: 1 }
  debounceLegalSearch()
}

/**
 * `name` is both the filter's key and the end of the element's id. The chosen value is read from
 * the filter at each drawing, so the select also follows dbNavBack() and navigateToDoc().
 */
const picker = (name: 'status' | 'type' | 'content', label: string, options: { value: string; label: string }[]) =>
  html`<select class="form-select" style="width:10.5rem" id="legal-${name}" aria-label=${label} @change=${choose(name)}>
    ${choices(options, filter[name], label)}
  </select>`

export const view = () => (updates.shown ? updatesView() : register())

/**
 * The way back stands here only while dbNavHistory holds something. `live` compares the search box
 * with its actual content, so a filter set by code replaces text the user has typed.
 */
const register = () =>
  html`<div class="d-grid gap-2 mt-2">
    ${
      dbNavHistory.length
        ? html`<div class="k-bar" id="dbBackBar">${button('← Quay lại danh sách trước', dbNavBack)}</div>`
        : nothing
    }
    <div class="k-bar">
      <input
        class="form-control"
        style="flex:1 1 16rem;width:auto"
        type="search"
        id="legalSearch"
        aria-label="Tìm văn bản pháp luật"
        placeholder="🔍 Tên, số hiệu, tóm tắt, từ khóa"
        .value=${live(filter.search)}
        @input=${search}
      />
      ${picker('type', 'Tất cả loại', typeChoices('external'))} ${picker('status', 'Mọi tình trạng', STATUS_CHOICES)}
      ${picker('content', 'Mọi nội dung', CONTENT_CHOICES)}
      ${
        me.writes
          ? html`<span class="k-push d-flex flex-wrap gap-2">
              <button type="button" class="btn btn-outline-secondary" @click=${showUpdates}>🔄 Cập nhật</button>
              <button type="button" class="btn btn-primary" @click=${() => openLegalDocModal()}>➕ Thêm văn bản</button>
              <button type="button" class="btn btn-outline-secondary" aria-label="Việc khác" @click=${more}>⋯</button>
            </span>`
          : nothing
      }
    </div>
    ${list()}
  </div>`

function showUpdates() {
  updates.shown = true
  redraw()
}

/**
 * For somebody who is no admin the last two places hold a falsy value instead of an entry.
 */
const more = (event: Event) =>
  openMenu(event, [
    { label: '📥 Thêm dữ liệu mẫu', run: seedLegalDocs },
    me.isAdmin && { label: '🧹 Xóa văn bản trùng số hiệu', run: deleteDuplicateDocs, apart: true, danger: true },
    me.isAdmin && { label: '🧹 Xóa văn bản thiếu thông tin', run: deleteIncompleteDocs, danger: true },
  ])

/**
 * A failed reload does not hide laws that were read earlier: the failure is drawn above them. It
 * stands alone only when nothing was ever read.
 */
function list() {
  const trouble = loading.failed
    ? failure('Lỗi tải dữ liệu', 'Kiểm tra mạng rồi thử lại.', () => void loadLegalDocs(true))
    : nothing
  const laws = page.legalDocsCache
  // An empty cache means "no laws" only once it is marked ready. Before that it means a load that
  // failed or has not finished.
  if (!laws.length && !page.legalDocsCacheReady) return loading.failed ? trouble : skeleton()
  const rows = filterLaws(laws, filter, today())
  // No rows still make one page, so `current` never falls to 0; 41 rows make 3.
  const pages = Math.max(1, Math.ceil(rows.length / dbPerPage))
  // The list may have become shorter than the page asked for: with page 3 wanted and 25 rows, page
  // 2 is shown. The filter itself keeps the 3.
  const current = Math.min(filter.page, pages)
  if (!rows.length)
    return html`${trouble}
      <div class="card">
        ${empty(
          'Không có văn bản nào. Hãy thêm mới hoặc seed dữ liệu.',
          me.writes ? button('📥 Thêm dữ liệu mẫu', seedLegalDocs) : nothing,
          '📚',
        )}
      </div>`
  // Page 2 takes rows.slice(20, 40); slice() cuts a last page short by itself.
  return html`${trouble}
    <div class="card" id="legalDocsList">
      <ul class="list-group list-group-flush">
        ${further(rows.slice((current - 1) * dbPerPage, current * dbPerPage), 0, card, 'văn bản')}
      </ul>
    </div>
    ${pager(rows.length, current, pages)}`
}

/**
 * `current` is the page really shown, not the one in the filter, so the arrows step from what the
 * user sees.
 */
function pager(count: number, current: number, pages: number) {
  const turn = (to: number) => () => {
    filter = { ...filter, page: to }
    redraw()
    // The list moves only if its top has gone above the window; a reader who still sees the top is
    // not shifted.
    const list = document.getElementById('legalDocsList')
    if (list && list.getBoundingClientRect().top < 0) list.scrollIntoView() // the buttons stand under it
  }
  // Laws already read stay on screen during a reload, and this word beside the count is the sign
  // of it.
  const state = isLoading() ? html`<span class="text-secondary">Đang cập nhật…</span>` : nothing
  if (pages < 2) return html`<div class="k-bar" id="dbPager"><span>${count} văn bản</span>${state}</div>`
  // Hides the imported `button` inside this function. On page 1 the back arrow would lead to 0 and
  // on the last page the next one to pages + 1, so both bounds disable it.
  const button = (label: string, name: string, to: number) =>
    html`<button
      type="button"
      class="btn btn-outline-secondary"
      aria-label=${name}
      ?disabled=${to < 1 || to > pages}
      @click=${turn(to)}
    >
      ${label}
    </button>`
  return html`<nav class="k-bar align-items-center" id="dbPager" aria-label="Các trang">
    ${button('←', 'Trang trước', current - 1)}
    <span>${current} / ${pages} (${count} văn bản)</span>
    ${button('→', 'Trang sau', current + 1)} ${state}
  </nav>`
}

/**
 * Replacement and amendments come from the helpers and not from the raw fields, since a record may
 * tell them in its related documents or, for a replacement, in its summary.
 */
function card(law: LegalEntry) {
  const { id, number = '', title = '', issuedBy, issuedDate, effectiveDate, expiredDate, hasFullText } = law
  const replacement = effectiveReplacement(law)
  const amending = allAmending(law)
  // A missing fact leaves a falsy value here, which is filtered out before joining, so no
  // separator stands without text.
  const facts = [
    issuedBy,
    issuedDate && `Ban hành ${formatDateVN(issuedDate)}`,
    effectiveDate && `Hiệu lực ${formatDateVN(effectiveDate)}`,
    expiredDate && `Hết hiệu lực ${formatDateVN(expiredDate)}`,
    replacement && `Thay thế bởi ${replacement}`,
    amending && `Sửa đổi bởi ${amending}`,
  ]
  // ring() finds the row by this id, so the two must change together.
  return html`<li class="list-group-item d-flex flex-wrap gap-2 align-items-start" id="legalDoc-${id}" data-id=${id}>
    <div class="flex-fill" style="flex-basis:16rem;min-width:0">
      <div class="d-flex flex-wrap gap-2 align-items-center">
        <strong>${number}</strong><span class="k-st">${typeLabel('external', law.type)}</span>${lawState(law)}
        ${hasFullText ? nothing : html`<span class="k-st">Chưa có nội dung</span>`}
        ${law.needsReview && !law.updatedBy /* nobody has saved its form since the AI filled it in */ ? html`<span class="k-st warn">Cần kiểm tra</span>` : nothing}
      </div>
      ${button(title || number, () => showLegalDetail(id), { look: 'btn btn-link p-0 text-start text-wrap' })}
      <small class="text-secondary d-block">${facts.filter(Boolean).join(' · ')}</small>
    </div>
    ${
      me.writes
        ? html`<span class="d-flex">
            <button type="button" class="btn btn-link" @click=${() => editLegalDoc(id)}>✏️ Sửa</button>
            ${
              me.isAdmin
                ? button('Xóa', () => deleteLegalDoc(id, title || number), { look: 'btn btn-link text-danger' })
                : nothing
            }
          </span>`
        : nothing
    }
  </li>`
}

// ---- to a law by its number, and back

/** Shows the law with this number in the register. */
export async function navigateToDoc(number: string) {
  // Kept before anything changes, and also when the law turns out to be absent: the way back then
  // appears all the same.
  dbNavHistory.push(filter)
  // Must precede the change of tab, or view() would go on drawing the updates in place of the
  // register.
  updates.shown = false
  await goToTab('database', 'external')
  // The number is looked up among the loaded laws, so the load has to end first.
  await loadLegalDocs()
  const law = lawByNumber(number)
  if (law) {
    // Starting from `all` drops the type, status, content and page that might hide the law.
    filter = { ...all, search: number }
    // The list searches as it is typed; the law may be written otherwise than the number that led here.
    if (!filterLaws([law], filter, today()).length) filter.search = law.number!
    // The position counts only under the final search text, so this follows the choice between the
    // two spellings above.
    further.reach(filterLaws(page.legalDocsCache, filter, today()).indexOf(law))
    drawNow()
    // The row has to be in the document before ring() looks for it; the id travels as the timer's
    // extra argument.
    return void setTimeout(ring, 100, law.id)
  }
  // The filter was left alone, but the updates may have been closed above, so the screen is drawn
  // again.
  redraw()
  // Without a loaded register nobody can say that the law is absent, so this comes before the
  // offer to add it.
  if (!page.legalDocsCacheReady) return showToast('Lỗi tải dữ liệu', 'error')
  if (!me.writes) return showToast(`VB "${number}" chưa có trong CSDL.`, 'warning')
  const message = `VB "${number}" chưa có trong CSDL.\n\nBạn có muốn thêm VB này vào CSDL không?\n(Sẽ dùng AI + Google để tự điền thông tin)`
  if (await showCustomConfirm({ message, icon: '📚', confirmText: 'Thêm văn bản' })) await quickCreateDoc(number)
}

/**
 * Does nothing if the row is not drawn, for instance because the user has moved on within the 100
 * ms.
 */
function ring(id: string) {
  const element = document.getElementById(`legalDoc-${id}`)
  if (!element) return
  element.scrollIntoView({ behavior: 'smooth', block: 'center' })
  const { style } = element
  style.transition = 'outline-color 0.3s'
  // The outline starts transparent and gets its colour in the next frame; set together, there
  // would be no earlier colour for the transition to fade from.
  style.outline = '3px solid transparent'
  style.outlineOffset = '-3px'
  requestAnimationFrame(() => (style.outlineColor = 'var(--bs-primary)'))
  setTimeout(() => (style.outline = ''), 2000)
}

/**
 * Goes back one step at a time, last first: after two followed numbers it takes two presses.
 * Search, selects and page return together, and the redraw after the last step removes the bar.
 */
export function dbNavBack() {
  const before = dbNavHistory.pop()
  if (!before) return
  filter = before
  redraw()
}
