// The rows of the assistant's reports: what the person may see of the garden's figures, a row for each team, day,
// worker, lot, vehicle or seller.
import type { ListOptions } from '#backend/documents/admin'
import { FunctionError } from '#backend/functions/registry'
import { pointNames } from '#backend/sanluong/jobs/former-points'
import { lotYield } from '#backend/sanluong/jobs/yield-reckoning'
import { COL } from '#records/garden'
import { HANDOVERS, type Handover } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { LOAI, type Weighing, WEIGHINGS } from '#records/weighings'
import type { Worker } from '#records/workers'
import {
  LOT_YIELD,
  type LotYieldRecord,
  WORKER_DAYS,
  type WorkerDay,
  YIELD_STATE,
  type YieldState,
} from '#records/yield-tables'
import { handoverRows } from '#sanluong/handovers/core/handover-day'
import { weighingsFor } from '#sanluong/handovers/core/newest-handovers'
import type { Grouping } from '#utils/assistant/protocol'
import { daysBetween, showDay } from '#utils/dates'
import { sum } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { byText } from '#utils/text'
import type { AssistantUser } from './access'
import { ofPeriod } from './long-lists'
import type { Period, Row } from './report-form'
import { pointDays, teamDays, teamsOf } from './tools'

/** These are read worker by worker, or load by load. */
const ofOneTeam: Grouping[] = ['cong_nhan', 'xe']
/**
 * Both end days count: 1 to 31 October lie 30 days apart and pass, one day more is refused. A
 * whole month therefore fits.
 */
const MAX_DAYS = 31

type Weights = Partial<Record<(typeof LOAI)[number] | 'tong', number>>
/** One row for each key, in the order in which they came. */
function added<Item>(items: readonly Item[], keyOf: (item: Item) => string, weights: (item: Item) => Weights) {
  // A Map keeps its keys in the order of their first use, which gives the rows their order.
  const groups = new Map<string, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return [...groups].map(([key, group]) => {
    const all = group.map(weights)
    // The total is added up from the items' own `tong`, not from the kinds, because a record may
    // hold a total alone, like a purchase of 80 with no kinds. A kind that no item has becomes 0,
    // so the column still gets a sum in the file.
    const total = Object.fromEntries([...LOAI, 'tong' as const].map((kind) => [kind, sum(all.map((one) => one[kind]))]))
    return [key, total as Row] as const
  })
}

/**
 * Both ends are included. Days are year-first texts, so comparing them as text follows the
 * calendar.
 */
const within = (field: string, { tu, den }: Period): [string, '>=' | '<=', string][] => [
  [field, '>=', tu],
  [field, '<=', den],
]

type Reader = (who: AssistantUser, period: Period, teams: Map<string, string>) => Row[] | Promise<Row[]>
/**
 * A reader returns its rows sorted and under the field names of `FIELDS`; a field with another
 * name would not be shown. `teams` maps the code of a team to its name and holds just those that
 * the person may see and has asked for.
 */
const readers: Record<Grouping, Reader> = {
  doi: async (who, { tu, den, doi }) =>
    added(
      await teamDays(who, tu, den, doi),
      (one) => one.doi,
      (one) => one,
    )
      .map(([name, kg]) => ({ doi: name, ...kg }))
      .sort(byText((row) => row.doi)),
  async ngay(who, { tu, den, doi, to }) {
    const point = shownPoints(who.backend)
    // The team's days know no reception points, so naming one means reading the figures by point
    // instead. The two sources can differ: in the tests the same team has 1300 in one and 900 at
    // its point in the other.
    const days = to
      ? (await pointDays(who, tu, den, doi)).flatMap((one) => (point(one.toId) === to ? pointWeights(one) : []))
      : await teamDays(who, tu, den, doi)
    // The key stays the stored day until the rows are sorted. Sorted as shown, 01/12/2026 would
    // come before 02/11/2026.
    return added<(typeof days)[number]>(
      days,
      (one) => one.ngay,
      (one) => one,
    )
      .sort(byText(([day]) => day))
      .map(([day, kg]) => ({ ngay: showDay(day), ...kg }))
  },
  async cong_nhan({ backend }, period, teams) {
    const { documents } = backend
    // `reportRows` has made sure that there is exactly one team, so the first key is the whole
    // choice.
    const [team] = teams.keys()
    const ofTeam: ListOptions = { where: [['doiId', '==', team], ...within('ngay', period)] }
    await documents.ready(WORKER_DAYS, ofTeam) // else everybody waits for seconds while the first report is made
    const days = documents.list<WorkerDay>(WORKER_DAYS, ofTeam).map(({ data }) => data)
    const point = shownPoints(backend)
    // A worker gets one row and so one point: if his days name several, the last one listed stays.
    // The filter on `period.to` further down compares this point.
    const pointOf = new Map(days.map(({ idnhanvien, toId }) => [idnhanvien, point(toId)]))
    // Workers are looked up by their own code, or by the document's id where the code is blank. A
    // code that is not found leaves the name empty and keeps the row, so the weights still count.
    const names = new Map(
      documents.list<Worker>(COL.workers).map(({ id, data }) => [data.idnhanvien || id, data.ten_nhanvien]),
    )
    return added(
      days,
      ({ idnhanvien }) => idnhanvien,
      ({ qkNuoc, qkChen, qkDong, qkDay, qk }) => ({ nuoc: qkNuoc, chen: qkChen, dong: qkDong, day: qkDay, tong: qk }),
    )
      .map(([code, kg]): Row => ({ ma: code, ten: names.get(code) ?? '', diem: pointOf.get(code) ?? '', ...kg }))
      .filter(({ diem }) => !period.to || diem === period.to)
      .sort(byText(({ diem, ten, ma }) => `${diem} ${ten} ${ma}`))
  },
  // The filter on `teams` comes first, so the name looked up after it is sure to exist.
  lo: async (who, period, teams) =>
    (await lotsUntil(who, period))
      .filter(({ idphongban }) => teams.has(idphongban))
      .map(({ ten_lo, code, idphongban, dienTich, byLoai, qk, nangsuat }): Row => ({
        lo: ten_lo || code,
        doi: teams.get(idphongban)!,
        dienTich,
        ...byLoai,
        tong: qk,
        nangSuat: nangsuat,
      }))
      .sort(byText(({ doi, lo }) => `${doi} ${lo}`)),
  xe({ backend }, period, teams) {
    const handovers = backend.documents
      .list<Handover>(HANDOVERS, { where: within('ngay', period) })
      .map(({ id, data }) => ({ ...data, id }))
    // Weighings are fetched day by day, as `weighingsFor` asks for them, not for the whole period
    // at once.
    const weighings = weighingsFor(handovers, (day) =>
      backend.documents.list<Weighing>(WEIGHINGS, { where: [['ngay', '==', day]] }).map(({ data }) => data),
    )
    const point = shownPoints(backend)
    // Days are sorted as stored and worked through one at a time; within a day the rows go by
    // vehicle and trip. Harvest and confirmations are passed empty because the report shows
    // neither.
    return [...new Set(handovers.map(({ ngay }) => ngay))].sort().flatMap((day) =>
      handoverRows({
        handovers: handovers.filter(({ ngay }) => ngay === day),
        harvest: [],
        confirmations: [],
        weighings,
      })
        .filter(({ idphongban }) => teams.has(idphongban))
        .map(({ plate, trip, idbophan, kg, tsc }): Row => ({
          ngay: showDay(day),
          xe: plate,
          chuyen: trip,
          diem: point(idbophan),
          ...kg,
          tsc,
        }))
        .filter(({ diem }) => !period.to || diem === period.to)
        .sort(byText(({ xe, chuyen }) => `${xe} ${chuyen}`)),
    )
  },
  async thu_mua({ backend, seesTeam }, { tu, den }) {
    // Purchases belong to no team, so the right is asked for with an empty code. The leader of a
    // single team is refused here.
    if (!seesTeam('')) throw new FunctionError('PERMISSION_DENIED', 'Anh/chị không có quyền xem số liệu thu mua.')
    const weights = ['qkMuNuoc', 'qkMuChen', 'qkMuDong', 'qkMuDay', 'tongQKho'] as const
    // `source` and `replaced` are never shown, but the filter below needs them; leaving them out
    // of the fields would leave it nothing to go by.
    const fields = ['source', 'replaced', 'donVi', ...weights] as const
    const days = ['importDate', tu, den] as const
    const bought = (await ofPeriod<HarvestRecord, (typeof fields)[number]>(backend, HARVEST, days, fields)).filter(
      (one) => one.source === 'WEX_PURCHASE' && !one.replaced,
    )
    // Purchases without a seller are gathered in one row, 'Chưa rõ', so that their weight stays in
    // the total.
    return added(
      bought,
      ({ donVi }) => donVi || 'Chưa rõ',
      ({ qkMuNuoc, qkMuChen, qkMuDong, qkMuDay, tongQKho }) => ({
        nuoc: qkMuNuoc,
        chen: qkMuChen,
        dong: qkMuDong,
        day: qkMuDay,
        tong: tongQKho,
      }),
    )
      .map(([donVi, kg]) => ({ donVi, ...kg }))
      .sort(byText((row) => row.donVi))
  },
}

/**
 * Gives the figures of a point the same field names as those of a team, so that both can be added
 * up by the same code.
 */
const pointWeights = ({
  ngay,
  qt_nuoc,
  qt_chen,
  qt_dong,
  qt_day,
  qt_qk,
}: Awaited<ReturnType<typeof pointDays>>[number]) => ({
  ngay,
  nuoc: qt_nuoc,
  chen: qt_chen,
  dong: qt_dong,
  day: qt_day,
  tong: qt_qk,
})

/**
 * The names are loaded once and the returned function looks them up for each row. It gives the
 * label that people see, and `period.to` is compared with that label, so it must be worded alike.
 */
function shownPoints({ documents }: AssistantUser['backend']) {
  const names = pointNames(documents)
  return (id: string) => pointLabel(names.get(id))
}

const isOverNewYear = ({ tu, den }: Period) => tu.slice(0, 4) < den.slice(0, 4)

/**
 * The days that the rows of a report add up. By lot that is the whole year, whatever part of it was asked for; only a period
 * over New Year is of neither year, and keeps its own.
 */
export function countedDays({ backend }: AssistantUser, grouping: Grouping, period: Period): Period {
  if (grouping !== 'lo') return period
  const year = period.den.slice(0, 4)
  const { asOf = '', from } = backend.documents.get<YieldState>(YIELD_STATE) ?? {}
  // A period over New Year is cut at the last reckoned day if that falls inside it: 2026-11-01 to
  // 2027-01-02 ends on 2026-12-20 if `asOf` is that day, and stays as it is if `asOf` is
  // 2027-01-04.
  if (isOverNewYear(period)) return asOf >= period.tu && asOf < period.den ? { ...period, den: asOf } : period
  // A past year is counted in full: 2 to 3 November 2026, asked for when `asOf` is 2027-01-04,
  // becomes 1 January to 31 December 2026.
  if (year < asOf.slice(0, 4)) return { ...period, tu: `${year}-01-01`, den: `${year}-12-31` }
  // The running year goes from the table's own start, or 1 January, to its last reckoned day. A
  // later year, or a table with no `asOf` yet, leaves the period unchanged.
  return year === asOf.slice(0, 4) ? { ...period, tu: from || `${year}-01-01`, den: asOf } : period
}

/** The table holds one year: from January on the lots that are tapped again lose the old one's figures there. */
async function lotsUntil(who: AssistantUser, period: Period) {
  const { documents } = who.backend
  const year = period.den.slice(0, 4)
  const { asOf = '' } = documents.get<YieldState>(YIELD_STATE) ?? {}
  if (isOverNewYear(period) || year < asOf.slice(0, 4)) {
    // The days come from `countedDays`, as those in the report's title do, so the title and the
    // figures cover the same span.
    const { tu, den } = countedDays(who, 'lo', period)
    return (await lotYield(who.backend, { from: tu, to: den })).lots
  }
  // Lots whose record is of another year are skipped, so figures of two years never stand in one
  // report.
  return documents.list<LotYieldRecord>(LOT_YIELD).flatMap(({ data }) => (data.year === Number(year) ? data : []))
}

/** A refusal has words for the person. */
export async function reportRows(who: AssistantUser, grouping: Grouping, period: Period): Promise<Row[]> {
  // The checks run before any figures are read: first the right to the garden's data, then the
  // team, then the limits of reports on one team.
  if (!who.groups.includes('vuon'))
    throw new FunctionError('PERMISSION_DENIED', 'Anh/chị không có quyền xem số liệu vườn cây.')
  const teams = new Map(
    teamsOf(who)
      .filter(({ name }) => !period.doi || name === period.doi)
      .map(({ code, name }) => [code, name]),
  )
  // A team that doesn't exist and one that the person may not see get the same refusal.
  if (period.doi && !teams.size)
    throw new FunctionError('PERMISSION_DENIED', `Anh/chị không có quyền xem số liệu của đội ${period.doi}.`)
  if (ofOneTeam.includes(grouping)) {
    // Someone who sees just one team need not name it; anybody else must choose.
    if (teams.size !== 1) throw new FunctionError('INVALID_ARGUMENT', 'Báo cáo này lập cho một đội — hãy chọn đội.')
    if (daysBetween(period.tu, period.den) >= MAX_DAYS)
      throw new FunctionError('INVALID_ARGUMENT', `Báo cáo này lập cho tối đa ${MAX_DAYS} ngày.`)
  }
  return readers[grouping](who, period, teams)
}
