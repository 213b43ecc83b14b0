// The station's cards with what the company knows of their vehicles: team, seats, note and customer group.
import type { CatalogAdditions, StationCard } from '#records/fuel'
import { unaccented, normCode } from '#utils/text'
import type { FullCard } from '#nhienlieu/core/fills'
import { page } from '#nhienlieu/page'

/** The key under which a vehicle's data stand; '' for a card without a plate. */
export const khoaBS = normCode

export function fullCards(cards: readonly StationCard[], { nhom = [], xe = {} }: CatalogAdditions): FullCard[] {
  const groups = new Map(nhom.flatMap((group) => (group.khop ?? []).map((name) => [unaccented(name), group] as const)))
  return cards.map(({ rfid, bienSo = '', taiXe = '', soNB = '', nhom: customer = '' }) => {
    const { to = '', soCho = '', ghiChu = '' } = xe[khoaBS(bienSo)] ?? {}
    const name = unaccented(customer)
    const group = name ? groups.get(name) : undefined
    // A customer of the station that belongs to no group yet stands for itself.
    const { id, ten } = group ?? { id: `_tram-${name}`, ten: customer || 'Chưa xếp nhóm' }
    return { rfid, bienSo, taiXe, soNB, to, soCho, ghiChu, nhomId: id, nhomTen: ten }
  })
}

/** A new list at each call, which the caller may sort. */
export const dsTheDayDu = () => fullCards(page.tomTat.dsThe ?? [], page.boSung)
