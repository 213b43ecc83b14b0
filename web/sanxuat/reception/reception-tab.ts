// Reception: the trucks of a day, the tanks or compartments that take their load, and the month's DRC against the field's.
import { keepInSight } from '#components/page/frame'
import { html, nothing } from 'lit-html'
import { dayInAddress, partInAddress } from '#components/page/place'
import { redraw } from '#components/screens'
import { followDay, loadFactoryReceipts, reception, showReceiptsOf, stopReceipts } from './reception-day'
import { discrepancyPanel, initDiscrepancyMonths, loadDiscrepancyData } from './drc-discrepancy'
import { materialReceiptsPanel } from './material-receipt-panel'
import { loadReceipts, receiptsHere } from './material-receipts'
import { receiptsPanel } from './receipt-table'
import { kindHere, loadVessels, vesselsPanel, vesselWords } from './reception-vessels'
import { syncFactoryWexData } from './reception-wex'
import { scrapPanel } from './scrap-compartments'
import { loadMiscStorage } from './scrap-storage'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'

/**
 * `open` fetches and may be asynchronous, `view` only draws what is there. Without `here` the tab
 * is offered for every factory.
 */
interface Panel {
  id?: string
  label: () => string
  here?: () => boolean
  view: () => unknown
  open: () => unknown
}

/**
 * The keys are the tab numbers: they go into the address, into `current` and into the section ids.
 * Tabs 1 and 2 test the same kind in opposite ways, so exactly one of them is offered.
 */
const panels: Record<number, Panel> = {
  0: {
    label: () => '🚛 Phiếu cân',
    view: receiptsPanel,
    open: loadFactoryReceipts,
  },
  1: {
    id: 'subTabBtnHo',
    // A function, because the words depend on the factory and are looked up again at each draw.
    label: () => `${vesselWords().icon} ${vesselWords().name}`,
    here: () => kindHere() !== 'mutap',
    view: vesselsPanel,
    open: loadVessels,
  },
  2: {
    id: 'subTabBtnTap',
    label: () => '🧱 Ngăn mủ tạp',
    here: () => kindHere() === 'mutap',
    view: scrapPanel,
    open: loadMiscStorage,
  },
  3: {
    label: () => '📊 Sai Lệch DRC',
    view: discrepancyPanel,
    open: () => {
      // The months are set up before the data is loaded.
      initDiscrepancyMonths()
      return loadDiscrepancyData()
    },
  },
  4: {
    label: () => '🧾 Phiếu nhập nguyên liệu',
    view: materialReceiptsPanel,
    open: loadReceipts,
  },
}
/**
 * Both callbacks may run only after this module has loaded: `current` and `TabReception` are not
 * set up yet while this line is evaluated.
 */
let current: number = Number(
  partInAddress({
    of: 'tiepnhan',
    keys: Object.keys(panels),
    read: () => String(current),
    open: (key) => TabReception.showSubTab(Number(key)),
  }) ?? 0,
)
reception.day = dayInAddress('tiepnhan', () => reception.day, showReceiptsOf) || reception.day

/**
 * A number without a panel, such as NaN from a bad key, counts as not here.
 */
const isHere = (index: number) => !!panels[index] && (panels[index].here?.() ?? true)

export const TabReception = {
  async showSubTab(index: number) {
    if (!isHere(index)) return
    // Comes before `open()`, whose loaders read `reception.day`: a page left open since yesterday
    // then loads today.
    followDay(reception)
    // Only tab 0 needs the live lists. Choosing tab 0 again leaves them running, and the loader
    // returns early if day and factory are unchanged.
    if (current === 0 && index !== 0) stopReceipts()
    current = index
    // Draws the new tab at once, without waiting for its data.
    redraw()
    await panels[index]!.open()
  },
  /** After a change of the factory: leaves what it does not have. */
  updateReceptionSubTabs() {
    // For example, tab 1 is open and the new factory takes scrap latex: tab 1 is no longer here,
    // so tab 0 opens.
    if (!isHere(current)) void TabReception.showSubTab(0)
    redraw()
  },
  loadFactoryReceipts,
  syncFactoryWexData,
  loadMiscStorage,
  loadDiscrepancyData,
  loadReceipts: receiptsHere,
}

export function open() {
  // Must be filled before `showSubTab`, as `followDay` leaves an empty day empty.
  reception.day ||= today()
  return TabReception.showSubTab(current)
}

/**
 * Each panel gets its section, but only the current one runs its `view`; the others stay empty and
 * hidden.
 */
export const view = () =>
  html`<nav class="k-tabs nav nav-pills" aria-label="Tiếp nhận" ${keepInSight()}>
      ${Object.entries(panels).map(([key, { id, label }]) => {
        const index = Number(key)
        return html`<button
          type="button"
          class=${index === current ? 'nav-link sub-tab active' : 'nav-link sub-tab'}
          id=${id ?? nothing}
          aria-current=${index === current ? 'page' : nothing}
          ?hidden=${!isHere(index)}
          @click=${() => TabReception.showSubTab(index)}
        >
          ${label()}
        </button>`
      })}
    </nav>
    ${Object.entries(panels).map(
      ([key, panel]) =>
        html`<section
          class=${Number(key) === current ? 'd-grid gap-3' : ''}
          id="subTab${key}"
          ?hidden=${Number(key) !== current}
        >
          ${Number(key) === current ? panel.view() : nothing}
        </section>`,
    )}`

onChanged('factory', () => TabReception.updateReceptionSubTabs())

publish({ TabReception })
