// What a truck's weighing may say, for every register that receives trucks.
import type { NumberHeld } from './declaration'

const weight = { is: 'number', unit: 'kg', min: 0, max: 80_000 } as const satisfies Omit<NumberHeld, 'label'>
export const WEIGHED_TRUCK = {
  date: { is: 'day', label: 'Ngày', from: '2010-01-01', ahead: 0, usualPast: 60 },
  // An empty tricycle to a loaded tanker.
  grossWeight: { ...weight, label: 'Cân vào', usual: [200, 45_000] },
  tareWeight: { ...weight, label: 'Cân ra' },
  netWeight: { ...weight, label: 'Khối lượng ròng' },
  drcPercent: { is: 'number', label: 'DRC', unit: '%', min: 0, max: 100, usual: [10, 80] },
  dryWeight: { ...weight, label: 'Quy khô' },
} as const
