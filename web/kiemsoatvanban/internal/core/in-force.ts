// Which of the company's own documents hold on a day, whatever their entry says: nobody changes it on the last day.
import { normalizeExpDate } from '#kiemsoatvanban/updates/core/alerts'
import type { InternalDocument } from '#records/internal-documents'

type Dated = Pick<InternalDocument, 'status' | 'effectiveDate' | 'expiryDate'>

export function notInForce({ status, effectiveDate, expiryDate }: Dated, today: string) {
  const end = normalizeExpDate(expiryDate)
  if (status === 'expired' || (end && end <= today)) return 'đã hết hiệu lực'
  if (status === 'draft') return 'dự thảo'
  return normalizeExpDate(effectiveDate) > today ? 'chưa có hiệu lực' : undefined
}
