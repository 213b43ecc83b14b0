// What the tab "QK dự kiến CN" shows: each weighing of a day with the dry rubber that it should hold.
import { showAlert } from '#components/dialog'
import { redraw, typed } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { LOAI } from '#records/weighings'
import { NGUON_LABEL } from '#sanluong/workers/core/latex-sources'
import { workerName, pointName, teamName } from '#sanluong/core/names'
import { expectedLine, type ExpectedLine } from '#sanluong/workers/core/worker-lines'
import { scopeTest } from '#sanluong/rights'
import { pastUnitFilters } from '#sanluong/unit-filters'
import { SanluongYield } from '#sanluong/yield/yield'
import { showDayTime, today } from '#utils/dates'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { round } from '#utils/numbers'
import { matchesQuery } from '#utils/text'
import { openScoped } from '#sanluong/scoped'
import { panelPlace } from './worker-parts'

/**
 * State shared by the reader, the filter, the export and the view. In session and source an empty
 * string means no filter, and lines stays undefined until a reading is done, which the view tells
 * apart from an empty day.
 */
export const expectedTab = {
  day: '',
  /** Undefined until the day has been read. */
  lines: undefined as ExpectedLine[] | undefined,
  session: '',
  source: '',
  loading: false,
  problem: '',
}
export const expectedUnits = pastUnitFilters()

const intoTab = readerOf(expectedTab)
export async function loadQkdk(day = expectedTab.day) {
  if (!day) return
  // Another day drops the old lines at once, so that the view shows the skeleton and not
  // yesterday's rows under today's date. Reading the same day again keeps the rows on screen until
  // the new ones arrive.
  if (day !== expectedTab.day) Object.assign(expectedTab, { day, lines: undefined })
  await intoTab(async () => {
    SanluongYield.forget(day, day) // whoever opens the tab looks for what was just corrected
    // Not the engine's own period: the yield tab shows that one.
    const { period, rules } = await SanluongYield.fetchPeriod(day, day)
    const lines = period.weighings.map((weighing) => expectedLine(weighing, rules, panelPlace))
    // The name written on the weighing wins; the catalogue fills in only where it is empty.
    return { lines: lines.map((line) => ({ ...line, ten: line.ten || workerName(line.idnhanvien) })) }
  })
}

keepPresent(expectedTab, 'day', today, {
  read() {
    // loadQkdk is called here without a day, so it finds the day unchanged and would keep the old
    // lines. They have to be cleared by hand.
    expectedTab.lines = undefined
    return loadQkdk()
  },
})

export function initQkdk() {
  // Sets a day only where none stands yet, so one taken from the address or picked earlier
  // survives opening the tab again.
  expectedTab.day ||= today()
  return openScoped(() => loadQkdk())
}

/**
 * Both the table and the export take their rows from here, so the sheet holds just what the
 * filters leave. Before the first reading it gives an empty list. For mixed rubber of an earlier
 * session, the session compared is that earlier one.
 */
export function expectedLines(): ExpectedLine[] {
  const inScope = scopeTest()
  const { team, point } = expectedUnits
  const { session, source, lines = [] } = expectedTab
  const search = typed('qkdkSearch')
  return lines.filter(
    (line) =>
      inScope({ idphongban: line.doiId, idbophan: line.toId }) &&
      (!team || line.doiId === team) &&
      (!point || line.toId === point) &&
      (!session || line.phien === session) &&
      (!source || line.nguon === source) &&
      matchesQuery(search, line.ten, line.idnhanvien),
  )
}

const HEAD =
  'Ngày|Đội|Điểm tiếp nhận|Nguồn|CN cạo chính|Mã CN|CN cạo choàng|Lô|Phần cạo|Phiên|Nước|Chén|Dây|Đông|TSC nước|DRC nước|DRC chén|DRC dây|DRC đông|QK nước|QK chén|QK dây|QK đông|QK tổng|Cập nhật'
/**
 * Must follow the order of kinds in HEAD, dây before đông: the fresh, DRC and dry columns are each
 * spread from it, and a different order would put figures under the wrong heading without an
 * error.
 */
const ORDER = ['nuoc', 'chen', 'day', 'dong'] as const satisfies readonly (typeof LOAI)[number][]

export async function qkdkExport() {
  const lines = expectedLines()
  if (!lines.length) return showAlert('Không có dữ liệu để xuất.')
  const rows = lines.map((line) => [
    expectedTab.day,
    teamName(line.doiId),
    pointName(line.toId),
    NGUON_LABEL[line.nguon] ?? line.nguon,
    line.ten,
    line.idnhanvien,
    line.choang,
    line.lo,
    line.pc,
    line.phien,
    ...ORDER.map((kind) => round(line.kg[kind], 2)),
    line.tsc,
    ...ORDER.map((kind) => line.drc[kind]),
    ...ORDER.map((kind) => round(line.dry[kind], 2)),
    round(line.qk, 2),
    showDayTime(line.time),
  ])
  await saveSheet([HEAD.split('|'), ...rows], 'QK_DuKien_CN', `QK_du_kien_CN_${expectedTab.day}.xlsx`)
}

publish({ initQkdk, loadQkdk, qkdkExport, _qkdkFilter: expectedLines, renderQkdk: redraw, onQkdkDoiChange: redraw })
