// The year's configuration as the screen edits it: a working copy, its checks, and how it is put together with what others
// have stored meanwhile.
import type { DoseRow, FertiliserAmounts, GardenGroup, HistoryChange, YearConfig } from '#records/fertiliser'
import { merge } from '#utils/together/merge'
import { round } from '#utils/numbers'
import { amountsByKind, historyText, tyLeDuyet } from './calculations'
import { HE_SO_MD, PP_MD, QTKT_MD } from './constants'

export const emptyConfig = (nam: number): YearConfig => ({
  nam,
  dinhLuong: [],
  phanBo: {},
  phanBoMua: {},
  duyet: {},
  duToanHa: {},
  dieuChuyenDT: [],
  phuongAn: [],
  tronKH: {},
  ghiChuKH: {},
})

// ---- texts of the screen

const lines = (text: string) => text.split('\n').map((line) => line.trim())
export const filledLines = (text: string) => lines(text).filter(Boolean)
/** The places of empty lines matter to the signature block. */
export const linesWithGaps = (text: string) => (text ? lines(text) : [])
export const readMethods = (text: string) => {
  const found = text
    .split(';')
    .map((one) => one.trim())
    .filter(Boolean)
  return found.length ? found : [...PP_MD]
}

export const estimateText = (estimates: Record<string, number> | undefined) =>
  Object.entries(estimates ?? {})
    .map(([year, amount]) => `${year} = ${String(amount).replace('.', ',')}`)
    .join('\n')

/** Throws with the last line that is none. */
export function readEstimates(text: string): Record<string, number> {
  const found: Record<string, number> = {}
  let wrong = ''
  for (const line of filledLines(text)) {
    const [, year, amount] = /^(\S+?)\s*[=:]\s*([\d.,]+)$/.exec(line) ?? []
    const value = Number((amount ?? '').replaceAll('.', '').replace(',', '.'))
    if (year && amount && Number.isFinite(value)) found[year] = value
    else wrong = line
  }
  if (wrong) throw new Error(`Dòng dự toán sai dạng: "${wrong}" (đúng: 2024 = 3369752)`)
  return found
}

// ---- checks

/** What is stored of the working copy. `teams`: the rows of the table, in its order. Throws what people read. */
export function checkedConfig(copy: YearConfig, teams: readonly string[]): YearConfig {
  const doses = copy.dinhLuong.filter(({ cocau, namTrong }) => cocau || namTrong)
  if (doses.some(({ vc, cocau, namTrong }) => (vc === 'KD' ? !cocau : !namTrong)))
    throw new Error('Dòng KD cần cơ cấu; dòng KTCB/TM-TC cần năm trồng.')
  const wrong = [...teams].reverse().find((team) => !inPercent(copy, team))
  if (wrong) throw new Error(`Tỷ lệ % DT được bón phải từ 0 đến 100 (đội ${wrong})`)
  return {
    ...copy,
    dinhLuong: doses.map((row): DoseRow => ({
      vc: row.vc,
      namTrong: String(row.namTrong ?? ''),
      cocau: row.cocau ?? '',
      l1: amountsByKind(row.l1),
      l2: amountsByKind(row.l2),
    })),
    dieuChuyenDT: copy.dieuChuyenDT
      .filter(({ tu, den, ha }) => tu && den && tu !== den && Number(ha) > 0)
      .map(({ tu, den, nhom, ha, ghiChu = '' }) => ({
        tu,
        den,
        nhom: nhom === 'KTCB' ? 'KTCB' : 'KD',
        ha: round(Number(ha), 2),
        ghiChu,
      })),
    phuongAn: copy.phuongAn ?? [],
    qtkt: copy.qtkt ?? [...QTKT_MD],
    nganSachKD: copy.nganSachKD ?? 0,
    heSoHanMuc: copy.heSoHanMuc ?? HE_SO_MD,
    tronKH: copy.tronKH ?? {},
    ghiChuKH: copy.ghiChuKH ?? {},
    moiThau: copy.moiThau ?? null,
  }
}
const inPercent = ({ duyet }: YearConfig, team: string) =>
  Object.values(duyet[team] ?? {}).every((percent) => percent >= 0 && percent <= 100)

// ---- two administrators at once

/** Doses, transfers and scenarios by what people know them by. */
const key = ({ vc, namTrong, cocau, tu, den, nhom, ten }: Record<string, unknown>) =>
  [typeof vc === 'string' && vc, namTrong, cocau, tu, den, nhom, ten].filter(Boolean).join('|')

/** Numbers have fixed places in their lists: each is merged by itself. */
const byPlace = (value: unknown): unknown => {
  if (!value || typeof value !== 'object') return value
  const isList = Array.isArray(value)
  if (isList && typeof value[0] !== 'number') return value.map(byPlace)
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [isList ? `#${name}` : name, byPlace(one)]))
}
const inLists = (value: unknown): unknown => {
  if (!value || typeof value !== 'object') return value
  if (Array.isArray(value)) return value.map(inLists)
  if ('#0' in value) return Object.values(value)
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, inLists(one)]))
}

const isBlank = (value: unknown) => !Object.keys(value ?? {}).length

/**
 * What was changed since the screen showed it, on top of what is stored by now. `copied`: the screen began with last year's,
 * which counts where the year still has nothing of the kind.
 */
export function mergedConfig(
  shown: YearConfig | null,
  mine: YearConfig,
  stored: YearConfig | null,
  copied = false,
): YearConfig {
  if (!stored) return mine
  const was = { ...shown } as YearConfig
  if (copied && isBlank(stored.dinhLuong)) was.dinhLuong = []
  if (copied && isBlank(stored.duyet)) was.duyet = {}
  const [before, typed, now] = [was, mine, stored].map(byPlace)
  return inLists(merge({ shown: before, mine: typed, stored: now }, { key })) as YearConfig
}

// ---- the history's words

const transfers = (config: YearConfig | null) =>
  (config?.dieuChuyenDT ?? []).map(({ tu, den, nhom, ha }) => `${tu}→${den} ${nhom} ${ha} ha`).join('; ') || '∅'
const doses = (config: YearConfig | null) =>
  JSON.stringify(
    (config?.dinhLuong ?? []).map(({ vc, namTrong, cocau, l1, l2 }) => [
      vc,
      namTrong ?? '',
      cocau ?? '',
      amountsByKind(l1),
      amountsByKind(l2),
    ]),
  )

export function configChanges(old: YearConfig | null, now: YearConfig): HistoryChange[] {
  const changes: HistoryChange[] = []
  const note = (k: string, tu: string, den: string) => tu !== den && changes.push({ k, tu, den })
  const teamsOf = (field: 'duyet' | 'phanBo') => [
    ...new Set([...Object.keys(old?.[field] ?? {}), ...Object.keys(now[field] ?? {})]),
  ]
  for (const team of teamsOf('duyet'))
    for (const group of ['KD', 'KTCB'] satisfies GardenGroup[])
      note(`% DT được bón ${team} ${group}`, `${tyLeDuyet(old, team, group)}%`, `${tyLeDuyet(now, team, group)}%`)
  for (const team of teamsOf('phanBo'))
    for (const [key, name] of [
      ['thucong', 'thủ công'],
      ['cogioi', 'cơ giới'],
    ] as const) {
      const text = (config: YearConfig | null) => historyText(amountsByKind(config?.phanBo?.[team]?.[key]))
      note(`Phân bổ ${name} ${team} (U/L/K/H kg)`, text(old), text(now))
    }
  note('Đơn giá (đ/kg U/L/K/H)', historyText(old?.donGia), historyText(now.donGia))
  note('Điều chuyển hạn mức DT', transfers(old), transfers(now))
  if (doses(old) !== doses(now))
    changes.push({
      k: 'Bảng định lượng',
      tu: `${old?.dinhLuong?.length ?? 0} dòng`,
      den: `${now.dinhLuong.length} dòng (đã sửa)`,
    })
  return changes
}

export const totalKg = ({ l1, l2 }: { l1: FertiliserAmounts; l2: FertiliserAmounts }) =>
  Math.round([...amountsByKind(l1), ...amountsByKind(l2)].reduce((sum, kg) => sum + kg, 0))
