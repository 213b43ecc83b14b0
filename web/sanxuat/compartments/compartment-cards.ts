// One card for each storage compartment of the coagulum line: the bales of each shift (`compartment-counts-view`), the
// trolleys that have left the oven, and their way into finished lots (`compartment-pack-view`).
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { menuButton } from '#components/page/menu'
import { empty, failure, redraw, skeleton } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import { refusedCounts } from '#sanxuat/bales/bale-fields'
import { balesByGrade, type GradeBales } from '#sanxuat/compartments/core/coagulum-balance'
import { campaignLabel, campaignSpan, compartmentKey } from '#sanxuat/lines/core/line-days'
import { bookRead } from '#sanxuat/lots/lot-book'
import { plansFailed, readPlansAgain } from '#sanxuat/shifts/shift-plans'
import { isTaken } from '#sanxuat/bales/packing-groups'
import { goToDay } from '#sanxuat/processing/day-in-view'
import { loadBalanceSettings } from '#sanxuat/bales/day-tanks'
import { loadWeekSheets, weekFailed } from '#sanxuat/bales/week-sheets'
import { openSheets, sheetsProblem, sheetsRead, takeOthers } from '#sanxuat/processing/day-sheets'
import { lotBookState, getLots, loadFinishedLots, productLabel } from '#sanxuat/lots/factory-lots'
import { processing } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import { SxPerm } from '#sanxuat/perm'
import { mayAt } from '#sanxuat/processing/card-items'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { balanceLine, openBalances } from './compartment-rest'
import { closeCompartment, deleteCampaigns, reopenCompartment } from './compartment-close'
import { campaignsHere, campaignsOfCompartment } from './compartment-counts'
import { packedHere, pickTo, productOf, trolleysOf } from './compartment-pack'
import { countsView } from './compartment-counts-view'
import { checkLot, packedGroup, packingView } from './compartment-pack-view'

// ---- a card

async function reloadLots() {
  // A failure is told by the lot book itself.
  if (!(await loadFinishedLots())) return
  // The balances are reckoned from the lots too, so they are read again after the book; the
  // message does not wait for them.
  notify('Đã nạp lại Sổ Lô', 'success')
  void openBalances()
}

/** Its bales by grade, in lots and as the shifts have counted them. */
export const gradesOf = (compartment: string) =>
  balesByGrade(compartment, campaignsOfCompartment(compartment), compartment ? getLots() : [])

/** Grades that are in lots already. */
const gradesInLots = (compartment: string) =>
  gradesOf(compartment).flatMap(({ grade, lots, banh }) => (lots ? { grade, lots, banh } : []))

/**
 * A key that begins with '?' gives no compartment id. Closing, reopening and deleting need one, so
 * such a card offers just the reloading of the lots. Entries that do not apply become `false` or
 * '' in the list.
 */
function more(key: string, closed: boolean) {
  const bin = key.startsWith('?') ? '' : key
  const edit = mayAt('say')('edit')
  const remove = SxPerm.offersDeletion('mes', 'say')
  const items = [
    !!bin && edit && !closed && { label: '✓ Đóng ngăn', run: () => closeCompartment(bin) },
    !!bin && edit && closed && { label: '↩ Mở lại ngăn', run: () => reopenCompartment(bin) },
    { label: '↻ Nạp lại lô', run: reloadLots },
    !!bin &&
      remove && { label: '🗑 Xóa các phiếu của ngăn', run: () => deleteCampaigns(bin), danger: true, apart: true },
  ]
  return menuButton('Việc khác với ngăn này', items, 'btn btn-sm btn-outline-secondary')
}

/** What was pressed and lies in no lot yet. */
function unpacked({ grade, banh, counted }: GradeBales) {
  // Counted less packed: 12 counted and 9 in lots leave 3 to pack. With 9 counted and 12 in lots
  // it is -3, shown as a warning with 3 too many, since a shift may have forgotten to write down
  // its bales. At 0 nothing is shown.
  const left = counted - banh
  if (!left) return nothing
  return left > 0
    ? html`<span>${productLabel(grade)}: còn <b>${showNumber(left)}</b> bành chưa xếp</span>`
    : html`<span class="k-st warn" title="Các ca ghi ${showNumber(counted)} bành, trong lô có ${showNumber(banh)}"
        >${productLabel(grade)}: trong lô nhiều hơn số ca đã ghi ${showNumber(-left)} bành</span
      >`
}

/**
 * `campaigns` holds at least one record, as `cards` makes a group from its first one. `lotOf` is
 * handed in so that it is built once for all cards.
 */
function cardView(key: string, campaigns: readonly LineRecord[], lotOf: ReadonlyMap<string, string>) {
  const [first] = campaigns
  // One campaign still open keeps the whole compartment in production, and the menu then offers
  // closing instead of reopening.
  const closed = campaigns.every(({ nganClosed }) => nganClosed)
  // Reckoned once and passed to the counts, the packed groups and the packing, so that all parts
  // of a card agree on which trolleys are in lots.
  const here = trolleysOf(key, lotOf)
  const grades = gradesOf(key)
  return html`<section class="card" data-ngan=${key}>
    <div class="card-header k-bar align-items-center py-2">
      <b>📦 ${campaignLabel(first!)}</b>
      <span class="text-secondary"
        >${productLabel(productOf(campaigns))} · ${campaigns.map(campaignSpan).join('; ')}</span
      >
      <span class=${closed ? 'k-st' : 'k-st info'}>${closed ? 'đã đóng' : 'đang sản xuất'}</span>
      <span class="k-push">${more(key, closed)}</span>
    </div>
    <div class="card-body d-grid gap-3 py-2">
      <div>${balanceLine(key)}</div>
      ${countsView(key, campaigns, here)}
      <div class="d-grid gap-2">
        <div class="d-flex flex-wrap gap-2 align-items-center">
          <b>📦 Đóng lô</b>
          ${grades.map(({ grade, lots: count, banh }) =>
            count
              ? html`<span class="k-st ok">${productLabel(grade)}: ${count} lô · ${showNumber(banh)} bành</span>`
              : nothing,
          )}
          ${grades.map(unpacked)}
        </div>
        ${[...here.packed].map(([code, trolleys]) => packedGroup(code, trolleys))} ${packingView(key, campaigns, here)}
      </div>
    </div>
  </section>`
}

// ---- the area

/** Closed compartments whose card somebody has opened. */
const opened = new Set<string>()

function cards() {
  // Several campaigns may draw from one compartment; they share a key and so a card.
  const groups = new Map<string, LineRecord[]>()
  for (const record of campaignsHere()) {
    const key = compartmentKey(record)
    groups.set(key, [...(groups.get(key) ?? []), record])
  }
  // Sorted by the label of the first campaign, with numbers compared as numbers: "Ngăn 2" stands
  // before "Ngăn 10".
  const all = [...groups].sort(([, [one]], [, [other]]) =>
    campaignLabel(one!).localeCompare(campaignLabel(other!), 'vi', { numeric: true }),
  )
  if (!all.length) return empty('Chưa có ngăn nào vào sản xuất.', 'Bấm "+ Đợt mới" ở Phiếu sấy.')
  // Comes after the check for an empty area and serves the sorting into open and closed as well as
  // the cards.
  const lotOf = packedHere()
  // A compartment is closed when it is empty: its last trolleys leave the oven later, and their bales are to be counted.
  const isClosed = ([key, campaigns]: (typeof all)[number]) =>
    campaigns.every(({ nganClosed }) => nganClosed) &&
    !trolleysOf(key, lotOf).all.some(({ dateOut }) => dateOut === processing.date)
  // For example, a closed compartment with a trolley that left on the 10th stands among the open
  // ones while the 10th is in view, and moves to the row of closed ones on the 11th if nothing
  // left that day.
  const closed = all.filter(isClosed)
  // `delete` tells whether the key was there: if so the card is now shut, otherwise it is opened.
  // The set lives outside the drawing, so a redraw does not shut the cards.
  const toggle = (key: string) => () => {
    if (!opened.delete(key)) opened.add(key)
    redraw()
  }
  // Keyed by compartment, so that a card keeps its own elements, with what is being typed in them,
  // when others come, go or change places.
  return html`${repeat(
    all.filter((one) => !closed.includes(one)),
    ([key]) => key,
    ([key, campaigns]) => cardView(key, campaigns, lotOf),
  )}
  ${
    closed.length
      ? html`<div class="d-flex flex-wrap gap-2 align-items-center">
          <span class="text-secondary">Ngăn đã đóng:</span>
          ${closed.map(
            ([key, campaigns]) =>
              html`<button
                type="button"
                class=${opened.has(key) ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
                aria-expanded=${opened.has(key)}
                @click=${toggle(key)}
              >
                ${campaignLabel(campaigns[0]!)}
              </button>`,
          )}
        </div>`
      : nothing
  }
  ${repeat(
    closed.filter(([key]) => opened.has(key)),
    ([key]) => key,
    ([key, campaigns]) => cardView(key, campaigns, lotOf),
  )}`
}

export function view() {
  // The trolleys and counts are shown for a production day, so without one there is nothing to
  // draw.
  if (!processing.date) return nothing
  // Waits for the records, and for the sheets until they are read or have failed. A failure must
  // end the waiting, or the message about it below would never be seen.
  if (!liveLists.records?.loaded || (!sheetsRead() && !sheetsProblem())) return skeleton()
  // Failed sheets and shift plans are reported above the cards without hiding them. The lot book
  // is different: without it, trolleys already packed would look free, so no card is drawn until
  // it has been read. Once read, the cards stay even if a later reload fails.
  return html`<div class="d-grid gap-3">
    <div id="banhChotStrip"></div>
    ${
      weekFailed() || sheetsProblem()
        ? failure('Chưa đọc được các đợt của những ngày trước.', 'Có thể thiếu ngăn và thùng.', () => void open())
        : nothing
    }
    ${plansFailed() ? failure('Chưa đọc được lịch ca.', 'Chưa biết thùng thuộc ca nào.', readPlansAgain) : nothing}
    ${
      !bookRead && lotBookState.failed
        ? failure('Không tải được sổ lô thành phẩm.', 'Chưa biết thùng nào đã vào lô.', () => void loadFinishedLots())
        : nothing
    }
    ${refusedCounts()}
    <div class="d-grid gap-3 k-counts" id="nganLotCards">
      ${bookRead ? cards() : lotBookState.failed ? nothing : skeleton()}
    </div>
  </div>`
}

export async function open() {
  // Takes over what other machines have changed before the reading below begins.
  takeOthers()
  void openBalances()
  // Not waited for: the cards can be drawn before it and are drawn again when it arrives. A
  // failure is passed over here.
  void modules.EudrBlending?.ensureDay(processing.date).then(redraw, () => {})
  // The lot book is read here just the first time; afterwards the menu entry for reloading reads
  // it again.
  await Promise.all([openSheets(), loadWeekSheets(), loadBalanceSettings(), bookRead ? undefined : loadFinishedLots()])
}

// Offered by name through `modules`, for callers that do not import this module.
publish({
  renderNganLotCards: redraw,
  _nganGradesFromLots: gradesInLots,
  // Takes its arguments one by one and puts grade and source together as the group that `isTaken`
  // expects.
  _nganNumTaken: (grade: string, source: string, number: string | number) => isTaken({ grade, source }, number),
  _nganPickTo: pickTo,
  _nganChonNgay: goToDay,
  _nganTaiLaiLo: reloadLots,
  _nganKiemLo: checkLot,
})
