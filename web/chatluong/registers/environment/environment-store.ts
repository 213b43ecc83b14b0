// The records of the environment monitoring.
import { ENV_AREAS, ENV_SHEETS, ENV_SHEETS_FIELDS, type EnvArea, type EnvSheet } from '#records/laboratory-registers'
import { whyUnused } from '#chatluong/equipment/equipment'
import { recordBook } from '#chatluong/register-frame/register-book'

export const areas = recordBook<EnvArea>(ENV_AREAS)
export const environmentSheets = recordBook<EnvSheet>(ENV_SHEETS, { holds: ENV_SHEETS_FIELDS })

/**
 * Why the instrument of an open sheet measures no longer; '' while it does. One that took its place, also under its number, has
 * other corrections: a sheet of its own.
 */
export function outOfUse({ ts }: EnvSheet): string {
  const why = whyUnused(ts.thietBiId)
  return why && `${why}. Chọn máy đang dùng cho khu vực rồi lập phiếu mới.`
}
