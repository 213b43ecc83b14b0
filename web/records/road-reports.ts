// Obstacles on the garden roads that drivers report to each other: `roadReports`.
import type { Declaration } from './declaration'

export const ROAD_REPORTS = 'roadReports'

/**
 * A report stores only the key, such as `caydo`, so name and icon can be reworded freely, while
 * renaming a key leaves older reports with an unknown `kind`.
 */
export const roadTroubles = {
  ngap: { name: 'Ngập nước', icon: '🌊' },
  caydo: { name: 'Cây đổ', icon: '🌳' },
  lun: { name: 'Lầy, lún', icon: '🕳️' },
  cau: { name: 'Cầu, cống hỏng', icon: '🌉' },
  chan: { name: 'Đường bị chặn', icon: '⛔' },
  khac: { name: 'Khác', icon: '🚧' },
} as const
export type RoadTrouble = keyof typeof roadTroubles

export interface RoadReport {
  kind: RoadTrouble
  note: string
  /**
   * In degrees; `ROAD_REPORT_FIELDS` holds the ranges of both coordinates.
   */
  lat: number
  lng: number
  /** ISO time. */
  at: string
  by: string
  byName: string
  /** Once the road is free again. */
  doneAt?: string
  doneBy?: string
  doneByName?: string
}

/**
 * The choices for `kind` are the keys of `roadTroubles`, so a trouble added there needs no change
 * here; `Object.keys` returns plain strings, hence the cast.
 */
export const ROAD_REPORT_FIELDS: Declaration<RoadReport> = {
  name: ROAD_REPORTS,
  holds: {
    kind: { is: 'choice', label: 'Trở ngại', of: Object.keys(roadTroubles) as RoadTrouble[] },
    lat: { is: 'number', label: 'Vĩ độ', min: -90, max: 90 },
    lng: { is: 'number', label: 'Kinh độ', min: -180, max: 180 },
    at: { is: 'day', label: 'Ngày báo', from: '2020-01-01', ahead: 1 },
  },
}
