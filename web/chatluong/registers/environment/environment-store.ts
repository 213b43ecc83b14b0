// The records of the environment monitoring.
import { ENV_AREAS, ENV_SHEETS, ENV_SHEETS_HELD, type EnvArea, type EnvSheet } from '#records/laboratory-registers'
import { _tbTim, nameOfDevice } from '#chatluong/equipment/equipment'
import { _tbKetLuan } from '#chatluong/equipment/core/devices'
import { recordBook } from '#chatluong/register-frame/register-book'

export const areas = recordBook<EnvArea>(ENV_AREAS)
export const sheets = recordBook<EnvSheet>(ENV_SHEETS, { holds: ENV_SHEETS_HELD })

/**
 * Why the instrument of an open sheet measures no longer; '' while it does. One that took its place, also under its number, has
 * other corrections: a sheet of its own.
 */
export function outOfUse({ ts }: EnvSheet): string {
  const device = _tbTim(ts.thietBiId)
  const state = device && (device.status === 'broken' ? 'hỏng / không sử dụng' : _tbKetLuan(device) === 'KPH' && 'KPH')
  return state ? `${nameOfDevice(device!)}: ${state}. Chọn máy đang dùng cho khu vực rồi lập phiếu mới.` : ''
}
