// Colours for themes of the lot map that have no fixed ones, and those of land-use planning.

/** Apart from each other on a satellite picture. */
const apart =
  '#e6194b #3cb44b #ffe119 #4363d8 #f58231 #911eb4 #42d4f4 #f032e6 #bfef45 #fabed4 #469990 #dcbeff #9a6324 #fffac8 #800000 #aaffc3 #808000 #ffd8b1 #000075 #a9a9a9'.split(
    ' ',
  )

/** The golden angle keeps later ones apart as well. */
export const categoryColour = (rank: number) =>
  apart[rank] ?? `hsl(${Math.round((rank * 137.508) % 360)}, 70%, ${rank % 2 ? 62 : 38}%)`

const ramp = [
  [253, 231, 37],
  [94, 201, 98],
  [33, 145, 140],
  [59, 82, 139],
  [68, 1, 84],
] as const

/** From light to dark: place `at` among `count` ordered values. */
export function orderedColour(at: number, count: number) {
  const place = count > 1 ? (at / (count - 1)) * (ramp.length - 1) : 0
  const from = Math.min(Math.floor(place), ramp.length - 2)
  const part = ramp[from]!.map((value, index) => Math.round(value + (ramp[from + 1]![index]! - value) * (place - from)))
  return `#${part.map((value) => value.toString(16).padStart(2, '0')).join('')}`
}

/** Land that stays rubber. */
export const KEPT_COLOUR = '#16a34a'

/** By handover year: the sooner, the redder. */
export const HANDOVER_COLOURS: Record<string, string> = {
  2025: '#7f1d1d',
  2026: '#dc2626',
  2027: '#ea580c',
  2028: '#f59e0b',
  2029: '#eab308',
  2030: '#0891b2',
  2031: '#2563eb',
  2032: '#4f46e5',
  2033: '#7c3aed',
  2034: '#a21caf',
  2035: '#db2777',
}
export const handoverColour = (year: string | number) =>
  HANDOVER_COLOURS[year] ?? `hsl(${(Number(year) * 47) % 360}, 55%, 45%)`

const groups: Record<string, string> = {
  'Khu công nghiệp': '#dc2626',
  'Cụm công nghiệp': '#f97316',
  'Điện mặt trời': '#eab308',
  'Nông nghiệp công nghệ cao': '#84cc16',
  'Khu dân cư': '#db2777',
  'Đô thị & thương mại dịch vụ': '#9333ea',
  Logistics: '#0891b2',
  'Giao thông': '#475569',
  'Công trình công cộng': '#2563eb',
}
/** By the purpose of use; one without a fixed colour gets that of its rank. */
export const purposeColour = (name: string, rank: number) =>
  Object.hasOwn(groups, name) ? groups[name]! : categoryColour(rank)
