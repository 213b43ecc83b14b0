// The vehicle text of the weighbridge: grade, vehicle with its trip letter, further parts ("1-9A-2-TLL").
import { type HarvestRecord, weighedPlate } from '#records/harvest'
import { normCode } from '#utils/text'

/** Last parts that name no outside garden: certified latex. */
export const NOT_GARDENS: ReadonlySet<string> = new Set(['100P'])

export interface WexVehicle {
  /** As `normCode` writes it, with its trip letter: "25A", "61C12345". */
  plate: string
  /** 1 when the text tells none. */
  trip: number
  /** `normCode` of the outside garden's code; '' for the company's own latex. */
  garden: string
}

const isTrip = (part: string | undefined) => /^\d{1,2}$/.test(part ?? '')

export function readWexVehicle(text: unknown): WexVehicle {
  const parts = String(text ?? '')
    .split(/[-\s]+/)
    .filter(Boolean)
  // "61C-123.45" is one vehicle, and its number no garden.
  const registration = parts.findIndex(
    (part, at) => /^\d{2}[A-ZĐ]{1,2}\d?$/i.test(part) && /^(\d{3}\.?\d{2}|\d{4})$/.test(parts[at + 1] ?? ''),
  )
  const at = registration < 0 ? parts.findIndex((part) => /[a-z]/i.test(part)) : registration
  if (at < 0) return { plate: normCode(parts[0]), trip: 1, garden: '' }
  const end = at + (registration < 0 ? 1 : 2)
  const plate = normCode(parts.slice(at, end).join(''))
  const rest = parts.slice(end)
  const trips = [isTrip(rest[0]) && rest.shift(), rest.length > 1 && isTrip(rest.at(-1)) && rest.pop()]
  const letters = registration < 0 && /^\d+[AT](\d{1,2})$/.exec(plate)?.[1]
  const code = normCode(rest.join(''))
  return {
    plate,
    trip: Number(trips.find(Boolean) || letters) || 1,
    garden: /[A-Z]/.test(code) && !NOT_GARDENS.has(code) ? code : '',
  }
}

/** By which trucks and hand-overs compare: "25A2" is the second trip of vehicle 25A, however it was written. */
export const vehicleKey = (plate: unknown) => normCode(plate).replace(/^(\d+[AT])\d{1,2}$/, '$1')

export const vehicleOfHarvest = (record: HarvestRecord) => readWexVehicle(weighedPlate(record))
