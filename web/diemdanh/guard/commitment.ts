// A guard's own choice about the recording of positions, as the shared notice keeps it.
import { GpsCamKet } from '#profile/gps-cam-ket'
import type { PositionChoice } from '#records/position-commitment'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'

export type SharingChoice = PositionChoice['luaChon'] | null

const MAX_AGE_MS = 180_000
const TIMEOUT_MS = 10_000
let ttDem: { uid: string; choice: SharingChoice; at: number } | undefined
const remember = (uid: string, choice: SharingChoice) => {
  ttDem = { uid, choice, at: Date.now() }
  return choice
}

export function napCamKet(uid: string) {
  const phienBanApp = document.querySelector<HTMLMetaElement>('meta[name=app-build]')?.content ?? ''
  const khiDoi = (choice: SharingChoice) => {
    remember(uid, choice)
    changed('positionAgreement')
  }
  GpsCamKet.cauHinh({ app: 'rerididuva-catruc', khoa: uid, phienBanApp, khiDoi })
  return GpsCamKet
}

/** The valid choice of this account; null when there is none. */
export async function trangThaiViTri(uid: string): Promise<SharingChoice> {
  if (ttDem?.choice && ttDem.uid === uid && Date.now() - ttDem.at < MAX_AGE_MS) return ttDem.choice
  const notice = napCamKet(uid)
  const late = new Promise<never>((_, fail) => setTimeout(() => fail(new Error('Máy chủ chưa trả lời')), TIMEOUT_MS))
  const stored = await Promise.race([notice.trangThai(), late]).catch(() => notice.boNho())
  return remember(uid, (stored?.hopLe && stored.luaChon) || null)
}

/** The choice as the server has it now: it may have been changed on another device. */
export function rereadPositionChoice(uid: string) {
  ttDem = undefined
  return trangThaiViTri(uid)
}

/** Asks when there is no valid choice. */
export async function xacNhanViTri(uid: string): Promise<SharingChoice> {
  try {
    return remember(uid, await napCamKet(uid).yeuCau())
  } catch (error) {
    console.warn('[position]', error)
    return null
  }
}

/** The person's own view of it; `khiDoi` hears of a changed choice. */
export function moXemCamKet(uid: string, onChange: (choice: SharingChoice) => unknown) {
  const notice = napCamKet(uid)
  notice.cauHinh({
    khiDoi: (choice) => {
      remember(uid, choice)
      onChange(choice)
    },
  })
  void notice.moXem()
}

publish({ napCamKet, trangThaiViTri, xacNhanViTri, moXemCamKet })
declare module '#utils/news' {
  interface News {
    /** The person agreed to the recording of positions, or took the agreement back. */
    positionAgreement: void
  }
}
