// What the parameters of the stages usually are. Beyond it a slip of the finger is likelier: the forms ask once.
import type { StageParams } from '#records/production-stages'
import { minutesOf } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'
import { DAY_MINUTES } from './clock'
import { parameterLabel } from './parameters'

type Range = readonly [least: number, most: number]

const drc: Range = [10, 66]
const ph: Range = [4, 12]
const ammonia: Range = [0, 2]
const mooney: Range = [20, 120]

const usual: Record<string, Range | undefined> = {
  // ---- treatment
  paramDRC: drc,
  paramTSC: drc,
  paramDRCTruoc: drc,
  paramTSCTruoc: drc,
  paramDRCSau: drc,
  paramPH: ph,
  paramPHTruocPL: ph,
  paramPHSauPL: ph,
  paramNH3: ammonia,
  paramMeshLoc: [20, 100],
  paramNuocPhaLoang: [0, 50_000],
  paramNa2S2O5: [0, 60],
  paramHAS: [0, 60],
  paramDBD: [0, 60],
  paramKLHCCatMach: [0, 60],
  paramMooneyBanDau: mooney,
  // ---- coagulation
  paramSoMuong: [1, 40],
  paramKLMoiMuong: [20, 8000],
  paramNongDoAxit: [0.5, 10],
  paramKLAxit: [0, 500],
  paramMooneyDong: mooney,
  // ---- rolling, crumbing, drying
  paramDayCanKeo: [20, 150],
  paramKheCan1: [1, 20],
  paramKheCan2: [0.5, 10],
  paramKheCan3: [0.1, 3],
  paramDayTruocBam: [2, 20],
  paramKichThuocHat: [1, 20],
  paramTGDeRao: [0, 24],
  paramChieuSauBon: [10, 150],
  paramKLHoc: [4, 60],
  paramNhietDoSay: [80, 150],
  paramThoiGianSay: [60, 600],
  paramSoThungSayDC: [1, 80],
  paramSoThungTrongLo: [1, 60],
  paramMooneySay: mooney,
  // ---- pressing
  paramNhietDoNguoi: [20, 90],
  paramKhoiLuongBanh: [30, 36],
}

/** Of an oven: minutes and seconds between two trolleys that leave, places for trolleys, degrees of a burner. */
export const ovenFigures = {
  minutes: { max: 240, usual: [1, 60] },
  seconds: { max: 59 },
  trolleys: { min: 1, max: 200, usual: [4, 60] },
  burner: { max: 300, usual: [40, 180] },
} as const

export const usualOf = (id: string) => usual[id]

/** The troughs of a tank are filled within some hours, also over midnight: longer, and the end lies before the start. */
const LONGEST_FILLING = 10 * 60

function oddFilling(params: StageParams, stored: StageParams): string[] {
  const times = ({ paramTGBatDauMuong: start, paramTGKetThucMuong: end }: StageParams) =>
    [start, end].map((time) => minutesOf(String(time ?? '')))
  const [start, end] = times(params)
  if (start == null || end == null || String(times(stored)) === String([start, end])) return []
  const long = (end - start + DAY_MINUTES) % DAY_MINUTES
  if (long <= LONGEST_FILLING) return []
  return [
    `Xả mương từ ${params.paramTGBatDauMuong} đến ${params.paramTGKetThucMuong}: ${Math.floor(long / 60)} giờ ${long % 60} phút`,
  ]
}

/** In words, what of these values hardly can be; what was stored already is not asked about again. */
export const oddParameters = (params: StageParams, stored: StageParams = {}): string[] => [
  ...Object.entries(params).flatMap(([id, value]) => {
    const range = usual[id]
    const number = range ? readNumber(value) : null
    if (number === null || number === readNumber(stored[id]) || (number >= range![0] && number <= range![1])) return []
    const [least, most] = range!.map((end) => showNumber(end))
    return [`${parameterLabel(id)}: ${showNumber(number)}, thường từ ${least} đến ${most}`]
  }),
  ...oddFilling(params, stored),
]
