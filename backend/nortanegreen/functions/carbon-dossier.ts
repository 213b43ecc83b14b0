// The files of the carbon footprint's dossier, made from the period's records as they stand now.
import { randomUUID } from 'node:crypto'
import { CARBON_EXPORTS } from '#records/carbon'
import type { ExportAnswer } from '#nortanegreen/api/contract'
import { fileName } from '#utils/text'
import { withRight, periodOf } from './carbon'
import { dossierFiles, isKind } from './carbon-files'
import { callable, FunctionError, sentText } from '#backend/functions/registry'

callable('cfpXuatHoSo', withRight('xuat'), async ({ data, backend }): Promise<ExportAnswer> => {
  const period = periodOf(backend, data.du_an_id, false)
  const kind = sentText(data.dinh_dang)
  if (!isKind(kind)) throw new FunctionError('INVALID_ARGUMENT', 'Không có loại hồ sơ này.')
  const code = sentText(data.ma_san_pham, 100)
  const { nguoi_lap } = (data.tuy_chon ?? {}) as { nguoi_lap?: unknown }
  const made = await dossierFiles(backend, { kind, period, code, author: sentText(nguoi_lap, 200) })
  if (code && !made.length) throw new FunctionError('NOT_FOUND', `Không tìm thấy sản phẩm ${code}`)

  const tep: ExportAnswer['tep'] = []
  for (const { ten: name, type, bytes } of made) {
    const ten = fileName(name)
    const place = `${CARBON_EXPORTS}/${randomUUID()}/${ten}`
    await backend.files.put(place, bytes, type)
    tep.push({ ten, lien_ket: backend.files.url(place)! })
  }
  return { tep }
})
