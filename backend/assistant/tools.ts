// What the assistant can look up. Each tool reads the records that the asker may see, and gives one table.
import { askerOf, FunctionError } from '#backend/functions/registry'
import { shiftReport } from '#backend/diemdanh/jobs/guard-shifts'
import { harvestByDay } from '#backend/sanluong/jobs/yield-reckoning'
import { inShort } from '#diemdanh/shifts/core/shifts'
import type { AssistantUser } from './access'
import { ofPeriod } from './long-lists'
import { workFor } from './work'
import { productName } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { DEPARTMENTS, type Department, FACTORIES, type FactoryRecord } from '#records/departments'
import { FUEL_STATUS, FUEL_WALLETS, type FuelWallet, type StationSummary } from '#records/fuel'
import { COL } from '#records/garden'
import { isEmployed, PERSONNEL, type Personnel } from '#records/personnel'
import { QUALITY_REPORTS, type QualityReport } from '#records/quality-reports'
import { isProductionTeam, type Unit } from '#records/units'
import type { Loai } from '#records/weighings'
import { employeeOf } from '#nhansu/core/people'
import { peopleIn, unitTree } from '#nhansu/core/units'
import { teamsByUnit } from '#sanluong/core/unit-team'
import { closingDay } from '#sanluong/yield/core/closing-day'
import { PURCHASES_UNIT } from '#sanluong/yield/core/harvest-days'
import { POINT_DAYS, type PointDay, YIELD_STATE, type YieldState } from '#records/yield-tables'
import { lotWeight } from '#sanxuat/lots/core/finished-lots'
import type { AppLink, ChartSpec, DataGroup, ReportDescriptor } from '#utils/assistant/protocol'
import { addDays, daysFrom, showDay, timeOf, today } from '#utils/dates'
import type { Cell } from '#utils/papers/excel'
import { round, showNumber, sum } from '#utils/numbers'
import { byText } from '#utils/text'

/** As a question names them; everything may be missing. */
export interface Params {
  /**
   * First and last day, both included, written like 2026-11-04. Each tool fills in what is missing
   * in its own way: the yield goes by the closed day, lots and quality by the current month,
   * guards by yesterday.
   */
  tu?: string
  den?: string
  /** Name of a team. */
  doi?: string
  /** Code of a factory. */
  nhaMay?: string
}

export interface Found {
  title: string
  /** What the figures say, in a sentence. */
  says: string
  /**
   * The cells of a row stand in the order of heads, so a column added to one has to be added to
   * the other.
   */
  heads: string[]
  rows: Cell[][]
  chart?: ChartSpec
  report?: ReportDescriptor
  links: AppLink[]
  next?: string[]
}

/**
 * group and isFor are looked at in toolsFor and not inside run, so a tool has to be picked from
 * that list before it is run. Which teams, factories or people the answer covers is settled within
 * run.
 */
export interface Tool {
  /** Without a group everybody may ask. */
  group?: DataGroup
  /** A right of its own. */
  isFor?: (who: AssistantUser) => boolean
  /** What it gives, for the model that chooses. */
  about: string
  /** What the person reads meanwhile. */
  step: string
  run: (who: AssistantUser, params: Params) => Found | Promise<Found>
}

export const periodText = (from: string, to: string) =>
  from === to ? `ngày ${showDay(from)}` : `từ ${showDay(from)} đến ${showDay(to)}`
const kg = (value: number) => `${showNumber(value, 0)} kg`

/** The company's production teams, by name: "Veloa". */
export const allTeams = ({ backend }: Pick<AssistantUser, 'backend'>) =>
  backend.documents
    .list<Unit>(COL.doi)
    .filter(({ data }) => isProductionTeam(data))
    .map(({ id, data }) => ({
      code: data.idphongban || id,
      name: (data.ten_doi ?? id).replace(/^Đội( sản xuất)?\s+/i, ''),
    }))
    .sort(byText(({ name }) => name))

/** Those that the person sees. */
export const teamsOf = (who: AssistantUser) => allTeams(who).filter(({ code }) => who.seesTeam(code))

/** Whoever asks for another unit is told so: his own figures would pass for that one's. */
const refuse = (unit: string) =>
  new FunctionError('PERMISSION_DENIED', `Anh/chị không có quyền xem số liệu của ${unit}.`)
/**
 * Without a factory there is nothing to refuse; the tools then keep only the lots whose factory
 * the person sees.
 */
const checkFactory = (who: AssistantUser, factory?: string) => {
  if (factory && !who.seesFactory(factory)) throw refuse(`nhà máy ${factory}`)
}

/**
 * Codes to names, for the teams that the person sees, or for the single one named. A team that he
 * does not see gives an empty map, and so no rows and no error; yieldTool refuses such a question
 * before it gets here.
 */
const namesOf = (who: AssistantUser, team: string) =>
  new Map(teamsOf(who).flatMap(({ code, name }) => (!team || name === team ? [[code, name] as const] : [])))

/** Dry kg by kind. */
export interface TeamDay extends Record<Loai | 'tong', number> {
  ngay: string
  doi: string
}

/** What the factories accepted, by day and team: the figures of the company's yield report. */
export async function teamDays(who: AssistantUser, from: string, to: string, team = ''): Promise<TeamDay[]> {
  const names = namesOf(who, team)
  // The code falls back to the document's id just as in allTeams. The two must agree, or the codes
  // found through byUnit would be missing from names.
  const units = who.backend.documents
    .list<Unit>(COL.doi)
    .map(({ id, data }) => ({ ...data, code: data.idphongban || id }))
  const byUnit = teamsByUnit(units)
  // A unit is matched to its team for the day in question, so the day has to be passed along. What
  // was bought is no team's harvest and is left out.
  const teamOf = (unit: string, day: string) =>
    unit === PURCHASES_UNIT ? undefined : names.get(byUnit(unit, day)?.code ?? '')
  const days = await harvestByDay(who.backend, { from, to })
  // Sorted, so that the records come out in order of days; yieldTool takes the last record for the
  // latest day.
  return Object.keys(days)
    .sort()
    .flatMap((ngay) =>
      Object.entries(days[ngay]!).flatMap(([unit, { qkn, chenQ, dongQ, dayQ, t }]) => {
        // Units whose team the person does not see, or did not ask for, drop out here.
        const doi = teamOf(unit, ngay)
        return doi ? { ngay, doi, nuoc: qkn, chen: chenQ, dong: dongQ, day: dayQ, tong: t } : []
      }),
    )
}

/** What the reception points gave back to their workers, by day. */
export async function pointDays(who: AssistantUser, from: string, to: string, team = '') {
  const teams = namesOf(who, team)
  // Only these fields are read from the records, so one that is needed later has to be named here
  // first.
  const fields = ['ngay', 'doiId', 'toId', 'soCN', 'qt_nuoc', 'qt_chen', 'qt_dong', 'qt_day', 'qt_qk'] as const
  const found = await ofPeriod<PointDay, (typeof fields)[number]>(who.backend, POINT_DAYS, ['ngay', from, to], fields)
  // Rows of teams outside the map are dropped; the others get the team's name beside its code.
  return found.flatMap((one) => (teams.has(one.doiId) ? [{ ...one, doi: teams.get(one.doiId)! }] : []))
}

const yieldTool: Tool = {
  group: 'vuon',
  about: 'Sản lượng mủ quy khô của các đội trong một khoảng ngày, hoặc từng ngày của một đội.',
  step: 'Đang cộng sản lượng vườn cây',
  async run(who, { tu, den, doi }) {
    // An unknown name is refused in the same words as a team that the person may not see.
    if (doi && !teamsOf(who).some(({ name }) => name === doi)) throw refuse(`đội ${doi}`)
    const { asOf = '', computedAt } = who.backend.documents.get<YieldState>(YIELD_STATE) ?? {}
    // The last day whose figures are closed; yesterday stands in when there is none.
    const closed = closingDay(asOf, computedAt) || addDays(today(), -1)
    // With only tu given, both ends are that day; with only den, that one; with neither, the
    // closed day.
    const last = den ?? tu ?? closed
    const first = tu ?? last
    const records = await teamDays(who, first, last, doi)
    // One team is always charted along time, even for a single day; all teams together only when
    // there is more than one day, otherwise they are compared with each other.
    const byDay = !!doi || first !== last
    const teams = [...new Set(records.map((one) => one.doi))].sort(byText((name) => name))
    const total = (list: typeof records) => sum(list.map(({ tong }) => tong))
    const of = (name: string) => records.filter((one) => one.doi === name)
    const all = total(records)
    const late = last > closed ? ` Số liệu mới chốt đến ${showDay(closed)}.` : ''
    // Grouped once, so that the total of each day does not go through all the records again.
    const byDate = new Map<string, typeof records>()
    for (const one of records) {
      if (!byDate.has(one.ngay)) byDate.set(one.ngay, [])
      byDate.get(one.ngay)!.push(one)
    }
    const onDay = (day: string) => byDate.get(day) ?? []
    // Whoever asks for a century gets the years that were counted; a day to come is no zero.
    const begins = [...byDate.keys()].sort()[0] ?? last
    // Empty days at the beginning are skipped only when there are more than 366 of them. Asked
    // from 1926-01-01 with the first record on 2024-05-01, the days start at 2024-05-01; asked
    // from 2024-01-01, they start where they were asked.
    const start = addDays(first, 366) < begins ? begins : first
    // The later of the closed day and the last day with a record, since figures may exist past the
    // closing. Days written year first sort rightly as text, and the empty string for no records
    // sorts before them.
    const counted = [closed, records.at(-1)?.ngay ?? ''].sort().at(-1)!
    // Asked for 1 to 30 November with figures counted to the 4th, the days stop at the 4th. If
    // even the start lies after the counted day, the end stays as asked, because the range would
    // otherwise run backwards.
    const days = daysFrom(start, start <= counted && counted < last ? counted : last)
    const dayTotals = days.map((day) => round(total(onDay(day))))
    // A chart of a year has a point for each month.
    const inChart = days.length > 60 ? [...new Set(days.map((day) => day.slice(0, 7)))] : days
    // inChart is the very same array as days when no months were made, and this comparison, like
    // the one for the chart's title, relies on that; a copy of days would be taken for months.
    const chartTotals =
      inChart === days
        ? dayTotals
        : inChart.map((month) => sum(dayTotals.filter((_, at) => days[at]!.startsWith(month))))
    // The number of tappers is a column of the table by team only, so nothing is read for a single
    // team.
    const points = doi ? [] : await pointDays(who, first, last)
    // The most tappers on one day, not their sum, as the same people come back the next day.
    // Points of one team are added within a day: 12 and 15 on one day and 20 on the next give 27.
    const tappers = (name: string) => {
      const ofDay = new Map<string, number>()
      for (const { doi: of, ngay, soCN = 0 } of points) if (of === name) ofDay.set(ngay, (ofDay.get(ngay) ?? 0) + soCN)
      // The 0 is for a team without any points, since Math.max of nothing is -Infinity; the table
      // then shows a blank.
      return Math.max(0, ...ofDay.values())
    }
    // Sorts a copy, because teams has to stay in order of names for the table and the chart.
    const best = [...teams].sort((a, b) => total(of(b)) - total(of(a)))[0]
    // The share divides by 1 when the total is 0, so it gives 0 and not NaN; 110 of 330 kg gives
    // 33.3. In the chart a label longer than 7 characters is a day and is shortened to 04/11,
    // while a month such as 2026-11 becomes 11/2026.
    return {
      title: `Sản lượng ${doi ? `đội ${doi} ` : ''}${periodText(first, last)}`,
      says: records.length
        ? `Sản lượng quy khô ${doi ? `của đội **${doi}** ` : ''}${periodText(first, last)} là **${kg(all)}**${
            !doi && best && teams.length > 1 ? `, cao nhất là đội **${best}** (${kg(total(of(best)))})` : ''
          }.${late}`
        : `Chưa có sản lượng nghiệm thu ${periodText(first, last)}.${late}`,
      heads: doi ? ['Ngày', 'Quy khô (kg)'] : ['Đội', 'Quy khô (kg)', 'Công nhân cạo', 'Tỷ lệ (%)'],
      rows: doi
        ? days.map((day, at) => [showDay(day), dayTotals[at]])
        : teams.map((name) => [
            name,
            round(total(of(name))),
            tappers(name) || '',
            round((total(of(name)) / (all || 1)) * 100, 1),
          ]),
      chart: records.length
        ? byDay
          ? {
              loai: days.length > 10 ? 'duong' : 'cot',
              tieuDe: inChart === days ? 'Sản lượng theo ngày' : 'Sản lượng theo tháng',
              donVi: 'kg quy khô',
              nhan: inChart.map((one) =>
                one.length > 7 ? showDay(one).slice(0, 5) : `${one.slice(5)}/${one.slice(0, 4)}`,
              ),
              day: [{ ten: doi ?? 'Các đội', so: chartTotals }],
            }
          : {
              loai: 'cot_ngang',
              tieuDe: `Sản lượng theo đội ${showDay(first)}`,
              donVi: 'kg quy khô',
              nhan: teams,
              day: [{ ten: 'Quy khô', so: teams.map((name) => round(total(of(name)))) }],
            }
        : undefined,
      report: doi ? { mau: 'slcn_ngay', tu: first, den: last, doi } : { mau: 'sl_doi', tu: first, den: last },
      links: [{ url: `app-sanluong?tab=baocao&tu=${first}&den=${last}`, ten: 'Sản lượng vườn' }],
      next: doi
        ? ['Sản lượng tháng này theo đội?', 'Có việc gì cần xử lý không?']
        : [...(best ? [`Sản lượng 7 ngày qua của đội ${best}?`] : []), 'Sản lượng tháng này theo đội?'],
    }
  },
}

const lotsTool: Tool = {
  group: 'nhamay',
  about: 'Lô thành phẩm của các nhà máy trong một khoảng ngày sản xuất, theo nhà máy và hạng.',
  step: 'Đang đếm lô thành phẩm',
  async run(who, { tu, den, nhaMay }) {
    const last = den ?? today()
    // Without a start, the month of the last day from its first: den 2026-11-04 gives 2026-11-01.
    const first = tu ?? `${last.slice(0, 7)}-01`
    checkFactory(who, nhaMay)
    const fields = ['deletedAt', 'factory', 'source', 'product', 'grade', 'totalWeight', 'weightKg'] as const
    const made = ['productionDate', first, last] as const
    // Deleted lots are dropped after reading, which is why deletedAt is among the fields; the same
    // goes for source and factory.
    const lots = (
      await ofPeriod<FinishedLot, (typeof fields)[number]>(who.backend, FINISHED_LOTS, made, fields)
    ).filter(
      // What was bought ready lies in a factory's stock, but was made elsewhere.
      ({ deletedAt, factory = '', source }) =>
        !deletedAt && source !== 'nhap_ngoai' && who.seesFactory(factory) && (!nhaMay || factory === nhaMay),
    )
    const groups = new Map<string, { factory: string; grade: string; count: number; kg: number }>()
    for (const { factory = '', product, grade, ...lot } of lots) {
      const name = productName(product || grade) || '—'
      // One group for each factory and product name. Lots with neither product nor grade are
      // counted together under a dash.
      const key = `${factory}|${name}`
      const group = groups.get(key) ?? { factory, grade: name, count: 0, kg: 0 }
      groups.set(key, { ...group, count: group.count + 1, kg: group.kg + lotWeight(lot) })
    }
    const rows = [...groups.values()].sort(byText(({ factory, grade }) => `${factory} ${grade}`))
    // Follows the sorted rows, so the bars of the chart stand in the order of the table.
    const codes = [...new Set(rows.map(({ factory }) => factory))]
    // Latex is weighed with its water: it never adds up with dry rubber.
    const kinds = [
      { ten: 'Mủ khô', own: rows.filter(({ grade }) => !/latex/i.test(grade)) },
      { ten: 'Latex', own: rows.filter(({ grade }) => /latex/i.test(grade)) },
    ].filter(({ own }) => own.length)
    // The kind is named beside its weight only when both dry rubber and latex occur; each has a
    // sum of its own.
    const weights = kinds.map(({ ten, own }) => {
      const weight = `**${kg(sum(own.map((row) => row.kg)))}**`
      return kinds.length > 1 ? `${weight} ${ten.toLowerCase()}` : weight
    })
    // The chart compares factories, so it is left out when the lots come from just one. A factory
    // without one of the kinds gets 0 there, which keeps each series as long as the list of codes.
    return {
      title: `Lô thành phẩm ${nhaMay ? `nhà máy ${nhaMay} ` : ''}${periodText(first, last)}`,
      says: lots.length
        ? `Có **${showNumber(lots.length, 0)} lô** thành phẩm sản xuất ${periodText(first, last)}, nặng ${weights.join(' và ')}.`
        : `Không có lô thành phẩm nào sản xuất ${periodText(first, last)}.`,
      heads: ['Nhà máy', 'Hạng', 'Số lô', 'Khối lượng (kg)'],
      rows: rows.map(({ factory, grade, count, kg: weight }) => [factory, grade, count, round(weight)]),
      chart:
        codes.length > 1
          ? {
              loai: 'cot',
              tieuDe: 'Khối lượng theo nhà máy',
              donVi: 'kg',
              nhan: codes,
              day: kinds.map(({ ten, own }) => ({
                ten,
                so: codes.map((code) => round(sum(own.flatMap((row) => (row.factory === code ? [row.kg] : []))))),
              })),
            }
          : undefined,
      links: [{ url: 'app-sanxuat?tab=5', ten: 'Nhà máy' }],
      next: ['Kết quả kiểm nghiệm tháng này theo hạng?'],
    }
  },
}

const qualityTool: Tool = {
  group: 'chatluong',
  about: 'Số lô trên phiếu kiểm nghiệm đã phát hành trong một khoảng ngày, theo hạng.',
  step: 'Đang đọc phiếu kiểm nghiệm',
  async run(who, { tu, den, nhaMay }) {
    const last = den ?? today()
    const first = tu ?? `${last.slice(0, 7)}-01`
    checkFactory(who, nhaMay)
    const fields = ['status', 'lotsSnapshot'] as const
    const sampled = ['sampleDate', first, last] as const
    const reports = await ofPeriod<QualityReport, (typeof fields)[number]>(
      who.backend,
      QUALITY_REPORTS,
      sampled,
      fields,
    )
    // Only published reports count, and in them only lots that were not withdrawn. The factory is
    // checked lot by lot, so one report may be counted in part.
    const lots = reports
      .flatMap(({ status, lotsSnapshot }) => (status === 'PUBLISHED' ? lotsSnapshot : []))
      .filter(({ factory, withdrawn }) => !withdrawn && who.seesFactory(factory) && (!nhaMay || factory === nhaMay))
    const grades = [...new Set(lots.map(({ grade }) => grade))].sort(byText((grade) => grade))
    const of = (grade: string) => lots.filter((lot) => lot.grade === grade)
    // The last column counts the lots that lack at least one measure, not the measures themselves:
    // a lot that lacks three adds 1.
    return {
      title: `Kết quả kiểm nghiệm ${periodText(first, last)}`,
      says: lots.length
        ? `**${showNumber(lots.length, 0)} lô** có phiếu kiểm nghiệm đã phát hành, ngày sản xuất ${periodText(first, last)}.`
        : `Chưa có phiếu kiểm nghiệm nào phát hành cho lô sản xuất ${periodText(first, last)}.`,
      heads: ['Hạng', 'Số lô', 'Thiếu chỉ tiêu'],
      rows: grades.map((grade) => [grade, of(grade).length, of(grade).filter(({ missing }) => missing.length).length]),
      links: [{ url: 'app-chatluong', ten: 'Kiểm nghiệm' }],
    }
  },
}

const peopleTool: Tool = {
  group: 'nhansu',
  about: 'Số người đang làm việc theo phòng, đội.',
  step: 'Đang đếm nhân sự',
  run({ backend, level, phong }) {
    // The id is put in after the data, so the document's own id wins over a field of that name.
    const all = <One extends object>(name: string) =>
      backend.documents.list<One>(name).map(({ id, data }) => ({ ...data, id }))
    // Whoever is not at company level counts only the people of his own department, and the
    // sentence below says so. People who no longer work here are left out before the tree is
    // built, so no count includes them.
    const people = all<Personnel>(PERSONNEL)
      .filter((one) => isEmployed(one) && (level === 'congty' || one.department === phong))
      .map((one) => employeeOf(one))
    const departments = all<Department>(DEPARTMENTS)
    const { count, children } = unitTree(people, {
      departments,
      teams: [],
      factories: all<FactoryRecord>(FACTORIES),
    })
    // A set, so that somebody found in two units is counted once when looking for those without a
    // unit.
    const placed = new Set(children.flatMap((unit) => peopleIn(unit, people, departments)))
    const rows = children
      .filter((unit) => unit.count)
      .sort((a, b) => b.count - a.count)
      .map((unit) => [unit.label, unit.count])
    // Keeps the table in line with the total in the sentence: of 50 people with 47 placed, the
    // last row shows 3 without a unit.
    if (placed.size < count) rows.push(['Chưa có đơn vị', count - placed.size])
    return {
      title: 'Nhân sự theo đơn vị',
      says: `Đang làm việc${level === 'congty' ? '' : ' ở đơn vị của anh/chị'}: **${showNumber(count, 0)} người** có hồ sơ trên hệ thống.`,
      heads: ['Đơn vị', 'Số người'],
      rows,
      links: [{ url: 'app-nhansu', ten: 'Nhân sự' }],
    }
  },
}

const fuelTool: Tool = {
  group: 'nhienlieu',
  about: 'Số lít còn trong ví nhiên liệu của chính người hỏi.',
  step: 'Đang mở ví nhiên liệu',
  run({ backend, uid }) {
    // Reads the wallet under the asker's own uid and takes no parameters, so a question cannot
    // lead to somebody else's wallet.
    const wallet = backend.documents.get<FuelWallet>(`${FUEL_WALLETS}/${uid}`)
    const { dsLoai = [] } = backend.documents.get<StationSummary>(`${FUEL_STATUS}/tomTat`) ?? {}
    // Balances are kept under the kind as a key, which is always text, so the station's id is
    // turned into text before comparing. A kind that the summary does not name still shows, under
    // its number.
    const rows = Object.entries(wallet?.soDu ?? {}).map(([kind, litres]): [string, number] => [
      dsLoai.find(({ id }) => String(id) === kind)?.ten || `loại ${kind}`,
      round(litres, 2),
    ])
    return {
      title: 'Ví nhiên liệu của tôi',
      says: rows.length
        ? `Ví của anh/chị còn ${rows.map(([kind, litres]) => `**${showNumber(litres)} lít** ${kind}`).join(', ')}.`
        : 'Anh/chị chưa có ví nhiên liệu.',
      heads: ['Loại', 'Còn (lít)'],
      rows,
      links: [{ url: 'app-nhienlieu', ten: 'Nhiên liệu' }],
    }
  },
}

const workTool: Tool = {
  about: 'Việc cần xử lý: dữ liệu sai hoặc thiếu mà máy quét đã tìm thấy.',
  step: 'Đang xem việc cần xử lý',
  run(who) {
    // Only what is still open, marked 'mo', is counted and listed; other states do not show up,
    // not even in the total.
    const open = workFor(who).ds.filter(({ trangThai }) => trangThai === 'mo')
    return {
      title: 'Việc cần xử lý',
      says: open.length
        ? `Có **${open.length} việc** đang mở. Bấm **✅ Việc** ở đầu khung để xem cách xử lý từng việc.`
        : '✅ Không có việc nào cần xử lý.',
      heads: ['Việc', 'Đơn vị', 'Số lỗi', 'Tồn (ngày)'],
      rows: open.map(({ tieuDe, donVi, so, soNgay }) => [tieuDe, donVi, so, soNgay]),
      links: [],
    }
  },
}

/**
 * The asker in the form that rights and shift reports work with; isFor and run both use it, so
 * they go by the same person.
 */
const asks = ({ ask: { caller }, backend }: AssistantUser) => askerOf({ caller, backend })
const MOST_SHIFT_DAYS = 7
const guardsTool: Tool = {
  // There is no group here: this right alone decides who gets the tool.
  isFor: (who) => asks(who).sees('attendance.lead:*'),
  about: 'Ca trực của bảo vệ theo ngày, nhiều nhất một tuần: giờ, quãng đường, số lần tắt định vị.',
  step: 'Đang xem ca trực',
  async run(who, { tu, den }) {
    const end = den ?? tu ?? addDays(today(), -1)
    // A start that is missing, or not before the end, leaves just the last day. Of a longer period
    // the latest seven days remain: 1 to 30 November becomes 24 to 30.
    const days = daysFrom(tu && tu < end ? tu : end, end).slice(-MOST_SHIFT_DAYS)
    const reports = []
    // One day after the other, which keeps the reports in order of days and works out a single one
    // at a time.
    for (const day of days) reports.push({ day, report: await shiftReport(who.backend, day, asks(who)) })
    // The title starts at the first day that was kept, not at the one asked for, so it matches the
    // rows when the period was cut. Distances come in metres and are shown in kilometres: 3460
    // gives 3.5.
    return {
      title: `Ca trực bảo vệ ${periodText(days[0]!, end)}`,
      says: reports.map(({ day, report }) => `Ca trực ${periodText(day, day)}: **${inShort(report)}**.`).join('\n'),
      heads: ['Ngày', 'Bảo vệ', 'Đơn vị', 'Ca', 'Quãng đường (km)', 'Tắt định vị'],
      rows: reports.flatMap(({ day, report }) =>
        report.rows.map(({ name, dept, first, last, m, gpsOff }) => [
          showDay(day),
          name,
          dept,
          `${timeOf(first)} – ${timeOf(last)}`,
          round(m / 1000, 1),
          gpsOff,
        ]),
      ),
      links: [{ url: `app-diemdanh?baocao=${end}`, ten: 'Ca trực bảo vệ' }],
    }
  },
}

/**
 * toolsFor hands these out as pairs of key and tool. A tool passes when its group, if it has one,
 * is among the person's and its isFor, if it has one, says yes; viec has neither, so everybody
 * gets it.
 */
export const tools: Record<string, Tool> = {
  san_luong: yieldTool,
  lo_thanh_pham: lotsTool,
  kiem_nghiem: qualityTool,
  nhan_su: peopleTool,
  nhien_lieu: fuelTool,
  ca_truc: guardsTool,
  viec: workTool,
}

/** The tools for what this person may ask about. */
export const toolsFor = (who: AssistantUser) =>
  Object.entries(tools).filter(
    ([, { group, isFor }]) => (!group || who.groups.includes(group)) && (isFor?.(who) ?? true),
  )
