// What a row of the lot book says at a glance: factory, equal codes, stock, origin.
import { html, nothing } from 'lit-html'
import type { FinishedLot } from '#records/finished-lots'
import { plotsOf, totalOf } from '#eudr/lots/core/lot-filter'
import { EudrFactories } from '#eudr/factories'
import { areHeld, tankList } from '#eudr/blending/tank-list'
import { leftBeside } from '#eudr/containers/core/beside'
import { containerBook, shippedStock } from '#eudr/containers/container-store'
import { showDay } from '#utils/dates'
import { missingTanks } from './lot-sources'
import { partnerName } from './lot-store'

const badge = (look: string, text: unknown, title = '') =>
  html`<span class="badge ${look}" title=${title || nothing}>${text}</span>`
const looks = {
  red: 'text-bg-danger',
  blue: 'bg-primary-subtle text-primary-emphasis',
  grey: 'bg-secondary-subtle text-secondary-emphasis',
  green: 'bg-success-subtle text-success-emphasis',
  yellow: 'bg-warning-subtle text-warning-emphasis',
}

/** Shipped bales, remembered until the next drawing. */
let counted = new Map<string, number>()
export const forgetShipped = () => void (counted = new Map())

export function shippedBales(lot: FinishedLot): number {
  let out = counted.get(lot.id)
  if (out === undefined) counted.set(lot.id, (out = shippedNow(lot)))
  return out
}
function shippedNow(lot: FinishedLot) {
  const total = totalOf(lot)
  try {
    return Math.min(total, shippedStock.lotShippedOut(lot))
  } catch (error) {
    console.warn('[EUDR] lots:', error)
  }
  return lot.status === 'shipped' ? total : 0
}

export const factoryBadge = ({ factory }: FinishedLot) =>
  factory ? badge(looks.blue, EudrFactories.shortName(factory)) : badge(looks.red, '? NM', 'Lô chưa gán nhà máy')

/** `twins`: the other records with the same code. */
export function twinBadge(lot: FinishedLot, twins: readonly FinishedLot[]) {
  if (!twins.length) return nothing
  const count = twins.length + 1
  const title = twins
    .map(
      (one) =>
        `${one.factory || '?'} · ${one.product || '?'} · SX ${showDay(one.productionDate) || '?'} · ${totalOf(one)} bành · đã xuất ${shippedBales(one)}`,
    )
    .join('\n')
  const double = twins.some(({ factory, product }) => factory === lot.factory && product === lot.product)
  return double
    ? badge(looks.red, `⚠ ${count} phiếu CÙNG mã, cùng NM+hạng — nghi nhân bản`, title)
    : badge(looks.grey, `↔ ${count} phiếu cùng mã (khác NM/hạng)`, title)
}

export function stockBadge(lot: FinishedLot) {
  const total = totalOf(lot)
  if (!total) return nothing
  const out = shippedBales(lot)
  const { ct, tay, ma } = shippedStock.lotShippedDetail(lot)
  if (!out) {
    const book = containerBook.loadedAt() ? `rồi (${containerBook.rows.length} container)` : 'CHƯA'
    const title = `LÔ ${lot.code ?? '?'}   (mã doc ${lot.id})
NM: ${lot.factory || '?'} · hạng: ${lot.product || '?'} · SX ${showDay(lot.productionDate) || '?'}
Đã xuất: ${ct} bành theo container${ma.length ? ` (${ma.join(', ')})` : ''} · ${tay} bành thủ công
Sổ container đã nạp: ${book}`
    return badge(looks.green, `🟢 còn ${total}`, title)
  }
  if (out < total) return badge(looks.yellow, `🟡 còn ${total - out}/${total}`)
  const beside = leftBeside(lot)
  const papers = lot.latexStorage ? 'phiếu xuất' : 'phiếu kho'
  const how = ma[0] ? ` · ${ma[0]}` : tay ? ' · thủ công' : beside > 0 ? ` · ${papers}` : ''
  const title = [
    ct && `${ct} bành theo container${ma.length ? ` ${ma.join(', ')}` : ''}`,
    tay && `${tay} bành xuất kho THỦ CÔNG (app Sản xuất)`,
    beside > 0 && `${beside} ${lot.latexStorage ? 'kg' : 'bành'} theo ${papers}`,
  ]
  return badge(looks.grey, `⚪ đã xuất hết${how}`, title.filter(Boolean).join(' · '))
}

/** Kilograms from purchases, and all that went into the lot's tanks. */
export function purchaseShare({ blendingRefs = [] }: FinishedLot) {
  const sum = { purchased: 0, total: 0 }
  for (const id of blendingRefs)
    for (const { allocatedKg = 0, deliveryId = '' } of tankList.byId(id)?.allocations ?? []) {
      if (!(allocatedKg > 0)) continue
      sum.total += allocatedKg
      if (deliveryId.startsWith('TDIEN|')) sum.purchased += allocatedKg
    }
  return sum
}

export function originBadge(lot: FinishedLot) {
  if (lot.origin === 'toll') return badge(looks.blue, `🤝 ${partnerName(lot.tollPartnerId) || 'GC'}`)
  if (!plotsOf(lot).length)
    return badge(
      looks.yellow,
      '🛒 Thu mua',
      'Nguồn mua ngoài — không có toạ độ lô vườn, không đủ điều kiện truy xuất EUDR',
    )
  if (!areHeld(lot.blendingRefs ?? [])) return badge(looks.green, '🏭 Cty …', missingTanks())
  const { purchased, total } = purchaseShare(lot)
  if (!purchased) return badge(looks.green, '🏭 Cty')
  return badge(
    looks.green,
    `🏭 Cty 🛒 ${Math.round((purchased / total) * 100)}% thu mua`,
    'Có lẫn mủ thu mua tiểu điền',
  )
}
