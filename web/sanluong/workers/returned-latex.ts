// What the tab "QK qui trả CN" shows: the dry rubber that the factory accepted, as it was given back to each worker.
import { showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { WORKER_DAYS, WORKER_YIELD, type WorkerDay, type WorkerYear, type YieldState } from '#records/yield-tables'
import { closingDay, tableYear } from '#sanluong/yield/core/closing-day'
import { _isDaidien, workerName } from '#sanluong/core/names'
import { byWorker, returnedLine, sumPairs, type ReturnedLine } from '#sanluong/workers/core/worker-lines'
import { _wpMeta, ofOneRun } from '#sanluong/yield/lot-yield'
import { _slMemo, MINUTES_5 } from '#sanluong/memo'
import { _canViewScope, scopeTest } from '#sanluong/rights'
import { pastUnitFilters } from '#sanluong/unit-filters'
import { returnedByWorker } from '#sanluong/yield/yield-server'
import { addDays, showDayTime, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { round } from '#utils/numbers'
import { byText, matches } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { frame } from '#sanluong/frame'
import { openScoped } from '#sanluong/scoped'
import { panelPlace, pointName, teamName } from './worker-parts'

export const tab = {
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
  retry: () => {},
}
export const units = pastUnitFilters()
const _qttraView = () => tab.view

/** The last settled day; yesterday where nothing is known. */
export async function _qttraNgayChot(): Promise<string> {
  const yesterday = addDays(today(), -1)
  try {
    const { wpAsOf, asOf, computedAt } = await _wpMeta()
    return closingDay(wpAsOf || asOf, computedAt) || yesterday
  } catch {
    return yesterday
  }
}

async function _qttraDefaultDates() {
  if (tab.from && tab.to) return
  const to = await _qttraNgayChot()
  Object.assign(tab, { from: `${to.slice(0, 7)}-01`, to })
}

// ---- reading

/** Who stands for a group is no worker. */
const linesOf = (pairs: Omit<WorkerDay, 'ngay'>[]) =>
  pairs.filter((pair) => !_isDaidien(pair)).map((pair) => returnedLine(pair, workerName, panelPlace))

async function fromServer(from: string, to: string) {
  const { rows } = await _slMemo(`qtcf|${from}|${to}`, MINUTES_5, () => returnedByWorker(from, to))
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

const fromDays = (from: string, to: string) =>
  _slMemo(`wpd|${from}|${to}`, MINUTES_5, async () => {
    const days = await readMany<WorkerDay>(collection(db, WORKER_DAYS), [
      ['ngay', '>=', from],
      ['ngay', '<=', to],
    ])
    return sumPairs(days.map(({ data }) => data))
  })

let reading = 0
function begin(working: string) {
  Object.assign(tab, { working, problem: '' })
  redraw()
  return ++reading
}
function end(mine: number, change: Partial<typeof tab>) {
  if (mine !== reading) return
  Object.assign(tab, { working: '' }, change)
  redraw()
}

export async function loadQttra() {
  const { from, to } = tab
  if (!from || !to) return
  const mine = begin('Đang tải…')
  try {
    const settled = await _qttraNgayChot()
    const pairs = await fromServer(from, to).catch((error: unknown) => {
      console.warn('[sanluongQuiTraCN]', error)
      return fromDays(from, to)
    })
    const chayLuc = await _wpMeta().then(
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
  if (!_canViewScope()) return
  const mine = begin('Đang đọc bảng qui trả đã chốt…')
  try {
    const { state: meta, rows } = await _slMemo('wpy', MINUTES_5, () => {
      const read = () => readMany<WorkerYear>(collection(db, WORKER_YIELD))
      return ofOneRun(read).catch(async () => ({ state: {} as Partial<YieldState>, rows: await read() }))
    })
    const settled = closingDay(meta.wpAsOf || meta.asOf, meta.computedAt)
    const days = { from: meta.from || tab.from, to: settled || tab.to }
    const year = tableYear(meta)
    const ofYear = rows.map(({ data }) => data).filter((row) => !row.year || row.year === year)
    const chayLuc = showDayTime(meta.computedAt)
    end(mine, { lines: linesOf(ofYear), days, ...days, settled, base: true, chayLuc })
  } catch (error) {
    const problem = `Không đọc được bảng chốt: ${reasonOf(error)}`
    end(mine, { lines: undefined, base: false, problem, retry: () => void loadQttraFromBase() })
  }
}

export const initQttra = () =>
  openScoped(async () => {
    await _qttraDefaultDates()
    if (!tab.lines) await loadQttra()
  })

/** A new computation: what stands here is old, and is read again now or at the next opening. */
onChanged('yield', () => {
  if (!tab.lines) return
  const again = tab.base ? loadQttraFromBase : loadQttra
  tab.lines = undefined
  if (frame.tab === 'qttra') void again()
})

// ---- what is shown of it

export function _qttraFilter(): ReturnedLine[] {
  const inScope = scopeTest()
  const { team, point } = units
  const { session, lines = [] } = tab
  const search = typed('qttraSearch')
  return lines.filter(
    (line) =>
      inScope({ idphongban: line.doiId, idbophan: line.toId }) &&
      (!team || line.doiId === team) &&
      (!point || line.toId === point) &&
      (!session || line.phien === session) &&
      matches(search, line.ten, line.idnhanvien, line.pc),
  )
}
export const _qttraGomCN = byWorker

const KG = ['QK nước', 'QK chén', 'QK đông', 'QK dây', 'QK tổng (kg)']
/** Nothing in the sheets says which days were added up. */
const fileOf = (name: string) => `${name}_${tab.days.from}_${tab.days.to}.xlsx`
const kgCells = (line: { qkN: number; qkC: number; qkD: number; qkY: number; qk: number }) =>
  [line.qkN, line.qkC, line.qkD, line.qkY, line.qk].map((kg) => round(kg, 2))

export async function qttraExport() {
  const lines = _qttraFilter().sort(byText(({ idnhanvien, pc }) => `${idnhanvien}\n${pc}`))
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

async function _qttraExportCN(lines: ReturnedLine[]) {
  const head = ['Mã CN', 'Công nhân', 'Đội', 'Điểm tiếp nhận', 'Số phần cạo', 'Phần cạo', 'Số lần cân', ...KG]
  const rows = byWorker(lines).map((worker) => [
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

const names = { initQttra, loadQttra, loadQttraFromBase, qttraExport, renderQttra: redraw, onQttraDoiChange: redraw }
publish({
  ...names,
  _qttraTuMayChu: returnedByWorker,
  _qttraFilter,
  _qttraGomCN,
  _qttraView,
  _qttraNgayChot,
  _qttraDefaultDates,
  _qttraExportCN,
})
