// "Tiền lương" of the workforce mode: prices, the pay of a period by tapper, and the funds of other latex sources.
import { showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { COL } from '#records/garden'
import {
  ALL_TEAMS,
  FUND_PRICES,
  type DatedPrices,
  type FundPrices,
  UNIT_PRICES,
  type UnitPrices,
} from '#records/pay-prices'
import type { Loai } from '#records/weighings'
import { isGroupWorker, doiName, workerName, pointName } from '#sanluong/core/names'
import { seesPay } from '#sanluong/core/rights'
import { DOIS, unreadCatalogs, WORKERS } from '#sanluong/page'
import { mayExportReports, guardEdit } from '#sanluong/rights'
import { NGUON_LABEL, NGUON_QUY, QUY_LABEL } from '#sanluong/workers/core/latex-sources'
import { type MissedPoint, missedPay, type UnlikeLoad, waitingTotal } from '#sanluong/yield/core/yield-allocate'
import { SanluongYield } from '#sanluong/yield/yield'
import { monthRange, showDay, thisMoment, thisMonth, today } from '#utils/dates'
import { db, doc, getDocFromServer, runTransaction } from '#utils/db'
import { saveSheet } from '#utils/papers/excel'
import { tellOfBoth } from '#utils/together/merged-members'
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { compareText, unaccented } from '#utils/text'
import { pricesIn, pricePeriods, type TypedPrices, withPrices } from './core/dated-prices'
import { fundAmount, type FundRow, fundRows, joinedPay, luongOf, type PaidPieces, withBucketShares } from './core/pay'

export type Mode = 'pay' | 'funds'

export const payTab = {
  mode: 'pay' as Mode,
  /** Undefined until they have been read: saving would write zeros over them. */
  prices: undefined as DatedPrices | undefined,
  funds: undefined as NonNullable<FundPrices['dongia']> | undefined,
  priceProblem: '',
  /** From which the typed prices hold: this month, or an earlier one that is put right. */
  month: thisMonth(),

  from: '',
  to: '',
  team: '',
  search: '',
  list: undefined as PaidPieces[] | undefined,
  /** The period of the list, which outlives a change of the dates. */
  listOf: { from: '', to: '' },
  /** Trucks of the period that nobody is paid for yet: a reception point has no TSC. `kg`: dry. */
  waiting: { trucks: 0, kg: 0 },
  /** What else nobody is paid for: dry kg, and points whose latex no accepted vehicle took. */
  missed: { kg: 0, points: [] as MissedPoint[], unweighed: [] as MissedPoint[], unlike: [] as UnlikeLoad[] },
  working: false,
  problem: '',

  source: NGUON_QUY[0] as string,
  fundTeam: ALL_TEAMS,
  fundFrom: '',
  fundTo: '',
  fundFilter: '',
  fundRows: undefined as FundRow[] | undefined,
  /** Their period, as `listOf`. */
  fundsOf: { from: '', to: '' },
  fundWorking: false,
  fundProblem: '',
}

const priceRef = (name: string) => doc(db, COL.config, name)

// ---- prices

/** The last save of prices. What was read before it ended would come back over it, and be paid. */
let saving: Promise<unknown> = Promise.resolve()
function save(change: Parameters<typeof runTransaction<void>>[1]) {
  const work = runTransaction(db, change)
  saving = work.catch(() => {})
  return work
}
async function storedPrices(name: string): Promise<object | undefined> {
  const known = saving
  await known
  const found = await getDocFromServer(priceRef(name))
  return known === saving ? found.data() : storedPrices(name)
}

async function loadDongia() {
  payTab.prices = ((await storedPrices(UNIT_PRICES)) as UnitPrices | undefined) ?? {}
}
async function loadDgNguon() {
  payTab.funds = ((await storedPrices(FUND_PRICES)) as FundPrices | undefined)?.dongia ?? {}
}

/** Both, anew at each opening; what is known stays when they cannot be read. */
export async function loadPrices() {
  payTab.priceProblem = ''
  try {
    await Promise.all([loadDongia(), loadDgNguon()])
  } catch (error) {
    payTab.priceProblem = reasonOf(error)
  }
  redraw()
}

export const shownPrices = () => pricesIn(payTab.prices, payTab.month)

/** More than one, each with prices of its own. */
const hasMonths = ({ from, to }: typeof payTab.listOf) => from.slice(0, 7) !== to.slice(0, 7)

/** `typed`: the prices that were typed, and no others: somebody else may be changing those. */
export async function saveDongia(typed: TypedPrices) {
  if (!guardEdit() || !payTab.prices) return false
  const { month } = payTab
  const known = pricesIn(payTab.prices, month)
  const change = Object.fromEntries(Object.entries(typed).map(([kind, price]) => [kind, price ?? 0]))
  try {
    const stamps = { updatedAt: thisMoment().toISOString(), updatedBy: me.id }
    let prices: UnitPrices = {}
    await save(async (transaction) => {
      const stored = (await transaction.get(priceRef(UNIT_PRICES))).data() as UnitPrices | undefined
      tellOfBoth({ shown: known, mine: change, stored: pricesIn(stored, month) })
      prices = { ...withPrices(stored, month, change), ...stamps }
      transaction.set(priceRef(UNIT_PRICES), prices)
    })
    payTab.prices = prices
    showToast('✅ Đã lưu đơn giá', 'success')
  } catch (error) {
    await showAlert(`Lỗi lưu đơn giá: ${reasonOf(error)}`)
    return false
  }
  // Its pieces end where prices changed before this.
  if (payTab.list && hasMonths(payTab.listOf)) void calcLuong(payTab.listOf)
  return true
}

export const shownFundPrices = () => pricesIn(payTab.funds?.[payTab.source]?.[payTab.fundTeam], payTab.month)

/** An empty field of a team leaves its kind to the price for all teams. */
export async function saveDgNguon(typed: TypedPrices) {
  if (!me.may('garden.manage')) {
    await showAlert('Chỉ admin được sửa đơn giá.')
    return false
  }
  const { source, fundTeam: team, month } = payTab
  const shown = shownFundPrices()
  if (!payTab.funds) return false
  try {
    let funds = payTab.funds
    if (Object.keys(typed).length)
      await save(async (transaction) => {
        const stored = (await transaction.get(priceRef(FUND_PRICES))).data() as FundPrices | undefined
        const { dongia = {} } = stored ?? {}
        tellOfBoth({ shown, mine: typed, stored: pricesIn(dongia[source]?.[team], month) })
        const prices = withPrices(dongia[source]?.[team], month, typed, team !== ALL_TEAMS)
        funds = { ...dongia, [source]: { ...dongia[source], [team]: prices } }
        transaction.set(priceRef(FUND_PRICES), { ...stored, dongia: funds, updatedAt: thisMoment().toISOString() })
      })
    payTab.funds = funds
    const whose = team === ALL_TEAMS ? 'Chung' : doiName(team) || team
    showToast(`✅ Đã lưu đơn giá ${NGUON_LABEL[source] ?? source} · ${whose}.`, 'success')
  } catch (error) {
    await showAlert(`Lỗi lưu: ${reasonOf(error)}`)
    return false
  }
  return true
}

// ---- the pay list

function lgDefaultDates() {
  if (!payTab.from || !payTab.to) Object.assign(payTab, monthRange(thisMonth()))
}

const teams = () => DOIS.map(({ idphongban, ten_doi, tenCu, tenTu }) => ({ idphongban, ten_doi, tenCu, tenTu }))

const isBackwards = (from: string, to: string) =>
  from > to ? `Kỳ kết thúc (${showDay(to)}) trước khi bắt đầu (${showDay(from)}).` : ''

export async function calcLuong(period?: { from: string; to: string }) {
  if (payTab.working) return
  lgDefaultDates()
  const { from, to } = period?.from ? period : payTab
  if (isBackwards(from, to)) return showAlert(isBackwards(from, to))
  Object.assign(payTab, { working: true, problem: '' })
  redraw()
  let isOld = false
  try {
    // By an empty catalog nobody would be a representative account, and no truck would belong to a team.
    if (unreadCatalogs.has('workers') || unreadCatalogs.has('doi'))
      throw new Error('Chưa tải được danh mục công nhân và đội.')
    const groups = new Set(WORKERS.filter(isGroupWorker).map(({ idnhanvien }) => String(idnhanvien)))
    await loadDongia()
    SanluongYield.forget() // a weight or TSC may just have been corrected
    const waiting = { trucks: 0, kg: 0 }
    const missed = { kg: 0, points: [] as MissedPoint[], unweighed: [] as MissedPoint[], unlike: [] as UnlikeLoad[] }
    const lists: Parameters<typeof joinedPay>[0][number][] = []
    const { prices } = payTab
    for (const piece of pricePeriods(prices, from, to)) {
      const earned = await SanluongYield.allocateForWorker(piece.from, piece.to, teams(), groups)
      const { period, rules } = await SanluongYield.fetchPeriod(piece.from, piece.to)
      waiting.trucks += period.trucks.filter((truck) => truck.waiting).length
      waiting.kg += waitingTotal(period)
      const { kg, points, unweighed, unlike } = missedPay(period, teams(), rules)
      missed.kg += kg
      missed.points.push(...points.filter(({ ngay }) => ngay < today())) // today's trucks are on their way
      missed.unweighed.push(...unweighed)
      missed.unlike.push(...unlike.filter(({ ngay }) => ngay < today()))
      lists.push({ month: piece.month, rows: withBucketShares(earned, period.weighings, rules) })
    }
    Object.assign(payTab, { list: joinedPay(lists), listOf: { from, to }, waiting, missed })
    isOld = payTab.prices !== prices && hasMonths(payTab.listOf)
  } catch (error) {
    payTab.problem = `Lỗi tính lương: ${reasonOf(error)}`
  }
  payTab.working = false
  redraw()
  if (isOld) await calcLuong({ from, to })
}

/** The list as rights and filters leave it, the highest pay first. */
export function payRows() {
  const search = unaccented(payTab.search)
  return (payTab.list ?? [])
    .filter((one) => !isGroupWorker(one) && (!payTab.team || one.idphongban === payTab.team) && seesPay(me.sees, one))
    .map((one) => ({ ...one, ten: one.ten || workerName(one.idnhanvien), _luong: luongOf(one, payTab.prices ?? {}) }))
    .filter(({ ten, idnhanvien }) => unaccented(ten).includes(search) || unaccented(idnhanvien).includes(search))
    .sort((one, other) => other._luong - one._luong)
}

const whole = (value: number) => Math.round(value)
/** As exact as the amounts that are reckoned from it: whole kilograms of a thousand tappers add up to others. */
const exact = (value: number) => round(value, 2)

export async function exportPay() {
  if (!mayExportReports()) return
  if (!payTab.prices) return showAlert('Chưa đọc được đơn giá nên chưa có tiền lương.')
  const rows = payRows().map((one) => ({
    'Mã NV': one.idnhanvien,
    'Họ tên': one.ten,
    Đội: doiName(one.idphongban) || one.idphongban,
    'Điểm tiếp nhận': pointName(one.idbophan),
    'QK nước': exact(one.byLoai.nuoc),
    'QK chén': exact(one.byLoai.chen),
    'QK đông': exact(one.byLoai.dong),
    'QK dây': exact(one.byLoai.day),
    'Tổng QK (kg)': exact(one.qk),
    'Tráng thùng (kg)': exact(one._qkTT),
    'Lương (đồng)': one._luong,
  }))
  if (!rows.length) return showAlert('Không có CN khớp lọc.')
  const { from, to } = payTab.listOf
  await saveSheet(rows, 'Luong', `Luong_${from}_${to}.xlsx`)
}

// ---- the funds

export async function calcQuy() {
  const { fundFrom: from, fundTo: to } = payTab
  if (!from || !to) return showAlert('Chọn kỳ từ/đến')
  if (isBackwards(from, to)) return showAlert(isBackwards(from, to))
  if (payTab.fundWorking) return
  Object.assign(payTab, { fundWorking: true, fundProblem: '' })
  redraw()
  try {
    SanluongYield.forget()
    const [{ period, rules }] = await Promise.all([SanluongYield.fetchPeriod(from, to), loadDgNguon()])
    Object.assign(payTab, { fundRows: fundRows(period.weighings, rules), fundsOf: { from, to } })
  } catch (error) {
    payTab.fundProblem = `Lỗi: ${reasonOf(error)}`
  }
  payTab.fundWorking = false
  redraw()
}

const teamName = (team: string) => doiName(team) || team || '—'

/** The rows of the chosen team, as they were added up. */
const funds = () =>
  (payTab.fundRows ?? [])
    .filter(({ team }) => (!payTab.fundFilter || team === payTab.fundFilter) && seesPay(me.sees, { idphongban: team }))
    .map((row) => ({
      ...row,
      label: NGUON_LABEL[row.source] ?? row.source,
      fund: QUY_LABEL[row.source] ?? row.source,
      teamName: teamName(row.team),
      ...fundAmount(row, payTab.funds),
    }))

export const shownFunds = () =>
  funds().sort((one, other) => compareText(one.fund, other.fund) || compareText(one.teamName, other.teamName))

const quantities: [string, Loai][] = [
  ['QK nước', 'nuoc'],
  ['QK chén', 'chen'],
  ['QK đông', 'dong'],
  ['QK dây', 'day'],
]

export async function exportQuy() {
  if (!payTab.fundRows) return showAlert('Bấm 🧮 Tính quỹ trước.')
  const rows = funds().map((row) => ({
    Nguồn: row.label,
    Quỹ: row.fund,
    Đội: row.teamName,
    ...Object.fromEntries(quantities.map(([head, kind]) => [head, whole(row.byLoai[kind])])),
    'Tổng QK (kg)': whole(row.qk),
    'Thành tiền (đồng)': whole(row.amount),
  }))
  if (!rows.length) return showAlert('Không có dữ liệu quỹ.')
  const { from, to } = payTab.fundsOf
  await saveSheet(rows, 'QuyTheoNguon', `Quy_theo_nguon_${from}_${to}.xlsx`)
}

/** At each opening of the tab. */
export async function openPay() {
  if (!payTab.fundFrom) {
    lgDefaultDates()
    Object.assign(payTab, { fundFrom: payTab.from, fundTo: payTab.to })
  }
  await loadPrices()
}

publish({ calcLuong, calcQuy, exportQuy })
