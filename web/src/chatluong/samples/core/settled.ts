// A lot keeps its laboratory number and stays in the book once others go by them: reports that were signed or published,
// delivery orders, certificates.
import { PUBLISHED_LOTS, type PublishedLots, QUALITY_REPORTS, type QualityReport } from '#records/quality-reports'
import { CERTIFICATES_SVR, SHIPPING_ORDERS, type ShippingOrder, type SvrCertificate } from '#records/quality-shipping'
import { reportedKey } from '#src/chatluong/reports/core/report-lots-rules'
import { lotKey, type Numbered, numberOf, productionYear } from '#src/chatluong/terms/core/lot-identity'
import type { Find, Settled } from '#utils/settled'

export function sampleSettled(sample: Numbered, find: Find): Settled | undefined {
  const key = lotKey(sample)
  const [year, number] = [productionYear(sample), numberOf(key)]
  if (!year || !number) return undefined
  const published = find(PUBLISHED_LOTS, '__name__', '==', year) as readonly PublishedLots[]
  const waiting = find(QUALITY_REPORTS, 'status', '==', 'PENDING_APPROVAL') as readonly QualityReport[]
  const naming = <Item>(collection: string) =>
    find(collection, 'selectedLots', 'array-contains', key) as readonly Item[]
  const by = [
    ...published.flatMap(({ lots }) => (lots[number] ? ['kết quả đã công bố'] : [])),
    ...waiting.flatMap((one) =>
      one.lotsSnapshot.some((lot) => !lot.withdrawn && reportedKey(one, lot) === key) ? ['báo cáo đang chờ duyệt'] : [],
    ),
    ...naming<SvrCertificate>(CERTIFICATES_SVR).map(({ soTT }) => `giấy chứng nhận của lệnh ${soTT}`),
    ...naming<ShippingOrder>(SHIPPING_ORDERS).map(({ orderNo }) => `lệnh giao hàng ${orderNo}`),
  ]
  return by.length ? { by: [...new Set(by)].join(', '), fields: ['batchPKN'] } : undefined
}
