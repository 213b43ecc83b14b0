// What the server knows of the stations' cameras: their latest pictures, and links to the live ones.
import type { LiveLink, StationCamera } from '#records/environment'
import { absoluteMinutes, timeNow, today } from '#utils/dates'
import { fetchFunction, functionsAddress } from '#utils/server/functions'
import { rightNow } from '#utils/server/server-clock'

async function camFetch<Answer>(query: Record<string, string>): Promise<Answer> {
  const response = await fetchFunction(`envCamSnap?${new URLSearchParams(query)}`)
  const answer = (await response.json().catch(() => ({}))) as Answer & { error?: string }
  if (!response.ok) throw new Error(answer.error || `HTTP ${response.status}`)
  return answer
}

export const camerasOf = async (tag: string) => (await camFetch<{ cams?: StationCamera[] }>({ tag })).cams ?? []

/** The live picture of one camera. */
export async function liveOf(tag: string, cam: string): Promise<LiveLink> {
  const { cams = [] } = await camFetch<{ cams?: LiveLink[] }>({ tag, live: '1' })
  const link = cams.find((one) => one.cam === cam)
  if (!link) throw new Error('Camera này chưa cấu hình xem trực tiếp')
  return { ...link, url: new URL(link.url, `${functionsAddress()}/`).href }
}

/** The address of a stored picture. The next one has the same path: `taken` tells them apart. */
export async function camImgUrl(path: string, taken = '') {
  const { fileAt, getDownloadURL } = await import('#utils/server/files')
  const address = await getDownloadURL(fileAt(path))
  return taken ? `${address}${address.includes('?') ? '&' : '?'}taken=${encodeURIComponent(taken)}` : address
}

/** Minutes after which a picture is marked as old. */
const OLD_MINUTES = 30
export function isOld({ date, t }: Pick<StationCamera, 'date' | 't'>, now = new Date(rightNow())) {
  const taken = date && t ? absoluteMinutes(date, t.slice(0, 5)) : null
  return taken !== null && absoluteMinutes(today(now), timeNow(now))! - taken > OLD_MINUTES
}
