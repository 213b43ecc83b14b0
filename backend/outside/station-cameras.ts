// The cameras at the waste-water stations: the company's camera server, or a stand-in that draws their pictures.
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { png } from '#backend/png'
import { stations } from '#moitruong/constants'
import type { LiveLink } from '#records/environment'
import { showDayTime } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { isSample } from './stand-ins'

export interface CameraHere {
  tag: string
  cam: string
  name: string
  web?: string
}

const server = () => process.env.STATION_CAMERAS_ADDRESS
async function ask(path: string, question: Record<string, string> = {}) {
  const response = await fetch(`${server()}/${path}?${new URLSearchParams(question)}`, {
    headers: { authorization: `Bearer ${process.env.STATION_CAMERAS_KEY ?? ''}` },
    signal: AbortSignal.timeout(30_000),
  })
  if (!response.ok) throw new Error(`Máy chủ camera: HTTP ${response.status}`)
  return response
}

/**
 * `STATION_CAMERAS_ADDRESS` answers `/cameras` with a list of { tag, cam, name, web }, `/picture?tag=…&cam=…` with an
 * image and `/live?tag=…&cam=…` with a `LiveLink`, for the bearer of `STATION_CAMERAS_KEY`.
 */
export async function stationCameras(): Promise<CameraHere[]> {
  if (server()) return (await (await ask('cameras')).json()) as CameraHere[]
  return isSample() ? sampleCameras : []
}

export async function cameraPicture(camera: CameraHere): Promise<{ bytes: Uint8Array | string; type: string }> {
  if (!server()) return { bytes: still(camera), type: 'image/svg+xml' }
  const response = await ask('picture', { tag: camera.tag, cam: camera.cam })
  const type = response.headers.get('content-type') ?? ''
  if (!type.startsWith('image/')) throw new Error(`Máy chủ camera: không phải ảnh (${type})`)
  return { bytes: new Uint8Array(await response.arrayBuffer()), type }
}

/** Without a host it is one of our own server functions. Null: the camera has no live picture. */
export async function liveLink({ tag, cam }: CameraHere): Promise<LiveLink | null> {
  if (server()) return (await (await ask('live', { tag, cam })).json()) as LiveLink | null
  return { cam, mode: cam === FILMED ? 'mse' : 'mjpeg', url: `envCamLive?ticket=${newTicket(tag, cam)}` }
}

// ---- the stand-in

const sampleCameras: CameraHere[] = Object.keys(stations).flatMap((tag) => [
  { tag, cam: 'ho', name: 'Hồ điều hòa' },
  { tag, cam: 'xa', name: 'Cửa xả' },
])

/** The camera that sends video; the others send one picture after the other. */
const FILMED = 'xa'

/** An image element sends no token: who may watch gets an address that holds for some minutes. */
const TICKET_MS = 10 * 60_000
const tickets = new Map<string, { tag: string; cam: string; until: number }>()
function newTicket(tag: string, cam: string) {
  const now = Date.now()
  for (const [old, { until }] of tickets) if (until < now) tickets.delete(old)
  const ticket = randomBytes(18).toString('base64url')
  tickets.set(ticket, { tag, cam, until: now + TICKET_MS })
  return ticket
}

/** Until when the bearer may watch, in milliseconds, and what; null for a ticket that does not hold. */
export function mayWatch(ticket: string) {
  const found = tickets.get(ticket)
  return found && found.until > Date.now() ? { until: found.until, isFilm: found.cam === FILMED } : null
}

let water: Buffer | undefined
/** A short film of moving water, which may follow itself without an end. */
export const sampleFilm = () => (water ??= readFileSync(resolve(import.meta.dirname, 'sample-water.webm')))
/** Milliseconds that it lasts. */
export const FILM_LASTS = 3900

/** A basin with its outlet, and in large letters that this is no photo. */
function still({ tag, cam, name }: CameraHere, at = new Date()) {
  const waves = [0, 1, 2, 3, 4, 5].map((row) => {
    const y = 300 + row * 38
    return `<path d="M0 ${y}q60 -14 120 0t120 0 120 0 120 0 120 0 120 0 120 0 120 0" stroke="#cfe8ee" stroke-width="3" fill="none" opacity=".5"/>`
  })
  const outlet =
    cam === 'xa' &&
    '<rect x="380" y="190" width="200" height="90" rx="12" fill="#6b7280"/><path d="M410 250h140l24 120H386z" fill="#bfe3ec" opacity=".85"/>'
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 960 540" font-family="sans-serif">
<rect width="960" height="540" fill="#d9e6ea"/><rect y="180" width="960" height="90" fill="#8b9a7a"/><rect y="260" width="960" height="280" fill="#4f8a99"/>
${waves.join('')}${outlet || ''}
<rect y="60" width="960" height="80" fill="#000" opacity=".55"/>
<text x="480" y="115" font-size="44" font-weight="bold" fill="#fff" text-anchor="middle">ẢNH MẪU — KHÔNG PHẢI ẢNH THẬT</text>
<text x="24" y="510" font-size="28" fill="#fff">${escapeHtml(stations[tag]?.name ?? tag)} · ${escapeHtml(name)} · ${showDayTime(at)}</text>
</svg>`
}

const [WIDE, HIGH] = [320, 180]
/** "MẪU", as dots. */
const letters = ['0000000011000000000', '0000000110110000000', '0000001001001000000', '1000100011100100010', '1101100100010100010', '1010100111110100010', '1000100100010100010', '1000100100010011100'] // prettier-ignore

export const FRAME_LASTS = 400
let last = { count: 0, picture: Buffer.alloc(0) }
/** Moving water, as a PNG: drawn once for all who watch. */
export function sampleFrame() {
  const count = Math.floor(Date.now() / FRAME_LASTS)
  if (count !== last.count) last = { count, picture: draw(count) }
  return last.picture
}

function draw(count: number) {
  const rows = Buffer.alloc(HIGH * (1 + WIDE * 3))
  for (let y = 0; y < HIGH; y++)
    for (let x = 0; x < WIDE; x++) {
      const dot = letters[Math.floor((y - 20) / 5)]?.[Math.floor((x - 20) / 5)] === '1'
      const wave = y < 70 ? 0 : Math.round(12 * Math.sin(x / 9 + y / 5 + count / 2))
      const colour = dot ? [255, 255, 255] : y < 70 ? [139, 154, 122] : [79 + wave, 138 + wave, 153 + wave]
      rows.set(colour, y * (1 + WIDE * 3) + 1 + x * 3)
    }
  return png(WIDE, HIGH, rows)
}
