// Results of block rubber: the sheet of each indicator for a day, and the summary of its lots.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { dayInAddress, partInAddress } from '#components/page/place'
import { empty, failure, redraw, skeleton, type View } from '#components/screens'
import type { SvrIndicator } from '#records/laboratory-samples'
import { askBeforeLeaving } from '#utils/page/leaving'
import { today } from '#utils/dates'
import { goesFirst } from '#utils/page/idle'
import { later, publish } from '#utils/modules'
import { changed } from '#utils/news'
import { SVR_INDICATORS, svrIndicators } from '#chatluong/terms/core/indicators'
import { bookFollows, followBook, isAwaited, standsEarly } from './early-day'
import { equipmentLabel, openEquipment } from './sheet-equipment'
import { mayDeleteLots, openDeleteIndicatorModal } from './delete-lots'
import { lockNote } from '#chatluong/reports/report-locks'
import { refusedNotice } from './sheet-refused'
import { indicatorTabs, sheetDayChoice, unreadBook } from './sheet-choice'
import { keepInView } from './keep-in-view'
import { fillButton } from './practice-fill'
import { printDayButtons, printSheetButton } from './print-buttons'
import { permissionBanner } from './sheet-submission'
import {
  addSheetRow,
  svrDay,
  debouncedLoadSVR,
  filterSVRSheetByLot,
  svrGrid,
  initSVRSheet,
  isSvrLocked,
  loadSVRIndicatorSheet,
  lockedRows,
  lockRows,
  type LotTag,
  lotsTestedFor,
  lotTags,
  maySeeSvr,
  openSvrIndicator,
  saveSVRSheet,
  saysNeeds,
  SUMMARY,
  svrView,
  switchSVRIndicator,
} from './svr'
import '#chatluong/verdicts/verdict-summary'
import './svr-statuses'
import { settingsLoaded } from '#chatluong/settings-loaded'
import { loadSamples, sampleList } from '#chatluong/samples/samples'
import { loadSampTracking, trackingList } from '#chatluong/sampling/sampling-plan'
import { askAhead, loadTestsSVR, readDaySheets, sheetLists } from './sheets'

/** Further buttons of a sheet; who builds one adds it here. */
export const sheetButtons: View[] = [fillButton, () => printSheetButton('SVR')]

/**
 * The order of these keys is the order of the tabs: the indicators first, the summary last.
 */
const tabLabels: Record<string, string> = {
  ...Object.fromEntries(svrIndicators.map((key) => [key, SVR_INDICATORS[key].label])),
  [SUMMARY]: 'Tổng hợp',
}

// Without a tab in the address the preset one stays. Rights are not checked here: `initSVRSheet`
// turns to the first indicator the user may see, or to the summary, before it loads.
svrView.tab =
  partInAddress({
    of: 'svr',
    keys: Object.keys(tabLabels),
    read: () => svrView.tab,
    open: (key) => switchSVRIndicator(key),
  }) ?? svrView.tab
// A day chosen through the address is loaded at once, without the delay of `debouncedLoadSVR`. The
// date is set first because `loadSVRIndicatorSheet` compares it with the day that is open, and
// drops the lot filter if they differ.
svrView.date = dayInAddress(
  'svr',
  () => svrView.date,
  (day) => {
    svrView.date = day
    return loadSVRIndicatorSheet()
  },
)

const tabs = () =>
  indicatorTabs(
    'SVR',
    Object.entries(tabLabels).filter(([key]) => maySeeSvr(key)),
    svrView.tab,
    (key) => switchSVRIndicator(key),
  )

/**
 * Going quickly through several days loads only the last one: each choice starts the wait of 300
 * ms anew.
 */
const dates = () => sheetDayChoice('SVR', svrView, debouncedLoadSVR)

const shortFactory = (code = '') => code.replace('NMVALT', 'VA').replace('NMMO', 'MO')

/**
 * One lot as a button that filters the sheet, with its count: 1 result of 3 reads "1/3" and the
 * title says that 2 are missing. `lotTags` puts the results in place of a need that is zero, so 2
 * results with nothing required read "2/2 ✓". With neither, `needed` is 0 and the count is left
 * out, though `done` is true.
 */
function tag({ sample, lot, results, needed, data }: LotTag) {
  const { factory = '', batchNM = '', materialSuffix = '', grade = '' } = sample
  const done = results >= needed
  // The chosen lot gets no colour of its own for the count, since its button is already marked as
  // active.
  const look = svrView.lot === lot ? '' : done ? 'text-success' : results ? 'text-warning-emphasis' : 'text-secondary'
  const state = done ? 'Đủ mẫu' : `Còn thiếu ${needed - results} mẫu`
  return html`<button
    type="button"
    class=${svrView.lot === lot ? 'btn btn-outline-secondary btn-sm active' : 'btn btn-outline-secondary btn-sm'}
    aria-pressed=${svrView.lot === lot}
    title="${factory} - Lô NM ${batchNM}${materialSuffix} - ${grade}"
    @click=${() => filterSVRSheetByLot(lot)}
  >
    <b>${lot}</b> ${shortFactory(factory)}${data ? html` <span title="Đã có số liệu">●</span>` : nothing}
    ${
      needed > 0
        ? html`<span class="ms-1 ${look}" title="${state} — có kết quả ${results} / yêu cầu ${needed}"
            >${results}/${needed}${done ? ' ✓' : ''}</span
          >`
        : nothing
    }
  </button>`
}

function lotStrip(key: SvrIndicator) {
  const tags = lotTags(key)
  if (!tags.length) return nothing
  return html`<div
    class="k-bar gap-1 overflow-auto"
    id="svrLotTags"
    style="max-height:7rem"
    role="group"
    aria-label="Lô"
  >
    <button
      type="button"
      class=${svrView.lot === null ? 'btn btn-outline-secondary btn-sm active' : 'btn btn-outline-secondary btn-sm'}
      aria-pressed=${svrView.lot === null}
      title="Hiển thị tất cả"
      @click=${() => filterSVRSheetByLot(null)}
    >
      Tất cả (${tags.length} lô)
    </button>
    ${tags.map(tag)}
  </div>`
}

function equipment(key: SvrIndicator) {
  const state = svrDay.sheets[key]!
  // Lots and rights are worked out at the click, not at the drawing. The sheet itself is handed
  // over as a function, so that the dialog reads the state that stands at that moment.
  const open = () =>
    openEquipment({
      kind: 'SVR',
      indicator: key,
      state: () => svrDay.sheets[key]!,
      date: svrDay.date,
      lots: lotsTestedFor(key).map(({ batchPKN }) => String(batchPKN)),
      readOnly: isSvrLocked(),
    })
  // Closed while the day loads, and also for a sheet without rows as long as the sample book is
  // not fresh. With a fresh book an empty sheet can still be opened.
  return html`<button
    type="button"
    class="btn btn-outline-secondary text-truncate"
    style="max-width:24rem"
    id="svrEquipAssignLabel"
    ?disabled=${svrDay.loading || (!state.rows.length && !sampleList.fresh)}
    @click=${open}
  >
    ⚙️ ${equipmentLabel(state.equipAssignments)}
  </button>`
}

function saveBar(key: SvrIndicator) {
  const { submittedBy, submittedByName } = svrDay.sheets[key]!
  const unsaved = svrDay.unsaved(key)
  const wrong = svrGrid.wrong(key)
  // A sheet is locked either for want of the right to enter or because it is submitted. In the
  // first case there is nothing to say and the bar is left out; in the second it stays without its
  // buttons and names who submitted.
  if (isSvrLocked() && !submittedBy) return nothing
  return html`<div class="k-save">
    ${unsaved ? html`<span class="k-st info">${unsaved} ô chưa lưu</span>` : nothing}
    ${wrong ? html`<span class="k-st bad">${wrong} ô phải sửa</span>` : nothing}
    ${submittedBy ? html`<span class="k-st ok">Đã hoàn tất: ${submittedByName}</span>` : nothing}
    <span class="text-secondary d-none d-md-inline"><b>Enter</b> xuống dòng, <b>Tab</b> sang ô bên.</span>
    <span class="k-push d-flex flex-wrap justify-content-end gap-2">
      ${
        isSvrLocked()
          ? nothing
          : html`<button type="button" class="btn btn-outline-secondary" @click=${addSheetRow}>➕ Thêm dòng</button>
              ${busyButton('💾 Lưu phiếu', saveSVRSheet)}`
      }
    </span>
  </div>`
}

function sheet(key: SvrIndicator) {
  const { testMethod, appendix } = SVR_INDICATORS[key]
  const { rows } = svrDay.sheets[key]!
  // The body is chosen in order: a placeholder while the day is awaited, then the grid with its
  // save bar if there are rows. Without rows `unreadBook` is asked first, and only if it has
  // nothing to show is the day said to have no lots. A failed reading adds its notice above and
  // leaves the rows from the device in place.
  return html`<div class="k-bar align-items-center">
      ${dates()}
      <span class="text-secondary" id="svrTestMethod">${testMethod} (${appendix})</span>
      ${equipment(key)} ${svrGrid.shared(key)}
      <span class="k-push d-flex gap-2">${sheetButtons.map((button) => button())}</span>
    </div>
    <div id="svrPermissionBanner">${permissionBanner()}</div>
    ${lockNote(lockedRows(key))} ${lotStrip(key)}
    ${svrDay.problem && failure('Không đọc được phiếu của ngày này.', 'Số liệu dưới đây là bản trên máy.', () => void loadSVRIndicatorSheet())}
    ${
      isAwaited(svrView, svrDay)
        ? html`<div class="card">${skeleton('Đang tải dữ liệu...')}</div>`
        : rows.length
          ? html`<div class="card">${svrGrid.view(key, 'svrSheetBody')}${saveBar(key)}</div>`
          : html`<div class="card">
              ${
                unreadBook(sampleList, ready, open) ??
                empty(
                  'Không có lô nào thử chỉ tiêu này trong ngày đã chọn.',
                  'Chọn ngày khác, hoặc soạn mẫu ở tab Nhận mẫu.',
                )
              }
            </div>`
    }`
}

export const view: View = () => {
  const key = openSvrIndicator()
  // The place of the summary is in the page under each tab and is merely hidden while an indicator
  // is open. Nothing is drawn into it here, so it must keep its id.
  return html`<div class="d-flex flex-column gap-2">
    ${refusedNotice('SVR')} ${tabs()}
    ${key ? sheet(key) : html`<div class="k-bar">${dates()} ${printDayButtons('SVR', svrView)}</div>`}
    <div id="svrSummary" ?hidden=${!!key}></div>
  </div>`
}

/** The day that the tab shows has been read once. */
let ready = false

/** What a day without a network needs, before anybody opens the tab. */
export async function prepare() {
  // Once the tab has been read there is nothing to prepare. Otherwise settings and sample book
  // come before the sheets of today; `ready` stays false, so the first opening still goes its full
  // way.
  if (ready) return
  await Promise.all([settingsLoaded(), sampleList.fresh || loadSamples()])
  await readDaySheets('SVR', today())
}

/** Which lots belong to a day, the sample book says; how many samples they need, rules and history. */
const readBooks = () =>
  Promise.all([settingsLoaded(), sampleList.fresh || loadSamples(), trackingList.fresh || loadSampTracking()])

/**
 * Opens the tab in one of two ways. If the day can stand without the sample book, its sheets are
 * shown at once and the books follow in the background; otherwise the books are awaited first,
 * because the rows are filled from them. Both ways end in `readOthers`, which sets `ready`. If
 * reading the books fails, `ready` stays false and the next opening starts over.
 */
export async function open() {
  keepInView()
  // An early day is already open and its book on the way: a second opening must not start the same
  // again.
  if (bookFollows('SVR')) return
  if (!ready) askAhead('SVR', svrView.date || today())
  // Only a first opening of an indicator can be early, never the summary. `saysNeeds` accepts a
  // sample if it states its own number of results for each indicator it is tested for, as rules
  // and history are not there yet.
  if (!ready && openSvrIndicator() && (await standsEarly('SVR', svrView, saysNeeds))) {
    await initSVRSheet()
    // Not awaited, so `open` ends while the books are still loading. The day is refreshed when
    // they arrive.
    goesFirst(followBook('SVR', readBooks, () => svrDay.refresh()).then(withBook))
    return
  }
  await readBooks()
  if (ready) void lockRows(true) // what was published since the tab was last open
  await initSVRSheet()
  readOthers()
}
function withBook() {
  // Told once more, because the renewal of sample statuses does nothing while the book is still to
  // follow.
  changed('openDay')
  readOthers()
}
function readOthers() {
  // Their answer is large: the day's own sheets come first. From then on the page hears of changes.
  if (!sheetLists.SVR.fresh) void loadTestsSVR().then(() => svrDay.refresh())
  // Set without waiting for the large answer. From now on `open` takes the way of a later visit,
  // which asks anew for published lots.
  ready = true
  redraw()
}

// Worked out at each drawing: the button is missing on the summary, on a sheet without rows, and
// for those who may not delete lots.
sheetButtons.push(() => {
  const key = openSvrIndicator()
  if (!key || !svrDay.sheets[key]!.rows.length || !mayDeleteLots({ day: svrDay, indicator: key })) return nothing
  return button('🗑️ Xóa dữ liệu lô', () => openDeleteIndicatorModal({ day: svrDay, grid: svrGrid, indicator: key }))
})

askBeforeLeaving(() => svrDay.anyUnsaved())
// The import stands inside a function, so the module is not fetched together with this tab.
publish(later(() => import('./sheet-rounding'), 'previewRoundingChanges'))
