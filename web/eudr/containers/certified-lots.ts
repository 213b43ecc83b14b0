// Lots that were exchanged while a container was loaded, after the laboratory had named the others in the certificate.
import { SHIPPING_ORDERS, type ShippingOrder } from '#records/quality-shipping'
import { lotById } from '#eudr/lots/lot-store'
import { modules } from '#utils/modules'
import { compareText, spellings } from '#utils/text'
import type { ContainerJob } from './container-write'
import { lotsByKeys, findByValues, packedNow } from './failed-lots'

/** What the certificates of a delivery do not name of its containers. Partners do not read the company's results. */
export async function uncertified(jobs: readonly ContainerJob[], delivery = ''): Promise<string[]> {
  const packed = [...new Set(jobs.flatMap(packedNow))]
  if (!packed.length || !delivery || modules.eudrIsPartner) return []
  const orders = await findByValues<ShippingOrder>(SHIPPING_ORDERS, 'orderNo', spellings(delivery))
  const issued = orders.filter((one) => one.productType !== 'Latex' && one.certifiedLots?.length)
  const keys = new Set(issued.flatMap(({ certifiedLots = [] }) => certifiedLots))
  if (!keys.size) return []
  const named = await lotsByKeys(keys)
  // Of a sample whose lot is not found any of them may be meant.
  if (named.length < keys.size || named.some(({ lot }) => !lot)) return []
  const others = packed.filter((id) => !named.some(({ lot }) => lot!.id === id)).map((id) => lotById(id)?.code ?? id)
  const numbers = issued.map(({ certNo }) => certNo).filter(Boolean)
  const paper = ['Chứng chỉ chất lượng', numbers.join(', '), 'của chỉ thị này'].filter(Boolean).join(' ')
  const own = named.map(({ lot }) => lot!.code ?? lot!.id).sort(compareText)
  return others.length
    ? [
        `${paper} ghi lô ${own.join(', ')}, không ghi lô ${others.join(', ')}: xếp lô có ghi, hoặc báo phòng kiểm nghiệm cấp thêm.`,
      ]
    : []
}
