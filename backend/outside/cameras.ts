// The cloud of the maker of the garden cameras: the company's own access to it, or a stand-in that draws its pictures.
import type { CameraDevice, CameraPicture } from '#records/cameras'
import { showDayTime } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { onlyInSample } from './stand-ins'

/** What the stand-in knows. */
export const sampleDevices: readonly CameraDevice[] = [
  'Cổng vườn Veloa',
  'Chốt đội Sarvel',
  'Ngã ba Ubrel',
  'Cổng Nhà máy A3',
  'Bãi mủ Jalvo',
  'Kho vật tư Quenby',
  'Cầu suối Tirnu',
].map((ten, at) => ({ serial: `MAU00${at + 1}D7F`, ten, kenh: '0' }))

async function askCloud(path: string, body: object) {
  const { CAMERA_ADDRESS = '', CAMERA_KEY = '' } = process.env
  const response = await fetch(`${CAMERA_ADDRESS}/${path}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${CAMERA_KEY}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(60_000), // a camera that sleeps takes up to 25 seconds
  })
  if (!response.ok) throw new Error(`Camera: HTTP ${response.status}`)
  return response.json() as Promise<unknown>
}
const cloud = () => !!process.env.CAMERA_ADDRESS

/**
 * The cameras that are shared with the company's account. `CAMERA_ADDRESS` answers a POST to `/devices` with a list of
 * { serial, ten, kenh } and one to `/snapshot` with a `CameraPicture`, for the bearer of `CAMERA_KEY`.
 */
export async function cameraDevices(): Promise<CameraDevice[]> {
  if (!cloud()) {
    onlyInSample('Dịch vụ camera')
    return [...sampleDevices]
  }
  const answer = await askCloud('devices', {})
  if (!Array.isArray(answer)) throw new Error('Camera: a list is expected')
  return answer.map(({ serial, ten, kenh }: Partial<CameraDevice>) => ({
    serial: String(serial ?? '').toUpperCase(),
    ten: String(ten ?? ''),
    kenh: String(kenh ?? '0'),
  }))
}

/** Minutes after which a camera of the stand-in sleeps again. */
const AWAKE_MINUTES = 3
const woken = new Map<string, number>()

/** Wakes the camera where that is needed and takes a picture. */
export async function takePicture(camera: Omit<CameraDevice, 'ten'> & { ten?: string }): Promise<CameraPicture> {
  const { serial, kenh } = camera
  if (cloud()) return (await askCloud('snapshot', { serial, kenh })) as CameraPicture
  onlyInSample('Dịch vụ camera')
  const now = new Date()
  const daDanhThuc = now.getTime() - (woken.get(serial) ?? 0) > AWAKE_MINUTES * 60_000
  woken.set(serial, now.getTime())
  const picture = samplePicture(camera.ten || serial, now)
  return { url: `data:image/svg+xml,${encodeURIComponent(picture)}`, chupLuc: now.toISOString(), daDanhThuc }
}

/** Rows of rubber trees, and in large letters that this is no photo. */
function samplePicture(name: string, at: Date) {
  const trees = [-5, -4, -3, -2, -1, 1, 2, 3, 4, 5].flatMap((row) =>
    [1, 0.6, 0.36, 0.2].map((near) => {
      const [x, foot] = [480 + row * 150 * near, 250 + 270 * near]
      const [wide, high] = [14 * near, 230 * near]
      return `<rect x="${x - wide / 2}" y="${foot - high}" width="${wide}" height="${high}" fill="#6b5b45"/>
<ellipse cx="${x}" cy="${foot - high}" rx="${85 * near}" ry="${62 * near}" fill="#2f6b3a" opacity=".85"/>`
    }),
  )
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 960 540" font-family="sans-serif">
<rect width="960" height="540" fill="#cfe3ee"/><rect y="250" width="960" height="290" fill="#8a7a52"/>
${trees.reverse().join('')}
<rect y="225" width="960" height="80" fill="#000" opacity=".55"/>
<text x="480" y="280" font-size="44" font-weight="bold" fill="#fff" text-anchor="middle">ẢNH MẪU — KHÔNG PHẢI ẢNH THẬT</text>
<text x="24" y="510" font-size="28" fill="#fff" stroke="#000" stroke-width=".6">${escapeHtml(name)} · ${showDayTime(at)}</text>
</svg>`
}
