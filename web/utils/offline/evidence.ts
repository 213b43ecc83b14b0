// Photos from the field: made small on the device before they are sent, with the place where they were taken.
import { thisMoment } from '#utils/dates'
import { pathPart, uploadFile } from './attachments'

interface Size {
  /** Pixels of the longer side at most; smaller pictures keep their size. */
  longest?: number
  /** JPEG quality, 0 to 1. */
  quality?: number
  /** "image/png" keeps what is transparent. */
  type?: string
}

export function shrunkSize(width: number, height: number, longest: number) {
  const scale = Math.min(1, longest / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** The picture no larger than needed, as a JPEG unless told otherwise. Fails when the file cannot be read as a picture. */
export async function shrinkPicture(
  picture: Blob,
  { longest = 1280, quality = 0.82, type = 'image/jpeg' }: Size = {},
): Promise<Blob> {
  const image = new Image()
  image.src = URL.createObjectURL(picture)
  try {
    await image.decode()
    const canvas = document.createElement('canvas')
    Object.assign(canvas, shrunkSize(image.naturalWidth, image.naturalHeight, longest))
    const context = canvas.getContext('2d')!
    if (type === 'image/jpeg') {
      context.fillStyle = '#fff' // JPEG turns what is transparent black
      context.fillRect(0, 0, canvas.width, canvas.height)
    }
    context.drawImage(image, 0, 0, canvas.width, canvas.height)
    const small = await new Promise<Blob | null>((done) => canvas.toBlob(done, type, quality))
    if (!small) throw new Error('Không xử lý được ảnh')
    return small
  } finally {
    URL.revokeObjectURL(image.src)
  }
}

/** Uploads a photo made small, or as it was chosen when that fails, and answers its address. */
export async function uploadPhoto(folder: string, lotCode: string, file: Blob, prefix = ''): Promise<string> {
  const photo = await shrinkPicture(file).catch(() => file)
  return uploadFile(photoPath(folder, lotCode, prefix), photo)
}
export const photoPath = (folder: string, lotCode: string, prefix = '') =>
  `${folder}/${pathPart(lotCode)}/${prefix}${Date.now()}_${Math.floor(Math.random() * 1000)}.jpg`

/** Where a record was made. */
export interface TakenPosition {
  lat: number
  lng: number
  /** Metres. */
  acc: number
  /** ISO text. */
  at: string
}

export class NoPosition extends Error {
  constructor(readonly reason: 'missing' | 'denied' | 'late' | 'failed') {
    super(reason === 'denied' ? 'Chưa cho phép app dùng vị trí' : 'Không lấy được vị trí GPS')
    this.name = 'NoPosition'
  }
}

/** One exact position of the device; fails with `NoPosition`. */
export function takePosition({ timeout = 9000, decimals = 6, maximumAge = 0 } = {}): Promise<TakenPosition> {
  return new Promise((done, fail) => {
    if (!navigator.geolocation) return fail(new NoPosition('missing'))
    const cut = (degrees: number) => Number(degrees.toFixed(decimals))
    navigator.geolocation.getCurrentPosition(
      ({ coords }) =>
        done({
          lat: cut(coords.latitude),
          lng: cut(coords.longitude),
          acc: Math.round(coords.accuracy || 0),
          at: thisMoment().toISOString(),
        }),
      ({ code }) => fail(new NoPosition(code === 1 ? 'denied' : code === 3 ? 'late' : 'failed')),
      { enableHighAccuracy: true, timeout, maximumAge },
    )
  })
}
