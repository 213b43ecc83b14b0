// What the tab "QK qui trả CN" shows: the dry rubber that the factory accepted, as it was given back to each worker.
import { showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { WORKER_DAYS, WORKER_YIELD, type WorkerDay, type WorkerYear, type YieldState } from '#records/yield-tables'
import { closingDay, tableYear } from '#sanluong/yield/core/closing-day'
import { isGroupWorker, workerName, pointName, teamName } from '#sanluong/core/names'
import { totalsByWorker, returnedLine, sumPairs, type ReturnedLine } from '#sanluong/workers/core/worker-lines'
import { yieldTableState, readOfOneRun } from '#sanluong/yield/lot-yield'
import { recentAnswer, FIVE_MINUTES } from '#sanluong/memo'
import { hasScope, scopeTest } from '#sanluong/rights'
import { pastUnitFilters } from '#sanluong/unit-filters'
import { returnedByWorker } from '#sanluong/yield/yield-server'
import { addDays, showDayTime, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { round } from '#utils/numbers'
import { byText, matchesQuery } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { frame } from '#sanluong/frame'
import { openScoped } from '#sanluong/scoped'
import { panelPlace } from './worker-parts'

/**
 * from and to are what the fields hold, while days belongs to the lines shown. They part as soon
 * as someone changes a field, and the export names its file by days.
 */
export const returnedTab = {
  from: '',
  to: '',
  /** Undefined until something has been read. */
  lines: undefined as ReturnedLine[] | undefined,
  /** The days of `lines`. */
  days: { from: '', to: '' },
  /** The year's table is shown. */
  base: false,
  /** When the server allocated what is shown: until the next night corrections are missing in it. */
  chayLuc: '',
  /** Last day that the server has allocated. */
  settled: '',
  session: '',
  view: 'pc' as 'pc' | 'cn',
  working: '',
  problem: '',
  // Set by the loader that failed, so that trying again repeats the same kind of reading.
  retry: () => {},
}
export const returnedUnits = pastUnitFilters()
const _qttraView = () => returnedTab.view

/** The last settled day; yesterday where nothing is known. */
export async function lastSettledDay(): Promise<string> {
  // Worked out before the reading, as it serves both when the state names no day and when it
  // cannot be read. The function therefore gives a day in either case and callers need no handling
  // of their own.
  const yesterday = addDays(today(), -1)
  try {
    const { wpAsOf, asOf, computedAt } = await yieldTableState()
    return closingDay(wpAsOf || asOf, computedAt) || yesterday
  } catch {
    return yesterday
  }
}

async function _qttraDefaultDates() {
  // A complete period is left alone; if one end is missing, both are replaced.
  if (returnedTab.from && returnedTab.to) return
  const to = await lastSettledDay()
  // From the first of the settled day's month, not of today's: on 1 November, with 31 October
  // settled, the period is the whole of October.
  Object.assign(returnedTab, { from: `${to.slice(0, 7)}-01`, to })
}

// ---- reading

/** Who stands for a group is no worker. */
const linesOf = (pairs: Omit<WorkerDay, 'ngay'>[]) =>
  pairs.filter((pair) => !isGroupWorker(pair)).map((pair) => returnedLine(pair, workerName, panelPlace))

async function fromServer(from: string, to: string) {
  const { rows } = await recentAnswer(`qtcf|${from}|${to}`, FIVE_MINUTES, () => returnedByWorker(from, to))
  // The server sends bare arrays, so the position alone tells what a number is. A changed order
  // would swap kinds of rubber without an error. The result has the shape that sumPairs also
  // gives, so linesOf can take either.
  return rows.map(([idnhanvien, phanCaoId, doiId, toId, n, qkNuoc, qkChen, qkDong, qkDay, qk]) => ({
    idnhanvien,
    phanCaoId,
    doiId,
    toId,
    n,
    qkNuoc,
    qkChen,
    qkDong,
    qkDay,
    qk,
  }))
}

/**
 * The second way to the same figures when the server function fails: reads the days from first to
 * last, both included, and adds them up in the page for each worker and panel.
 */
const fromDays = (from: string, to: string) =>
  recentAnswer(`wpd|${from}|${to}`, FIVE_MINUTES, async () => {
    const days = await readMany<WorkerDay>(collection(db, WORKER_DAYS), [
      ['ngay', '>=', from],
      ['ngay', '<=', to],
    ])
    return sumPairs(days.map(({ data }) => data))
  })

/**
 * Number of the latest reading, shared by both loaders, so that a reading of the year also
 * outdates one of a period.
 */
let reading = 0
function begin(working: string) {
  Object.assign(returnedTab, { working, problem: '' })
  redraw()
  return ++reading
}
/**
 * Only the latest reading may write. If reading 4 answers after 5 has begun, its lines or its
 * error are dropped, and the progress text stays for 5 to clear.
 */
function end(mine: number, change: Partial<typeof returnedTab>) {
  if (mine !== reading) return
  Object.assign(returnedTab, { working: '' }, change)
  redraw()
}

export async function loadQttra() {
  // Taken once at the start: the fields may change while the answer is on its way, and days must
  // name the period that was asked for.
  const { from, to } = returnedTab
  if (!from || !to) return
  const mine = begin('Đang tải…')
  try {
    const settled = await lastSettledDay()
    // Only a failure of the server call leads to the stored days. If these cannot be read either,
    // the error goes to the outer catch and is shown.
    const pairs = await fromServer(from, to).catch((error: unknown) => {
      console.warn('[sanluongQuiTraCN]', error)
      return fromDays(from, to)
    })
    // The time of the run is only a note beside the figures, so failing to read it leaves it empty
    // and does not lose the lines.
    const chayLuc = await yieldTableState().then(
      ({ computedAt }) => showDayTime(computedAt),
      () => '',
    )
    end(mine, { lines: linesOf(pairs), days: { from, to }, settled, base: false, chayLuc })
  } catch (error) {
    end(mine, { lines: undefined, problem: `Lỗi tải: ${reasonOf(error)}`, retry: () => void loadQttra() })
  }
}

/** The whole year as the server keeps it. */
export async function loadQttraFromBase() {
  if (!hasScope()) return
  const mine = begin('Đang đọc bảng qui trả đã chốt…')
  try {
    const { state: meta, rows } = await recentAnswer('wpy', FIVE_MINUTES, () => {
      const read = () => readMany<WorkerYear>(collection(db, WORKER_YIELD))
      // The table is wanted together with the state of the run that wrote it. If that cannot be
      // had, the rows are read alone with an empty state, and the period below is then filled from
      // the fields as far as the state is silent.
      return readOfOneRun(read).catch(async () => ({ state: {} as Partial<YieldState>, rows: await read() }))
    })
    const settled = closingDay(meta.wpAsOf || meta.asOf, meta.computedAt)
    const days = { from: meta.from || returnedTab.from, to: settled || returnedTab.to }
    const year = tableYear(meta)
    // The year comes from the table's state and not from the clock, as early in January the table
    // can still hold the old year. Rows without a year are kept.
    const ofYear = rows.map(({ data }) => data).filter((row) => !row.year || row.year === year)
    const chayLuc = showDayTime(meta.computedAt)
    // days is set and also spread over from and to, so the fields show the period of the table.
    // loadQttra leaves the fields as they are.
    end(mine, { lines: linesOf(ofYear), days, ...days, settled, base: true, chayLuc })
  } catch (error) {
    const problem = `Không đọc được bảng chốt: ${reasonOf(error)}`
    end(mine, { lines: undefined, base: false, problem, retry: () => void loadQttraFromBase() })
  }
}

export const initQttra = () =>
  openScoped(async () => {
    // Has to be finished first, because loadQttra returns without reading while either date is
    // empty.
    await _qttraDefaultDates()
    if (!returnedTab.lines) await loadQttra()
  })

/** A new computation: what stands here is old, and is read again now or at the next opening. */
onChanged('yield', () => {
  // Where nothing has been read, nothing can be out of date, and the first opening reads anyway.
  if (!returnedTab.lines) return
  const again = returnedTab.base ? loadQttraFromBase : loadQttra
  // Cleared even when the tab is not open: initQttra reads only if lines is undefined, so this is
  // what makes the next opening fetch new figures.
  returnedTab.lines = undefined
  if (frame.tab === 'qttra') void again()
})

// ---- what is shown of it

export function returnedLines(): ReturnedLine[] {
  // Scope and filters are applied at each call, so a change of either needs only a new drawing.
  // filter returns a new array, which lets the export sort it without disturbing the tab's lines.
  // The search also matches the panel's code.
  const inScope = scopeTest()
  const { team, point } = returnedUnits
  const { session, lines = [] } = returnedTab
  const search = typed('qttraSearch')
  return lines.filter(
    (line) =>
      inScope({ idphongban: line.doiId, idbophan: line.toId }) &&
      (!team || line.doiId === team) &&
      (!point || line.toId === point) &&
      (!session || line.phien === session) &&
      matchesQuery(search, line.ten, line.idnhanvien, line.pc),
  )
}

/**
 * Headings for the cells of kgCells, in the same order; both exports end their rows with them, so
 * the two must change together.
 */
const KG = ['QK nước', 'QK chén', 'QK đông', 'QK dây', 'QK tổng (kg)']
/** Nothing in the sheets says which days were added up. */
const fileOf = (name: string) => `${name}_${returnedTab.days.from}_${returnedTab.days.to}.xlsx`
const kgCells = (line: { qkN: number; qkC: number; qkD: number; qkY: number; qk: number }) =>
  [line.qkN, line.qkC, line.qkD, line.qkY, line.qk].map((kg) => round(kg, 2))

export async function qttraExport() {
  // Worker and panel form one sort key, so the panels of a worker stand together in the sheet.
  const lines = returnedLines().sort(byText(({ idnhanvien, pc }) => `${idnhanvien}\n${pc}`))
  if (!lines.length) return showAlert('Không có dữ liệu.')
  if (_qttraView() === 'cn') return _qttraExportCN(lines)
  const head = ['Mã CN', 'Công nhân', 'Đội', 'Điểm tiếp nhận', 'Lô', 'Phần cạo', 'Phiên', 'Số lần cân', ...KG]
  const rows = lines.map((line) => [
    line.idnhanvien,
    line.ten,
    teamName(line.doiId),
    pointName(line.toId),
    line.lo,
    line.pc,
    line.phien,
    line.n,
    ...kgCells(line),
  ])
  await saveSheet([head, ...rows], 'QK_QuiTra_CN', fileOf('QK_qui_tra_CN'))
}

/**
 * Adds up lines that are already filtered: with one session chosen, a worker's total covers that
 * session only. Someone who tapped in two teams gets one row with both names, and the number of
 * panels counts each panel once.
 */
async function _qttraExportCN(lines: ReturnedLine[]) {
  const head = ['Mã CN', 'Công nhân', 'Đội', 'Điểm tiếp nhận', 'Số phần cạo', 'Phần cạo', 'Số lần cân', ...KG]
  const rows = totalsByWorker(lines).map((worker) => [
    worker.idnhanvien,
    worker.ten,
    [...worker.dois].map(teamName).join(', '),
    [...worker.tos].map(pointName).join(', '),
    worker.pcs.size,
    [...worker.pcs].join(', '),
    worker.n,
    ...kgCells(worker),
  ])
  await saveSheet([head, ...rows], 'QK_QuiTra_theo_CN', fileOf('QK_qui_tra_theo_CN'))
}

/**
 * A changed filter needs no handler of its own: drawing again is enough, since returnedLines reads
 * the filters each time.
 */
const names = { initQttra, loadQttra, loadQttraFromBase, qttraExport, renderQttra: redraw, onQttraDoiChange: redraw }
publish({
  ...names,
  _qttraTuMayChu: returnedByWorker,
  _qttraFilter: returnedLines,
  _qttraGomCN: totalsByWorker,
  _qttraView,
  _qttraNgayChot: lastSettledDay,
  _qttraDefaultDates,
  _qttraExportCN,
})
