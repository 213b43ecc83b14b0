// "Tiền lương" of the workforce mode: prices, the pay of a period by tapper, and the funds of other latex sources.
import { reasonOf, showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { COL } from '#records/garden'
import {
  ALL_TEAMS,
  FUND_PRICES,
  type FundPrices,
  type KindPrices,
  UNIT_PRICES,
  type UnitPrices,
} from '#records/pay-prices'
import { LOAI, type Loai } from '#records/weighings'
import { _isDaidien, doiName, toName, workerName } from '#sanluong/core/names'
import { DOIS, unread, WORKERS } from '#sanluong/page'
import { _canBaoCaoExcel, _isSlAdmin, guardEdit, mayWrite } from '#sanluong/rights'
import { NGUON_LABEL, NGUON_QUY, QUY_LABEL } from '#sanluong/workers/core/latex-sources'
import { waitingTotal } from '#sanluong/yield/core/yield-allocate'
import { SanluongYield } from '#sanluong/yield/yield'
import { monthRange, thisMonth } from '#utils/dates'
import { db, deleteField, doc, getDocFromServer, setDoc } from '#utils/db'
import { saveSheet } from '#utils/excel'
import { modules, publish } from '#utils/modules'
import { compareText, fold } from '#utils/text'
import { fundAmount, type FundRow, fundRows, luongOf, type Paid, withBucketShares } from './core/pay'

export type Mode = 'pay' | 'funds'

export const tab = {
  mode: 'pay' as Mode,
  /** Undefined until they have been read: saving would write zeros over them. */
  prices: undefined as KindPrices | undefined,
  funds: undefined as NonNullable<FundPrices['dongia']> | undefined,
  priceProblem: '',

  from: '',
  to: '',
  team: '',
  search: '',
  list: undefined as Paid[] | undefined,
  /** The period of the list, which outlives a change of the dates. */
  listOf: { from: '', to: '' },
  /** Trucks of the period that nobody is paid for yet: a reception point has no TSC. `kg`: dry. */
  waiting: { trucks: 0, kg: 0 },
  working: false,
  problem: '',

  source: NGUON_QUY[0] as string,
  fundTeam: ALL_TEAMS,
  fundFrom: '',
  fundTo: '',
  fundFilter: '',
  fundRows: undefined as FundRow[] | undefined,
  fundWorking: false,
  fundProblem: '',
}

const priceRef = (name: string) => doc(db, COL.config, name)

// ---- prices

/** The prices that were typed, and no others: somebody else may be changing those. Null: the field was emptied. */
export type TypedPrices = Partial<Record<Loai, number | null>>

const numbers = (stored: TypedPrices = {}): KindPrices =>
  Object.fromEntries(
    LOAI.flatMap((kind) => (Number.isFinite(Number(stored[kind] ?? NaN)) ? [[kind, Number(stored[kind])]] : [])),
  )

async function loadDongia() {
  const stored = (await getDocFromServer(priceRef(UNIT_PRICES))).data() as UnitPrices | undefined
  tab.prices = numbers(stored)
}
async function loadDgNguon() {
  const stored = (await getDocFromServer(priceRef(FUND_PRICES))).data() as FundPrices | undefined
  tab.funds = stored?.dongia ?? {}
}

/** Both, anew at each opening; what is known stays when they cannot be read. */
export async function loadPrices() {
  tab.priceProblem = ''
  try {
    await Promise.all([loadDongia(), loadDgNguon()])
  } catch (error) {
    tab.priceProblem = reasonOf(error)
  }
  redraw()
}

export async function saveDongia(typed: TypedPrices) {
  if (!guardEdit() || !tab.prices) return false
  const change = Object.fromEntries(Object.entries(typed).map(([kind, price]) => [kind, price ?? 0]))
  try {
    const stamps = { updatedAt: new Date().toISOString(), updatedBy: modules.currentUser?.id ?? '' }
    await setDoc(priceRef(UNIT_PRICES), { ...change, ...stamps }, { merge: true })
    tab.prices = { ...tab.prices, ...change }
    showToast('✅ Đã lưu đơn giá')
  } catch (error) {
    await showAlert(`Lỗi lưu đơn giá: ${reasonOf(error)}`)
    return false
  }
  return true
}

export const shownFundPrices = (): KindPrices => tab.funds?.[tab.source]?.[tab.fundTeam] ?? {}

/** An empty field of a team leaves its kind to the price for all teams. */
export async function saveDgNguon(typed: TypedPrices) {
  if (!_isSlAdmin() || !mayWrite()) {
    await showAlert('Chỉ admin được sửa đơn giá.')
    return false
  }
  const { source, fundTeam: team } = tab
  if (!tab.funds) return false
  const all = Object.entries(typed)
  try {
    if (all.length) {
      const entry = Object.fromEntries(all.map(([kind, price]) => [kind, price ?? deleteField()]))
      const change = { dongia: { [source]: { [team]: entry } }, updatedAt: new Date().toISOString() }
      await setDoc(priceRef(FUND_PRICES), change, { merge: true })
      const prices = numbers({ ...tab.funds[source]?.[team], ...typed })
      tab.funds = { ...tab.funds, [source]: { ...tab.funds[source], [team]: prices } }
    }
    const whose = team === ALL_TEAMS ? 'Chung' : doiName(team) || team
    showToast(`✅ Đã lưu đơn giá ${NGUON_LABEL[source] ?? source} · ${whose}.`)
  } catch (error) {
    await showAlert(`Lỗi lưu: ${reasonOf(error)}`)
    return false
  }
  return true
}

// ---- the pay list

function lgDefaultDates() {
  if (!tab.from || !tab.to) Object.assign(tab, monthRange(thisMonth()))
}

const teams = () => DOIS.map(({ idphongban, ten_doi }) => ({ idphongban, ten_doi }))

export async function calcLuong() {
  if (tab.working) return
  lgDefaultDates()
  const { from, to } = tab
  Object.assign(tab, { working: true, problem: '' })
  redraw()
  try {
    // By an empty catalog nobody would be a representative account, and no truck would belong to a team.
    if (unread.has('workers') || unread.has('doi')) throw new Error('Chưa tải được danh mục công nhân và đội.')
    const groups = new Set(WORKERS.filter(_isDaidien).map(({ idnhanvien }) => String(idnhanvien)))
    const earned = await SanluongYield.allocateForWorker(from, to, teams(), groups)
    const [{ period, rules }] = await Promise.all([SanluongYield.fetchPeriod(from, to), loadDongia()])
    const waiting = { trucks: period.trucks.filter((truck) => truck.waiting).length, kg: waitingTotal(period) }
    Object.assign(tab, { list: withBucketShares(earned, period.weighings, rules), listOf: { from, to }, waiting })
  } catch (error) {
    tab.problem = `Lỗi tính lương: ${reasonOf(error)}`
  }
  tab.working = false
  redraw()
}

/** The list as the filters leave it, the highest pay first. */
export function payRows() {
  const search = fold(tab.search)
  return (tab.list ?? [])
    .filter((one) => !_isDaidien(one) && (!tab.team || one.idphongban === tab.team))
    .map((one) => ({ ...one, ten: one.ten || workerName(one.idnhanvien), _luong: luongOf(one, tab.prices ?? {}) }))
    .filter(({ ten, idnhanvien }) => fold(ten).includes(search) || fold(idnhanvien).includes(search))
    .sort((one, other) => other._luong - one._luong)
}

const whole = (value: number) => Math.round(value)

export async function exportLuong() {
  if (!_canBaoCaoExcel()) return
  if (!tab.prices) return showAlert('Chưa đọc được đơn giá nên chưa có tiền lương.')
  const rows = payRows().map((one) => ({
    'Mã NV': one.idnhanvien,
    'Họ tên': one.ten,
    Đội: doiName(one.idphongban) || one.idphongban,
    'Điểm tiếp nhận': toName(one.idbophan) || one.idbophan,
    'QK nước': whole(one.byLoai.nuoc),
    'QK chén': whole(one.byLoai.chen),
    'QK đông': whole(one.byLoai.dong),
    'QK dây': whole(one.byLoai.day),
    'Tổng QK (kg)': whole(one.qk),
    'Tráng thùng (kg)': whole(one._qkTT),
    'Lương (đồng)': one._luong,
  }))
  if (!rows.length) return showAlert('Không có CN khớp lọc.')
  const { from, to } = tab.listOf
  await saveSheet(rows, 'Luong', `Luong_${from}_${to}.xlsx`)
}

// ---- the funds

export async function calcQuy() {
  const { fundFrom: from, fundTo: to } = tab
  if (!from || !to) return showAlert('Chọn kỳ từ/đến')
  if (tab.fundWorking) return
  Object.assign(tab, { fundWorking: true, fundProblem: '' })
  redraw()
  try {
    const [{ period, rules }] = await Promise.all([SanluongYield.fetchPeriod(from, to), loadDgNguon()])
    tab.fundRows = fundRows(period.weighings, rules)
  } catch (error) {
    tab.fundProblem = `Lỗi: ${reasonOf(error)}`
  }
  tab.fundWorking = false
  redraw()
}

const teamName = (team: string) => doiName(team) || team || '—'

/** The rows of the chosen team, as they were added up. */
const funds = () =>
  (tab.fundRows ?? [])
    .filter(({ team }) => !tab.fundFilter || team === tab.fundFilter)
    .map((row) => ({
      ...row,
      label: NGUON_LABEL[row.source] ?? row.source,
      fund: QUY_LABEL[row.source] ?? row.source,
      teamName: teamName(row.team),
      amount: fundAmount(row, tab.funds),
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
  if (!tab.fundRows) return showAlert('Bấm 🧮 Tính quỹ trước.')
  const rows = funds().map((row) => ({
    Nguồn: row.label,
    Quỹ: row.fund,
    Đội: row.teamName,
    ...Object.fromEntries(quantities.map(([head, kind]) => [head, whole(row.byLoai[kind])])),
    'Tổng QK (kg)': whole(row.qk),
    'Thành tiền (đồng)': whole(row.amount),
  }))
  if (!rows.length) return showAlert('Không có dữ liệu quỹ.')
  await saveSheet(rows, 'QuyTheoNguon', 'Quy_theo_nguon.xlsx')
}

/** At each opening of the tab. */
export async function openPay() {
  if (!tab.fundFrom) {
    lgDefaultDates()
    Object.assign(tab, { fundFrom: tab.from, fundTo: tab.to })
  }
  await loadPrices()
}

publish({ calcLuong, calcQuy, exportQuy })
