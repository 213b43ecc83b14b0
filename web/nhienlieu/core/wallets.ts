// What the wallets say together: totals, states, a month's statement, and whether they agree with the pumps.
import {
  type EntryKind,
  type FuelDay,
  type FuelWallet,
  hanMucVi,
  type LedgerEntry,
  type MonthTotals,
  NO_CARD,
  type PendingFill,
  BALANCE_TOLERANCE,
  type WalletSettings,
} from '#records/fuel'
import { addDays, instantOf } from '#utils/dates'
import { round, sum } from '#utils/numbers'
import { toldApart } from '#utils/lists/namesakes'

export const TEN_KIEU: Record<EntryKind, string> = {
  cap: 'Cấp nhiên liệu',
  dieuChinh: 'Điều chỉnh',
  huyCap: 'Huỷ phiếu cấp',
  do: 'Đổ nhiên liệu',
  hoan: 'Hoàn lượt đổ',
}

const exact = (litres: number) => round(litres, 3)
const balances = ({ soDu = {} }: Pick<FuelWallet, 'soDu'>) => Object.values(soDu)
export const isOverdrawn = (wallet: Pick<FuelWallet, 'soDu'>) => balances(wallet).some((one) => one < 0)

export function tongHopVi(wallets: readonly FuelWallet[]) {
  const below = wallets.filter(isOverdrawn)
  return {
    tong: exact(sum(wallets.flatMap(balances))),
    /** Litres drawn ahead, below zero. */
    ung: exact(sum(below.flatMap(balances).filter((one) => one < 0))),
    nUng: below.length,
    nVuot: wallets.filter(({ vuotHanMuc }) => vuotHanMuc).length,
    coThe: wallets.filter(({ the = [] }) => the.length).length,
  }
}

/** The fuel types in any wallet, by their ids. */
export const loaiTrongVi = (wallets: readonly FuelWallet[]) =>
  [...new Set(wallets.flatMap(({ soDu = {} }) => Object.keys(soDu)))].sort((a, b) => Number(a) - Number(b))

export const totalOfType = (wallets: readonly FuelWallet[], typeId: string) =>
  exact(sum(wallets.map(({ soDu = {} }) => soDu[typeId])))

/** Is this balance below what may be drawn ahead? */
export const isBeyondLimit = (balance: number, wallet: FuelWallet | null | undefined, settings: WalletSettings) =>
  balance < -hanMucVi(wallet, settings) - BALANCE_TOLERANCE

export function walletState(wallet: FuelWallet) {
  if (wallet.khoa) return { text: 'Khoá', look: 'k-st bad' }
  if (wallet.vuotHanMuc) return { text: 'Vượt hạn mức', look: 'k-st bad' }
  return isOverdrawn(wallet) ? { text: 'Ứng trước', look: 'k-st warn' } : { text: 'Bình thường', look: 'k-st ok' }
}

const moved = ({ cap = 0, do: drawn = 0, dc = 0 }: MonthTotals = {}) => cap + drawn + dc

/** Each fuel type's month, computed back from today's balance. */
export function monthStatement({ soDu = {}, ky = {} }: FuelWallet, monthKey: string) {
  const later = Object.keys(ky).filter((month) => month > monthKey)
  const types = new Set([...Object.keys(soDu), ...Object.keys(ky[monthKey] ?? {})])
  return [...types]
    .sort((a, b) => Number(a) - Number(b))
    .map((typeId) => {
      const month = ky[monthKey]?.[typeId]
      const cuoi = exact((soDu[typeId] ?? 0) - sum(later.map((one) => moved(ky[one]![typeId]))))
      const { cap = 0, do: drawn = 0, dc = 0 } = month ?? {}
      return { loaiId: typeId, dau: exact(cuoi - moved(month)), cap, do: drawn, dc, cuoi }
    })
    .filter(({ dau, cap, do: drawn, dc, cuoi }) => [dau, cap, drawn, dc, cuoi].some(Boolean))
}

// ---- ledger

/** By the time of the movements; the same order wherever balances run along it. */
export const newestFirst = <Entry extends LedgerEntry & { id: string }>(entries: Entry[]) => {
  const times = new Map(entries.map((one) => [one, instantOf(one.luc)?.getTime() ?? 0]))
  return entries.sort((a, b) => times.get(b)! - times.get(a)! || (a.id < b.id ? 1 : -1))
}

export function ledgerTotals(entries: readonly LedgerEntry[]) {
  const of = (...kinds: EntryKind[]) => entries.filter(({ kieu }) => kinds.includes(kieu))
  const litres = (...kinds: EntryKind[]) => exact(sum(of(...kinds).map(({ lit }) => lit)))
  return {
    cap: litres('cap', 'huyCap'),
    tru: -litres('do', 'hoan') || 0,
    dieuChinh: litres('dieuChinh'),
    soCap: of('cap').length,
    soDo: of('do').length,
  }
}

interface Checked {
  tu: string
  den: string
  /** From this day on fills are charged. */
  batDau?: string | null
  /** Null: the station's days of this period are not known. */
  days: readonly FuelDay[] | null
  entries: readonly LedgerEntry[]
  pending: readonly PendingFill[]
}

/** Fills at the pumps against what was charged and what waits; `lech` null where that cannot be said. */
export function doiChieu({ tu, den, batDau, days, entries, pending }: Checked) {
  const from = batDau && batDau > tu ? batDau : tu
  const cho = exact(sum(pending.filter(({ ngay }) => ngay >= from && ngay <= den).map(({ lit }) => lit)))
  if (!batDau || !days) return { from, cho, tram: 0, lech: null, khop: false }
  const tram = exact(sum(days.filter(({ date }) => date >= from && date <= den).map(({ tongLit }) => tongLit)))
  // Where the start was moved to a later day, what was charged before it has no fills to stand against.
  const { tru } = ledgerTotals(entries.filter(({ ngay }) => ngay >= from))
  const lech = exact(tram - tru - cho)
  return { from, cho, tram, lech, khop: Math.abs(lech) <= 0.05 }
}

// ---- fills that wait

export function groupPending(fills: readonly PendingFill[], typeName: (id: string) => string) {
  const cards = new Map<
    string,
    { the: string; lit: number; luot: number; tu: string; den: string; loai: Set<string> }
  >()
  for (const { the, lit, ngay, g, loai, loaiTen } of fills) {
    const code = the || NO_CARD
    const at = `${ngay} ${g}`
    const row = cards.get(code) ?? { the: code, lit: 0, luot: 0, tu: at, den: at, loai: new Set<string>() }
    row.lit = exact(row.lit + lit)
    row.luot++
    if (at < row.tu) row.tu = at
    if (at > row.den) row.den = at
    row.loai.add(loaiTen || typeName(loai))
    cards.set(code, row)
  }
  return [...cards.values()].sort((a, b) => b.lit - a.lit)
}

// ---- settings

/** The synchronisation reads three days again: an earlier start would miss fills. */
export const firstStart = (stored: string | null | undefined, today: string) => {
  const earliest = addDays(today, -2)
  return stored && stored < earliest ? stored : earliest
}

/** The same wallets, with the number beside the names that two holders have: litres must not go to the other one. */
export function toldHolders<Wallet extends FuelWallet>(wallets: readonly Wallet[]): Wallet[] {
  const called = toldApart(wallets, ({ hoTen = '', maNV }) => ({ name: hoTen, code: maNV }))
  return wallets.map((wallet) => ({ ...wallet, hoTen: called(wallet) }))
}
