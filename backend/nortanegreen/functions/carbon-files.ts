// What the files of a carbon dossier hold, reckoned from all lines of a period.
import { onThread, type Reader } from '#backend/threads/index'
import {
  BANG_NAP_KHI_MO,
  CARBON_ENTERPRISES,
  CARBON_FACTORS,
  CARBON_PERIODS,
  CARBON_ROOTS,
  type CarbonEnterprise,
  type CarbonLogEntry,
  type CarbonPeriod,
  type CarbonSite,
  type EmissionFactor,
} from '#records/carbon'
import { engineInput, type PeriodData, productList, tuyChonEngine } from '#nortanegreen/engine-input'
import { chayToanBo } from '#nortanegreen/engine/run'
import { numbered, storedJson } from '#nortanegreen/store/entries'
import { compareText } from '#utils/text'
import { reportOf } from './carbon-report'
import { workbookOf } from './carbon-sheets'
import { dossierSheets, logSheet } from './carbon-workbook'

const OFFICE = 'application/vnd.openxmlformats-officedocument'
const XLSX = `${OFFICE}.spreadsheetml.sheet`
const DOCX = `${OFFICE}.wordprocessingml.document`

type Period = CarbonPeriod & { id: number }

function periodData(documents: Reader, period: Period): PeriodData {
  const list = <Row extends object>(collection: string) =>
    numbered(documents.list<Row>(collection).map(({ id, data }) => ({ ...data, id })))
  const enterprise = documents.get<CarbonEnterprise>(`${CARBON_ENTERPRISES}/${period.doanh_nghiep_id}`)
  const tables = Object.fromEntries(
    BANG_NAP_KHI_MO.map((table) => [table, list(`${CARBON_PERIODS}/${period.id}/${table}`)]),
  )
  return {
    ...(tables as unknown as PeriodData),
    du_an: period,
    doanh_nghiep: enterprise && { ...enterprise, id: period.doanh_nghiep_id! },
    he_so_tat_ca: list<EmissionFactor>(CARBON_FACTORS),
  }
}

interface Made {
  ten: string
  type: string
  bytes: Uint8Array
}
interface Wanted {
  period: Period
  /** A product's code; '' for all. */
  code: string
  author: string
}

function reports(data: PeriodData, { code, author }: Wanted): Made[] {
  const products = productList(data).filter(({ ma }) => !code || ma === code)
  if (!products.length) return []
  const result = chayToanBo(engineInput(data), tuyChonEngine(data.du_an))
  return products.map(({ ma }) => ({
    ten: `Bao-cao-${data.du_an.ma}-${ma}.docx`,
    type: DOCX,
    bytes: reportOf(data, result, ma, author),
  }))
}

const about = ({ ma, ten }: Period) => `${ma} · ${ten}`

/** "Dầu nhớt · Nhà máy Morith (180)": by its number alone nobody finds a record that the log tells of. */
function namesIn(documents: Reader, period: Period) {
  const under = `${CARBON_PERIODS}/${period.id}`
  return ({ bang, ban_ghi_id: id, truoc, sau }: CarbonLogEntry) => {
    const stored = documents.get<object>(`${CARBON_ROOTS[bang] ?? `${under}/${bang}`}/${id}`)
    const record = { ...storedJson(truoc), ...storedJson(sau), ...stored } as Record<string, string | undefined>
    const site = documents.get<CarbonSite>(`${under}/dia_diem/${record.dia_diem_id}`)?.ten
    const { ten_vat_tu, ten, ma, ef_code, tieu_de, bo_du_lieu, ten_goc } = record
    const name = ten_vat_tu ?? ten ?? ma ?? ef_code ?? tieu_de ?? bo_du_lieu ?? ten_goc
    return `${[name, site].filter(Boolean).join(' · ')} (${id})`.trim()
  }
}

const makers = {
  async workbook(documents: Reader, { period }: Wanted): Promise<Made[]> {
    const all = periodData(documents, period)
    const sheets = dossierSheets(all, chayToanBo(engineInput(all), tuyChonEngine(period)))
    return [{ ten: `Workbook-tham-tra-${period.ma}.xlsx`, type: XLSX, bytes: await workbookOf(sheets, about(period)) }]
  },
  bao_cao: (documents: Reader, wanted: Wanted) => reports(periodData(documents, wanted.period), wanted),
  async nhat_ky(documents: Reader, { period }: Wanted): Promise<Made[]> {
    const entries = documents.list<CarbonLogEntry>(`${CARBON_PERIODS}/${period.id}/nhat_ky`)
    entries.sort((one, other) => compareText(other.data.luc, one.data.luc) || compareText(other.id, one.id))
    const sheet = logSheet(
      entries.map((entry) => entry.data),
      namesIn(documents, period),
    )
    return [{ ten: `Nhat-ky-${period.ma}.xlsx`, type: XLSX, bytes: await workbookOf([sheet], about(period)) }]
  },
}
export type Kind = keyof typeof makers
export const isKind = (kind: string): kind is Kind => Object.hasOwn(makers, kind)

/** None where the product is missing. */
export const dossierFiles = onThread(import.meta.url, 'dossierFiles', (documents, wanted: Wanted & { kind: Kind }) =>
  makers[wanted.kind](documents, wanted),
)
