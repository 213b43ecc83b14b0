// What a truck, a tank, a bale, latex and coagulum can be: one figure each, for forms, workbooks and the server. Beyond `max`
// a digit is too many, and nothing is stored; beyond `usual` the form asks once.

const kg = { is: 'number', label: 'Khối lượng', unit: 'kg', min: 0 } as const

/** The most that a truck weighs, and so the most that it brings. */
export const KG_MAX = 60_000
/** On the scale: an empty tricycle to a loaded tanker. */
export const TRUCK_KG = { ...kg, max: KG_MAX, usual: [200, 45_000] } as const
/** What one brought, or takes away. */
export const LOAD_KG = { ...kg, max: KG_MAX, usual: [0, 30_000] } as const

/** Latex in a tank; what comes into a compartment at once; and all that a compartment holds. */
export const TANK_KG = { ...kg, max: 300_000, usual: [0, 60_000] } as const
export const COMPARTMENT_KG = { ...kg, max: 5_000_000 } as const

/** Of latex a kilogram counts as one. */
export const BALE_KG = { ...kg, label: 'Khối lượng một bành', max: 2000, usual: [1, 50] } as const
/** Most rubber is pressed in such bales. */
export const USUAL_BALE = 33.33

/** Dry rubber, in percent. Where nothing was measured stands 0. */
export const DRC = { is: 'number', label: 'DRC', unit: '%', min: 0, max: 100 } as const
export const LATEX_DRC = { ...DRC, min: 10, max: 80, usual: [12, 50] } as const
/** Of coagulum, cup lump and scrap. */
export const DRC_MIN = 5
export const DRC_MAX = 95
export const COAGULUM_DRC = { ...DRC, usual: [25, 75] } as const

/** What the weighing of a truck may say, for every register that receives trucks. */
export const WEIGHED_TRUCK = {
  date: { is: 'day', label: 'Ngày', from: '2010-01-01', ahead: 0, usualPast: 60 },
  grossWeight: { ...TRUCK_KG, label: 'Cân vào' },
  tareWeight: { ...LOAD_KG, label: 'Cân ra' },
  netWeight: { ...LOAD_KG, label: 'Khối lượng ròng' },
  drcPercent: { ...DRC, usual: [LATEX_DRC.usual[0], COAGULUM_DRC.usual[1]] },
  dryWeight: { ...LOAD_KG, label: 'Quy khô' },
} as const
