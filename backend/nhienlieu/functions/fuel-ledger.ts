// Every movement of a fuel wallet: balance, the month's totals and the ledger's entry in one commit. Nothing here waits:
// what a caller reads before `postMovements` still holds when it writes.
import type { Admin, Operation } from '#backend/documents/admin'
import { DEPARTMENTS, type Department, nameOfDepartment } from '#records/departments'
import {
  type EntryKind,
  FUEL_CATALOGS,
  FUEL_LEDGER,
  FUEL_PENDING,
  FUEL_WALLETS,
  type FuelWallet,
  hanMucVi,
  type LedgerEntry,
  type MonthTotals,
  type PendingFill,
  BALANCE_TOLERANCE,
  type WalletSettings,
} from '#records/fuel'
import { type Personnel, PERSONNEL, nameOfPerson, employeeNumber } from '#records/personnel'
import { newestFirst } from '#nhienlieu/core/wallets'
import { instantOf, monthOf } from '#utils/dates'
import { round } from '#utils/numbers'

/** Of a nozzle that was not mapped. Once its fills have their fuel, no empty column of wallets reminds of it. */
const UNCLEAR = '0'

/** Balances are kept to the millilitre, so that their sum is that of the entries. */
export const roundLitres = (value: number) => round(value, 3)

const totalOf: Record<EntryKind, keyof MonthTotals> = {
  cap: 'cap',
  huyCap: 'cap',
  dieuChinh: 'dc',
  do: 'do',
  hoan: 'do',
}

/** An entry before it is charged; `id`: what may be charged once has an id made of its cause. */
export type Movement = Omit<LedgerEntry, 'uid' | 'hoTen' | 'maNV' | 'soDuSau' | 'vuotHanMuc' | 'thang' | 'theKhoa'> & {
  id: string
}

export const walletOf = (documents: Admin, uid: string) => documents.get<FuelWallet>(`${FUEL_WALLETS}/${uid}`)
export const walletSettings = (documents: Admin) => documents.get<WalletSettings>(`${FUEL_CATALOGS}/vi`) ?? {}

/** Name, number and department of the person, as the wallet shows its holder. */
export function holderOf(documents: Admin, uid: string) {
  const person = documents.get<Personnel>(`${PERSONNEL}/${uid}`)
  const { department = '', assignments } = person ?? {}
  const unit = department ? documents.get<Department>(`${DEPARTMENTS}/${department}`) : null
  return (
    person && {
      person,
      hoTen: nameOfPerson(person) || uid,
      maNV: employeeNumber(person),
      phongTen: nameOfDepartment(unit) || assignments?.[0]?.departmentName || '',
    }
  )
}

export function isBeyond(wallet: FuelWallet, settings: WalletSettings) {
  const limit = hanMucVi(wallet, settings)
  return Object.values(wallet.soDu ?? {}).some((balance) => balance < -limit - BALANCE_TOLERANCE)
}

type Entry = LedgerEntry & { id: string }

/**
 * The balance after each entry goes by the time of the movements, not by when they were charged: the new ones get
 * theirs, and stored ones that come after them follow.
 */
function stamp(documents: Admin, uid: string, fresh: Entry[], balances: Record<string, number>, limit: number) {
  const since = fresh.map(({ ngay }) => ngay).sort()[0]
  if (!since) return []
  const where: [string, '==' | '>=', string][] = [
    ['uid', '==', uid],
    ['ngay', '>=', since],
  ]
  const stored = documents.list<LedgerEntry>(FUEL_LEDGER, { where }).map(({ id, data }) => ({ ...data, id }))
  const after = { ...balances }
  const moved: Operation[] = []
  for (const entry of newestFirst([...stored, ...fresh])) {
    const soDuSau = after[entry.loaiId] ?? 0
    after[entry.loaiId] = roundLitres(soDuSau - entry.lit)
    const vuotHanMuc = soDuSau < -limit - BALANCE_TOLERANCE
    if (fresh.includes(entry)) Object.assign(entry, { soDuSau, vuotHanMuc })
    else if (soDuSau !== entry.soDuSau)
      moved.push({ update: `${FUEL_LEDGER}/${entry.id}`, data: { soDuSau, vuotHanMuc } })
  }
  return moved
}

/** Writes the wallet with these movements, and `also` with them. */
export function postMovements(
  documents: Admin,
  uid: string,
  wallet: FuelWallet,
  movements: Movement[],
  also: Operation[] = [],
) {
  const settings = walletSettings(documents)
  const balances = { ...wallet.soDu }
  const ky = structuredClone(wallet.ky ?? {})
  const fresh = movements.map((movement): Entry => {
    const { loaiId, kieu } = movement
    const lit = roundLitres(movement.lit)
    const thang = monthOf(movement.ngay)
    balances[loaiId] = roundLitres((balances[loaiId] ?? 0) + lit)
    const totals = ((ky[thang] ??= {})[loaiId] ??= {})
    totals[totalOf[kieu]] = roundLitres((totals[totalOf[kieu]] ?? 0) + lit)
    const { hoTen = '', maNV = '', khoa } = wallet
    const locked = kieu === 'do' && khoa && { theKhoa: true }
    return { ...movement, uid, hoTen, maNV, lit, thang, soDuSau: 0, vuotHanMuc: false, ...locked }
  })
  if (!balances[UNCLEAR]) delete balances[UNCLEAR]
  const moved = stamp(documents, uid, fresh, balances, hanMucVi(wallet, settings))
  const entries = fresh.map(({ id, ...data }): Operation => ({ set: `${FUEL_LEDGER}/${id}`, data, version: null }))
  const changed: FuelWallet = { ...wallet, soDu: balances, ky }
  changed.vuotHanMuc = isBeyond(changed, settings)
  documents.commit([{ set: `${FUEL_WALLETS}/${uid}`, data: changed }, ...entries, ...moved, ...also])
  return changed
}

const MAX_HISTORY = 100

export const withHistory = (wallet: FuelWallet, boi: string, noiDung: string): FuelWallet => ({
  ...wallet,
  lichSu: [...(wallet.lichSu ?? []), { luc: new Date(), boi, noiDung }].slice(-MAX_HISTORY),
})

/** The charge of a fill. A fill that was returned and comes again gets a further entry. */
export function chargeOf(documents: Admin, fillId: string, fill: PendingFill): Movement {
  let id = `do-${fillId}`
  let time = 1
  while (documents.get(`${FUEL_LEDGER}/${id}`)) id = `do-${fillId}-${++time}`
  const { the, ngay, g, cot, loai, loaiTen, lit } = fill
  const filled = instantOf(`${ngay} ${g}`) ?? new Date()
  const luc = new Date(filled.getTime() + 2 * (time - 1)) // behind the return of the charge before it
  return { id, kieu: 'do', loaiId: loai, loaiTen, lit: -lit, ngay, luc, cot, the, luot: fillId }
}

/** The return of a charged fill, which stands right behind its charge. */
export function returnOf(id: string, { loaiId, loaiTen, lit, ngay, cot, the, luot, luc }: LedgerEntry): Movement {
  const after = new Date((instantOf(luc)?.getTime() ?? Date.now()) + 1)
  return { id: `hoan-${id}`, kieu: 'hoan', loaiId, loaiTen, lit: -lit, ngay, cot, the, luot, refId: id, luc: after }
}

/** Charges what waits for these cards to the wallet that now holds them; gives their number. */
export function chargePending(documents: Admin, uid: string, wallet: FuelWallet, cards: readonly string[]) {
  const waiting = cards
    .flatMap((card) => documents.list<PendingFill>(FUEL_PENDING, { where: [['the', '==', card]] }))
    .sort(({ data: a }, { data: b }) => (a.ngay + a.g < b.ngay + b.g ? -1 : 1))
  postMovements(
    documents,
    uid,
    wallet,
    waiting.map(({ id, data }) => chargeOf(documents, id, data)),
    waiting.map(({ path }) => ({ delete: path })),
  )
  return waiting.length
}
