// The cameras as this page knows them, and what their maker's service knows.
import { type Camera, type CameraDevice, CAMERAS } from '#records/cameras'
import { SanluongMap } from '#sanluong/map/lot-map'
import { thisMoment } from '#utils/dates'
import { collection, db, getDocsFromCache, getDocsFromServer } from '#utils/db'
import { NoPosition, takePosition } from '#utils/offline/evidence'
import { callFunction } from '#utils/server/functions'
import type { Point } from '#utils/map/geo'
import { me } from '#utils/me'
import { notify } from '#utils/notify'
import { settings } from '#utils/settings'
import { byText } from '#utils/text'
import { reasonOf } from '#utils/reason'

export type PlacedCamera = Camera & { id: string }

export const cameras: PlacedCamera[] = []
let loaded = false

export const cameraOf = (id: string | undefined) => cameras.find((camera) => camera.id === id)
export const isRefused = (error: unknown) => !!(error as { code?: string }).code?.endsWith('permission-denied')
export const mayEditCameras = (what: string) => {
  if (!me.isAdmin) notify(`Chỉ admin được ${what}.`, 'error')
  return me.isAdmin
}

/** Also those that other devices have added or deleted meanwhile; without a network what this device knows. */
export async function loadCameras(force = false) {
  if (loaded && !force) return
  const all = collection(db, CAMERAS)
  try {
    const found = await getDocsFromServer(all).catch((error: unknown) => {
      if (isRefused(error)) throw error
      return getDocsFromCache(all)
    })
    if (found.empty && found.metadata.fromCache) return
    const next = found.docs
      .map((one) => {
        const stored = one.data() as Partial<Camera>
        // Older ones hold their place as texts, or their channel as a number.
        const [lat, lng] = [Number(stored.lat), Number(stored.lng)]
        return { ten: '', serial: '', ...stored, kenh: `${stored.kenh ?? ''}`, lat, lng, id: one.id } as PlacedCamera
      })
      .filter((one) => !one.deletedAt)
    cameras.splice(0, cameras.length, ...next.sort(byText(({ ten }) => ten)))
    loaded = true
  } catch (error) {
    console.warn('[Camera]', error)
    if (isRefused(error))
      notify(`Chưa mở quyền đọc cho danh sách camera — cần deploy firestore.rules (match /${CAMERAS})`, 'error')
  }
}

/** Rises when a place that somebody began to take is not wanted any more. */
export const placing = { turn: 0 }

let devices: Promise<CameraDevice[]> | undefined

/** The cameras that are shared with the company's account; kept after the first answer. */
export function loadDevices() {
  devices ??= callFunction<{ thietBi?: CameraDevice[] }>('sanluongCamThietBi', {}, settings.plainRegion)
    .then(({ thietBi = [] }) => thietBi)
    .catch((error: unknown) => {
      devices = undefined
      throw error
    })
  return devices
}

/** The lot at a place, as a camera keeps it. */
export function lotAtPlace({ lat, lng }: Point): Pick<Camera, 'loCode' | 'loName'> {
  const plot = SanluongMap.loTaiDiem(lat, lng)
  return { loCode: plot?.loCode || plot?.code || '', loName: plot?.name || plot?.code || '' }
}

export function authorStamps() {
  return {
    updatedAt: thisMoment().toISOString(),
    updatedBy: me.id,
    updatedByName: me.name,
  }
}

/** Says why a write failed. */
export function tellFailure(error: unknown, what = 'Lưu') {
  console.error('[Camera]', error)
  notify(
    isRefused(error)
      ? `Máy chủ từ chối ghi — chưa deploy firestore.rules cho ${CAMERAS}`
      : `${what} hỏng: ${reasonOf(error)}`,
    'error',
  )
}

const noPosition: Record<NoPosition['reason'], string> = {
  missing: 'Máy/trình duyệt không hỗ trợ định vị',
  denied: 'Chưa cho phép app dùng vị trí — bật quyền Vị trí cho trình duyệt rồi thử lại',
  late: 'Chờ GPS quá lâu — ra chỗ thoáng, bật GPS rồi thử lại',
  failed: 'Không lấy được vị trí',
}

/** The device's position; without one it says why. */
export async function positionNow() {
  try {
    return await takePosition({ timeout: 20_000, decimals: 7 })
  } catch (error) {
    notify(noPosition[error instanceof NoPosition ? error.reason : 'failed'], 'error')
    return undefined
  }
}
export const isRough = (metres: number) => metres > 30
