// The processing tab: the factory's batches and the line records of a day, kept in step with other machines.
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { BATCH_STAGES, type Stage } from '#records/production-stages'
import type { FactoryCode } from '#records/factories'
import { BatchProcessor } from '#sanxuat/batches/batch-processor'
import { productionLines } from '#sanxuat/core/stages'
import { SanxuatStages } from '#sanxuat/stages'
import { timelineEntry } from '#sanxuat/timeline'
import { _updateCoagAccumulation } from '#sanxuat/batches/accumulation'
import { materialSources } from '#sanxuat/batches/material-sources'
import { advanceLineRecord, completeLineRecord, revertLineRecord } from '#sanxuat/lines/record-moves'
import {
  _recordHasLots,
  _revertLinkedBatches,
  _revertMuTapCompartment,
  deleteBatch,
  deleteLineRecord,
} from './record-removal'
import { collection, db, limit, orderBy, query, where } from '#utils/db'
import { dayOf, instantOf, showDay, today } from '#utils/dates'
import { ExportService } from '#utils/export-service'
import { whenIdle } from '#utils/idle'
import { type LiveList, liveList } from '#utils/live-list'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { batches, lineRecords, mes, mesTankData, publishState, workspace, workspacesHere } from './processing-state'

const MOST_BATCHES = 800
/** As many as the list shows at first. */
export const FIRST_BATCHES = 100
/** Their dashboards are tables in which several records are typed at once. */
const TYPING_STAGES: readonly string[] = ['canmu', 'taohat', 'say']

const factory = () => modules.currentFactory ?? ''
const isBatchStage = (stage: string) => (BATCH_STAGES as readonly string[]).includes(stage)
/** Nothing is redrawn under a form that is open. */
const formOpen = () => !!document.querySelector('#batchModal, #lineRecordModal')

/** `batchSheets`: see `day-sheets`. */
export const lists: { batches?: LiveList; records?: LiveList; batchSheets?: LiveList } = {}
/** Line records do not change in the page while somebody types in them. */
export const busyWithRecords = () =>
  formOpen() || (TYPING_STAGES.includes(mes.stage) && !(mes.stage === 'say' && modules._sayActiveTab === 'ho'))
/** What the screen shows of the day; the rest of the year's batches comes after it. */
let dayRead: Promise<unknown> = Promise.resolve()
let allBatches: Promise<void> | undefined
/** The list has no more than the newest batches yet. */
export let olderComing = false
/** The factory whose batches are listed; factory and day of the line records. */
const listed = { batches: '', records: '' }

// ---- lists that follow the store

const created = ({ createdAt }: ProductionBatch) => Math.floor((instantOf(createdAt)?.getTime() ?? 0) / 1000)

async function loadBatches() {
  if (lists.batches?.live && listed.batches === factory()) return applyBatchFilters()
  lists.batches?.stop()
  listed.batches = factory()
  const newest = (most: number) =>
    query(
      collection(db, PRODUCTION_BATCHES),
      where('factory', '==', factory()),
      orderBy('createdAt', 'desc'),
      limit(most),
    )
  let opened = false
  const list = liveList<ProductionBatch>(newest(FIRST_BATCHES), {
    rows: batches,
    keep: ({ deletedAt }) => !deletedAt,
    order: (one, other) => created(other) - created(one),
    busy: formOpen,
    changed(elsewhere) {
      redraw()
      if (!elsewhere || !opened) return
      if (isBatchStage(mes.stage)) renderStepDashboard()
      void modules.loadCoagAccumulation?.()
    },
    failed(error) {
      console.error('[batches]', error)
      notify('Lỗi đồng bộ lô sản xuất (mạng?) — giữ dữ liệu cũ.', 'error')
    },
  })
  lists.batches = list
  await list.ready
  opened = true
  renderStepDashboard()
  void modules.loadCoagAccumulation?.()
  olderComing = batches.length > FIRST_BATCHES / 2 // deleted ones are left out
  allBatches = dayRead
    .then(() => whenIdle(2000))
    .then(() => list.widen(newest(MOST_BATCHES)))
    .then(() => {
      if (lists.batches === list) olderComing = false
      redraw()
    })
}

/** Line records of the processing date; a new date or factory replaces the former list. */
async function loadLineRecords() {
  if (!mes.date || !factory()) return
  const wanted = `${factory()} ${mes.date}`
  if (lists.records?.live && listed.records === wanted) return
  lists.records?.stop()
  lineRecords.length = 0
  listed.records = wanted
  const ofDay = [where('factory', '==', factory()), where('date', '==', mes.date)]
  const list = liveList<LineRecord>(query(collection(db, LINE_RECORDS), ...ofDay), {
    rows: lineRecords,
    keep: ({ deletedAt }) => !deletedAt,
    busy: busyWithRecords,
    changed(elsewhere) {
      if (elsewhere && !isBatchStage(mes.stage)) renderStepDashboard()
      redraw()
    },
    failed(error) {
      console.error('[line records]', error)
      notify('Lỗi đồng bộ phiếu dây chuyền (mạng?) — giữ dữ liệu cũ.', 'error')
    },
  })
  lists.records = list
  await list.ready
}

/** Takes in what other machines changed: for the banner's button, and when a form has been closed. */
export function applyRemoteUpdates() {
  lists.batches?.apply()
  lists.records?.apply()
  lists.batchSheets?.apply()
  renderStepDashboard()
}

// ---- the list of batches

const typed = (id: string) =>
  (document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null)?.value.trim() ?? ''

/** Texts in their older forms, and times as Vietnam's day. */
export const _batchDateISO = ({ date, createdAt }: Pick<ProductionBatch, 'date' | 'createdAt'>) =>
  dayOf(date ?? createdAt)

export function filteredBatches(): ProductionBatch[] {
  const found = BatchProcessor.filterBatches(batches, {
    factoryId: factory(),
    product: mes.product,
    productionLineId: mes.line,
    keyword: typed('batchSearch'),
    status: typed('batchStatusFilter'),
    // A press on a tank's card opens its batch: the list stays whole.
    tankNo: mes.tankId ? undefined : mes.tankNo,
  })
  const [from, to] = [typed('batchDateFrom'), typed('batchDateTo')]
  if (!from && !to) return found
  return found.filter((batch) => {
    const day = _batchDateISO(batch)
    return !!day && (!from || day >= from) && (!to || day <= to)
  })
}

/** The batches of the processing date that the dashboard of a batch stage shows. */
export function getFilteredBatchesForStep(): ProductionBatch[] {
  const made = mes.product ? undefined : workspace()?.products.map(({ code }) => code)
  return BatchProcessor.filterBatches(batches, {
    factoryId: factory(),
    product: mes.product,
    productionLineId: made ? undefined : mes.line,
    keyword: typed('batchSearch'),
    date: mes.date,
  }).filter(({ product }) => !made || made.includes(product))
}

const applyBatchFilters = () => redraw()

export const efficiency = ({ inputWeight = 0, outputWeight = 0 }: ProductionBatch) =>
  inputWeight > 0 ? ((outputWeight / inputWeight) * 100).toFixed(1) : '0'

export const statusText = ({ status }: ProductionBatch) => (status === 'completed' ? 'Hoàn thành' : 'Đang xử lý')

export const stageText = (batch: ProductionBatch) =>
  SanxuatStages.getStageLabel(batch.processStage, factory(), mes.line) ?? batch.processStage

async function exportBatches() {
  await Promise.race([allBatches, new Promise((done) => setTimeout(done, 5000))]) // without a network: what is here
  if (!batches.length) return notify('Không có dữ liệu để xuất', 'warning')
  const rows = batches.map((batch) => ({
    ...batch,
    ngay: showDay(batch.date),
    congDoan: stageText(batch),
    vao: showNumber(batch.inputWeight),
    ra: showNumber(batch.outputWeight),
    hieuSuat: efficiency(batch),
    trangThai: statusText(batch),
  }))
  await ExportService.toExcel({
    data: rows,
    fileName: `LoSanXuat_${modules.SanxuatFactories?.getShortName(factory()) ?? ''}`,
    sheetName: 'Lô Sản Xuất',
    columns: [
      { header: 'Số Hồ', key: 'batchNo', width: 15 },
      { header: 'Ngày', key: 'ngay', width: 12 },
      { header: 'Sản Phẩm', key: 'product', width: 14 },
      { header: 'Hồ Nguồn', key: 'sourceTankCode', width: 12 },
      { header: 'Công Đoạn', key: 'congDoan', width: 18 },
      { header: 'KL Đầu Vào (kg)', key: 'vao', width: 16 },
      { header: 'KL Đầu Ra (kg)', key: 'ra', width: 16 },
      { header: 'Hiệu Suất (%)', key: 'hieuSuat', width: 14 },
      { header: 'Trạng Thái', key: 'trangThai', width: 14 },
    ],
  })
}

// ---- workspaces and products

function initWorkspaceTabs() {
  const offered = workspacesHere()
  if (!workspace()) {
    mes.workspace = offered[0]?.id ?? ''
    mes.product = ''
  }
  syncLegacyProductionLine()
  redraw()
}

function syncLegacyProductionLine() {
  const lines = productionLines[factory() as FactoryCode] ?? []
  mes.line = mes.product
    ? (lines.find(({ products }) => products.includes(mes.product))?.id ?? 'all')
    : mes.workspace === 'muTap'
      ? 'tccs102'
      : 'all'
  publishState()
}

async function selectWorkspace(id: string) {
  if (mes.workspace === id) return
  Object.assign(mes, { workspace: id, product: '', tankNo: undefined, tankId: '' })
  syncLegacyProductionLine()
  if (mes.date) {
    await loadMESTanks(mes.date)
    void modules.renderDailyShiftSchedule?.(mes.date)
  }
  renderStepDashboard()
  void modules.loadCoagAccumulation?.()
}

function onMESProductChange() {
  mes.product = typed('mesProductSelect')
  syncLegacyProductionLine()
  renderStepDashboard()
}

function selectProductionLine(id: string) {
  const made = productionLines[factory() as FactoryCode]?.find((line) => line.id === id)?.products ?? []
  const home = workspacesHere().find(({ products }) => products.some(({ code }) => made.includes(code)))
  if (home) return selectWorkspace(home.id)
  mes.line = id
  publishState()
  redraw()
}

/** The stage's name for the product, else the workspace's own. */
export const stageName = (stage: string) =>
  mes.product
    ? SanxuatStages.getStageLabelByProduct(stage, mes.product)
    : (workspace()?.stageLabels[stage] ?? SanxuatStages.DEFAULT_LABELS[stage] ?? stage)

// ---- stages

function selectStage(stage: string) {
  mes.stage = stage as Stage
  renderStepDashboard()
  modules.renderMESProcessChain?.()
}

/** Hands the stage to its dashboard. */
function renderStepDashboard(stage: string = mes.stage) {
  mes.stage = stage as Stage
  publishState()
  if (isBatchStage(stage)) modules.renderStepDashboard?.(stage)
  else modules.renderLineRecordDashboard?.(stage)
  redraw()
}

// ---- the processing date and its tanks

async function initMESDate() {
  mes.date ||= today()
  await onMESDateChange()
}

async function onMESDateChange(day = mes.date) {
  if (!day) return
  mes.date = day
  // Treatment and coagulation belong to one day of reception: the tank board follows.
  const board = modules.EudrBlending
  const shown = board?.getWorkDate() // none: all days
  if (shown && shown !== day)
    try {
      board!.setWorkDate(day)
    } catch (error) {
      console.warn('[tank board]', error)
    }
  const read = [loadMESTanks(day), loadLineRecords()]
  dayRead = Promise.allSettled([...read, modules.renderDailyShiftSchedule?.(day)])
  await Promise.all(read)
  renderStepDashboard()
}

let tankReads = 0

async function loadMESTanks(day: string) {
  const mine = ++tankReads
  let tanks: typeof mesTankData = []
  mes.tanksUnread = false
  if (day && (workspace()?.showTanks ?? true))
    try {
      tanks = await BatchProcessor.loadBlendingTanks(day, factory())
      mes.tanksUnread = BatchProcessor.tanksUnread
    } catch (error) {
      console.error('[tanks]', error)
      mes.tanksUnread = true
    }
  // Another day was chosen, or a tank was changed meanwhile.
  if ((day !== mes.date && mes.date) || mine !== tankReads) return
  mesTankData.splice(0, mesTankData.length, ...tanks)
  redraw()
}

function selectMESTank(tankNo: number) {
  mes.tankNo = mes.tankNo === tankNo ? undefined : tankNo
  mes.tankId = ''
  redraw()
}

/** The batch that was made from the tank; older batches know only its code. */
export const batchOfTank = (id: string) => {
  const code = mesTankData.find((tank) => tank.id === id)?.batchCode
  return batches.find((batch) =>
    batch.sourceTankId ? batch.sourceTankId === id : !!code && batch.sourceTankCode === code,
  )
}

function openHoBatch(tankId: string, tankNo?: number) {
  mes.tankNo = tankNo
  mes.tankId = tankId
  const batch = batchOfTank(tankId)
  redraw()
  return batch ? modules.editBatch?.(batch.id) : modules.createBatchFromTank?.(tankId)
}

export const TabMES = {
  async init() {
    initWorkspaceTabs()
    // The day first: what is asked for later also comes later.
    const day = initMESDate()
    modules.renderMESProcessChain?.()
    const year = loadBatches()
    void materialSources.loadMaterialSources()
    await Promise.all([day, year])
  },
  loadBatches,
  loadLineRecords,
  applyBatchFilters,
  renderBatches: applyBatchFilters,
  initWorkspaceTabs,
  selectWorkspace,
  populateProductDropdown: applyBatchFilters,
  onMESProductChange,
  syncLegacyProductionLine,
  updateStageChipLabels: () => modules.renderMESProcessChain?.(),
  selectProductionLine,
  selectStage,
  renderStepDashboard,
  loadMESTanks,
  /** Somebody saved a tank on this page. */
  tanksChanged: () => void (document.getElementById('mesTankGrid') && loadMESTanks(mes.date)),
  selectMESTank,
  openHoBatch,
  initMESDate,
  onMESDateChange,
  /** From the tank board, which has just changed its own day. */
  async syncMesDate(day: string) {
    if (day && day !== mes.date) await onMESDateChange(day)
  },
  exportBatches,
  getCurrentStage: () => mes.stage as string,
  getCurrentWorkspace: () => mes.workspace,
  getMesTankData: () => mesTankData,

  // ---- batches from tanks; the form is loaded when it is first opened
  ...materialSources,
  _updateCoagAccumulation,
  _timelineEntry: timelineEntry,
  createBatchFromTank: (tank: string) => modules.createBatchFromTank?.(tank),
  editBatch: (id: string) => modules.editBatch?.(id),
  saveBatch: () => modules.saveBatch?.(),

  // ---- line records; their form is loaded when it is first opened
  openLineRecordModal: async (id?: string | null) => modules.openLineRecordModal?.(id),
  async saveLineRecord() {
    if (!modules.saveLineRecord) throw new Error('The form of the line record is not open.')
    await modules.saveLineRecord()
  },

  // ---- on to the next stage, back, and into the bin
  advanceLineRecord,
  revertLineRecord,
  completeLineRecord,
  deleteBatch,
  deleteLineRecord,
  _revertLinkedBatches,
  _revertMuTapCompartment,
  _recordHasLots,
}

publish({
  TabMES,
  _batchDateISO,
  loadBatches,
  deleteBatch,
  applyBatchFilters,
  getFilteredBatchesForStep,
  selectProductionLine,
  selectStage,
  initProductionLineSelector: initWorkspaceTabs,
})
declare module '#utils/modules' {
  interface Modules {
    TabMES: typeof TabMES
    selectStage: typeof selectStage
    getFilteredBatchesForStep: typeof getFilteredBatchesForStep
    /** Draws the dashboard of a batch stage, and of a line stage. */
    renderStepDashboard: (stage: string) => unknown
    renderLineRecordDashboard: (stage: string) => unknown
    deleteBatch: typeof deleteBatch
  }
}
