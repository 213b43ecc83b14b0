// The search field with what it finds as somebody types, and what a chosen result leads to.
import { teams } from '#records/teams'
import { html, nothing } from 'lit-html'
import { drawNow, show, typed } from '#components/screens'
import { startNavigation } from '#danduong/guide'
import { DOI_TEN } from '#danduong/map/lots'
import { page } from '#danduong/page'
import { calculateDistance } from '#danduong/routing/geometry'
import { showToast } from '#danduong/toast'
import { publish } from '#utils/modules'
import { setStart, toLngLat, showNavigationPanel, startChip } from './destination'
import { searchInput, foundLots, hideResults, showResults, writeSearch } from './found'
import { searchLots } from './lot-index'
import type { SearchResult } from './results'
import { diToiDiemGiao, diToiTruSo } from './place-layers'
import { isComing, places, placesChanged, timTrongO, timTruSo } from './place-store'
import { laCauDiemGiao, laCauTruSo, namesPoint } from './places'
import { parseLotQuery, searchKey, splitFromTo, normalizeVietnamese } from './words'

/**
 * Looks up what stands in the search field on each keystroke and on submit, lists the results, and
 * turns the chosen one into a destination. Typing only ever lists, through `searchNow`; the button
 * may open the first result directly or read the text as a start and a destination. The results
 * are kept by `showResults` and read back with `foundLots` when `barView` draws. Choices end in
 * `openResult`, which tells apart reception points, sites, lots with a position and lots without
 * one. If a list of places is not there yet, a notice stands in for results until it arrives.
 */
const MAX_RESULTS = 10
/**
 * The keys are those of `places`, so one key serves the list, `isComing` and the wording of the
 * notice.
 */
const named = { _diemGiao: 'điểm tiếp nhận', _truSo: 'trụ sở, nhà máy' }
/** Why nothing of a list can be found. */
const missing = (list: keyof typeof named) =>
  isComing(list)
    ? `Đang tải danh sách ${named[list]}, chờ một chút`
    : `Chưa có danh sách ${named[list]} trong máy — đăng nhập và mở app khi có mạng một lần`
/**
 * Taken from the first team when the module loads, so `teams` must have at least one entry.
 */
const [letters, example] = Object.entries(teams)[0]!
const EXAMPLE = html`ví dụ <b>112</b> hoặc <b>${letters} 112</b>`

/**
 * `more` may be negative: 4 results give -6, and the view shows its line only above zero. 14
 * results give ten rows and "4 more".
 */
const list = (head: unknown, results: SearchResult[] = [], more = 0) =>
  showResults({ head, results: results.slice(0, MAX_RESULTS), more })
export const showFound = (title: unknown, results: SearchResult[]) => list(title, results)

/** What is said in place of results. */
let without = ''
/**
 * The sentence is remembered as it is shown, so that the handler of `placesChanged` can recognise
 * it later.
 */
const listWithout = (which: keyof typeof named) => list((without = `${missing(which)}.`))

function searchNow() {
  const text = typed('searchInput')
  const query = text.toLowerCase()
  if (!query) return hideResults()
  // The notice comes first because a search through an empty list would look like "no such place".
  // A query that merely holds the word for a reception point gets it only if no lot fits either.
  if (!places._diemGiao.length && (laCauDiemGiao(query) || (namesPoint(query) && !searchLots(query).length)))
    return listWithout('_diemGiao')
  if (!places._truSo.length && laCauTruSo(query)) return listWithout('_truSo')
  const results = timTrongO(query)
  if (results.length)
    return list(
      results[0]!.near && html`Các lô gần bạn — gõ thêm số lô, ${EXAMPLE}`,
      results,
      results.length - MAX_RESULTS,
    )
  // Two answers for no result: if the query had parts to search by, it says that nothing matches;
  // if not, it explains what to type.
  list(
    parseLotQuery(query).toks.length
      ? `Không tìm thấy lô nào khớp "${text}". Thử gõ số lô (112), mã đội + số (${letters} 112) hoặc tên đội (${example}).`
      : html`Gõ số lô, ${EXAMPLE}`,
  )
}

/** Who has typed before the lists of places were there sees what they bring. */
placesChanged.push(() => {
  // Searches again only while the notice is still what is shown. Results already listed, or a list
  // that was closed, are not disturbed.
  if (without && foundLots()?.head === without) searchNow()
})

/** The search button. */
export function searchLot() {
  if (!typed('searchInput')) return showToast('Nhập tên lô cần tìm')
  const text = normalizeVietnamese(typed('searchInput'))
  writeSearch(text)
  // Tested before the plain search, as a text with both ends would otherwise be looked up as one
  // name.
  const way = splitFromTo(text)
  if (way) return searchFromTo(...way)
  const results = timTrongO(text.toLowerCase())
  // Among several results led by a reception point the person has to choose. In other cases the
  // first result is opened without asking.
  if (results.length > 1 && results[0]!.kind === 'diemgiao') {
    searchNow()
    const points = results.filter(({ kind }) => kind === 'diemgiao').length
    return showToast(`Có ${points} điểm tiếp nhận — chọn trong danh sách`)
  }
  if (results[0]) return openResult(results[0])
  // A missing list is mentioned only after the search found nothing, since lots may have answered
  // the same words.
  if (laCauDiemGiao(text) && !places._diemGiao.length) return showToast(missing('_diemGiao'), 4500)
  if (laCauTruSo(text) && !places._truSo.length) return showToast(missing('_truSo'), 4500)
  showToast(`Không tìm thấy lô hoặc điểm tiếp nhận: ${text}`)
}

export function openResult(result: SearchResult) {
  // Points and sites go first because their functions look the place up by id and start navigation
  // themselves. A lot only gets its sheet, from which the driver goes on.
  if (result.dg) return diToiDiemGiao(result.dg.id)
  if (result.ts) return diToiTruSo(result.ts.id)
  const { center, cat, label, name, farm, f } = result
  // A lot may be in the catalogue without any position; its neighbours are offered instead.
  if (!center) return _goiYLoKeBen(result)
  hideResults()
  writeSearch(label || name)
  searchInput()?.blur() // the keyboard would cover the sheet
  page.map?.flyTo({ center: toLngLat(center), zoom: 16 })
  showNavigationPanel(name, farm, center, f, label)
  if (cat) showToast('Lô này chưa có ranh trên bản đồ — dẫn tới TOẠ ĐỘ ghi trong hồ sơ lô', 4500)
}

/** A lot without outline and place: the lots beside it by number. */
function _goiYLoKeBen({ so = '', doi = '', label }: SearchResult) {
  const [, block = '', last] = /^(\d+\.)?(\d+)/.exec(so) ?? [] // "3.10" lies between "3.9" and "3.11"
  // "3.10" gives the block "3." and the number 10, so 3.9, 3.11, 3.8 and 3.12 are tried in this
  // order. "112" has no block and gives 111, 113, 110 and 114. Without a leading number `n` is NaN
  // and nothing is tried.
  const n = Number(last)
  const beside = (n ? [n - 1, n + 1, n - 2, n + 2] : []).flatMap((at) => {
    const number = `${block}${at}`
    // The search also returns similar lots, so the number must be equal, and `f` must be there, or
    // the neighbour would have no outline either.
    const one = searchLots(`${doi.toLowerCase()} ${number}`).find(({ f, so: its }) => f && its === number)
    return one ?? []
  })
  showFound(
    html`<b>${label || `Lô ${so}`}</b> có trong danh mục nhưng <b>chưa có ranh và toạ độ</b> trên bản đồ (cập nhật ở app
      Sản lượng → hồ sơ lô). Đi tới lô kề bên:`,
    beside,
  )
  showToast(`Lô ${so} ${DOI_TEN[doi] ?? doi} chưa có ranh trên bản đồ — xem lô kề bên`, 5000)
}

export function selectSearchResult(name: string, center: [number, number], farm?: string) {
  hideResults()
  writeSearch(name)
  page.map?.flyTo({ center: toLngLat(center), zoom: 16 })
  // Without a given farm it is taken from the lot of exactly this name; if there is none, it stays
  // undefined.
  showNavigationPanel(name, farm ?? searchLots(name).find((one) => one.name === name)?.farm, center)
}

// ---- "từ … đến …"

export function findRouteEnd(text: string): (SearchResult & { center: [number, number] })[] {
  // "do san xuat" and "do sx" are read as "doi", the word for a team, before anything is compared.
  const query = searchKey(text).replace(/\bdo (?=san xuat|sx)/g, 'doi ')
  // Compares whole words, so "lo" is not found inside "long".
  const has = (word: string) => ` ${query} `.includes(` ${word} `)
  const placed = (results: SearchResult[]) =>
    results.filter((one): one is SearchResult & { center: [number, number] } => !!one.center)
  // A team named without a lot, a reception point or a factory means its office. The other queries
  // go on to the general search at the end.
  if (has('doi') && !has('lo') && !laCauDiemGiao(query) && !query.includes('nha may')) {
    const team = Object.values(DOI_TEN)
      .map((name) => searchKey(name))
      .find((name) => query.includes(name))
    // `timTruSo` falls back to other sites if nothing fits, so the kind and the team's name are
    // checked again here.
    const offices =
      team && timTruSo(`tru so doi ${team}`).filter(({ ts }) => ts?.loai === 'doi' && searchKey(ts.ten).includes(team))
    if (offices && offices.length) return placed(offices)
  }
  // Only these exact wordings mean the company's office; with any further word the general search
  // decides.
  if (['cong ty', 'tru so cong ty', 'van phong cong ty'].includes(query)) {
    const office = timTruSo('cong ty').filter(({ ts }) => ts?.loai === 'congty')
    if (office.length) return placed(office)
  }
  return placed(timTrongO(query))
}

export function searchFromTo(start: string, destination: string) {
  const [from] = findRouteEnd(start)
  if (!from) return showToast(`Không tìm thấy điểm đi: ${start}`, 4000)
  const [lat, lng] = from.center
  // Places at exactly the start's coordinates are dropped, so a way from one factory to "nhà máy"
  // leads to a different one.
  const ends = findRouteEnd(destination).filter(({ center: [y, x] }) => y !== lat || x !== lng)
  if (!ends[0]) return showToast(`Không tìm thấy điểm đến: ${destination}`, 4000)
  if (ends[0].kind) {
    const away = ({ center }: (typeof ends)[0]) => calculateDistance(lat, lng, center[0], center[1])
    // The search sorted places by distance from the driver, but here the distance from the chosen
    // start counts. Lots keep the order of their search, as there the best match matters more than
    // the nearest.
    ends.sort((a, b) => away(a) - away(b))
  }
  const [to, next] = ends
  // The start must be set before `openResult`, which may begin navigation at once. The pattern
  // cuts off the icon in front of a label: "🏢 Veloa" becomes "Veloa".
  setStart({ ten: (from.label || from.name).replace(/^[^\p{L}\p{M}\d_]+/u, ''), lat, lng })
  if (to!.ts && to!.ts.loai === next?.ts?.loai) {
    const what = to!.ts.loai === 'nhamay' ? 'nhà máy' : 'điểm'
    showToast(`Có ${ends.length} ${what} — đang chỉ tới ${to!.name} (gần nhất). Gõ rõ tên để đổi`, 5000)
  }
  openResult(to!)
  // Points and sites were already started by `openResult`. A lot has only its sheet open by then,
  // so its navigation is started here.
  if (!to!.kind && page.selectedLot) void startNavigation()
}

// ---- the view

/** Further buttons behind the field, and rows below it: stops, voice. */
export const searchButtons: (() => unknown)[] = []
/**
 * Functions, not finished views: the bar calls them each time it is drawn, so they show the
 * current state.
 */
export const searchRows: (() => unknown)[] = []

const row = (result: SearchResult) =>
  html`<button type="button" class="dd-hit" @click=${() => openResult(result)}>
    <b>${result.label || result.name}</b><small>${result.info || result.farm}</small>
  </button>`

const submit = (event: Event) => {
  // Otherwise the browser would submit the form and load the page anew.
  event.preventDefault()
  searchLot()
}
const barView = () => {
  // Without results the box stays in the page but hidden; the optional chaining below covers that
  // case.
  const hits = foundLots()
  return html`<form
      class="dd-search"
      role="search"
      @submit=${submit}
      @keydown=${(event: KeyboardEvent) => event.key === 'Escape' && hideResults()}
    >
      <input
        class="form-control"
        id="searchInput"
        type="text"
        enterkeyhint="search"
        autocomplete="off"
        autocapitalize="none"
        aria-label="Tìm điểm đến"
        placeholder=${`Tìm lô, trụ sở… hoặc: từ đội ${example} đến nhà máy`}
        @input=${searchNow}
        @focus=${searchNow}
      />
      ${searchButtons.map((button) => button())}
      <button class="btn btn-primary" title="Tìm" aria-label="Tìm">🔍</button>
    </form>
    ${startChip()} ${searchRows.map((view) => view())}
    <div id="searchResults" class="k-over" ?hidden=${!hits}>
      ${hits?.head ? html`<p>${hits.head}</p>` : nothing} ${hits?.results.map(row)}
      ${(hits?.more ?? 0) > 0 ? html`<p>… và ${hits!.more} lô nữa — gõ thêm mã đội hoặc số lô để thu hẹp</p>` : nothing}
    </div>`
}

export function setupSearch() {
  document.addEventListener('pointerdown', ({ target }) => {
    // A press within the bar is left alone, or the list would vanish before the click reached its
    // row. `closest` is optional because the target may be the document, which lacks it.
    if (foundLots() && !(target as Element).closest?.('#searchBar')) hideResults()
  })
}

export function startSearchBar() {
  show('searchBar', barView)
}

const selectSearchResultIdx = (at: number) => {
  // Counts within the rows shown, ten at most; a position beyond them does nothing.
  const chosen = foundLots()?.results[at]
  if (chosen) openResult(chosen)
}
/** Puts a text into the field, as if it had been typed. */
export function searchFor(text: string) {
  // Has to come first, as `searchNow` takes its query from the field and not from an argument.
  writeSearch(text)
  searchNow()
  drawNow()
}

publish({ setupSearch, searchLot, selectSearchResult, _timTuDen: searchFromTo, _selectLotMatch: openResult })
publish({ selectSearchResultIdx, laCauTruSo, laCauDiemGiao, _showLotList: showFound })
