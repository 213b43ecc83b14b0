// Where somebody is, in words and as a link, for those who are to find them.
import { EMERGENCY } from '#danduong/constants'
import { lotCentre, getLotName } from '#danduong/map/lots'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { metresApart } from '#danduong/routing/geometry'
import { formatDistance } from '#danduong/turns/words'
import { lotBeside } from '#danduong/voice/roadside'

/** "lô VA-1.1", "gần lô VA-1.1 (350 m)"; '' far from all gardens. */
export function nearLot(): string {
  const at = ownLngLat()
  const map = page.geoJsonData
  if (!at || !map) return ''
  const beside = lotBeside(map, ...at)
  if (beside) return `lô ${getLotName(beside)}`
  let best: { name: string; away: number } | undefined
  for (const lot of map.features) {
    const centre = lotCentre(lot)
    const away = centre ? metresApart(centre, at) : Infinity
    if (away < (best?.away ?? 3000)) best = { name: getLotName(lot), away }
  }
  return best ? `gần lô ${best.name} (${formatDistance(best.away)})` : ''
}

export const ownCoordinates = () => {
  const at = ownLngLat()
  return at ? `${at[1].toFixed(6)}, ${at[0].toFixed(6)}` : ''
}
export const mapLink = () => EMERGENCY.mapLink + ownCoordinates().replace(' ', '')

export function whereText(before: string): string {
  const lot = nearLot()
  return `${before}: ${ownCoordinates()}${lot ? ` — ${lot}` : ''}. ${mapLink()}`
}
/** A text message that only waits to be sent: it needs a signal, but no internet. */
export const messageLink = (phone: string, text: string) =>
  `sms:${phone.replace(/[^\d+]/g, '')}?body=${encodeURIComponent(text)}`
