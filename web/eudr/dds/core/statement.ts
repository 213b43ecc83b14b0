// What a due-diligence statement says about a delivery, and what speaks against filing it.
import type { EudrOperator } from '#records/channels'
import type { Container } from '#records/containers'
import { productName } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { Instruction, Order } from '#records/orders'
import type { Article9, Statement } from '#records/statements'
import type { TollPartner } from '#records/toll'
import type { SourcePlot } from '#eudr/plots/source-plots'
import { round, showNumber } from '#utils/numbers'
import { normCode } from '#utils/text'
import { linesOf } from '#eudr/containers/core/shipped'
import { isFiled } from '#eudr/settled'

type FindLot = (id: string) => FinishedLot | undefined

/** Garden plots that the lots in these containers declare. `silent`: lots that say nothing or not all, or are gone. */
export function declaredPlots(containers: readonly Container[], lotById: FindLot) {
  const codes = new Set<string>()
  const silent = new Set<string>()
  for (const { lotId } of containers.flatMap((container) => linesOf(container, lotById))) {
    const { declaredSource, tracing } = lotById(lotId) ?? {}
    const declared = declaredSource?.plotCodes ?? []
    for (const code of declared) codes.add(code)
    if (!declared.length || tracing?.outside) silent.add(lotId)
  }
  return { plotCodes: [...codes], silent: [...silent] }
}

export const netMass = (containers: readonly Container[], lotById: FindLot) =>
  round(
    containers
      .flatMap((container) => linesOf(container, lotById))
      .reduce((sum, { weight }) => sum + (Number(weight) || 0), 0),
    2,
  )

const SEVERAL = ', '
/** "Campuchia" and "Cambodia" are one country. */
function eachOnce(countries: readonly string[]) {
  const found = new Map<string, string>()
  for (const name of new Set(countries.filter(Boolean))) {
    const key = countryCode(name) || name
    if (!found.has(key)) found.set(key, name)
  }
  return [...found.values()].join(SEVERAL)
}

interface About {
  instruction: Partial<Instruction>
  order: Partial<Order> | undefined
  /** For whom the rubber was processed. */
  partner: Partial<TollPartner> | undefined
  tollPartnerId: string | undefined
  operator: Pick<EudrOperator, 'country' | 'hsCode'>
  /** Where the plots lie, of each plot that is known: one delivery may hold rubber of several owners. */
  countries: readonly string[]
}
/** What the goods are, whose, where they grew, and for which delivery. */
export const goodsOf = ({ instruction, order, partner, tollPartnerId, operator, countries }: About) => ({
  orderCode: order?.orderCode ?? instruction.orderCode ?? '',
  diCode: instruction.diCode ?? '',
  deliveryDate: instruction.deliveryDate ?? '',
  origin: tollPartnerId ? ('toll' as const) : ('company' as const),
  tollPartnerName: partner?.name ?? '',
  prodCountry: eachOnce(countries) || partner?.country || operator.country,
  commodity: `Natural Rubber ${productName(instruction.product || order?.product)}`.trim(),
  hsCode: order?.hsCode || operator.hsCode,
})

type Answers = Pick<Statement, 'operatorName' | 'eori' | 'hsCode' | 'netMassKg' | 'prodCountry' | 'riskLevel'>
/** `geoLocation`: of the assessment below. */
export const checklistOf = (one: Answers, order: Partial<Order> | undefined, geoLocation: boolean): Article9 => ({
  geoLocation,
  operator: !!one.operatorName && !!one.eori,
  commodity: !!one.hsCode,
  quantity: (one.netMassKg ?? 0) > 0,
  country: !!one.prodCountry,
  buyer: !!order?.buyerName,
  deforestationFree: geoLocation && one.riskLevel === 'low',
})

export interface Assessment {
  missingPlots: string[]
  riskStats: { compliant: number; non_compliant: number; pending: number }
  riskLevel: 'low' | 'medium' | 'high'
  /** Every source plot is known and lies on a map. */
  geoLocation: boolean
}

export function assessPlots(
  plotCodes: readonly string[],
  find: (code: string) => Pick<SourcePlot, 'status' | 'outlines'> | undefined,
  silentLots = 0,
): Assessment {
  const riskStats = { compliant: 0, non_compliant: 0, pending: 0 }
  const missingPlots: string[] = []
  for (const code of plotCodes) {
    const plot = find(code)
    riskStats[plot?.status ?? 'pending']++
    if (!plot?.outlines.length) missingPlots.push(code)
  }
  const geoLocation = !!plotCodes.length && !missingPlots.length && !silentLots
  const riskLevel = !geoLocation || riskStats.non_compliant ? 'high' : riskStats.pending ? 'medium' : 'low'
  return { missingPlots, riskStats, riskLevel, geoLocation }
}

type Declared = Pick<Statement, 'netMassKg' | 'containerCount' | 'plotCodes' | 'missingPlots' | 'riskStats'>

/** What has become of the goods since the draft was made, for people. */
export function changesSinceDraft(draft: Declared, now: Declared): string[] {
  const kg = (one: Declared) => `${showNumber(one.netMassKg ?? 0)} kg`
  const count = (list: readonly string[] = []) => `${list.length}`
  const [old, fresh] = [new Set(draft.plotCodes), new Set(now.plotCodes)]
  const added = [...fresh].filter((code) => !old.has(code)).length
  const gone = [...old].filter((code) => !fresh.has(code)).length
  const plots = (one: Declared) => count(one.plotCodes)
  const refused = (one: Declared) => `${one.riskStats?.non_compliant ?? 0}`
  const rows: [string, string, string, string?][] = [
    ['Container', `${draft.containerCount ?? 0}`, `${now.containerCount ?? 0}`],
    ['Khối lượng', kg(draft), kg(now)],
    ['Lô vườn nguồn', plots(draft), plots(now), added || gone ? ` (thêm ${added}, bớt ${gone})` : ''],
    ['Lô không có tọa độ', count(draft.missingPlots), count(now.missingPlots)],
    ['Lô không tuân thủ', refused(draft), refused(now)],
  ]
  return rows.flatMap(([name, before, after, more = '']) =>
    before === after && !more ? [] : [`${name}: ${before} → ${after}${more}`],
  )
}

/** Why the statement should not be filed yet. */
export function filingProblems({ missingPlots = [], checklist, riskStats }: Partial<Statement> = {}): string[] {
  const refused = riskStats?.non_compliant ?? 0
  return [
    missingPlots.length ? `${missingPlots.length} lô KHÔNG truy được tọa độ` : '',
    checklist?.geoLocation === true ? '' : 'chưa đủ tọa độ địa lý của lô nguồn (Điều 9)',
    checklist?.country === false ? 'chưa có nước sản xuất' : '',
    refused ? `${refused} lô KHÔNG tuân thủ EUDR` : '',
  ].filter(Boolean)
}

/** Goods are declared once: why a statement cannot be filed beside the others about its delivery; '' if it can. */
export function declaredTwice(others: readonly Pick<Statement, 'code' | 'status'>[]): string {
  const twin = others.find(isFiled)
  return twin
    ? `Chỉ thị này đã khai ở ${twin.code}: xóa tờ khai thừa này. Cần khai lại thì nhờ người duyệt DDS xóa ${twin.code} trước.`
    : ''
}

/** Those that were filed; else the containers of the statement's instruction, of an older one those of its whole contract. */
export function containersOf(
  { diId, orderId, containerIds }: Pick<Statement, 'diId' | 'orderId' | 'containerIds'>,
  all: readonly Container[],
  ofOrder: readonly string[] = [],
): Container[] {
  if (containerIds) return all.filter(({ id }) => containerIds.includes(id))
  if (diId) return all.filter((container) => container.diId === diId)
  const named = ofOrder.flatMap((id) => all.find((container) => container.id === id) ?? [])
  return [...new Set([...named, ...all.filter((container) => !!orderId && container.orderId === orderId)])]
}

/** As people call them beside their full names, without marks. */
const everyday: Readonly<Record<string, string>> = {
  ANH: 'GB',
  CONGHOASEC: 'CZ',
  CZECHREPUBLIC: 'CZ',
  MY: 'US',
  NHAT: 'JP',
  RUMANI: 'RO',
  TURKEY: 'TR',
  UK: 'GB',
  USA: 'US',
  Y: 'IT',
}

/**
 * "Cambodia", "Campuchia" or "KH" → "KH"; '' for a country that nobody knows. Without their marks "Áo" (Austria) and "Mỹ" (the
 * United States) are the codes of Angola and Malaysia: only what is written as a code is one.
 */
export function countryCode(name = ''): string {
  const wanted = normCode(name)
  const names = ['en', 'vi'].map((language) => new Intl.DisplayNames([language], { type: 'region', fallback: 'none' }))
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'.split('')
  const codes = letters
    .flatMap((first) => letters.map((second) => first + second))
    .filter((code) => names[0]!.of(code) && new Intl.Locale(`und-${code}`).region === code) // no countries of the past
  const written = name.trim().toUpperCase()
  return (
    codes.find((code) => code === written) ??
    codes.find((code) => names.some((known) => normCode(known.of(code)) === wanted)) ??
    (Object.hasOwn(everyday, wanted) ? everyday[wanted]! : '')
  )
}

const english = new Map<string, string>() // searching all countries takes its time on a phone

/** "Đức" → "Germany", also of several countries; what nobody knows stays as it is. */
export function countryInEnglish(name = ''): string {
  const known = english.get(name)
  if (known !== undefined) return known
  const code = countryCode(name)
  const several = name.split(SEVERAL)
  const found = code
    ? new Intl.DisplayNames(['en'], { type: 'region' }).of(code)!
    : several.length > 1
      ? several.map(countryInEnglish).join(SEVERAL)
      : name
  english.set(name, found)
  return found
}
