// What drivers of the sample company have reported of the garden roads.
import type { Backend } from '#backend/services'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { ROAD_REPORTS, type RoadReport, type RoadTrouble } from '#records/road-reports'
import type { SampleRecords } from '#backend/seed/index'

const reports: [part: number, kind: RoadTrouble, hoursAgo: number, note: string][] = [
  [0.2, 'lun', 20, 'Xe tải dễ sa lầy, đi sát mép lô bên phải'],
  [0.6, 'caydo', 3, 'Cây cao su đổ ngang đường, xe máy lách được'],
]

export function sample({ documents }: Backend): SampleRecords {
  const lots = documents.list<Lot>(COL.lo).map(({ data }) => data)
  return Object.fromEntries(
    reports.flatMap(([part, kind, hours, note], order) => {
      const [lot, next] = [lots[Math.floor(lots.length * part)], lots[Math.floor(lots.length * part) + 1]]
      if (!lot?.viDo || !lot.kinhDo || !next?.viDo || !next.kinhDo) return []
      const at = new Date(Date.now() - hours * 3_600_000).toISOString()
      const place = { lat: (lot.viDo + next.viDo) / 2, lng: (lot.kinhDo + next.kinhDo) / 2 }
      const report: RoadReport = { kind, note, ...place, at, by: 'admin', byName: 'Lê Minh Quản' }
      return [[`${ROAD_REPORTS}/mau-${order + 1}`, report]]
    }),
  )
}
