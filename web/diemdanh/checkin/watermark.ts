// Writes place and time at the foot of every photo that proves something.
import { jpegOf } from '#diemdanh/camera/camera'
import { createImageFromBlob, formatDistance, here, type Place } from '#diemdanh/page'
import { findNearestLot } from '#diemdanh/place/lots'
import { showDay, timeOf } from '#utils/dates'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { lotNameOf } from './core/record'

/** "QB12 - Quenby (350 m) | 11.512345, 106.612345"; without a lot the coordinates, or what `alone` makes of them. */
export function describePlace({ latitude, longitude }: Place, alone = (coordinates: string) => coordinates) {
  // Six decimals are always written, so 11.5 becomes "11.500000" and the text keeps its form.
  const coordinates = `${latitude.toFixed(6)}, ${longitude.toFixed(6)}`
  const lot = findNearestLot(latitude, longitude)
  // `alone` is asked only here, where no lot was found; with a lot the coordinates always follow
  // its name.
  if (!lot) return alone(coordinates)
  const farm = lot.nongTruong ? ` - ${lot.nongTruong}` : ''
  return `${lotNameOf(lot)}${farm} (${formatDistance(lot.distance)}) | ${coordinates}`
}

/** "05:42:10 24/12/2026" */
export const clockText = (now = new Date(rightNow())) =>
  `${timeOf(now)}:${String(now.getSeconds()).padStart(2, '0')} ${showDay(now)}`

/** The same picture with a dark bar below. */
export async function addWatermark(picture: Blob | HTMLCanvasElement): Promise<Blob> {
  // A canvas can be drawn as it is; a Blob must first be decoded into an image.
  const source = picture instanceof Blob ? await createImageFromBlob(picture) : picture
  // For an image element width and height may be those of its layout; the natural ones are the
  // pixels of the photo, so nothing is scaled or cut.
  const [width, height] =
    source instanceof HTMLImageElement ? [source.naturalWidth, source.naturalHeight] : [source.width, source.height]
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const pen = canvas.getContext('2d')!
  pen.drawImage(source, 0, 0)
  pen.fillStyle = 'rgba(0, 0, 0, 0.5)'
  // The bar covers the lowest 40 pixels and the photo keeps its size. At a height of 480 it runs
  // from 440 to 480, with the two lines of text at 458 and 474.
  pen.fillRect(0, height - 40, width, 40)
  pen.fillStyle = '#fff'
  pen.font = '12px Arial'
  // A missing position does not stop the photo: the bar then says "GPS N/A" beside the time.
  pen.fillText(`📍 ${here.position ? describePlace(here.position) : 'GPS N/A'}`, 10, height - 22)
  pen.fillText(`🕐 ${clockText()}`, 10, height - 6)
  return jpegOf(canvas, 0.9)
}

publish({ addWatermark })
