// The factory's batches as the processing tab lists them, kept in step with other machines.
import { redraw, typed } from '#components/screens'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { BatchProcessor } from './batch-processor'
import { batches, liveLists, processing, workspace } from '#sanxuat/processing/processing-state'
import { formOpen, isBatchStage, showStage } from '#sanxuat/processing/stage-in-view'
import { SanxuatFactories } from '#sanxuat/page'
import { SanxuatStages } from '#sanxuat/stages'
import { collection, db, limit, onSnapshot, orderBy, query, Timestamp, where } from '#utils/db'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { addDays, dayOf, instantOf, showDay, today } from '#utils/dates'
import { ExportService } from '#utils/papers/export-service'
import { whenIdle } from '#utils/page/idle'
import { lastRead } from '#utils/lists/last-read'
import { whenNetworkReturns } from '#utils/network'
import { liveList, type LiveList } from '#utils/lists/live-list'
import { modules } from '#utils/modules'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { rightNow } from '#utils/server/server-clock'
import { readWhole, type Conditions } from '#utils/lists/whole-collection'

declare module '#utils/news' {
  interface News {
    /** A batch was saved, deleted or taken back, here or elsewhere: froth and tank bottoms may have gathered anew. */
    froth: void
  }
}

const MOST_BATCHES = 800
const BATCH_SIZE = 175
/** A large factory makes some 1,400 a year. */
const MOST_OF_DAYS = 2000
const EARLIEST = '2000-01-01'
/** As many as the list shows at first. */
export const FIRST_BATCHES = 100

/** A workbook waits so long for the older ones, ms. */
const TIMEOUT_MS = 15_000

/** A clock may run ahead. */
const MINUTE = 60_000

const factory = () => modules.currentFactory ?? ''
const all = () => collection(db, PRODUCTION_BATCHES)

/** The factory whose batches are listed. */
let listed = ''
let allBatches: Promise<void> | undefined
/** The list has no more than the newest batches yet. */
export let olderComing = false
/** They could not be read: the list ends after the newest. */
export let olderMissing = false
/** The day on which the oldest was made, where there are more behind it: of those the list has the days that somebody chose. */
export let endsOn = ''

const madeOn = (batch?: ProductionBatch) => dayOf(batch?.createdAt)
const created = ({ createdAt }: ProductionBatch) => Math.floor((instantOf(createdAt)?.getTime() ?? 0) / 1000)

whenNetworkReturns(() => olderMissing && liveLists.batches?.live && readBehind(liveLists.batches))

/** Settles when the older ones are there, or cannot be read. */
export const wholeList = () => allBatches

export async function loadBatches() {
  if (liveLists.batches?.live && listed === factory()) return redraw()
  liveLists.batches?.stop()
  listed = factory()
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
    takes: (row, path) => path.startsWith(`${PRODUCTION_BATCHES}/`) && row.factory === factory(),
    order: (one, other) => created(other) - created(one),
    busy: formOpen,
    changed(elsewhere) {
      redraw()
      if (!elsewhere || !opened) return
      if (isBatchStage(processing.stage)) showStage()
      changed('froth')
    },
    failed(error) {
      console.error('[batches]', error)
      notify('Lỗi đồng bộ lô sản xuất (mạng?) — giữ dữ liệu cũ.', 'error')
    },
  })
  liveLists.batches = list
  await list.ready
  opened = true
  showStage()
  changed('froth')
  olderComing = batches.length > FIRST_BATCHES / 2 // deleted ones are left out
  endsOn = olderComing ? madeOn(batches.at(-1)) : ''
  void readAround(processing.date)
  allBatches = processing.dayRead
    .then(() => whenIdle(2000))
    .then(() => {
      followOlder(list)
      return readBehind(list)
    })
}

const readBehind = (list: LiveList) =>
  lastRead(`batches/${factory()}`, readOlder, ({ rows }) => {
    endsOn = rows.length < MOST_BATCHES - FIRST_BATCHES ? '' : madeOn(rows.at(-1))
    extend(list, rows)
  })
    .then(
      () => false,
      (error: unknown) => {
        console.warn('[batches] older ones:', error)
        return true
      },
    )
    .then((failed) => {
      if (liveLists.batches === list) [olderComing, olderMissing] = [false, failed]
      redraw()
    })

/** The SDK would store each of them on the device, and look through all of them at every opening. */
async function readOlder() {
  const order = { orderBy: [{ field: { fieldPath: 'createdAt' }, direction: 'DESCENDING' }] }
  const ofFactory = [['factory', '==', factory()]] as const
  const rows: ProductionBatch[] = []
  for (let from = FIRST_BATCHES; from < MOST_BATCHES; from += BATCH_SIZE) {
    const piece = await readWhole(all(), ofFactory, { ...order, offset: from, limit: BATCH_SIZE })
    for (const { id, data } of piece) rows.push({ ...data, id } as ProductionBatch)
    if (piece.length < BATCH_SIZE) break
    await whenIdle(500)
  }
  return { rows, problem: '' }
}

const extend = (list: LiveList, rows: readonly ProductionBatch[]) =>
  list.extend(rows.map((row) => [`${PRODUCTION_BATCHES}/${row.id}`, row]))

/**
 * A day of years ago lies behind the newest batches: those of these days are read besides, both days included. Without
 * `from` the newest until then.
 */
export async function readBetween(from: string, to: string) {
  const list = liveLists.batches
  if (!list?.live || from > endsOn) return
  const last = to || today()
  const midnight = (day: string) => new Date(`${day}T00:00:00+07:00`)
  const order = { orderBy: [{ field: { fieldPath: 'date' }, direction: 'DESCENDING' }], limit: MOST_OF_DAYS }
  const read = (...days: Conditions) => readWhole(all(), [['factory', '==', factory()], ...days], order)
  try {
    const found = await Promise.all([
      read(['date', '>=', midnight(from || EARLIEST)], ['date', '<=', midnight(addDays(last, 1))]),
      read(['date', '>=', from || EARLIEST], ['date', '<=', last]), // older ones have it as a text
    ])
    const rows = found.flat().map(({ id, data }) => ({ ...data, id }) as ProductionBatch)
    if (liveLists.batches !== list || !rows.length) return
    extend(list, rows)
    showStage()
  } catch (error) {
    console.warn('[batches] of older days:', error)
    notify(`Chưa đọc được các lô cũ tới ngày ${showDay(last)}. Có mạng thì chọn lại ngày.`, 'warning')
  }
}

/** The latex of a day is worked on for a week. */
const WORKED_ON = 7
/** What the stages of a day stand on. */
export const readAround = (day: string) => readBetween(addDays(day, -WORKED_ON), day)

/** What becomes of them while the page is open, here and elsewhere. */
function followOlder(list: LiveList) {
  if (liveLists.batches !== list) return // stopped meanwhile
  const since = Timestamp.fromMillis(rightNow() - MINUTE)
  const changes = query(all(), where('factory', '==', factory()), where('updatedAt', '>=', since))
  const stopList = list.stop
  const stop = onSnapshot(
    changes,
    (found) => {
      const now = found.docChanges().filter(({ type }) => type !== 'removed')
      const rowOf = ({ doc }: (typeof now)[number]) =>
        ({ ...doc.data({ serverTimestamps: 'estimate' }), id: doc.id }) as ProductionBatch
      if (now.length)
        list.extend(
          now.map((one) => [one.doc.ref.path, rowOf(one)] as const),
          true,
        )
    },
    (error) => console.warn('[batches] older ones:', error),
  )
  list.stop = () => {
    stop()
    stopList()
  }
}

// ---- what of it is shown

export function filteredBatches(): ProductionBatch[] {
  const found = BatchProcessor.filterBatches(batches, {
    factoryId: factory(),
    product: processing.product,
    productionLineId: processing.line,
    keyword: typed('batchSearch'),
    status: typed('batchStatusFilter'),
    // A press on a tank's card opens its batch: the list stays whole.
    tankNo: processing.tankId ? undefined : processing.tankNo,
  })
  const [from, to] = [typed('batchDateFrom'), typed('batchDateTo')]
  if (!from && !to) return found
  return found.filter((batch) => {
    const day = batchDay(batch)
    return !!day && (!from || day >= from) && (!to || day <= to)
  })
}

/** The batches of the processing date that the dashboard of a batch stage shows. */
export function getFilteredBatchesForStep(): ProductionBatch[] {
  const made = processing.product ? undefined : workspace()?.products.map(({ code }) => code)
  return BatchProcessor.filterBatches(batches, {
    factoryId: factory(),
    product: processing.product,
    productionLineId: made ? undefined : processing.line,
    keyword: typed('batchSearch'),
    date: processing.date,
  }).filter(({ product }) => !made || made.includes(product))
}

export const efficiency = ({ inputWeight = 0, outputWeight = 0 }: ProductionBatch) =>
  inputWeight > 0 ? ((outputWeight / inputWeight) * 100).toFixed(1) : '0'

export const statusText = ({ status }: ProductionBatch) => (status === 'completed' ? 'Hoàn thành' : 'Đang xử lý')

export const batchStageText = (batch: ProductionBatch) =>
  SanxuatStages.getStageLabel(batch.processStage, factory(), processing.line) ?? batch.processStage

const EXPORTED = [
  'batchNo',
  'date',
  'product',
  'sourceTankCode',
  'processStage',
  'inputWeight',
  'outputWeight',
  'status',
]

/** Of the factory's older batches, which the list has not, what the workbook shows. */
async function olderBatches() {
  if (!endsOn) return []
  const fields = [...EXPORTED, 'createdAt', 'deletedAt'].map((fieldPath) => ({ fieldPath }))
  const found = await readWhole(all(), [['factory', '==', factory()]], { select: { fields } })
  const listed = new Set(batches.map(({ id }) => id))
  return found
    .map(({ id, data }) => ({ ...data, id }) as ProductionBatch)
    .filter(({ id, deletedAt }) => !deletedAt && !listed.has(id))
}

export async function exportBatches() {
  await Promise.race([allBatches, new Promise((done) => setTimeout(done, TIMEOUT_MS))]) // without a network: what is here
  let older: ProductionBatch[] = []
  let isWhole = !olderComing && !olderMissing
  if (isWhole)
    try {
      older = await olderBatches()
    } catch (error) {
      console.warn('[batches] older ones:', error)
      isWhole = false
    }
  if (batches.length && !isWhole)
    notify(`Chưa tải được các lô cũ: tệp Excel chỉ có ${batches.length} lô mới nhất. Có mạng thì xuất lại.`, 'warning')
  if (!batches.length) return notify('Không có dữ liệu để xuất', 'warning')
  const listed = [...batches, ...older].sort((one, other) => created(other) - created(one))
  const rows = listed.map((batch) => ({
    ...batch,
    ngay: showDay(batch.date),
    congDoan: batchStageText(batch),
    vao: batch.inputWeight ?? 0,
    ra: batch.outputWeight ?? 0,
    hieuSuat: Number(efficiency(batch)),
    trangThai: statusText(batch),
  }))
  await ExportService.toExcel({
    data: rows,
    fileName: `LoSanXuat_${SanxuatFactories.getShortName(factory())}`,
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
