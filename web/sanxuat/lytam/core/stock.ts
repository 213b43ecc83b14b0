// What a storage lot received, shipped and holds, and how old it is.
import type { StorageLot } from '#records/latex-workbook'
import { addDays, daysBetween, isDay } from '#utils/dates'
import { sum } from '#utils/numbers'

export const compare = (a = '', b = '') => (a < b ? -1 : +(a > b))
/** For what is summed up to a day; without one all counts. */
export const isUpTo = (day: string | undefined, last?: string) => !last || (isDay(day) && day <= last)
const values = <Value>(map: Record<string, Value> | null | undefined) => Object.values(map ?? {})

/** What a lot received, shipped and holds, up to the end of a day or altogether. */
export function tonLo({ nhap, xuat, xuLy }: Pick<StorageLot, 'nhap' | 'xuat' | 'xuLy'>, last?: string) {
  const total = {
    nhap: sum(Object.entries(nhap ?? {}).map(([day, { kg }]) => (isUpTo(day, last) ? kg : 0))),
    xuat: sum(values(xuat).map(({ ngay, kg }) => (isUpTo(ngay, last) ? kg : 0))),
    dieuChinh: sum(values(xuLy).map(({ ngay, kgThayDoi }) => (isUpTo(ngay, last) ? kgThayDoi : 0))),
  }
  return { ...total, ton: total.nhap + total.dieuChinh - total.xuat }
}

/** '' for a lot that does not say when its first latex came. */
export const firstDayOf = ({ ngayBatDau, nhap }: Pick<StorageLot, 'ngayBatDau' | 'nhap'>) =>
  [ngayBatDau, ...Object.keys(nhap ?? {})].filter((day) => isDay(day)).sort()[0] ?? ''

/** All that came into a lot, in kg. */
export const receivedBy = ({ nhap, xuLy }: Pick<StorageLot, 'nhap' | 'xuLy'>) =>
  sum(values(nhap).map(({ kg }) => kg)) + sum(values(xuLy).map(({ kgThayDoi }) => Math.max(0, kgThayDoi ?? 0)))

/** A tank's lot that is not finished. */
export const openLot = <Lot extends Pick<StorageLot, 'bon' | 'status' | 'ngayBatDau' | 'lan'>>(
  lots: readonly Lot[],
  tank: number | string | null | undefined,
): Lot | undefined =>
  lots
    .filter(({ bon, status }) => String(bon) === String(tank ?? '') && status !== 'het')
    .sort((a, b) => compare(b.ngayBatDau, a.ngayBatDau) || b.lan - a.lan)[0]

/** The days of a lot's fills, averaged by their mass; '' without fills. */
export function ngaySinhNhat(received: StorageLot['nhap']): string {
  const fills = Object.entries(received ?? {}).filter(([day, { kg }]) => isDay(day) && kg > 0)
  const first = fills.map(([day]) => day).sort()[0]
  if (!first) return ''
  const weight = sum(fills.map(([, { kg }]) => kg))
  return addDays(first, Math.round(sum(fills.map(([day, { kg }]) => daysBetween(first, day) * kg)) / weight))
}
