// Obstacles on the garden roads that drivers report to each other: `roadReports`.

export const ROAD_REPORTS = 'roadReports'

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
