// The code by which a hand-over's vehicle is named everywhere: "1-61C-123.45-2-100P-261123", of a team's own "VA2-261123".
import type { Handover } from '#records/handovers'
import { tripNumber } from './newest-handovers'

/** `day` stands in for a hand-over that names none. */
export function handoverCode(handover: Partial<Handover>, day = ''): string {
  if (handover.deliveryCode) return handover.deliveryCode
  const date = (handover.ngay || day).slice(2, 10).replaceAll('-', '')
  const suffix = date && `-${date}`
  const trip = tripNumber(handover)
  if (handover.vehicleCategory === 'self') {
    const team = handover.idphongban ?? ''
    return `${team.replace(/[^A-Z]/g, '') || team}${trip}${suffix}`
  }
  const parts = [handover.rubberGrade || 1, handover.vehicleNo, trip > 1 && trip, handover.certified && '100P']
  return parts.filter(Boolean).join('-') + suffix
}
