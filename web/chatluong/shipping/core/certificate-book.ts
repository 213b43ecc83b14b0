// The line that an issued certificate gets in the book of its product.
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'

export interface Issue {
  certNo: string
  certDate: string
  certRecipient: string
  contractRef: string
  lotNM: string
}

/** With the collection that it goes into. */
export function bookLine(
  order: Omit<ShippingOrder, 'id'>,
  shippingOrderId: string,
  { certNo, certDate, certRecipient, contractRef, lotNM }: Issue,
): [book: string, line: Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>] {
  const { customer, orderNo, grade, quantity, note, lotNamePallet, lotNameLoose, selectedLots, lotTons } = order
  const lots = { selectedLots, ...(lotTons && { lotTons }) }
  const common = { certDate, quantity: quantity || 0, customer, certRecipient, shippingOrderId, ...lots }
  return order.productType === 'Latex'
    ? [
        CERTIFICATES_LATEX,
        { ...common, certNo, contractRef, lotNM, productType: grade || 'Zudor AD', note: note || '' },
      ]
    : [
        CERTIFICATES_SVR,
        {
          ...common,
          svrType: grade || '',
          soTT: orderNo,
          lotNamePallet: lotNamePallet || '',
          lotNameLoose: lotNameLoose || '',
        },
      ]
}

const numbersIn = (certNo: string) => [...certNo.matchAll(/(?<![\p{L}\d])\d{1,9}(?!\d)/gu)]

/** In which year's numbering a certificate stands: "023/SVR-2026" is one of 2026, also when it is issued in January. */
export function yearOfCertNo(certNo: string, certDate: string): string {
  const year = certDate.slice(0, 4)
  const named = numbersIn(certNo).map(([digits]) => digits)
  return [year, String(Number(year) - 1)].find((one) => named.length > 1 && named.includes(one)) ?? year
}

/** The running number of "021/SVR10-2026" is 021: neither the year nor a grade. */
function runningIn(certNo: string, certDate: string) {
  const year = yearOfCertNo(certNo, certDate)
  const running = numbersIn(certNo)
    .filter(([digits]) => digits !== year)
    .at(-1)
  if (!running) return null
  const [{ length }] = running
  const withNumber = (digits: string) => certNo.slice(0, running.index) + digits + certNo.slice(running.index + length)
  return { digits: running[0], withNumber }
}

/** "23/SVR-2026" is "023/SVR-2026": the same number, however many zeros it has in front. */
export function sameCertNos(certNo: string, certDate: string): string[] {
  const running = runningIn(certNo, certDate)
  if (!running) return [certNo]
  const number = String(Number(running.digits))
  return [...new Set([certNo, ...[1, 2, 3, 4].map((length) => running.withNumber(number.padStart(length, '0')))])]
}

/** After "021/SVR10-2026" comes "022/SVR10-2026". '' when there is no running number. */
export function nextCertNo(taken: string, certDate: string, isTaken: (number: string) => boolean): string {
  const running = runningIn(taken, certDate)
  if (!running) return ''
  const { digits, withNumber } = running
  for (let more = 1; more <= 100; more++) {
    const next = withNumber(String(Number(digits) + more).padStart(digits.length, '0'))
    if (!isTaken(next)) return next
  }
  return ''
}
