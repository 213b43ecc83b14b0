// What a stage is doing on the processing date: tanks and batches at the treatment and the coagulation, line records from
// rolling to packing.
//
// Tables in which the records of a line stage are typed together stand above their cards. Each is a file of `stages/`,
// with `view` and `open` like the file of a tab: `view` is drawn at every redraw, `open` runs at each
// drawing of the dashboard (another date, records from elsewhere, `showStage`) and may read.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { empty, failure, redraw, show, skeleton, typed } from '#components/screens'
import { openTab, type TabFile } from '#components/page/tab-files'
import type { LineRecord } from '#records/line-records'
import type { BatchStage, LineStage } from '#records/production-stages'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { limitsPanel } from '#sanxuat/labels'
import { SanxuatStages } from '#sanxuat/stages'
import { TCCSSpecs } from '#sanxuat/standards'
import { predictedGrade } from './stage-parameters'
import { daySheets, openSheets, sheetsProblem, sheetsRead } from './day-sheets'
import { loadPlans, rollingLines } from './shift-windows'
import { loadMyShift } from '#sanxuat/drying/drying-table-shifts'
import {
  batches,
  type DryingTab,
  isRead,
  lineRecords,
  liveLists,
  processing,
  publishState,
  workspace,
  workspacesHere,
} from './processing-state'
import { filterDCSubtab, panes, switchStepSubtab } from './processing-panes'
import { isBatchStage, takeWaiting } from './stage-in-view'
import { openLineRecordModal } from './forms'
import { getFilteredBatchesForStep, loadBatches } from '#sanxuat/batches/batch-list'
import { loadLineRecords } from '#sanxuat/lines/day-records'
import { worksCoagulum } from '#sanxuat/page'
import { showDay } from '#utils/dates'
import { whenIdle } from '#utils/page/idle'
import { networkIsAway } from '#utils/network'
import type { LiveList } from '#utils/lists/live-list'
import { fieldFile, modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { batchCards, batchesAt, tanksWithoutBatch, waitingCards } from '#sanxuat/batches/batch-cards'
import { mayAt } from './card-items'
import { recordCards } from '#sanxuat/lines/record-cards'
import { renderStepTankCards } from './tank-cards'

const BOX = 'stepDashboard'

// ---- tables of the line stages

interface Table {
  stage: LineStage
  /** Element id. */
  box: string
  /** Drying has three areas: its sheets, the oven as it runs, and the bales of each tank. */
  tab?: DryingTab
  file: () => Promise<TabFile>
}
// A shift goes on without a network.
const tables: Table[] = [
  { stage: 'canmu', box: 'canmuInline', file: fieldFile(() => import('./stages/canmu')) },
  { stage: 'taohat', box: 'taohatInline', file: fieldFile(() => import('./stages/taohat')) },
  { stage: 'say', box: 'sayTabRec', tab: 'rec', file: fieldFile(() => import('./stages/say')) },
  { stage: 'say', box: 'sayTabSim', tab: 'sim', file: fieldFile(() => import('./stages/say-sim')) },
  { stage: 'say', box: 'sayTabHo', tab: 'ho', file: fieldFile(() => import('./stages/say-ho')) },
  { stage: 'epbanh', box: 'epbanhInline', file: fieldFile(() => import('./stages/epbanh')) },
]

const inFront = ({ stage, tab }: Table) => stage === processing.stage && (!tab || tab === processing.dryingTab)

function openTables() {
  for (const table of tables) if (inFront(table)) void openTab(table.file, table.box)
}

/** Shows one of the areas of the drying stage. */
function showDryingArea(tab: DryingTab) {
  processing.dryingTab = tab
  takeWaiting()
  publishState()
  openTables()
  redraw()
}

const dryingTabs: Record<DryingTab, string> = { rec: '📝 Phiếu sấy', sim: '🔥 Lò sấy', ho: '⚖️ Cân đối theo Hồ' }
const COMPARTMENTS = '⚖️ Bành & đóng lô theo Ngăn'

function dryingBar() {
  if (processing.stage !== 'say') return nothing
  const offered = (Object.keys(dryingTabs) as DryingTab[]).filter(
    (tab) => tab !== 'ho' || rollingLines().length || worksCoagulum(),
  )
  return html`<nav class="k-tabs nav nav-pills" aria-label="Sấy">
    ${offered.map(
      (tab) =>
        html`<button
          type="button"
          class=${tab === processing.dryingTab ? 'nav-link say-tab-btn active' : 'nav-link say-tab-btn'}
          data-saytab=${tab}
          @click=${() => showDryingArea(tab)}
        >
          ${tab === 'ho' && worksCoagulum() ? COMPARTMENTS : dryingTabs[tab]}
        </button>`,
    )}
  </nav>`
}

// ---- the two kinds of dashboards

const productAtWork = () => processing.product || workspace()?.products[0]?.code || ''

const limits = (stage: string) =>
  limitsPanel(
    stage,
    TCCSSpecs.getForProduct(productAtWork())[stage],
    SanxuatStages.getFieldsForStage(stage, productAtWork()),
  )

/** Stands above the rows that the device has, which may be some of them. */
const unread = (list: LiveList | undefined, what: string, again: () => unknown) =>
  isRead(list)
    ? nothing
    : list?.live === false || networkIsAway()
      ? failure(`Không tải đủ ${what}.`, 'Kiểm tra mạng rồi thử lại.', () => void again())
      : skeleton()

function batchDashboard(stage: BatchStage) {
  const missing = unread(liveLists.batches, 'lô sản xuất', loadBatches)
  if (missing !== nothing && !batches.length) return missing
  const here = batchesAt(getFilteredBatchesForStep(), stage)
  const waiting = stage === 'xulymu' ? tanksWithoutBatch().length : 0
  // The search stands below, beside the list of all days.
  const search = typed('batchSearch')
  const none = search ? `không có lô nào ở bước này khớp với “${search}”` : 'chưa có lô nào ở bước này'
  const pane = (name: typeof panes.step, label: string) =>
    button(label, ({ currentTarget }: Event) => switchStepSubtab(currentTarget as HTMLElement, name), {
      look: panes.step === name ? 'nav-link step-subtab active' : 'nav-link step-subtab',
    })
  return html`${missing}
    <nav class="k-tabs nav nav-pills" aria-label="Công đoạn">
      ${pane('lo', `🧪 Lô của ngày (${here.length + waiting})`)} ${pane('ho', '🛢 Hồ phối liệu')}
    </nav>
    <section class="step-subpane vstack gap-3" data-pane="lo" ?hidden=${panes.step !== 'lo'}>
      ${limits(stage)} ${waiting ? waitingCards(stage) : nothing} ${batchCards(here, stage)}
      ${here.length || waiting || missing !== nothing ? nothing : empty(`Ngày ${showDay(processing.date)} ${none}.`)}
    </section>
    <section class="step-subpane" data-pane="ho" ?hidden=${panes.step !== 'ho'}>${renderStepTankCards()}</section>`
}

/** Those of the workspace and product at work. */
function recordsHere(): LineRecord[] {
  const group = workspacesHere().length > 1 ? workspace()?.lineGroup : ''
  // A batch that had to wait is rolled, and goes on, on a later day than that of its records.
  const isLate = (record: LineRecord) =>
    record.lineGroup === 'muTap'
      ? !record.nganClosed && (record.date ?? '') < processing.date // a campaign goes on until its compartment is used up
      : productionDay(record) === processing.date
  const late = daySheets().filter((record) => !lineRecords.includes(record) && isLate(record))
  const inOrder = ({ date, shift }: LineRecord) => `${date} ${shift}`
  return [...lineRecords, ...late]
    .filter((record) => {
      const product = record.product || predictedGrade(record)
      return (
        (!group || !record.lineGroup || record.lineGroup === group) &&
        (!processing.product || !product || product === processing.product)
      )
    })
    .sort((one, other) => inOrder(one).localeCompare(inOrder(other)))
}

function recordDashboard(stage: LineStage) {
  const missing = unread(liveLists.records, 'phiếu dây chuyền', loadLineRecords)
  if (missing !== nothing && !lineRecords.length) return missing
  const records = recordsHere()
  const lines = SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '')
  const ids = [...new Set([...lines.map(({ id }) => id), ...records.map(({ productionLine = '' }) => productionLine)])]
  const groups = ids
    .map((id) => ({ id, of: records.filter(({ productionLine = '' }) => productionLine === id) }))
    .filter(({ of }) => of.length)
  const chosen = groups.some(({ id }) => id === panes.line) ? panes.line : ''
  const nameOf = (id: string) => lines.find((line) => line.id === id)?.name ?? (id || 'Chưa có dây chuyền')
  const tab = (id: string, label: string) =>
    html`<button
      type="button"
      class=${chosen === id ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
      aria-pressed=${chosen === id}
      @click=${({ currentTarget }: Event) => filterDCSubtab(currentTarget as HTMLElement, id)}
    >
      ${label}
    </button>`
  return html`${missing}
    <div class="k-bar align-items-center">
      <h3 class="h6 m-0">📄 Phiếu dây chuyền ngày ${showDay(processing.date)} (${records.length})</h3>
      ${
        groups.length > 1
          ? html`<div class="btn-group" role="group" aria-label="Dây chuyền">
              ${tab('', 'Tất cả')} ${groups.map(({ id, of }) => tab(id, `${nameOf(id)} (${of.length})`))}
            </div>`
          : nothing
      }
      ${
        mayAt(stage)('create')
          ? button('➕ Tạo phiếu', () => openLineRecordModal(null, stage), {
              look: 'btn btn-outline-secondary k-push',
              writes: true,
            })
          : nothing
      }
    </div>
    ${limits(stage)}
    ${repeat(
      groups,
      ({ id }) => id,
      ({ id, of }) =>
        html`<section class="vstack gap-3" data-line-group=${id} ?hidden=${!!chosen && chosen !== id}>
          ${groups.length > 1 ? html`<h4 class="h6 text-secondary m-0">${nameOf(id)}</h4>` : nothing}
          ${recordCards(of, stage)}
        </section>`,
    )}
    ${
      // Some are those of other days.
      records.length || missing !== nothing || !(sheetsRead() || sheetsProblem())
        ? nothing
        : empty(`Ngày ${showDay(processing.date)} chưa có phiếu dây chuyền nào.`)
    }`
}

/** The tables stay in the page when another stage is shown: what is typed there is not lost. */
const view = () =>
  html`<div class="vstack gap-3">
    ${dryingBar()} ${tables.map((table) => html`<div id=${table.box} ?hidden=${!inFront(table)}></div>`)}
    ${isBatchStage(processing.stage) ? batchDashboard(processing.stage) : nothing}
    ${!isBatchStage(processing.stage) && (processing.stage !== 'say' || processing.dryingTab === 'rec') ? recordDashboard(processing.stage) : nothing}
  </div>`

onChanged('stageInView', () => {
  show(BOX, view)
  openTables()
  if (!isBatchStage(processing.stage)) void openSheets()
  void whenIdle(5000).then(bringTables)
})

/** What the shifts' tables stand on, while there is a line: the next stage may open without one. */
async function bringTables() {
  if (!processing.date || networkIsAway()) return
  const read = await Promise.allSettled([openSheets(), loadPlans(), loadMyShift()])
  for (const one of read) if (one.status === 'rejected') console.warn('[shift tables]', one.reason)
}

publish({ renderStepTankCards, _sayTab: showDryingArea })
