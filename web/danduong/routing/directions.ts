// The directions service: routes on all roads, while there is a network.
import { directionsService } from '#danduong/constants'
import type { DirectionsAnswer } from './route'

const TIMEOUT_MS = 8000

/** Both ends as "lng,lat". Every failure is an answer without routes. */
export async function fetchMapboxDirections(start: string, end: string): Promise<DirectionsAnswer> {
  // A device that knows it is offline answers at once instead of waiting out the limit.
  if (!navigator.onLine) return { routes: [] }
  const query = new URLSearchParams({
    geometries: 'geojson',
    steps: 'true',
    overview: 'full',
    alternatives: 'true',
    continue_straight: 'true',
    language: 'vi',
    access_token: directionsService.token,
  })
  const patience = new AbortController()
  const timer = setTimeout(() => patience.abort(), TIMEOUT_MS)
  try {
    const address = `${directionsService.address}/directions/v5/mapbox/driving/${start};${end}?${query}`
    const response = await fetch(address, { signal: patience.signal })
    // The limit covers the wait for the response to begin; its body is read without one.
    clearTimeout(timer)
    if (!response.ok) return { routes: [] }
    const answer = (await response.json()) as Partial<DirectionsAnswer> | null
    // The body may be null or lack its list, and callers rely on `routes` being an array.
    return Array.isArray(answer?.routes) ? (answer as DirectionsAnswer) : { routes: [] }
  } catch (error) {
    console.warn('[Chỉ đường]', error)
    return { routes: [] }
  } finally {
    // A failed `fetch` skips the call above, so the timer is cleared here too; clearing twice does
    // no harm.
    clearTimeout(timer)
  }
}
