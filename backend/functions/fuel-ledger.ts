// Every movement of a fuel wallet: balance, the month's totals and the ledger's entry in one commit. Nothing here waits:
// what a caller reads before `post` still holds when it writes.
import type { Admin, Operation } from '#backend/documents/admin'
import { DEPARTMENTS, type Department } from '#records/departments'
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
  TINY,
  type WalletSettings,
} from '#records/fuel'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { instantOf, monthOf } from '#utils/dates'
import { round } from '#utils/numbers'

/** Balances are kept to the millilitre, so that their sum is that of the entries. */
export const litres = (value: number) => round(value, 3)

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
      hoTen: person.hoTen || person.name || person.username || uid,
      maNV: person.employeeCode || person.code || '',
      phongTen: unit?.name || unit?.tenDonVi || assignments?.[0]?.departmentName || '',
    }
  )
}

export function isBeyond(wallet: FuelWallet, settings: WalletSettings) {
  const limit = hanMucVi(wallet, settings)
  return Object.values(wallet.soDu ?? {}).some((balance) => balance < -limit - TINY)
}

/** Writes the wallet with these movements, in their order, and `also` with them. */
export function post(documents: Admin, uid: string, wallet: FuelWallet, movements: Movement[], also: Operation[] = []) {
  const settings = walletSettings(documents)
  const limit = hanMucVi(wallet, settings)
  const soDu = { ...wallet.soDu }
  const ky = structuredClone(wallet.ky ?? {})
  const entries = movements.map(({ id, ...movement }): Operation => {
    const { loaiId, kieu } = movement
    const lit = litres(movement.lit)
    const thang = monthOf(movement.ngay)
    const balance = (soDu[loaiId] = litres((soDu[loaiId] ?? 0) + lit))
    const totals = ((ky[thang] ??= {})[loaiId] ??= {})
    totals[totalOf[kieu]] = litres((totals[totalOf[kieu]] ?? 0) + lit)
    const entry: LedgerEntry = {
      ...movement,
      uid,
      hoTen: wallet.hoTen ?? '',
      maNV: wallet.maNV ?? '',
      lit,
      thang,
      soDuSau: balance,
      vuotHanMuc: balance < -limit - TINY,
      ...(kieu === 'do' && wallet.khoa && { theKhoa: true }),
    }
    return { set: `${FUEL_LEDGER}/${id}`, data: entry, version: null }
  })
  const changed: FuelWallet = { ...wallet, soDu, ky }
  changed.vuotHanMuc = isBeyond(changed, settings)
  documents.commit([{ set: `${FUEL_WALLETS}/${uid}`, data: changed }, ...entries, ...also])
  return changed
}

const HISTORY = 100

export const withHistory = (wallet: FuelWallet, boi: string, noiDung: string): FuelWallet => ({
  ...wallet,
  lichSu: [...(wallet.lichSu ?? []), { luc: new Date(), boi, noiDung }].slice(-HISTORY),
})

/** The charge of a fill. A fill that was returned and comes again gets a further entry. */
export function chargeOf(documents: Admin, luot: string, fill: PendingFill): Movement {
  let id = `do-${luot}`
  for (let time = 2; documents.get(`${FUEL_LEDGER}/${id}`); time++) id = `do-${luot}-${time}`
  const { the, ngay, g, cot, loai, loaiTen, lit } = fill
  const luc = instantOf(`${ngay} ${g}`) ?? new Date()
  return { id, kieu: 'do', loaiId: loai, loaiTen, lit: -lit, ngay, luc, cot, the, luot }
}

/** Charges what waits for these cards to the wallet that now holds them; gives their number. */
export function chargePending(documents: Admin, uid: string, wallet: FuelWallet, cards: readonly string[]) {
  const waiting = cards
    .flatMap((card) => documents.list<PendingFill>(FUEL_PENDING, { where: [['the', '==', card]] }))
    .sort(({ data: a }, { data: b }) => (a.ngay + a.g < b.ngay + b.g ? -1 : 1))
  post(
    documents,
    uid,
    wallet,
    waiting.map(({ id, data }) => chargeOf(documents, id, data)),
    waiting.map(({ path }) => ({ delete: path })),
  )
  return waiting.length
}
