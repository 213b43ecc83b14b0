// Cameras: their short names on the map, and pasted lines that say where they stand.
import type { Camera, CameraDevice } from '#records/cameras'
import type { Point } from '#utils/map/geo'
import { unaccented } from '#utils/text'
import { docToaDo } from '#sanluong/reception-places/core/place-rules'

/** Whole words, without accents; longer forms first. */
const SHORT = [
  [/\bdiem tiep nhan\b/g, 'DTN'],
  [/\bdoi san xuat\b/g, 'doi'],
  [/\bnha may\b/g, 'NM'],
  [/\bvan phong\b/g, 'VP'],
  [/\bnga ba\b/g, 'N3'],
  [/\bnga tu\b/g, 'N4'],
  [/\b(camera|cam)\b/g, 'Cam'],
] as const

/** What stands under the camera's sign. */
export function shortName(name: string) {
  let short = unaccented(name)
  for (const [word, instead] of SHORT) short = short.replace(word, instead)
  return short.length > 12 ? `${short.slice(0, 12)}…` : short
}

/** A camera that is on the map, or a device that is not there yet. */
export interface CameraRow extends Pick<Camera, 'ten' | 'serial'> {
  key: string
}

/** The devices whose number no camera on the map has. */
export function freeDevices(devices: readonly CameraDevice[], placed: readonly Pick<Camera, 'serial'>[]) {
  const taken = new Set(placed.map(({ serial }) => serial?.toUpperCase()).filter(Boolean))
  return devices.filter(({ serial }) => !taken.has(serial.toUpperCase()))
}

export type PastedLine<Row> = { row: Row; at: Point; fault?: undefined } | { fault: string }

/** For which camera a pasted line gives a place: by the serial number in it, else by the name. Null: it says nothing. */
export function readCameraLine<Row extends CameraRow>(line: string, rows: readonly Row[]): PastedLine<Row> | null {
  const cells = line.split('\t')
  const tag = line.replace(/\t/g, ' ').trim().slice(0, 50)
  const column = cells.findIndex((cell) => docToaDo(cell))
  const read = docToaDo(column < 0 ? line : cells[column]!)
  if (!read) return /\d/.test(line) ? { fault: `${tag} — không thấy toạ độ` } : null
  if (read.loi !== undefined) return { fault: `${tag} — ${read.loi}` }

  const part = (
    column > 0 ? cells.slice(0, column).join(' ') : line.replace(/https?:\S+/g, ' ').replace(/-?\d+[.,]\d+/g, ' ')
  ).trim()
  const code = part.toUpperCase().replace(/\s/g, '')
  const name = unaccented(part.replace(/[,;\s]+$/, ''))
  const ways: ((row: Row) => boolean)[] = [
    ({ serial }) => !!serial && code.includes(serial.toUpperCase()),
    ({ ten }) => !!name && unaccented(ten) === name,
    ({ ten }) => !!name && !!unaccented(ten) && (unaccented(ten).includes(name) || name.includes(unaccented(ten))),
  ]
  let found: Row[] = []
  for (const way of ways) {
    found = rows.filter(way)
    if (found.length === 1) return { row: found[0]!, at: { lat: read.lat, lng: read.lng } }
  }
  const many = `khớp ${found.length} camera, ghi rõ hơn (dùng số sê-ri)`
  return { fault: `${tag} — ${found.length ? many : 'không thấy camera nào khớp'}` }
}
