// `rubberDeliveries`: loads of latex or coagulum that were handed over in the field for the factory, as the note says; and
// `tappingSessions`, which plots a garden's sessions tap.
import type { StoredDate } from './values'

export const DELIVERY_NOTES = 'rubberDeliveries'

export const deliveryStatuses = {
  pending: 'Chờ nghiệm thu',
  in_transit: 'Đang vận chuyển',
  received: 'Đã tiếp nhận',
} as const

export type CoagulumKind = 'block' | 'cup' | 'scrap' | 'misc' | 'earth'

export interface DeliveryNote {
  deliveryNo: string
  /** When the load was tapped. */
  tappingTime?: StoredDate
  /** Production team, or the code of a supplier's garden. */
  gardenCode: string
  team?: string
  /** A to D */
  tappingSession?: string
  plotNames?: string[]
  plotIds?: string[]
  /** The plots comply with the deforestation regulation. */
  eudrCompliant?: boolean
  materialType: 'latex' | 'coagulum'
  /** Fresh kg. */
  grossWeight: number
  /** In percent. */
  drcPercent: number
  dryWeight: number
  status: keyof typeof deliveryStatuses
  vehicleNo?: string
  deliveryPerson?: string
  notes?: string

  /** Field latex. Its product decides on ammonia, pH and how long it keeps: "svr", "latex_rss", "concentrate". */
  productType?: string
  grade?: string
  phValue?: number | null
  nh3Percent?: number | null
  /** Volatile fatty acid number. */
  vfa?: number | null
  season?: string
  /** Coagulum; missing: "block". */
  coagType?: CoagulumKind
  /** "sealed", "unsealed" or broken. */
  sealStatus?: string

  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

export const TAPPING_SESSIONS = 'tappingSessions'

export interface TappingSession {
  /** Production team or supplier's garden. */
  gardenId: string
  /** A to D */
  name: string
  isActive: boolean
  /** Plots of the garden map. */
  plotIds: string[]
}
