// One complete calculation: footprint, uncertainty, sensitivity, data quality, hotspots, and the checks on all of them.
import { breathe } from '#utils/page/slices'
import { chayKiemTra, type CheckResult } from './checks'
import { danhGiaChatLuong, type QualityOptions, type QualityResult } from './data-quality'
import { type FootprintResult, tinhCFP } from './footprint'
import { type HOTSPOT_LIMITS, phanTichRaSoat, type ReviewResult } from './hotspots'
import type { EngineInput } from './input'
import { phanTichDoNhay, type SensitivityOptions, type SensitivityResult } from './sensitivity'
import { danhGiaBatDinh, type UncertaintyOptions, type UncertaintyResult } from './uncertainty'

export { ENGINE_VERSION } from './footprint'

export interface RunOptions {
  bat_dinh?: UncertaintyOptions
  do_nhay?: SensitivityOptions
  chat_luong?: QualityOptions
  ra_soat?: Partial<typeof HOTSPOT_LIMITS>
}

export interface RunResult extends Omit<FootprintResult, 'meta'> {
  meta: FootprintResult['meta'] & { thoi_gian_tinh_ms: number }
  bat_dinh: UncertaintyResult
  do_nhay: SensitivityResult
  chat_luong: QualityResult
  phan_tich_ra_soat: ReviewResult
  qa: CheckResult
  /** The saved run, once there is one. */
  lan_tinh_id?: number
}

/** It rests after each step: what `data` names must not change meanwhile. */
function* steps(data: EngineInput, tuyChon: RunOptions): Generator<undefined, RunResult> {
  const start = Date.now()
  const footprint = tinhCFP(data)
  yield
  const bat_dinh = danhGiaBatDinh(footprint, data.he_so, tuyChon.bat_dinh)
  const do_nhay = phanTichDoNhay(footprint, tuyChon.do_nhay)
  yield
  const chat_luong = danhGiaChatLuong(footprint, data.he_so, data.cham_chat_luong, tuyChon.chat_luong?.khoa_bo)
  yield
  const ra_soat = phanTichRaSoat(footprint, tuyChon.ra_soat)
  yield
  const qa = chayKiemTra(footprint, data, { bat_dinh, do_nhay, chat_luong, ra_soat })
  return {
    ...footprint,
    meta: { ...footprint.meta, thoi_gian_tinh_ms: Date.now() - start },
    bat_dinh,
    do_nhay,
    chat_luong,
    phan_tich_ra_soat: ra_soat,
    qa,
  }
}

export function chayToanBo(data: EngineInput, tuyChon: RunOptions = {}): RunResult {
  const run = steps(data, tuyChon)
  for (;;) {
    const { done, value } = run.next()
    if (done) return value
  }
}

/** The same on a page, which answers the person's hand between the steps. */
export async function runEngineInSteps(data: EngineInput, tuyChon: RunOptions = {}): Promise<RunResult> {
  const run = steps(data, tuyChon)
  for (;;) {
    await breathe()
    const { done, value } = run.next()
    if (done) return value
  }
}
