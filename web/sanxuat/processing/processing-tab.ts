// Processing: from the tanks of the day through batches and line records to the dryers.
import { html, nothing } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { table, type PlainColumn } from '#components/tables/plain-table'
import { dayInAddress, partInAddress } from '#components/page/place'
import { redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { updateBanner } from '#components/page/update-banner'
import { unroll } from '#components/tables/unroll'
import { view as tankBoard } from '#eudr/blending/blending-tab'
import { setWorkDate } from '#eudr/blending/work-day'
import type { ProductionBatch } from '#records/production-batches'
import { STAGES } from '#records/production-stages'
import type { TankView } from '#sanxuat/batches/batch-processor'
import { SxPerm } from '#sanxuat/perm'
import { showAccumulation } from '#sanxuat/batches/accumulation'
import { getTCCSSummary } from './stage-parameters'
import { batches, isRead, liveLists, processing, mesTankData, workspace, workspacesHere } from './processing-state'
import { chooseTreatmentPane, panes } from './processing-panes'
import {
  efficiency,
  exportBatches,
  filteredBatches,
  endsOn,
  olderComing,
  olderMissing,
  readBetween,
  batchStageText,
  statusText,
} from '#sanxuat/batches/batch-list'
import { tankSourceInfo } from '#sanxuat/batches/material-sources'
import { chosenOn, followToday, goToDay } from './day-in-view'
import * as forms from './forms'
import { TabMES } from './processing'
import { loadTanksInView, openHoBatch, selectTank } from './tanks-in-view'
import { selectStage } from './process-chain-bar'
import { onMESProductChange, selectWorkspace } from './workspaces'
import '#sanxuat/shifts/shift-panel'
import './stage-dashboard'
import { openSheets } from './day-sheets'
import { loadPlans } from './shift-windows'
import { deleteBatch } from './record-removal'
import { tankStatus } from './tank-cards'
import { typedElsewhere } from './typed-elsewhere'
import { newDayButton } from '#sanxuat/new-day'
import { showDay, today } from '#utils/dates'
import { publish, laterAs } from '#utils/modules'
import { drcText } from '#sanxuat/batches/core/batch-tanks'
import { showNumber } from '#utils/numbers'

/**
 * Runs when the module loads, before the first drawing. Without a day in the address,
 * `processing.date` stays as it is.
 */
const dayHere = dayInAddress('mes', () => processing.date, goToDay)
if (dayHere) {
  processing.date = dayHere
  setWorkDate(dayHere) // else the tank board opens with today, and a new tank gets another day than the one in view
}
const stageInAddress = {
  of: 'mes',
  name: 'buoc',
  keys: STAGES,
  // The first stage is what the tab opens with, so it is given as undefined and needs no name in
  // the address.
  read: () => (processing.stage === STAGES[0] ? undefined : processing.stage),
  open: selectStage,
}
// Set directly instead of through `selectStage`: nothing is drawn yet that would have to follow.
// Without a stage in the address the one from the shared state stays.
processing.stage = partInAddress(stageInAddress) ?? processing.stage
const paneInAddress = {
  of: 'mes',
  keys: ['ho', 'work'],
  // The pane counts only where there is a choice, and only when it differs from the tank board,
  // which is the default. In other stages the choice is kept in `panes.treatment` but not reported
  // here.
  read: () => (panes.choice && panes.treatment === 'work' ? panes.treatment : undefined),
  open: chooseTreatmentPane,
} as const
panes.treatment = partInAddress(paneInAddress) ?? panes.treatment

// The spread copies the module's exports into a plain object, so each form becomes known to other
// modules under its exported name. The file of a form is still fetched only at its first call.
publish({ ...forms })
// Only administrators call these, in the browser's console.
publish(
  laterAs(() => import('./console-tools'), {
    _diagHoBanh: 'reportTankBales',
    _diagCarry: 'reportCarriedTrolleys',
    _diagSayStore: 'reportDryingSheets',
    _diagHoNsx: 'reportProductionDays',
    _diagCanmu: 'reportRollingSheets',
    _diagCan: 'reportRolledTroughs',
    _recoverMovedPhieu: 'returnMovedSheets',
    _fixMeNgaySanXuat: 'divideProductionDays',
  }),
)

/**
 * Called without a date, unlike `reread`, which hands over the day in view so that it is kept.
 */
export function open() {
  showAccumulation()
  return TabMES.init()
}

/** The night shift stays with its day when the network comes back after midnight. */
export const reread = () => TabMES.init(processing.date)

/** A shift goes on without a network: what its tables are made of lies on the device, whether it was opened today or not. */
export async function prepare() {
  // A batch list exists once the tab has been read, so there is nothing left to prepare, and the
  // day in view is not touched.
  if (liveLists.batches) return
  await open()
  // Comes after `open`, which has to settle first; sheets and plans are then read side by side. If
  // one of them fails, the promise of `prepare` fails too.
  await Promise.all([openSheets(), loadPlans()])
}

/**
 * Line group, day and product in one bar. The group buttons are hidden where the factory has fewer
 * than two. `chosen` is undefined while all products are shown, because the empty code matches
 * none, and the badge with the standard is then hidden.
 */
function head() {
  const here = workspace()
  const chosen = here?.products.find(({ code }) => code === processing.product)
  return html`<div class="k-bar mb-2">
    <div
      class="btn-group"
      id="workspaceTabs"
      role="group"
      aria-label="Dây chuyền"
      ?hidden=${workspacesHere().length < 2}
    >
      ${workspacesHere().map(
        ({ id, icon, name }) =>
          html`<button
            type="button"
            class=${id === processing.workspace ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
            aria-pressed=${id === processing.workspace}
            @click=${() => selectWorkspace(id)}
          >
            ${icon} ${name}
          </button>`,
      )}
    </div>
    ${dateField({ id: 'mesDate', label: 'Ngày chế biến', value: processing.date, change: (day) => void goToDay(day) })}
    ${newDayButton(processing.date, chosenOn, () => goToDay(today()))}
    <select class="form-select w-auto" id="mesProductSelect" aria-label="Sản phẩm" @change=${onMESProductChange}>
      ${choices(
        (here?.products ?? []).map(({ code, name }) => ({ value: code, label: name })),
        processing.product,
        '-- Tất cả --',
      )}
    </select>
    <span class="badge text-bg-secondary" id="mesProductTccs" ?hidden=${!chosen?.tccs}
      >${chosen?.tccs ? `TCCS ${chosen.tccs}` : ''}</span
    >
  </div>`
}

/**
 * Marks the tab from what was chosen last, not from what is in sight; the two agree wherever the
 * tabs are shown, because they are hidden when there is no choice.
 */
const subTab = (pane: typeof panes.treatment, label: string) =>
  html`<button
    type="button"
    class=${panes.treatment === pane ? 'nav-link active' : 'nav-link'}
    data-pane=${pane}
    @click=${() => chooseTreatmentPane(pane)}
  >
    ${label}
  </button>`

function tankCard(tank: TankView) {
  // A status that the table does not know is shown as it is stored, in the plain look, instead of
  // breaking the card.
  const [text, look] = tankStatus[tank.status] ?? [tank.status, 'k-st']
  const source = tankSourceInfo(tank)
  // An id decides alone when there is one, so of two tanks with the same number only the chosen
  // one is framed. Without an id the number decides.
  const chosen = processing.tankId ? processing.tankId === tank.id : processing.tankNo === tank.tankNo
  return html`<button
    type="button"
    class=${chosen ? 'k-kpi text-start border-primary border-2' : 'k-kpi text-start'}
    data-tank=${tank.id}
    data-tank-no=${tank.tankNo}
    @click=${() => openHoBatch(tank.id, tank.tankNo)}
  >
    Hồ ${tank.tankNo}
    <span class=${look}>${text}</span> ${source.label && html`<span class=${source.style}>${source.label}</span>`}
    <b>${showNumber(tank.totalDryWeight, 0)} <small>kg khô</small></b>
    <small>${tank.batchCode} · ${drcText(tank.avgDRC)} · ${showNumber(tank.totalWeight, 0)} kg</small>
  </button>`
}

/**
 * The tanks belong to the first stage only, and to line groups that do not switch them off: a
 * group that says nothing, or no group at all, counts as yes. An empty grid is hidden, except when
 * the tanks could not be read, because the warning and its retry button stand in it.
 */
function tankGrid() {
  if (processing.stage !== 'xulymu' || !(workspace()?.showTanks ?? true)) return nothing
  return html`<div class="k-kpis mb-3" id="mesTankGrid" ?hidden=${!mesTankData.length && !processing.tanksUnread}>
    ${
      processing.tanksUnread
        ? html`<div class="alert alert-warning m-0">
            Chưa đọc được danh sách hồ.
            <button type="button" class="btn btn-link p-0" data-again @click=${() => loadTanksInView(processing.date)}>
              ↻ Thử lại
            </button>
          </div>`
        : nothing
    }
    ${repeat(mesTankData, ({ id }) => id, tankCard)}
  </div>`
}

/**
 * Rights are asked for the stage the batch itself is in, not for the one in view, so rows of the
 * same list can differ in their buttons.
 */
const mayEdit = ({ processStage }: ProductionBatch) => SxPerm.can('mes', 'edit', processStage)
const offersDeletion = ({ processStage }: ProductionBatch) => SxPerm.offersDeletion('mes', processStage)

/**
 * The label is a mere picture, so the title is given as the accessible name too.
 */
const button = (label: string, title: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link px-1" data-write title=${title} aria-label=${title} @click=${run}>
    ${label}
  </button>`

/**
 * The order here is the order on the screen. `efficiency` gives its number with a decimal point,
 * which is turned into a comma: "92.5" is shown as 92,5%.
 */
const columns: PlainColumn<ProductionBatch>[] = [
  { label: 'Số hồ', show: ({ batchNo }) => html`<b>${batchNo}</b>` },
  { label: 'Ngày', phone: 'bare', show: ({ date }) => showDay(date) },
  { label: 'Sản phẩm', phone: 'bare', show: ({ product }) => product },
  { label: 'Hồ nguồn', phone: 'none', show: ({ sourceTankCode }) => sourceTankCode || '-' },
  { label: 'Công đoạn', phone: 'bare', show: batchStageText },
  { label: 'Thông số', long: true, phone: 'none', show: getTCCSSummary },
  { label: 'Đầu vào (kg)', number: true, phone: 'first', show: ({ inputWeight }) => showNumber(inputWeight) },
  { label: 'Đầu ra (kg)', number: true, show: ({ outputWeight }) => showNumber(outputWeight) },
  { label: 'Hiệu suất', number: true, show: (batch) => `${efficiency(batch).replace('.', ',')}%` },
  {
    label: 'Trạng thái',
    phone: 'bare',
    // Only a completed batch gets the look of something finished; a batch whose coagulation is
    // done is still on its way and looks like one in work.
    show: (batch) =>
      html`<span class=${batch.status === 'completed' ? 'k-st ok' : 'k-st info'}>${statusText(batch)}</span>`,
  },
  {
    label: html`<span class="visually-hidden">Thao tác</span>`,
    end: true,
    show: (batch) => [
      mayEdit(batch) ? button('✏️', 'Sửa', () => forms.editBatch(batch.id)) : nothing,
      offersDeletion(batch) ? button('🗑️', 'Xóa', () => deleteBatch(batch.id)) : nothing,
      offersDeletion(batch) ? nothing : html`<span title="Không có quyền sửa/xóa">—</span>`,
    ],
  },
]
/**
 * Made once for the module and not inside `batchList`, so each redraw hands the table the same
 * one.
 */
const more = unroll()

const filterDay = (id: string, label: string) =>
  dateField({
    id,
    label,
    // Redraws first, so the rows already here are filtered at once, and then reads the batches of
    // the span. One end is enough to read; with both fields emptied nothing is fetched. The click
    // does not wait for the read.
    change() {
      redraw()
      const [from, to] = [typed('batchDateFrom'), typed('batchDateTo')]
      if (from || to) void readBetween(from, to)
    },
  })

/**
 * The count is shown only when the list has been read, since 0/0 would otherwise look like an
 * answer: 3 matches among 40 batches give (3/40). Of the notes about older batches one at most
 * appears, loading before failed before ended. An empty table likewise tells apart that there are
 * none, that they are still being read, and that they could not be read. The button that names a
 * tank appears only when the list is limited by number without an id.
 */
function batchList() {
  const found = filteredBatches()
  return html`<details class="card" id="batchTableDetails" open>
    <summary class="card-header">
      📋 Lô sản xuất
      <span class="text-secondary"
        >${isRead(liveLists.batches) ? `(${found.length}/${batches.length})` : nothing}${olderComing ? ' · đang tải những lô cũ hơn…' : olderMissing ? ' · chưa tải được những lô cũ hơn' : endsOn ? ' · lô cũ hơn: chọn ngày' : nothing}</span
      >
    </summary>
    <div class="card-body k-bar py-2">
      ${filterSearch('batchSearch', 'Tìm số hồ, sản phẩm', 'Tìm số hồ, sản phẩm…')}
      ${filterSelect(
        'batchStatusFilter',
        'Trạng thái',
        choices([
          { value: '', label: 'Mọi trạng thái' },
          { value: 'processing', label: 'Đang xử lý' },
          { value: 'taodong_done', label: 'Tạo đông xong' },
          { value: 'completed', label: 'Hoàn thành' },
        ]),
      )}
      ${filterDay('batchDateFrom', 'Từ ngày')} ${filterDay('batchDateTo', 'Đến ngày')}
      ${
        processing.tankNo === undefined || processing.tankId
          ? nothing
          : html`<button type="button" class="btn btn-outline-secondary" @click=${() => selectTank(processing.tankNo!)}>
              Hồ ${processing.tankNo} ✕
            </button>`
      }
      <span class="k-push"></span>
      ${
        SxPerm.can('mes', 'create', 'xulymu')
          ? html`<button
              type="button"
              class="btn btn-outline-secondary"
              id="btnCreateBatchFromStep"
              data-write
              @click=${() => {
                void followToday()
                void forms.openBatchModal()
              }}
            >
              ➕ Tạo lô
            </button>`
          : nothing
      }
      ${busyButton('📊 Xuất Excel', exportBatches, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
    </div>
    ${table({
      columns,
      rows: found,
      more,
      rest: 'lô',
      height: '80vh',
      none: isRead(liveLists.batches)
        ? 'Chưa có lô sản xuất nào'
        : liveLists.batches?.live && !liveLists.batches.loaded
          ? 'Đang đọc danh sách lô…'
          : 'Chưa đọc được danh sách lô.',
      bodyId: 'batchesTableBody',
    })}
  </details>`
}

/** Below the day and the steps, all of it together: nothing of it stands there first and is pushed away. */
const stage = () =>
  html`<section data-pane="ho" ?hidden=${!panes.tanks}>${panes.tanks ? tankBoard() : nothing}</section>
    <section data-pane="work" ?hidden=${!panes.work}>
      ${tankGrid()}
      <div id="coagAccumulationCard"></div>
      <div id="stepDashboard" class="step-dashboard mb-3"></div>
      ${drawLater(batchList)}
    </section>
    <div id="dailyShiftSchedule" class="d-grid gap-3 mt-3"></div>`

/**
 * The elements that have only an id are drawn empty here; the chain of stages, for one, is put
 * into its place by `renderMESProcessChain`. Renaming such an id cuts off whatever fills it. Both
 * panes of `stage` keep their section in the page and are hidden in turn, but the tank board
 * inside is drawn only while `panes.tanks` is set. After `applyXulymuSubtabs` exactly one of the
 * two is in sight.
 */
export const view = () =>
  html`${head()} ${typedElsewhere(goToDay)}
    <div id="mesProcessChain"></div>
    <nav class="k-tabs nav nav-pills my-2" id="xulymuSubtabs" aria-label="Xử lý mủ" ?hidden=${!panes.choice}>
      ${subTab('ho', '🛢 Hồ trộn')} ${subTab('work', '🧪 Xử lý & lô')}
    </nav>
    ${drawLater(stage)} ${updateBanner(liveLists.batches, liveLists.records, liveLists.batchSheets)}`
