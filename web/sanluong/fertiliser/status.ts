// How far each lot's programme is: as a theme of the garden map, and the lot's history over all years.
import { SanluongMap } from '#sanluong/map/lot-map'
import type { Applied } from './calculations'
import { chinhThuc, dtBon, hangMuc, isFertilised, thucHien } from './calculations'
import { TEN } from './constants'
import { loadWholeYear, SanluongBonPhan, programme } from './programme'
import {
  type DiaryRow,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_PLANS,
  type LotPlan,
  type YearConfig,
} from '#records/fertiliser'
import { answered, collection, db, doc, getDoc, getDocs, query, where } from '#utils/db'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { currentLotKey, keysOfLot } from '#sanluong/lots/lot-codes'
import { showDay } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { showNumber } from '#utils/numbers'

export type LotStatus = 'khong' | 'ngoai' | 'chua' | 'vuot' | 'dang' | 'xong'

/** For the company to confirm: the map's legend follows this order. */
export const MAP_SET: Record<LotStatus, { label: string; color: string }> = {
  xong: { label: 'Đã bón xong', color: '#15803d' },
  dang: { label: 'Đang bón', color: '#eab308' },
  chua: { label: 'Chưa bón', color: '#f97316' },
  vuot: { label: 'Bón vượt kế hoạch', color: '#b91c1c' },
  ngoai: { label: 'Bón ngoài kế hoạch', color: '#7c3aed' },
  khong: { label: 'Không bón năm nay', color: '#cbd5e1' },
}

/** Kilograms: a bag, less what rounding may hide. */
const ONE_BAG = 49.99

export function trangThaiLo(
  config: YearConfig | null | undefined,
  plan: LotPlan | undefined,
  applied: Applied | undefined,
): LotStatus {
  const area = plan ? dtBon(plan) : 0
  if (!plan || !area) return applied ? 'ngoai' : 'khong'
  if (!applied) return 'chua'
  const official = chinhThuc(config, plan)
  if (applied.ofYear.some((kg, kind) => kg > official.ofYear[kind]! + ONE_BAG)) return 'vuot'
  return hangMuc(official).every((item) => applied.ha[item] >= area - 0.005) ? 'xong' : 'dang'
}

const kilos = (kg: readonly number[]) =>
  TEN.flatMap((name, kind) => (kg[kind] ? [`${name} ${showNumber(kg[kind], 0)}`] : [])).join(' · ')

/** The year's statuses on the garden map, with a block below each lot's popup. */
export async function banDo() {
  if (!(await loadWholeYear())) return
  // A former year's records keep the code that their lot had.
  const plans = new Map(programme.plans.map((plan) => [currentLotKey(plan.loKey), plan]))
  const applied = thucHien(programme.diary.map((row) => ({ ...row, loKey: currentLotKey(row.loKey) })))
  const keyOf = ({ loCode, code }: { loCode?: string; code?: string }) => lotKeyOf(loCode || code)
  SanluongMap.setTheme(
    `🧪 Bón phân ${programme.nam}`,
    (plot) => trangThaiLo(programme.cfg, plans.get(keyOf(plot)), applied[keyOf(plot)]),
    MAP_SET,
  )
  SanluongMap.setPopupExtra((plot) => {
    const [plan, done] = [plans.get(keyOf(plot)), applied[keyOf(plot)]]
    if (!plan && !done) return ''
    const lines = [`<b>🧪 Bón phân ${programme.nam}:</b> ${MAP_SET[trangThaiLo(programme.cfg, plan, done)].label}`]
    if (plan) {
      lines.push(
        `${escapeHtml(isFertilised(plan) ? plan.cocau : 'không bón')} · DT bón ${showNumber(dtBon(plan), 2)} ha`,
      )
      lines.push(`KH: ${kilos(chinhThuc(programme.cfg, plan).ofYear)} kg`)
    }
    if (done) lines.push(`Đã bón: ${kilos(done.ofYear)} kg (lần cuối ${showDay(done.cuoi)})`)
    return lines.join('<br>')
  })
}

// ---- one lot over the years

export interface LotHistory {
  kh: LotPlan[]
  nk: DiaryRow[]
  cfgs: Record<number, YearConfig | null>
  nams: number[]
}

/** Fails when the lot's records cannot be read: none is not the same. */
export async function lichSuLo(code: string): Promise<LotHistory> {
  const key = lotKeyOf(code)
  const read = async <Row>(name: string) => {
    const { docs } = answered(await getDocs(query(collection(db, name), where('loKey', 'in', keysOfLot(key)))))
    return docs.map((one) => ({ ...one.data(), id: one.id }) as Row)
  }
  const [kh, nk] = await Promise.all([read<LotPlan>(FERTILISER_PLANS), read<DiaryRow>(FERTILISER_DIARY)])
  const nams = [...new Set([...kh, ...nk].map(({ nam }) => Number(nam)))].sort((a, b) => b - a)
  const configs = await Promise.all(
    nams.map(async (year) => {
      const found = await getDoc(doc(db, FERTILISER_CONFIG, String(year)))
      return [year, found.exists() ? (found.data() as YearConfig) : null] as const
    }),
  )
  return { kh, nk, cfgs: Object.fromEntries(configs), nams }
}

Object.assign(SanluongBonPhan, { banDo, lichSuLo })
Object.assign(SanluongBonPhan._calc, { trangThaiLo })
