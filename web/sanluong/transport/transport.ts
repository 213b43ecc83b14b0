// The month's transport of latex by the teams' vehicles: read, built and kept for a while.
import { areas } from '#records/factories'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { BLENDING, type BlendingTank } from '#records/blending'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { addDays, addMonths, lastDay, showMonth, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { readMany } from '#utils/lists/whole-collection'
import { DOIS } from '#sanluong/page'
import {
  acceptanceLine,
  doiKeyOf,
  tankAllocations,
  transportSummary,
  type MonthSource,
  type TransportSummary,
} from './core/transport-rules'

const MAX_AGE_MS = 10 * 60_000
/** Trucks of the month's last days are poured into tanks of the next one, and the other way round. */
const DAYS_AROUND = 5
const MONTHS_BACK = 18

const kept = new Map<string, { at: number; source: MonthSource }>()

export const transportTab = {
  month: '',
  /** What is being done, or what the table is about. */
  info: '',
  title: '',
  problem: '',
  summary: undefined as TransportSummary | undefined,
  /** Vehicles that show their days. */
  open: new Set<string>(),
}

/** This month and those before it, newest first; the summary is made at a month's end, so it is the last one at first. */
function monthOptions(day = today()) {
  const now = day.slice(0, 7)
  const months = Array.from({ length: MONTHS_BACK }, (_, back) => addMonths(now, -back))
  return {
    options: months.map((value) => ({ value, label: showMonth(value) })),
    chosen: Number(day.slice(8)) >= 10 ? now : months[1]!,
  }
}

async function fetchMonth(month: string, force = false): Promise<MonthSource> {
  const known = kept.get(month)
  if (known && !force && Date.now() - known.at < MAX_AGE_MS) return known.source
  const [trucks, tanks] = await Promise.all([
    readMany<HarvestRecord>(collection(db, HARVEST), [
      ['month', '==', month],
      ['source', '==', 'WEX'],
    ]),
    readMany<BlendingTank>(collection(db, BLENDING), [
      ['date', '>=', addDays(`${month}-01`, -DAYS_AROUND)],
      ['date', '<=', addDays(lastDay(month), DAYS_AROUND)],
    ]),
  ])
  const source: MonthSource = {
    month,
    lines: trucks.map(({ id, data }) => acceptanceLine(id, data)),
    ...tankAllocations(
      month,
      tanks.map(({ data }) => data),
    ),
  }
  kept.set(month, { at: Date.now(), source })
  return source
}

let reading = 0

async function load(force = false) {
  const { month } = transportTab
  if (!month) return
  const mine = ++reading
  const [year, number] = month.split('-') as [string, string]
  transportTab.info = `Đang tải phiếu cân WEX + hồ phối liệu tháng ${number}/${year}…`
  transportTab.problem = ''
  redraw()
  let found: Partial<typeof transportTab>
  try {
    const summary = SanluongVanChuyen.build(await SanluongVanChuyen.fetchMonth(month, force))
    const { lines, a1, a2, intakeDays } = summary.counts
    found = {
      summary,
      title: `TỔNG HỢP KHỐI LƯỢNG VẬN CHUYỂN MỦ THÁNG ${Number(number)}/${year}`,
      info: `${lines} phiếu cân · ${a1} lượt vào hồ ${areas.A01} · ${a2} lượt vào hồ Ly Tâm · ${areas.A01} nhận mủ ${intakeDays} ngày`,
    }
  } catch (error) {
    console.error('[vận chuyển]', error)
    const problem = `Lỗi tải dữ liệu: ${reasonOf(error)} — bấm 🔄 để thử lại.`
    found = { summary: undefined, title: '', info: '', problem }
  }
  if (mine !== reading) return
  Object.assign(transportTab, found, { open: new Set() })
  redraw()
}

export const SanluongVanChuyen = {
  /** At each opening of the tab. */
  init() {
    transportTab.month ||= monthOptions().chosen
    return load()
  },
  monthOptions,
  fetchMonth,
  build: (source: MonthSource) => transportSummary(source, DOIS),
  load,
  doiKeyOf: (unit: string) => doiKeyOf(unit, DOIS),
}

publish({ SanluongVanChuyen })
