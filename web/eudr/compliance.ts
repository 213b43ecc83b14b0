// The European deforestation rules for garden plots, and the conversions that all traceability modules share.
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { normCode } from '#utils/text'

export type ComplianceStatus = 'compliant' | 'non_compliant' | 'pending'
export type Risk = 'low' | 'medium' | 'high'
/** Chain of custody: certified, or controlled sources. */
export type ChainOfCustody = 'PEFC' | 'CS'

const DEFAULT_CUTOFF_YEAR = 2020
let cutoffYear = DEFAULT_CUTOFF_YEAR

const STATUS = {
  compliant: { vi: 'Tuân thủ', en: 'Compliant', color: '#22c55e', badge: 'compliant' },
  non_compliant: { vi: 'Không tuân thủ', en: 'Non-compliant', color: '#ef4444', badge: 'non-compliant' },
  pending: { vi: 'Cần xác minh', en: 'Needs verification', color: '#f59e0b', badge: 'pending' },
}
const RISK = {
  low: { vi: 'Thấp', en: 'Low', color: '#22c55e' },
  medium: { vi: 'Trung bình', en: 'Medium', color: '#f59e0b' },
  high: { vi: 'Cao', en: 'High', color: '#ef4444' },
}
type Language = 'vi' | 'en'

const rowOf = <Row>(table: Record<string, Row>, key: unknown, other: Row): Row =>
  Object.hasOwn(table, String(key)) ? table[String(key)]! : other
const statusRow = (status: unknown) => rowOf(STATUS, status, STATUS.pending)
const riskRow = (risk: unknown) => rowOf(RISK, risk, RISK.medium)

/** The keys of map files, old and new, in the order in which they count. */
const KEYS = {
  lotId: ['Malo', 'malo', 'MALO', 'id'],
  lotName: ['Tenlo', 'tenlo', 'TenLo', 'TENLO', 'name'],
  team: ['Nongtruong', 'nongtruong', 'farm', 'team', 'DOI', 'doi'],
  to: ['To', 'to', 'TO'],
  area: ['Dientich', 'dientich', 'DIENTICH', 'DienTich', 'area'],
  year: ['Namtrong', 'namtrong', 'NAMTRONG', 'year'],
  namCao: ['NAMCAO', 'Namcao', 'namcao', 'namCao'],
  variety: ['Giong', 'giong', 'GIONG'],
  status: ['Hientrangvuoncay', 'hientrangvuoncay', 'HIENTRANGVUONCAY', 'type', 'TYPE', 'loai', 'Loai', 'LOAI'],
}

type Properties = Readonly<Record<string, unknown>> | null | undefined
/** The first of these properties that says something. */
export const firstProperty = (properties: Properties, keys: readonly string[]): unknown =>
  keys.map((key) => properties?.[key]).find((value) => value !== undefined && value !== null && value !== '') ?? ''

export interface LotProps {
  lotId: any
  lotName: any
  team: any
  to: any
  /** Hectares. */
  area: number
  year: number | null
  /** First year of tapping. */
  namCao: number | null
  variety: any
  /** "KD": in tapping; "KTCB": not old enough yet. */
  status: string
}

const decimal = (value: unknown) => parseFloat(String(value).replace(',', '.')) || 0
const whole = (value: unknown) => parseInt(String(value), 10) || null

function readLotProps(properties: Properties): LotProps {
  const value = (field: keyof typeof KEYS) => firstProperty(properties, KEYS[field])
  let status = String(value('status')).toUpperCase()
  if (!status && decimal(value('namCao')) > 0) status = 'KD'
  else if (!status && firstProperty(properties, ['Namtrong', 'namtrong', 'NAMTRONG']) !== '') status = 'KTCB'
  return {
    lotId: value('lotId'),
    lotName: value('lotName'),
    team: value('team'),
    to: value('to'),
    area: decimal(value('area')),
    year: whole(value('year')),
    namCao: whole(value('namCao')),
    variety: value('variety'),
    status,
  }
}

export interface Reason {
  vi: string
  en: string
}
export interface Classification {
  status: ComplianceStatus
  risk: Risk
  reasons: Reason[]
}

/** The satellite screening alone decides; planting year and certificate only inform. */
function classifyPlot(plot: { whispRisk?: unknown; year?: unknown; certificate?: unknown }): Classification {
  const year = whole(String(plot.year ?? '').slice(0, 4))
  const planted = year ? ` · trồng ${year}` : ''
  const certified = plot.certificate ? ` · chứng chỉ ${plot.certificate}` : ''
  if (plot.whispRisk === 'high') {
    const vi = `🛰️ Whisp: nghi mất rừng sau 31/12/${cutoffYear} — cần xác minh${planted}`
    return {
      status: 'non_compliant',
      risk: 'high',
      reasons: [{ vi, en: 'Whisp: deforestation after cutoff — verify' }],
    }
  }
  if (plot.whispRisk === 'low') {
    const vi = `🛰️ Whisp: rủi ro thấp, không mất rừng sau ${cutoffYear}${planted}${certified}`
    const en = `Whisp low risk${year ? ` · planted ${year}` : ''}`
    return { status: 'compliant', risk: 'low', reasons: [{ vi, en }] }
  }
  const vi = `Cần xác minh: chưa kiểm Whisp${planted}${certified}`
  return { status: 'pending', risk: 'medium', reasons: [{ vi, en: 'Needs verification: not Whisp-checked' }] }
}

const hasValidCert = (certificate: unknown): certificate is ChainOfCustody =>
  certificate === 'PEFC' || certificate === 'CS'

/** A blend is only as good as its weakest certified source; sources without a certificate are not counted. */
function deriveCoc(certificates: readonly unknown[] | null | undefined): ChainOfCustody | null {
  const valid = (certificates ?? []).filter(hasValidCert)
  if (!valid.length) return null
  return valid.every((one) => one === 'PEFC') ? 'PEFC' : 'CS'
}

const number = (value: unknown) => parseFloat(String(value)) || 0

export const EudrCompliance = {
  DEFAULT_CUTOFF_YEAR,
  STATUS,
  RISK,
  /** Plots must not have been forest after 31 December of this year. */
  getCutoffYear: () => cutoffYear,
  /** Takes whole years from 2000 to 2100; anything else changes nothing. */
  setCutoffYear(year: unknown) {
    const typed = Number(year)
    if (Number.isInteger(typed) && typed >= 2000 && typed <= 2100) cutoffYear = typed
  },
  normCode,
  readLotProps,
  classifyPlot,
  hasValidCert,
  deriveCoc,
  cocLabel: (coc: unknown) => (coc === 'PEFC' ? '100% PEFC' : coc === 'CS' ? 'Controlled Sources (XP)' : '—'),
  /** Dry weight of a wet one; DRC in percent. */
  dryKg: (wetKg: unknown, drc: unknown) => (number(wetKg) * number(drc)) / 100,
  /** In percent, one decimal. */
  yieldPct: (dryInputKg: unknown, outputKg: unknown) =>
    number(dryInputKg) ? round((number(outputKg) / number(dryInputKg)) * 100, 1) : 0,
  statusLabel: (status: unknown, language: Language = 'vi') => statusRow(status)[language],
  statusColor: (status: unknown) => statusRow(status).color,
  statusBadge: (status: unknown) => statusRow(status).badge,
  riskLabel: (risk: unknown, language: Language = 'vi') => riskRow(risk)[language],
  riskColor: (risk: unknown) => riskRow(risk).color,
}

publish({ EudrCompliance })
