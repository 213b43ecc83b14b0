// Tracks that drivers recorded and share with everybody: `sharedRoutes`. Nobody changes one later.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const SHARED_ROUTES = 'sharedRoutes'

export interface SharedRoute {
  /** The destination's `lotId`, else its name; "__autolearn__" for segments that the page learned by itself. */
  lotKey: string
  lotName: string
  farm: string
  /** "106.780000,11.210000;…": longitude first, six decimals. A place at the lot's entrance may have no track. */
  coordsEncoded?: string
  /** Metres, of the track as it was driven. */
  distance?: number
  pointCount?: number
  /** Where the person was when it was saved. */
  arrivalLng: number | null
  arrivalLat: number | null
  /** ISO time of the device. */
  savedAt: string
  savedBy: string
  savedByName: string
  /** The server's time: lists are ordered by it. */
  createdAt: StoredDate
  /** Somebody marked the lot's entrance. */
  isManualEntrance?: true
  isAutoLearn?: true
}

export const SHARED_ROUTE_FIELDS: Declaration<SharedRoute> = {
  name: SHARED_ROUTES,
  holds: {
    distance: { is: 'number', label: 'Chiều dài', unit: 'm', min: 0, max: 1_000_000 },
    arrivalLat: { is: 'number', label: 'Vĩ độ', min: -90, max: 90 },
    arrivalLng: { is: 'number', label: 'Kinh độ', min: -180, max: 180 },
  },
}
