// Fertiliser that is spread by machine: groups of lots with their design of rows, the norm of work for each hectare, and
// what the work costs by the price codes of the year.
import type { DiaryRow, GardenClass, LotPlan, YearConfig } from '#records/fertiliser'
import { round } from '#utils/numbers'
import { mainMethod, dtBon, thucHien } from './calculations'

export interface PriceCode {
  ten: string
  heSo: number
  /** Đồng per hectare of work. */
  donGia: number
}
export interface MachineSettings {
  ma: PriceCode[]
  /** Which code applies, by the key of the group. */
  map: Record<string, string>
  /** Rows and passes by group. */
  ktcb: Record<string, { soHang?: number; soDuong?: number }>
}

/** For the company to confirm. */
const CODES: readonly PriceCode[] = [
  { ten: 'CG-KD', heSo: 1, donGia: 420_000 },
  { ten: 'CG-KTCB', heSo: 1, donGia: 380_000 },
]

export function machineSettings(config: YearConfig | null): MachineSettings {
  const { ma, map, ktcb } = (config?.moiThau ?? {}) as Partial<MachineSettings>
  return JSON.parse(
    JSON.stringify({ ma: ma?.length ? ma : CODES, map: map ?? {}, ktcb: ktcb ?? {} }),
  ) as MachineSettings
}

/** The chosen code of a group; until one is chosen the one for its class of garden. */
export function codeOfGroup({ ma, map }: MachineSettings, key: string): PriceCode | undefined {
  const garden = key.startsWith('KD|') ? /\bKD\b/ : /\bKTCB\b/
  return ma.find(({ ten }) => ten === map[key]) ?? ma.find(({ ten }) => garden.test(ten)) ?? ma[0]
}

/** Another name for a price code. Groups that have it, chosen or not, keep it: their work must not change its price. */
export function renameCode(settings: MachineSettings, code: PriceCode, name: string, groups: readonly string[]) {
  const own = groups.filter((key) => codeOfGroup(settings, key) === code)
  const chosen = Object.keys(settings.map).filter((key) => settings.map[key] === code.ten)
  for (const key of [...own, ...chosen]) settings.map[key] = name
  code.ten = name
}

const DETAILS: Record<string, readonly [plain: string, organic: string]> = {
  'Hàng đơn': ['Vô cơ luồng nào cũng bón', 'Vô cơ luồng lẻ 0,5, HCVS luồng chẵn 0,5'],
  'Dãn hàng': ['Vô cơ luồng nào cũng bón 0,7', 'Vô cơ luồng lẻ 0,35, HCVS luồng chẵn 0,35'],
  'Hàng kép': [
    'Vô cơ bón luồng rộng 2 đường + luồng hẹp 1 đường 0,35×3',
    'Vô cơ luồng rộng 0,35×2 đường, HCVS luồng hẹp 0,35',
  ],
}
export const chiTietBon = (design: string | undefined, organic: boolean, plough: boolean) =>
  `${DETAILS[design ?? '']?.[organic ? 1 : 0] ?? '(chưa khai thiết kế hàng)'}${plough ? ' + cày' : ''}`

export interface MachineRow {
  /** Class, design of rows and structure, joined by "|". */
  khoa: string
  nhan: string
  tk: string
  cocau: string
  coGioi: boolean
  chiTiet: string
  soLo: number
  dt: number
  soHang: number
  soDuong: number
  dinhMuc: number
  cong: number
  dtDaBon: number
  congDaLam: number
  /** Đồng, by the price code of the group. */
  tien: number
}

const GARDENS: Record<GardenClass, string> = { KD: 'Kinh doanh', KTCB: 'KTCB', 'TM-TC': 'TM-TC' }
/** How many of the passes that a design takes lie on a hectare. */
const USUAL: Record<string, { soHang: number; soDuong: number }> = {
  'Hàng đơn': { soHang: 1, soDuong: 1 },
  'Dãn hàng': { soHang: 0.7, soDuong: 1 },
  'Hàng kép': { soHang: 0.35, soDuong: 3 },
}

const normOf = (rows: number, paths: number) => round(rows * paths, 4)

export function moiThau(
  config: YearConfig | null,
  plans: readonly LotPlan[],
  diary: readonly DiaryRow[] = [],
): MachineRow[] {
  const settings = machineSettings(config)
  const { ktcb } = settings
  const applied = thucHien(diary)
  // What a team spread by hand is no machine's work, whatever was planned.
  const byMachine = thucHien(diary.filter(({ pp }) => mainMethod(pp) !== 'Thủ công'))
  const worked = (lots: typeof applied, key: string) => {
    const { vc1 = 0, vc2 = 0, hcvs = 0 } = lots[key]?.ha ?? {}
    return Math.max(vc1, vc2, hcvs)
  }
  const rows = new Map<string, MachineRow>()
  for (const plan of plans) {
    const area = dtBon(plan)
    if (!area) continue
    const [tk, cocau, machine] = [plan.tkHang ?? '', plan.cocau ?? '', mainMethod(plan.pp) === 'Cơ giới']
    const key = [plan.vc, tk, cocau].join('|')
    let row = rows.get(`${key}|${machine}`)
    if (!row) {
      const { soHang, soDuong } = { ...(USUAL[tk] ?? { soHang: 0, soDuong: 0 }), ...ktcb[key] }
      row = {
        khoa: key,
        nhan: GARDENS[plan.vc] ?? plan.vc,
        tk,
        cocau,
        coGioi: machine,
        // Immature gardens are ploughed while their fertiliser is covered.
        chiTiet: chiTietBon(tk, cocau.includes('HCVS'), machine && plan.vc !== 'KD'),
        soLo: 0,
        dt: 0,
        soHang,
        soDuong,
        dinhMuc: machine ? normOf(soHang, soDuong) : 1,
        cong: 0,
        dtDaBon: 0,
        congDaLam: 0,
        tien: 0,
      }
      rows.set(`${key}|${machine}`, row)
    }
    row.soLo++
    row.dt = round(row.dt + area, 4)
    row.dtDaBon = round(row.dtDaBon + worked(applied, plan.loKey), 4)
    row.congDaLam += worked(machine ? byMachine : applied, plan.loKey) // hectares until they are all there
  }
  for (const row of rows.values()) {
    row.cong = round(row.dt * row.dinhMuc, 3)
    row.congDaLam = round(row.congDaLam * row.dinhMuc, 3)
    const code = codeOfGroup(settings, row.khoa)
    row.tien = row.coGioi && code ? row.cong * code.heSo * code.donGia : 0
  }
  return [...rows.values()].sort((a, b) => Number(b.coGioi) - Number(a.coGioi) || (a.khoa < b.khoa ? -1 : 1))
}
