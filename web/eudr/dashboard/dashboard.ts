// The overview of traceability: the garden's compliance, and the goods on their way from the lots to the statements.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { failure, redraw, skeleton } from '#components/screens'
import type { Container } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { EudrChannels } from '#eudr/channels'
import { EudrCompliance } from '#eudr/compliance'
import { EudrContainers } from '#eudr/containers/containers'
import { judgeLots, lotCompliance, readSources } from '#eudr/containers/container-compliance'
import { containersByLot, replacing, type StatementRow } from './core/pipeline'
import { linesOf } from '#eudr/containers/core/shipped'
import { listOfContainers, listOfStatements, listOfLots } from './dashboard-lists'
import { EudrDDS } from '#eudr/dds/dds'
import { changesSinceFiled } from '#eudr/dds/statement-store'
import type { Statement } from '#records/statements'
import { EudrDelivery } from '#eudr/delivery/delivery'
import { EudrLots } from '#eudr/lots/lots'
import { lotById } from '#eudr/lots/lot-store'
import { EudrOrders } from '#eudr/orders/orders'
import { EudrPlots } from '#eudr/plots/plots'
import { inScope } from '#eudr/scope'

/**
 * `init` moves it to ready or failed, and only the retry button sets it back to loading. Running
 * `init` again on a ready page thus keeps the figures in sight while it reads.
 */
let state: 'loading' | 'ready' | 'failed' = 'loading'

/**
 * Catches failures of loading and judging itself and turns them into the failed state, so callers
 * need not handle them.
 */
async function init() {
  try {
    // One failed read fails the whole page, except that of the statements: its error is caught
    // here, and their cards then show a dash instead of a number.
    await Promise.all([
      EudrPlots.ensureLoaded(),
      EudrLots.ensureLoaded(),
      EudrContainers.ensureLoaded(),
      EudrOrders.ensureLoaded(),
      EudrDelivery.ensureLoaded(),
      EudrDDS.ensureLoaded().catch(console.warn), // not everybody may read them
    ])
    // Runs once all loads have ended and before the state turns ready, so the figures are not
    // drawn before the judging is done. An error here leads to the failed view as well.
    await judgeLots()
    state = 'ready'
  } catch (error) {
    console.warn('[EUDR] tổng quan:', (error as Error).message)
    state = 'failed'
  }
  redraw()
  // The page is already drawn by now. The source plots are read afterwards and cause a second
  // drawing; if that read fails, the figures stay and only a warning is logged.
  if (state === 'ready')
    readSources(EudrLots.getLots()).then(redraw, (error: Error) => console.warn('[EUDR] lô vườn nguồn:', error.message))
}

// ---- the pipeline

interface Group {
  title: string
  label: string
  note?: string
  /**
   * Used only while the group has something in it; a zero keeps the ordinary text colour.
   */
  color?: string
  /**
   * Each group made by `pipeline` fills exactly one of the three lists. `sizeOf` and `chiTiet`
   * rely on that to count the group and to choose its table.
   */
  lots?: FinishedLot[]
  containers?: Container[]
  statements?: StatementRow[]
}

/**
 * The channel of the instruction decides when the container has one that can be found; otherwise
 * the container is asked itself. The figures and the channel boxes both go through here, so they
 * sort a container alike.
 */
const channelOf = (container: Container) => {
  const instruction = EudrDelivery.getById(container.diId)
  return instruction ? EudrDelivery.channelOf(instruction) : EudrChannels.channelOf(container)
}

/**
 * Counts everything anew from the loaded books at each call. The keys of the result are what the
 * cards hand to `chiTiet`, and their order is the order of the cards.
 */
function pipeline(): Record<string, Group> {
  const factory = modules.getEudrFactory?.() ?? ''
  // Latex in storage is left out. With no factory chosen all factories pass, and a lot that names
  // no factory stays in under every choice.
  const lots = EudrLots.getLots().filter(
    (lot) => !lot.latexStorage && inScope(lot) && (!factory || !lot.factory || lot.factory === factory),
  )
  const left = lots.filter((lot) => EudrContainers.lotRemainingBales(lot) > 0)
  // Splits the lots still in stock in two, so both figures always add up to the stock: of 40 lots
  // with 31 in order, 9 are in the other group.
  const [ready, unready]: [FinishedLot[], FinishedLot[]] = [[], []]
  for (const lot of left) (lotCompliance(lot).ok ? ready : unready).push(lot)
  // Containers follow the scope and the channel filter, but not the chosen factory.
  const containers = EudrContainers.getItems().filter(
    (one) => inScope(one) && EudrChannels.match({ channel: channelOf(one) }),
  )
  // One lot that is not compliant is enough, and only in a container of the EUDR channel.
  const isBad = (one: Container) =>
    EudrChannels.isEudr(channelOf(one)) &&
    linesOf(one, lotById).some(({ lotId }) => {
      // A line whose lot is not in the store does not make the container bad.
      const lot = lotById(lotId)
      return !!lot && !lotCompliance(lot).ok
    })
  const statements = EudrDDS.getItems().filter(inScope) as readonly StatementRow[]
  // Leaves out contract-wide statements that have given way to those of single instructions. With
  // one of each for the same contract, the card of all statements says 2, while the mismatch and
  // missing-number figures look at 1.
  const open = statements.filter((one) => !replacing(one, statements).length)
  return {
    tonkho: { title: 'Lô còn trong kho', label: 'Lô còn trong kho', lots: left },
    sanSang: {
      title: 'Lô trong kho đủ điều kiện EUDR',
      label: 'Lô đủ điều kiện EUDR',
      color: 'var(--k-ok)',
      lots: ready,
    },
    chuaDu: {
      title: 'Lô trong kho chưa đủ điều kiện EUDR',
      label: 'Lô chưa đủ điều kiện',
      color: 'var(--k-warn)',
      lots: unready,
    },
    dangDong: {
      title: 'Container đang đóng',
      label: 'Container đang đóng',
      containers: containers.filter(({ status = 'packing' }) => status === 'packing'),
    },
    chuaGan: {
      title: 'Container chưa gắn chỉ thị',
      label: 'Container chưa gắn chỉ thị',
      color: 'var(--k-bad)',
      containers: containers.filter(({ diId }) => !diId),
    },
    contLoi: {
      title: 'Container kênh EUDR có lô chưa đủ điều kiện',
      label: 'Container có lô chưa đủ ĐK',
      color: 'var(--k-bad)',
      containers: containers.filter(isBad),
    },
    dds: { title: 'Tờ khai DDS', label: 'Tờ khai DDS', statements: [...statements] },
    ddsLech: {
      title: 'Tờ khai đã nộp không còn khớp với hàng',
      label: 'tờ khai đã nộp không còn khớp với hàng',
      statements: open.filter((one) => changesSinceFiled(one as Statement).length),
    },
    ddsChua: {
      title: 'Tờ khai chưa có mã tham chiếu EU',
      label: 'Tờ khai chưa có mã EU',
      color: 'var(--k-warn)',
      statements: open.filter(({ euReferenceNumber }) => !euReferenceNumber),
    },
  }
}
/** As the figures were counted that somebody presses. */
let counted: ReturnType<typeof pipeline> | undefined
/**
 * An empty list still counts as the group's list and gives 0; only a missing one passes on to the
 * next.
 */
const sizeOf = ({ lots, containers, statements }: Group) => (lots ?? containers ?? statements ?? []).length
/**
 * Concerns statements alone, as theirs is the one load that may fail while the page still becomes
 * ready. It keeps an unread list from passing for a zero.
 */
const isUnread = ({ statements }: Group) => !!statements && !EudrDDS.daNap()

// ---- lists

let dialog: Dialog | undefined

/**
 * The keys are the module names that the lists pass to `moi`, so a new kind of row needs its entry
 * here and in the type `Go`.
 */
const forms = { EudrLots, EudrContainers, EudrDDS }

/**
 * Closes the list first, then changes the tab, then opens the record's form. Without a module or
 * an id it stops after the tab.
 */
function moi(tab: number, module?: keyof typeof forms, id?: string) {
  EudrDashboard.dongChiTiet()
  // `showTab` may be absent or return no promise; wrapping the result gives something to catch on
  // in each case.
  void Promise.resolve(modules.showTab?.(tab)).catch(() => {})
  if (!module || !id) return
  // The form is opened a fixed 450 ms later and does not wait for the promise of the tab change.
  // If opening fails, the user stays on the tab and a warning is logged.
  setTimeout(() => {
    forms[module].openModal(id).catch((error: unknown) => console.warn(`[EUDR] mở ${module}:`, error))
  }, 450)
}

export const EudrDashboard = {
  init,
  render: redraw,
  chiTiet(key: string) {
    // Takes the groups of the last drawing, so the list holds just what the pressed figure
    // counted, even if the books have changed since. Before any drawing they are counted now.
    const group = (counted ?? pipeline())[key]
    if (!group) return
    const { title, lots, containers, statements } = group
    // Made from all containers, not only those that pass the page's filters, so a lot shows its
    // container whatever the channel.
    const holding = containersByLot(EudrContainers.getItems())
    const all = EudrDDS.getItems() as readonly StatementRow[]
    // Prepared outside `body`, which runs at each drawing, so sorting and grouping happen once per
    // opening.
    const lotTable = lots && listOfLots(lots, holding, moi)
    // There is one handle for all lists, and a dialog that closes empties it. The old one is
    // therefore closed before the new one is stored.
    dialog?.close()
    dialog = openDialog({
      title: `${title} (${showNumber(sizeOf(group))})`,
      size: 'xl',
      guard: false,
      body: () =>
        lotTable
          ? lotTable()
          : containers
            ? listOfContainers(containers, moi)
            : listOfStatements(statements ?? [], all, moi),
      closed: () => (dialog = undefined),
    })
  },
  dongChiTiet: () => dialog?.close(),
  moi,
}

// ---- figures

const tile = (label: string, value: unknown) => html`<div class="k-kpi">${label}<b>${value}</b></div>`

function gardenFigures() {
  const stats = EudrPlots.getStats()
  const { total, area, areaCompliant, certPEFC, withGeo, teams } = stats
  // Whole percent of all plots, and 0 for an empty garden, where the division would give no
  // number. Because of the rounding 1 plot of 300 gives 0 and gets no piece of the bar, and three
  // equal thirds add up to 99.
  const share = (count: number) => (total ? Math.round((count / total) * 100) : 0)
  // These are also the names of the counts in `stats`, and the bar and its legend both follow this
  // order.
  const order = ['compliant', 'pending', 'non_compliant'] as const
  return html`<section class="card card-body mb-2">
    <h2 class="h6">🌳 Vườn cây</h2>
    <div class="k-kpis mb-2">
      ${tile('Tổng số lô', showNumber(total))} ${tile('Diện tích (ha)', showNumber(area, 1))}
      ${tile('Diện tích tuân thủ (ha)', showNumber(areaCompliant, 1))} ${tile('Lô có chứng chỉ', showNumber(certPEFC))}
      ${tile('Lô có tọa độ', showNumber(withGeo))} ${tile('Số đội', Object.keys(teams).length)}
    </div>
    <div class="d-flex align-items-center gap-2">
      <div class="progress flex-grow-1" style="height:1.25rem">
        ${order.map((status) =>
          share(stats[status])
            ? html`<div
                class="progress-bar"
                title="${share(stats[status])}%"
                style="width:${share(stats[status])}%;background:${EudrCompliance.statusColor(status)}"
              ></div>`
            : nothing,
        )}
      </div>
      <b>${share(stats.compliant)}%</b>
    </div>
    <div class="d-flex flex-wrap gap-3 mt-1">
      ${order.map(
        (status) =>
          html`<span
            ><span
              style="display:inline-block;width:.8em;height:.8em;background:${EudrCompliance.statusColor(status)}"
            ></span>
            ${EudrCompliance.statusLabel(status)} <b>${showNumber(stats[status])}</b> (${share(stats[status])}%)</span
          >`,
      )}
    </div>
  </section>`
}

/** Not a figure to look at every day: it stands there while something is wrong. */
function misfit(key: string, group: Group) {
  // Falls back to the older field so that each statement contributes one entry; the number in the
  // alert is the length of this list. Of 7 codes, 5 are written out, followed by an ellipsis.
  const codes = (group.statements ?? []).map(({ code, ddsCode }) => code || ddsCode)
  return codes.length
    ? html`<div class="alert alert-danger d-flex flex-wrap align-items-center gap-2 py-2">
        <span>⚠ ${codes.length} ${group.label}: ${codes.slice(0, 5).join(', ')}${codes.length > 5 ? '…' : ''}</span>
        ${button('Xem khác ở đâu', () => EudrDashboard.chiTiet(key), { look: 'btn btn-sm btn-outline-danger k-push' })}
      </div>`
    : nothing
}

/**
 * While the statements are unread the button is disabled, so nobody opens an empty list that looks
 * like an answer.
 */
const card = (key: string, group: Group) =>
  html`<button
    type="button"
    class="k-kpi text-start bg-body"
    title=${isUnread(group) ? 'Chưa đọc được' : 'Bấm để xem danh sách'}
    ?disabled=${isUnread(group)}
    @click=${() => EudrDashboard.chiTiet(key)}
  >
    ${group.label}<b style="color:${group.color && sizeOf(group) ? group.color : 'inherit'}"
      >${isUnread(group) ? '—' : showNumber(sizeOf(group))}</b
    >
  </button>`

/**
 * Counts by scope only, without the channel filter and the factory, so the boxes can add up to
 * more than the container cards show.
 */
function channels() {
  const orders = EudrOrders.getItems().filter(inScope)
  const containers = EudrContainers.getItems().filter(inScope)
  return html`<div class="d-flex flex-wrap gap-2 mt-2">
    ${EudrChannels.keys().map((key) => {
      const { icon, label, bg, color } = EudrChannels.profile(key)
      const contracts = orders.filter((order) => EudrChannels.channelOf(order) === key).length
      const boxes = containers.filter((one) => channelOf(one) === key).length
      return html`<div class="rounded px-3 py-2" style="background:${bg};color:${color}">
        <b>${icon} ${label}</b>
        <div>${contracts} hợp đồng · ${boxes} container</div>
      </div>`
    })}
  </div>`
}

export function dashboardView() {
  if (state === 'failed')
    return failure('Không tải được tổng quan.', 'Kiểm tra mạng rồi thử lại.', () => {
      // Set before `init` runs, because `init` itself never goes back to loading.
      state = 'loading'
      void init()
    })
  if (state === 'loading') return html`<div class="card">${skeleton()}</div>`
  // Keeps the groups for `chiTiet` at the moment they are drawn. The mismatched statements are
  // taken out, as they appear as an alert above and not as a card.
  const { ddsLech, ...cards } = (counted = pipeline())
  return html`${gardenFigures()}
    <section class="card card-body">
      <h2 class="h6">🚢 Từ kho tới tờ khai</h2>
      ${misfit('ddsLech', ddsLech!)}
      <div class="k-kpis k-four">${Object.entries(cards).map(([key, group]) => card(key, group))}</div>
      ${channels()}
    </section>`
}

publish({ EudrDashboard })
