// What the balances of the storage compartments are reckoned from: the factory's finished lots and line records, and how much a
// compartment may lose.
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import { HIGHEST_LOSS } from '#records/shift-schedules'
import { highestLoss } from '#sanxuat/loss'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { readNumber, showNumber } from '#utils/numbers'
import { QCache } from '#sanxuat/qcache'
import { type CompartmentBalance, compartmentBalances } from './core/coagulum-balance'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'

export interface BalanceData {
  at: number
  fac: string
  lots: FinishedLot[]
  recs: Awaited<ReturnType<typeof LineRecordProcessor.loadRecords>>
  /** `haoHutMax`: percent. */
  cfg: { haoHutMax: number }
}

/** So long one read serves all cells that are drawn, in ms. */
const MAX_AGE_MS = 10_000
const KEY = 'nganBal:'

async function lotsOf(factory: string) {
  const { docs } = answered(await getDocs(query(collection(db, FINISHED_LOTS), where('factory', '==', factory))))
  return docs.map((one) => ({ ...one.data(), id: one.id }) as FinishedLot).filter(({ deletedAt }) => !deletedAt)
}

const limits = () =>
  highestLoss().catch((error: Error) => {
    console.warn('[compartments]', error.message)
    return HIGHEST_LOSS
  })

let latest: BalanceData | undefined

/** Fails when lots or records cannot be read: a compartment would look as if nothing had been packed from it. */
export const loadCompartmentBalances = (): Promise<BalanceData> => {
  const fac = modules.currentFactory ?? ''
  return QCache.get(KEY + fac, MAX_AGE_MS, async () => {
    const [lots, recs, haoHutMax] = await Promise.all([lotsOf(fac), LineRecordProcessor.loadRecords(fac), limits()])
    return (latest = { at: Date.now(), fac, lots, recs, cfg: { haoHutMax } })
  })
}

/** After a change that moves weight into or out of a compartment. */
export const forgetCompartmentBalances = () => QCache.drop(KEY, true)
onChanged('compartments', forgetCompartmentBalances)

/** By compartment, from what was read last; empty before. */
export function balanceByCompartment(): Record<string, CompartmentBalance> {
  if (!latest || latest.fac !== modules.currentFactory) return {}
  const dryIn = (id: string) => readNumber(modules.EudrBlending?.getById(id)?.inputDryKg) ?? undefined
  return compartmentBalances(latest.lots, latest.recs as LineRecord[], dryIn)
}

const kg = (value: number) => `${showNumber(value, 0)} kg`

/** Writes the balances into the cards of the compartments. */
export async function onEudrBinsRendered() {
  if (!document.querySelector('[data-bin-balance]')) return
  const { cfg } = await loadCompartmentBalances()
  const balances = balanceByCompartment()
  for (const place of document.querySelectorAll<HTMLElement>('[data-bin-balance]')) {
    const of = balances[place.dataset.binBalance!]
    const left = of && (of.hh === null ? `còn ~${kg(of.D)} khô` : `hao hụt ${showNumber(of.hh, 1)}%`)
    const beyond = !!of && (of.hh ?? 0) > cfg.haoHutMax && ` ⚠ vượt định mức ${showNumber(cfg.haoHutMax)}%`
    const wrong = (of && of.D < 0 ? ' ⚠ vượt quy khô' : beyond) || ''
    place.textContent = of ? `⚖️ Đã ra lô ${kg(of.B)} · đang chế biến ${kg(of.C)} · ${left}${wrong}` : ''
    place.classList.toggle('text-danger', !!wrong)
  }
}

/** What closing a compartment now would lose, where that is more than may be lost; else ''. */
export async function lossOnClosing(compartment: string) {
  const { cfg } = await loadCompartmentBalances()
  const { A = 0, D = 0 } = balanceByCompartment()[compartment] ?? {}
  const share = A > 0 ? (D / A) * 100 : 0
  if (share <= cfg.haoHutMax) return ''
  return `⚠ Ngăn còn ~${kg(D)} khô chưa rút (${showNumber(share, 1)}%), vượt định mức hao hụt ${showNumber(cfg.haoHutMax)}%.`
}

publish({
  _loadNganBalanceData: loadCompartmentBalances,
  _invalidateNganBal: forgetCompartmentBalances,
  _computeNganBalMap: balanceByCompartment,
  onEudrBinsRendered,
})
// The cards may have been drawn before this file was there.
if (globalThis.document) onEudrBinsRendered().catch((error: Error) => console.warn('[compartments]', error.message))
declare module '#utils/modules' {
  interface Modules {
    onEudrBinsRendered: typeof onEudrBinsRendered
  }
}
