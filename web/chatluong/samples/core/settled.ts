// A lot keeps its laboratory number and stays in the book once others go by them: reports that were signed or published,
// delivery orders, certificates.
import { PUBLISHED_LOTS, type PublishedLots, QUALITY_REPORTS, type QualityReport } from '#records/quality-reports'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'
import { reportedKey } from '#chatluong/reports/core/report-lots-rules'
import { INDICATOR_KEYS } from '#chatluong/terms/core/indicators'
import { lotKey, type Numbered, lotNumber, productionYear } from '#chatluong/terms/core/lot-identity'
import { daysBetween } from '#utils/dates'
import type { FindRecords, Settled } from '#utils/documents/settled'

const named = ['batchPKN', 'sampleDate'] as const
/** What a published result or a certificate says of the lot, and what it had to be tested for. */
const declared = [
  ...named,
  'prepDate',
  'factory',
  'grade',
  'batchNM',
  'materialSuffix',
  'materialSource',
  ...INDICATOR_KEYS,
] as const

type Named = Partial<Pick<ShippingOrder, 'certDate' | 'orderDate'>>
/** Older orders hold bare numbers, which begin again each year. */
const isOfYearAfter =
  ({ sampleDate = '' }: Numbered) =>
  ({ certDate, orderDate = '' }: Named) => {
    const days = daysBetween(sampleDate, certDate || orderDate)
    return days >= 0 && days < 365
  }

/** Does the certificate of this delivery name the lot? */
export function isCertifiedIn(order: ShippingOrder, sample: Numbered) {
  const { certifiedLots = [] } = order
  const key = lotKey(sample)
  return certifiedLots.includes(key) || (certifiedLots.includes(lotNumber(key)) && isOfYearAfter(sample)(order))
}

export function sampleSettled(sample: Numbered, find: FindRecords): Settled | undefined {
  const key = lotKey(sample)
  const [year, number] = [productionYear(sample), lotNumber(key)]
  if (!year || !number) return undefined
  const published = find(PUBLISHED_LOTS, '__name__', '==', year) as readonly PublishedLots[]
  const waiting = find(QUALITY_REPORTS, 'status', '==', 'PENDING_APPROVAL') as readonly QualityReport[]
  const naming = <Item extends Named>(collection: string) => [
    ...(find(collection, 'selectedLots', 'array-contains', key) as readonly Item[]),
    ...(find(collection, 'selectedLots', 'array-contains', number) as readonly Item[]).filter(isOfYearAfter(sample)),
  ]
  const isPublished = published.some(({ lots }) => lots[number])
  const isWaiting = waiting.some((one) =>
    one.lotsSnapshot.some((lot) => !lot.withdrawn && reportedKey(one, lot) === key),
  )
  const out = [
    ...(isPublished ? ['kết quả đã công bố'] : []),
    ...naming<SvrCertificate>(CERTIFICATES_SVR).map(({ soTT }) => `giấy chứng nhận của lệnh ${soTT}`),
  ]
  const by = [
    ...out,
    ...(isWaiting ? ['báo cáo đang chờ duyệt'] : []),
    ...naming<ShippingOrder>(SHIPPING_ORDERS).map(({ orderNo }) => `lệnh giao hàng ${orderNo}`),
  ]
  // Without a sign behind its number it is the company's own rubber, and no partner's.
  const told = ['materialSuffix']
  const ways = [
    isPublished && 'Nhờ người phê duyệt rút lô khỏi phiếu công bố rồi sửa.',
    isWaiting && 'Nhờ người phê duyệt trả lại báo cáo, sửa rồi trình lại.',
  ]
  const way = ways.filter(Boolean).join(' ')
  return by.length ? { by: [...new Set(by)].join(', '), fields: out.length ? declared : named, told, way } : undefined
}

/** What a certificate says of latex, and by what its tank is found: as another tank's the same latex could be sold again. */
const latexDeclared = ['batchPKN', 'sampleDate', 'batchNM', 'grade', 'lyTamLoId'] as const

/** Centrifuged latex is named by its number alone, which is unique. */
export function latexSettled({ batchPKN }: Numbered, find: FindRecords): Settled | undefined {
  if (!batchPKN) return undefined
  const naming = <Item>(name: string) => find(name, 'selectedLots', 'array-contains', batchPKN) as readonly Item[]
  const out = naming<LatexCertificate>(CERTIFICATES_LATEX).map(
    ({ certNo }) => `giấy chứng nhận ${certNo || 'chưa có số'}`,
  )
  const by = [...out, ...naming<ShippingOrder>(SHIPPING_ORDERS).map(({ orderNo }) => `lệnh giao hàng ${orderNo}`)]
  return by.length ? { by: by.join(', '), fields: out.length ? latexDeclared : ['batchPKN'] } : undefined
}
