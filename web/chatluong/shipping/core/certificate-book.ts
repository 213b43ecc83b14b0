// The line that an issued certificate gets in the book of its product.
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'
import { codeKey } from '#utils/text'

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

/** The years in which a number may stand: "023/SVR-2026" is one of 2026, also when it is issued in January. */
const yearsAt = (certDate: string) => [0, 1].map((back) => String(Number(certDate.slice(0, 4)) - back))
/** "23/SVR-2026" and "023/svr-2026" are one number; those without a year begin again each year. */
function certNoKey(certNo: string, certDate: string) {
  const key = codeKey(certNo).replace(/(?<![\p{L}\d])0+(?=\d)/gu, '')
  const years = yearsAt(certDate)
  return years.some((year) => key.endsWith(year)) ? key : `${key} ${years[0]}`
}

/** After "021/SVR10-2026" comes "022/SVR10-2026": neither the year nor the grade counts on. '' without such a number. */
function nextCertNo(certNo: string, certDate: string) {
  const running = [...certNo.matchAll(/(?<![\p{L}\d])\d{1,9}(?!\d)/gu)]
    .filter(([digits]) => !yearsAt(certDate).includes(digits))
    .at(-1)
  if (!running) return ''
  const [digits] = running
  const next = String(Number(digits) + 1).padStart(digits.length, '0')
  return certNo.slice(0, running.index) + next + certNo.slice(running.index + digits.length)
}

/** Asked where the book has this number already, with the next one that is free; '' for a number of its own. */
export function sameNumber(orders: readonly ShippingOrder[], productType: string, certNo: string, certDate: string) {
  const isOfBook = (one: ShippingOrder) => (one.productType === 'Latex') === (productType === 'Latex')
  const issued = new Map(
    orders
      .filter((one) => one.certNo && one.certDate && isOfBook(one))
      .map((one) => [certNoKey(one.certNo!, one.certDate!), one.orderNo]),
  )
  const taken = certNo && issued.get(certNoKey(certNo, certDate))
  if (!taken) return ''
  let free = nextCertNo(certNo, certDate)
  while (free && issued.has(certNoKey(free, certDate))) free = nextCertNo(free, certDate)
  return `Số chứng chỉ ${certNo} đã cấp cho CTGH ${taken}.${free && ` Số còn trống: ${free}.`}`
}
