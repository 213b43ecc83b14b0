// Places of the reception points: read, named, and checked against the garden's lots.
import type { OldReceptionPlace, Place, ReceptionPlace } from '#records/reception-places'
import type { Plot } from '#records/plots'
import { metresBetween, outlineParts, type Point, readCoordinates } from '#utils/map/geo'
import { showNumber } from '#utils/numbers'
import { copiedCells } from '#utils/page/clipboard'
import { unaccented } from '#utils/text'

/** The usable places of a document, also of an older one with a single place. */
export function placesOf(stored: Partial<ReceptionPlace & OldReceptionPlace>): Place[] {
  const listed = Array.isArray(stored.diem) ? stored.diem : [{ ...stored, ten: stored.ghiChu }]
  return listed.flatMap((place) => {
    const { lat, lng, ten } = (place ?? {}) as { lat?: unknown; lng?: unknown; ten?: unknown }
    const [north, east] = [lat, lng].map((value) => (value === '' || value == null ? NaN : Number(value)))
    return Number.isFinite(north) && Number.isFinite(east) ? [{ lat: north!, lng: east!, ten: String(ten ?? '') }] : []
  })
}

export type ReadPlace = (Point & { loi?: undefined }) | { loi: string } | null

/** Reads a typed or pasted place; null: the text holds nothing that looks like one. */
export function docToaDo(text: string): ReadPlace {
  const read = readCoordinates(text)
  if (!read.problem) return { lat: read.lat, lng: read.lng }
  if (read.problem === 'outside') return { loi: `Toạ độ ${read.lat}, ${read.lng} nằm ngoài vùng VN/Lào/Campuchia` }
  if (read.problem !== 'shortened') return null
  return {
    loi: 'Link rút gọn không đọc được — mở link, chuột phải lên điểm, bấm dòng toạ độ để chép rồi dán vào',
  }
}
export const UNREADABLE_PLACE = 'Không đọc được toạ độ trong chuỗi này'

export const coordinateText = ({ lat, lng }: Point) => `${lat}, ${lng}`

// ---- names

const NUMBERED = /(?:^|[^\p{L}\p{M}])t[oổ]\s*(?:sx)?\s*(\d+(?:[.,]\d+)?)/iu

/** "Tổ SX 2_Jalvo" → "Điểm tiếp nhận 2"; other names stay. */
export function labelOfPoint(name: string) {
  const number = NUMBERED.exec(name.normalize('NFC'))?.[1]
  return number ? `Điểm tiếp nhận ${number}` : name
}

/** The same with the team, without which a number says nothing: "Điểm tiếp nhận 2 · Jalvo". */
export function fullLabelOfPoint(name: string, team: string) {
  const label = labelOfPoint(name)
  const bare = team.normalize('NFC').replace(/^đội\s+(?:(?:sản\s*xuất|sx)\s+)?/i, '')
  return label === name || !bare ? label : `${label} · ${bare[0]!.toUpperCase()}${bare.slice(1)}`
}

// ---- is it the right place?

export interface NearLot {
  distance: number
  plot: Plot
}

/** The lot with the nearest corner, of this team or of all. */
export function nearestLot(plots: readonly Plot[], point: Point, team?: string): NearLot | undefined {
  let best: NearLot | undefined
  for (const plot of plots) {
    if (team && plot.idphongban !== team) continue
    for (const [lng = NaN, lat = NaN] of outlineParts(plot.geometry).flat(2)) {
      const away = metresBetween(point, { lat, lng })
      if (!best || away < best.distance) best = { distance: away, plot }
    }
  }
  return best
}

export interface PlaceNote {
  tone: 'ok' | 'warn' | 'bad' | ''
  text: string
}
export const NO_NOTE: PlaceNote = { tone: '', text: '' }

const lotName = ({ name, code }: Plot) => name || code
const metres = (away: number) => Math.round(away)

/** Does a reception point of this team belong there? `inside` is the lot that holds the place. */
export function checkPlace(
  point: Point,
  team: string,
  inside: Plot | null | undefined,
  plots: readonly Plot[],
  teamName: (team: string) => string,
): PlaceNote {
  const at = coordinateText(point)
  const warn = (text: string): PlaceNote => ({ tone: 'warn', text: `⚠ ${text}` })
  if (inside?.idphongban && inside.idphongban !== team)
    return warn(
      `${at} nằm trong lô ${lotName(inside)} của ${teamName(inside.idphongban)} — kiểm lại có dán nhầm điểm tiếp nhận không`,
    )
  const own = team ? nearestLot(plots, point, team) : undefined
  const any = own && own.distance > 800 ? nearestLot(plots, point) : undefined
  const other =
    any?.plot.idphongban && any.plot.idphongban !== team && any.distance * 3 < own!.distance ? any : undefined
  if (own && (own.distance > 2000 || other)) {
    const beside = other
      ? ` — lại sát lô ${lotName(other.plot)} của ${teamName(other.plot.idphongban)} (${metres(other.distance)} m)`
      : ''
    return warn(
      `Cách lô gần nhất của ${teamName(team)} tới ${showNumber(own.distance / 1000, 1)} km${beside} — kiểm lại đội/điểm tiếp nhận`,
    )
  }
  const where = inside ? ` · trong lô ${lotName(inside)}` : own ? ` · cách lô của đội ${metres(own.distance)} m` : ''
  return { tone: 'ok', text: `✓ ${at}${where}` }
}

// ---- a table from a spreadsheet

const bareTeam = (text: string) => unaccented(text).replace(/^doi (?:san xuat |sx )?/, '')

/** Does the cell name this team? By its name, its first letters, or its code or the last part of that. */
export function namesTeam(cell: string, name: string, code: string) {
  const written = bareTeam(cell)
  const word = bareTeam(name)
  const letters = word
    .split(' ')
    .map((part) => part[0] ?? '')
    .join('')
  const forms = [word, letters, unaccented(code), unaccented(code.split('.').at(-1))]
  return !!written && (forms.includes(written) || written.replace(/ /g, '') === word.replace(/ /g, ''))
}

const plainNumber = (text = '') => text.replace(',', '.').replace(/^0+(?=\d)/, '')

/** Does the first number in the cell stand in the reception point's name, or end its code? */
export function namesPoint(cell: string, name: string, code: string) {
  const number = /\d+(?:[.,]\d+)?/.exec(cell)?.[0]
  if (!number) return false
  const inName = NUMBERED.exec(name.normalize('NFC'))?.[1]
  const inCode = /\.BP\.(\d+(?:\.\d+)*)$/i.exec(code)?.[1]
  return [inName, inCode].some((known) => known && plainNumber(known) === plainNumber(number))
}

export interface PastedPlace {
  team: string
  point: string
  ten: string
  /** As it was written. */
  place: string
  /** The whole row, for messages. */
  row: string
}

/**
 * The rows of a pasted table: team, reception point, then in any order a name and the coordinates, in one cell or two.
 * A team that is written only once, as in joined cells, holds for the rows below it. The heading is left out.
 */
export function pastedPlaces(text: string): PastedPlace[] {
  let team = ''
  return copiedCells(text).flatMap((cells) => {
    const [first = '', point = '', ...rest] = cells
    if (!/\d/.test(cells.slice(1).join(''))) return [] // a heading
    team = first || team
    const isNumber = (cell: string) => /^-?\d{1,3}[.,]\d+$/.test(cell)
    const whole = rest.find((cell) => !isNumber(cell) && docToaDo(cell))
    const place = whole ?? rest.filter(isNumber).join('; ')
    const ten = rest.find((cell) => cell && cell !== whole && !isNumber(cell)) ?? ''
    return [{ team, point, ten, place, row: cells.join(' ').slice(0, 50) }]
  })
}
