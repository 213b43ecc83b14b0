// Whose contracts and goods the page shows: the company's own, or those of the chosen processing partner.
import type {} from './page'
import { modules } from '#utils/modules'

export const inScope = ({ origin, tollPartnerId = '' }: { origin?: string; tollPartnerId?: string }) => {
  if (modules.eudrIsPartner) return tollPartnerId === modules.eudrPartnerId
  if ((modules.getEudrMode?.() ?? 'company') !== 'toll') return origin !== 'toll'
  const partner = modules.getTollPartner?.()
  return origin === 'toll' && (!partner || tollPartnerId === partner)
}
