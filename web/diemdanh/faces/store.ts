// The faces that this device can recognise: one record for each person in the page's own store.
import { offlineDB } from '#diemdanh/offline/store'
import { createImageFromBlob } from '#diemdanh/page'
import { thisMoment } from '#utils/dates'
import { publish } from '#utils/modules'
import type { FaceRecord } from './core/match'

export type { FaceRecord }

const STORE = 'faceDescriptors'
const THUMBNAIL_PX = 80

const opened = () => {
  if (!offlineDB) throw new Error('Bộ nhớ trên máy chưa mở được')
  return offlineDB
}

/** The unit's faces are on their way to this device. */
export const facesArriving = { now: false }

const followers: (() => unknown)[] = []
let told: ReturnType<typeof setTimeout> | undefined
/** Runs after faces came or went; once after many of them. */
export const whenFacesChange = (run: () => unknown) => void followers.push(run)
export function facesChanged() {
  clearTimeout(told)
  told = setTimeout(() => {
    for (const run of followers) void run()
  }, 100)
}

/** The size that fits the box; small pictures stay as they are. */
export function fittedSize(width: number, height: number, maxWidth: number, maxHeight: number): [number, number] {
  if (width > height) return width > maxWidth ? [maxWidth, Math.round((height * maxWidth) / width)] : [width, height]
  return height > maxHeight ? [Math.round((width * maxHeight) / height), maxHeight] : [width, height]
}

/** A small JPEG as a data address. */
async function createThumbnail(photo: Blob, maxWidth: number, maxHeight: number) {
  const image = await createImageFromBlob(photo)
  const [width, height] = fittedSize(image.naturalWidth, image.naturalHeight, maxWidth, maxHeight)
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(image, 0, 0, width, height)
  return canvas.toDataURL('image/jpeg', 0.7)
}

/** Replaces what the device knew of the person. */
export async function saveFaceDescriptor(
  employeeId: string,
  employeeName: string,
  employeeCode: string,
  descriptor: ArrayLike<number>,
  photo?: Blob,
) {
  const timestamp = thisMoment().toISOString()
  const record: FaceRecord = { employeeId, employeeName, employeeCode, descriptor: Array.from(descriptor), timestamp }
  if (photo)
    try {
      record.thumbnail = await createThumbnail(photo, THUMBNAIL_PX, THUMBNAIL_PX)
    } catch (error) {
      console.warn('[thumbnail]', error)
    }
  await opened().put(STORE, record)
  facesChanged()
  return true
}

/** In the order of their ids. Fails where the device cannot keep faces. */
export const getAllRegisteredFaces = async (): Promise<FaceRecord[]> => opened().getAll(STORE)
export const countFaces = async () => opened().count(STORE)

export async function deleteFaceDescriptor(employeeId: string) {
  await opened().delete(STORE, employeeId)
  facesChanged()
  return true
}

export async function clearFaceStore() {
  await opened().clear(STORE)
  facesChanged()
}

publish({ saveFaceDescriptor, createThumbnail, getAllRegisteredFaces, deleteFaceDescriptor })
