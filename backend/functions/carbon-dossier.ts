// The files of the carbon footprint's dossier, made from the period's records as they stand now.
import { randomUUID } from 'node:crypto'
import type { Backend } from '#backend/services'
import {
  BANG_NAP_KHI_MO,
  CARBON_ENTERPRISES,
  CARBON_EXPORTS,
  CARBON_FACTORS,
  type CarbonEnterprise,
  type CarbonLogEntry,
  type EmissionFactor,
} from '#records/carbon'
import { engineInput, type PeriodData, productList, tuyChonEngine } from '#nortanegreen/engine-input'
import { chayToanBo } from '#nortanegreen/engine/run'
import type { ExportAnswer } from '#nortanegreen/api/contract'
import { numbered } from '#nortanegreen/store/entries'
import { compareText, fileName } from '#utils/text'
import { at, holding, periodOf } from './carbon'
import { reportOf } from './carbon-report'
import { workbookOf } from './carbon-sheets'
import { dossierSheets, logSheet } from './carbon-workbook'
import { callable, FunctionError, text } from './registry'

const OFFICE = 'application/vnd.openxmlformats-officedocument'
const XLSX = `${OFFICE}.spreadsheetml.sheet`
const DOCX = `${OFFICE}.wordprocessingml.document`

/**
 * Follows whatever `periodOf` returns, so a change there reaches the helpers here through the
 * compiler.
 */
type Period = ReturnType<typeof periodOf>

/**
 * Gathers what the engine and the sheets read of one period: its own tables, its enterprise and
 * the emission factors. The tables are those named in `BANG_NAP_KHI_MO`, each listed from under
 * the period. The cast keeps the compiler from noticing a table of `PeriodData` that is missing
 * from that list.
 */
function periodData({ documents }: Backend, du_an: Period): PeriodData {
  // `id` comes last, so the document's own id wins over a field of that name in its data.
  const list = <Row extends object>(collection: string) =>
    numbered(documents.list<Row>(collection).map(({ id, data }) => ({ ...data, id })))
  const enterprise = documents.get<CarbonEnterprise>(`${CARBON_ENTERPRISES}/${du_an.doanh_nghiep_id}`)
  const tables = Object.fromEntries(BANG_NAP_KHI_MO.map((table) => [table, list(at(du_an.id, table))]))
  return {
    ...(tables as unknown as PeriodData),
    du_an,
    doanh_nghiep: enterprise && { ...enterprise, id: du_an.doanh_nghiep_id! },
    he_so_tat_ca: list<EmissionFactor>(CARBON_FACTORS),
  }
}

interface Made {
  ten: string
  type: string
  bytes: Uint8Array
}

/**
 * One report for each product, or for the one whose `ma` equals `code`; an empty `code` takes them
 * all. The engine runs once over the whole period and the reports share its result.
 */
async function reports(data: PeriodData, code: string, nguoiLap: string): Promise<Made[]> {
  const products = productList(data).filter(({ ma }) => !code || ma === code)
  // Thrown before the engine runs. Without a code, a period that has no products is no error and
  // gives no files.
  if (code && !products.length) throw new FunctionError('NOT_FOUND', `Không tìm thấy sản phẩm ${code}`)
  const result = chayToanBo(engineInput(data), tuyChonEngine(data.du_an))
  return products.map(({ ma }) => ({
    ten: `Bao-cao-${data.du_an.ma}-${ma}.docx`,
    type: DOCX,
    bytes: reportOf(data, result, ma, nguoiLap),
  }))
}

callable('cfpXuatHoSo', holding('xuat'), async ({ data, backend }): Promise<ExportAnswer> => {
  const period = periodOf(backend, data.du_an_id, false)
  const about = `${period.ma} · ${period.ten}`
  // Functions, not results: only the chosen kind reads records and calculates.
  const make: Record<string, () => Promise<Made[]>> = {
    async workbook() {
      const all = periodData(backend, period)
      const sheets = dossierSheets(all, chayToanBo(engineInput(all), tuyChonEngine(period)))
      return [{ ten: `Workbook-tham-tra-${period.ma}.xlsx`, type: XLSX, bytes: await workbookOf(sheets, about) }]
    },
    bao_cao() {
      const { nguoi_lap } = (data.tuy_chon ?? {}) as { nguoi_lap?: unknown }
      return reports(periodData(backend, period), text(data.ma_san_pham, 100), text(nguoi_lap, 200))
    },
    async nhat_ky() {
      const entries = backend.documents.list<CarbonLogEntry>(at(period.id, 'nhat_ky'))
      // Newest first; entries of the same `luc` go by id, also descending, so their order is the
      // same in each export.
      entries.sort((one, other) => compareText(other.data.luc, one.data.luc) || compareText(other.id, one.id))
      const sheet = logSheet(entries.map((entry) => entry.data))
      return [{ ten: `Nhat-ky-${period.ma}.xlsx`, type: XLSX, bytes: await workbookOf([sheet], about) }]
    },
  }
  const kind = text(data.dinh_dang)
  // The kind comes from the caller. A plain lookup would also find inherited names such as
  // `toString`.
  if (!Object.hasOwn(make, kind)) throw new FunctionError('INVALID_ARGUMENT', 'Không có loại hồ sơ này.')

  const tep: ExportAnswer['tep'] = []
  // Every file is made before the first is stored, so a failure in the making leaves none behind.
  for (const { ten: name, type, bytes } of await make[kind]!()) {
    const ten = fileName(name)
    // A fresh UUID for each file lets equal names stand side by side, and an earlier export is not
    // overwritten.
    const place = `${CARBON_EXPORTS}/${randomUUID()}/${ten}`
    await backend.files.put(place, bytes, type)
    tep.push({ ten, lien_ket: backend.files.url(place)! })
  }
  return { tep }
})
