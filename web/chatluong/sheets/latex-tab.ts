// Results of centrifuged latex: the sheet of each indicator for a day, the summary of its lots, and how the year stands.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { dayInAddress, partInAddress } from '#components/page/place'
import { empty, failure, redraw, skeleton, type View } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { LATEX_INDICATORS_CONFIG, type LatexIndicator } from '#chatluong/terms/core/indicators'
import { endedText } from '#chatluong/people/staff'
import { latexIndicators } from '#chatluong/sheets/core/latex'
import { settingsLoaded } from '#chatluong/settings-loaded'
import { renderLatexSummary } from '#chatluong/verdicts/latex-summary'
import { latexSampleList, loadLatexSamples } from '#chatluong/samples/samples'
import { me } from '#utils/me'
import { mayDeleteLots, openDeleteIndicatorModal } from './delete-lots'
import { bookFollows, followBook, isAwaited, standsEarly } from './early-day'
import { equipmentLabel, openEquipment } from './sheet-equipment'
import { keepInView } from './keep-in-view'
import {
  beginLots,
  latexDay,
  debouncedLoadLatex,
  latexGrid,
  initLatexSheet,
  isLatexLocked,
  latexView,
  loadLatexIndicatorSheet,
  lotsWithoutRow,
  maySeeLatex,
  openLatexIndicator,
  samplesOfDay,
  saveLatexSheet,
  SUMMARY,
  switchLatexIndicator,
  takeBook,
  yearNow,
} from './sheet-latex'
import { printDayButtons, printSheetButton } from './print-buttons'
import { enterSheet } from './sheet-grid'
import { refusedNotice } from './sheet-refused'
import { indicatorTabs, sheetDayChoice, unreadBook } from './sheet-choice'
import { askAhead, loadTestsLatex, readDaySheets, sheetLists } from './sheets'
import { askBeforeLeaving } from '#utils/page/leaving'
import { today } from '#utils/dates'
import { goesFirst } from '#utils/page/idle'

/**
 * Before the figures of the year are there, `year` is undefined and the tiles are drawn without
 * values rather than with zeros.
 */
const figures = () => {
  const year = yearNow()
  return tiles(
    [
      {
        id: 'totalLatexLots',
        label: 'Lô đã nhận',
        value: year?.total,
        note: html`<span id="latexStatsDateRange">Từ 01/01/${today().slice(0, 4)}</span>`,
      },
      { id: 'passedLatexLots', label: 'Đạt', value: year?.passed },
      { id: 'failedLatexLots', label: 'Không đạt', value: year?.failed },
      { id: 'pendingLatexLots', label: 'Chờ kết quả', value: year?.waiting },
    ],
    'Latex trong năm',
  )
}

/**
 * The keys serve twice: as the tabs that the address may name, and as the order of the tab
 * buttons. The summary is no indicator, so it is added by hand at the end.
 */
const tabLabels: Record<string, string> = {
  ...Object.fromEntries(latexIndicators.map((key) => [key, LATEX_INDICATORS_CONFIG[key].label])),
  [SUMMARY]: 'Tổng hợp',
}

// Runs once, when the module loads, so the tab named in the address is set before `open` looks at
// it. Where the address gives none, the tab that the view already has stays.
latexView.tab =
  partInAddress({
    of: 'latex',
    keys: Object.keys(tabLabels),
    read: () => latexView.tab,
    open: (key) => switchLatexIndicator(key),
  }) ?? latexView.tab
latexView.date = dayInAddress(
  'latex',
  () => latexView.date,
  (day) => {
    // The loader gets no argument, so the day has to stand in the view before it is called.
    latexView.date = day
    return debouncedLoadLatex()
  },
)

const tabs = () =>
  indicatorTabs(
    'LATEX',
    Object.entries(tabLabels).filter(([key]) => maySeeLatex(key)),
    latexView.tab,
    (key) => switchLatexIndicator(key),
  )

const dates = () => sheetDayChoice('LATEX', latexView, debouncedLoadLatex)

function equipment(key: LatexIndicator) {
  const state = latexDay.sheets[key]!
  const open = () =>
    openEquipment({
      kind: 'LATEX',
      indicator: key,
      // A function, because the sheet object can be replaced while the dialog is open. The date,
      // the lots and the lock are taken once, at the moment of the click.
      state: () => latexDay.sheets[key]!,
      date: latexDay.date,
      lots: samplesOfDay().flatMap(({ batchPKN }) => batchPKN || []),
      readOnly: isLatexLocked(),
    })
  // An empty sheet also waits for a fresh sample list, as the dialog is handed the lots of the day
  // from it. A sheet with rows can be opened without that.
  return html`<button
    type="button"
    class="btn btn-outline-secondary text-truncate"
    style="max-width:24rem"
    id="latexEquipAssignLabel"
    ?disabled=${latexDay.loading || (!state.rows.length && !latexSampleList.fresh)}
    @click=${open}
  >
    ⚙️ ${equipmentLabel(state.equipAssignments)}
  </button>`
}

/** The lots that still need a row, and an empty one for any other. */
function addButtons(key: LatexIndicator) {
  if (isLatexLocked()) return nothing
  // Worked out at each drawing; the number on the button and the rows that it adds come from this
  // same list.
  const missing = lotsWithoutRow(key)
  const begin = ({ pointerType }: PointerEvent) => {
    beginLots(missing)
    if (pointerType !== 'touch') enterSheet('latexSheetBody') // a finger may want another cell, and the pad hides half of them
  }
  return html`${missing.length ? button(html`➕ Thêm ${missing.length} lô chưa có dòng`, begin) : nothing}
    <button type="button" class="btn btn-outline-secondary" @click=${() => latexGrid.add(key)}>➕ Thêm dòng</button>`
}

function saveBar(key: LatexIndicator) {
  const unsaved = latexDay.unsaved(key)
  const wrong = latexGrid.wrong(key)
  // A locked sheet has no save bar at all, and so no buttons for adding rows there either.
  if (isLatexLocked()) return nothing
  return html`<div class="k-save">
    ${unsaved ? html`<span class="k-st info">${unsaved} ô chưa lưu</span>` : nothing}
    ${wrong ? html`<span class="k-st bad">${wrong} ô phải sửa</span>` : nothing}
    <span class="text-secondary d-none d-md-inline"><b>Enter</b> xuống dòng, <b>Tab</b> sang ô bên.</span>
    <span class="k-push d-flex gap-2 flex-wrap">
      ${addButtons(key)} ${busyButton('💾 Lưu phiếu', saveLatexSheet)}
    </span>
  </div>`
}

function sheet(key: LatexIndicator) {
  const { testMethod, appendix } = LATEX_INDICATORS_CONFIG[key]
  const { rows } = latexDay.sheets[key]!
  // The number of samples, not of rows: it tells a day whose lots have no readings yet from a day
  // without latex, and only the first is offered buttons for rows.
  const lots = samplesOfDay().length
  // Who has no other task there is told below the page.
  const ended = isLatexLocked() && me.writes && endedText()
  // The card shows the first that applies: a skeleton while the day is awaited, the grid if there
  // are rows, the notice about an unread sample book if the day has no lots, and otherwise the
  // empty text. With lots present `!lots` is false, so that notice is passed over.
  return html`<div class="k-bar align-items-center">
      ${dates()}
      <span class="text-secondary" id="latexTestMethod">${testMethod} (${appendix})</span>
      ${equipment(key)} ${rows.length ? latexGrid.shared(key) : nothing}
      ${
        rows.length
          ? html`<span class="k-push d-flex gap-2">
              ${printSheetButton('LATEX')}
              ${
                mayDeleteLots({ day: latexDay, indicator: key })
                  ? button('🗑️ Xóa dữ liệu lô', () =>
                      openDeleteIndicatorModal({ day: latexDay, grid: latexGrid, indicator: key }),
                    )
                  : nothing
              }
            </span>`
          : nothing
      }
    </div>
    ${
      ended
        ? html`<div class="alert alert-warning py-1 px-2 m-0">
            <span aria-hidden="true">👁</span> <b>Chế độ chỉ xem.</b> Phân công của bạn ${ended}
          </div>`
        : nothing
    }
    ${latexDay.problem && failure('Không đọc được phiếu của ngày này.', 'Số liệu dưới đây là bản trên máy.', () => void loadLatexIndicatorSheet())}
    <div class="card">
      ${
        isAwaited(latexView, latexDay)
          ? skeleton('Đang tải dữ liệu...')
          : rows.length
            ? [latexGrid.view(key, 'latexSheetBody'), saveBar(key)]
            : (!lots && unreadBook(latexSampleList, ready, open)) ||
              empty(
                lots
                  ? 'Chưa có số liệu của chỉ tiêu này trong ngày đã chọn.'
                  : 'Không có mẫu latex nào trong ngày đã chọn.',
                html`<span class="d-flex gap-2 flex-wrap justify-content-center"
                  >${lots ? addButtons(key) : 'Chọn ngày khác, hoặc soạn mẫu ở tab Nhận mẫu.'}</span
                >`,
              )
      }
    </div>`
}

export const view: View = () => {
  // No key means the summary. Its area stays in the page and is only hidden on an indicator's tab,
  // where its content is not built.
  const key = openLatexIndicator()
  return html`<div class="d-flex flex-column gap-2">
    ${refusedNotice('LATEX')} ${figures()} ${tabs()}
    ${key ? sheet(key) : html`<div class="k-bar">${dates()} ${printDayButtons('LATEX', latexView)}</div>`}
    <div id="latexSummaryArea" ?hidden=${!!key}>
      ${key ? nothing : isAwaited(latexView, latexDay) ? skeleton('Đang tải dữ liệu...') : renderLatexSummary()}
    </div>
  </div>`
}

/** The day that the tab shows has been read once. */
let ready = false

/** What a day without a network needs, before anybody opens the tab. */
export async function prepare() {
  // `ready` is set only by `withBook`, so preparing does not count as having opened the tab: a
  // later `open` still goes its full way.
  if (ready) return
  await Promise.all([settingsLoaded(), latexSampleList.fresh || loadLatexSamples()])
  // Reads today's sheets, not those of the day chosen in the view, and only after the settings and
  // samples are there.
  await readDaySheets('LATEX', today())
}

/** Which lots belong to a day, the sample book says. */
const readBooks = () =>
  Promise.all([
    settingsLoaded(),
    latexSampleList.fresh || loadLatexSamples(),
    sheetLists.LATEX.fresh || loadTestsLatex(),
  ])

/**
 * Takes one of three ways. If the book is already on its way it does nothing more; on a first
 * opening with an indicator in front it may show the day early and let the book follow; otherwise
 * it reads the books first and then the sheet. The summary has no early way, since it has no open
 * indicator.
 */
export async function open() {
  keepInView()
  // A second opening while the book is still coming must not start another follow-up beside the
  // first.
  if (bookFollows('LATEX')) return
  if (!ready) askAhead('LATEX', latexView.date || today())
  // The order of the conditions matters: `standsEarly` is asked and awaited only on a first
  // opening and only for an indicator.
  if (!ready && openLatexIndicator() && (await standsEarly('LATEX', latexView))) {
    await initLatexSheet()
    // Not awaited, so `open` returns and the sheet can be typed in while the books load.
    // `withBook` runs once they have come and the day has followed.
    goesFirst(followBook('LATEX', readBooks, () => latexDay.follow()).then(withBook))
    return
  }
  // The sheet is set up after the books, because they decide which lots belong to the day.
  await readBooks()
  await initLatexSheet()
  withBook()
}
/**
 * Both ways of opening end here. The redraw comes last, so that it shows the book as taken and
 * `ready` as true.
 */
function withBook() {
  takeBook()
  ready = true
  redraw()
}

// Handed over as a function, so the question is answered by the state at the time of leaving,
// across the sheets of the day and not just the open tab.
askBeforeLeaving(() => latexDay.anyUnsaved())
