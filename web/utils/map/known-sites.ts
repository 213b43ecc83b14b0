// What the device knows of the company's sites, for pages that begin without the documents: `utils/map/sites` reads them anew.
import { deviceValue } from '#utils/device-store'

export type SiteKind = 'congty' | 'nhamay' | 'doi' | 'donvi'

export interface Site {
  /** "congty", "nm:A1", "dv:" and the department. */
  id: string
  col: 'app_settings' | 'categoryFactories' | 'categoryDepartments'
  docId: string
  loai: SiteKind
  ten: string
  lat: number
  lng: number
}
export const KIEU: Record<SiteKind, { ten: string; icon: string; mau: string }> = {
  congty: { ten: 'Trụ sở công ty', icon: '🏢', mau: '#14532d' },
  nhamay: { ten: 'Nhà máy', icon: '🏭', mau: '#b45309' },
  doi: { ten: 'Đội sản xuất', icon: '🌳', mau: '#0369a1' },
  donvi: { ten: 'Phòng ban, đơn vị', icon: '📌', mau: '#475569' },
}

export const SITES_COPY = 'truSo_ds'

/** The copy on this device, at once. */
export function listMay(): Site[] {
  const copy = deviceValue<Site[]>(SITES_COPY)
  return Array.isArray(copy) ? copy : []
}
