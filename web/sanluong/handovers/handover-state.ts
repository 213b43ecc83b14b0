// What the tab "Giao xe" shows: the hand-overs of one day, with the factory's acceptance and the drivers' answers.
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { DRIVER_CONFIRMATIONS, HANDOVERS, type DriverConfirmation, type Handover } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { handoverRows, type HandoverRow } from '#sanluong/handovers/core/handover-day'
import { myTeams, myPoints, scopeTest } from '#sanluong/rights'
import { pastUnitFilters } from '#sanluong/unit-filters'
import { addDays, today, weekdayNumber } from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { lastRead } from '#utils/lists/last-read'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { compareText } from '#utils/text'
import { openScoped } from '#sanluong/scoped'
import { withOwnDays } from '#sanluong/yield/core/night-trucks'
import { readWeighingsFor } from './weighed'

export const handoverTab = {
  day: '',
  /** Undefined until the day has been read. */
  rows: undefined as HandoverRow[] | undefined,
  /** The drivers' answers could not be read. */
  unanswered: false,
  loading: false,
  problem: '',
  /** The rows are those that the device read then. */
  asOf: undefined as number | undefined,
}
export const unitFilter = pastUnitFilters()

async function ofDay<Data>(name: string, field: string, day: string) {
  const { docs } = await getDocsFromServer(query(collection(db, name), where(field, '==', day)))
  return docs.map((one) => ({ ...(one.data() as Data), id: one.id }))
}

async function readDay(day: string) {
  const answers = ofDay<DriverConfirmation>(DRIVER_CONFIRMATIONS, 'ngay', day).catch((error: unknown) => {
    console.warn('[giao xe] ký nhận:', error)
    return undefined
  })
  try {
    const [handovers, harvest, confirmations] = await Promise.all([
      ofDay<Handover>(HANDOVERS, 'ngay', day),
      ofDay<HarvestRecord>(HARVEST, 'importDate', day),
      answers,
    ])
    const weighings = await readWeighingsFor(handovers)
    const rowsWith = (accepted: HarvestRecord[]) =>
      handoverRows({ handovers, harvest: accepted, confirmations: confirmations ?? [], weighings })
    let rows = rowsWith(harvest)
    const next = addDays(day, 1)
    if (next <= today() && rows.some(({ matched }) => !matched)) {
      // What came to the factory after midnight has the next day's date there.
      const [later, accepted] = await Promise.all([
        ofDay<Handover>(HANDOVERS, 'ngay', next),
        ofDay<HarvestRecord>(HARVEST, 'importDate', next),
      ])
      const own = withOwnDays([...harvest, ...accepted], [...handovers, ...later])
      rows = rowsWith(own.filter(({ importDate }) => importDate === day))
    }
    rows.sort((a, b) => compareText(a.plate, b.plate) || a.trip - b.trip || compareText(a.idbophan, b.idbophan))
    return { rows, unanswered: !confirmations, problem: '' }
  } catch (error) {
    const refused = (error as { code?: string }).code === 'permission-denied'
    return { problem: NOT_READ + reasonOf(error), refused }
  }
}
const NOT_READ = 'Không tải được phiếu giao xe: '

let reading = 0

export async function loadDay(day = handoverTab.day) {
  if (day !== handoverTab.day) Object.assign(handoverTab, { day, rows: undefined, asOf: undefined })
  Object.assign(handoverTab, { loading: true, problem: '' })
  redraw()
  const mine = ++reading
  // A week of days stays on the device.
  await lastRead<Awaited<ReturnType<typeof readDay>>>(
    `giaoxe/${weekdayNumber(day)}`,
    () => readDay(day),
    ({ refused: _refused, ...found }, asOf) => {
      if (mine !== reading) return
      Object.assign(handoverTab, found, { asOf, loading: false })
      redraw()
    },
    day,
  )
}

/** For who works in the garden: the morning's trucks lie on the device before the network is gone. */
export const prepare = () =>
  (myTeams().length > 0 || myPoints().length > 0) &&
  !handoverTab.rows &&
  !handoverTab.loading &&
  loadDay(handoverTab.day || today())

keepPresent(handoverTab, 'day', today, {
  read() {
    handoverTab.rows = undefined
    return loadDay()
  },
})

/** Each opening reads the day again: hand-overs and answers come in all morning. */
export function initGiaoxe() {
  handoverTab.day ||= today()
  return openScoped(() => loadDay())
}

/** The rows within the person's scope, the chosen units and the search. */
export function shownRows() {
  const inScope = scopeTest()
  const { team, point } = unitFilter
  const search = typed('gxSearch').trim().toLowerCase()
  return (handoverTab.rows ?? []).filter(
    (row) =>
      inScope(row) &&
      (!team || row.idphongban === team) &&
      (!point || row.idbophan === point) &&
      (!search || `${row.plate}\n${row.code}`.toLowerCase().includes(search)),
  )
}

publish({ initGiaoxe, onGiaoxeDoiChange: redraw, renderGiaoxe: redraw })
