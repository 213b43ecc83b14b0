// The code of an order, by which its signed letter finds it again.
import type { SupplyOrder } from '#records/supplies'
import { CODE_CHARACTERS } from '#vpp/constants'
import { thisMoment, today } from '#utils/dates'

/** "VPP-2702-A7KD": year and month in Vietnam, four signs by chance. */
export function taoMaDK(now = thisMoment(), random: () => number = Math.random) {
  const signs = Array.from(
    { length: 4 },
    () => CODE_CHARACTERS[Math.floor(random() * CODE_CHARACTERS.length) % CODE_CHARACTERS.length],
  )
  return `VPP-${today(now).slice(2, 7).replace('-', '')}-${signs.join('')}`
}

/** The one name of an order, on lists, letters and slips. Older orders have none but their id. */
export const codeOf = ({ id, maDK }: Pick<SupplyOrder, 'id'> & Partial<Pick<SupplyOrder, 'maDK'>>) =>
  maDK || id.slice(-6).toUpperCase()
