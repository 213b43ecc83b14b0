// The sample company's land-use planning: projects that take lots or parts of them until 2035, among them those whose
// borders the map ships.
import { sampleTeams } from '#backend/seed/organisation'
import type { PlanningLink } from '#records/planning'
import { PLANNING_LINKS, PLANNING_PROJECTS } from '#records/planning'
import { teams } from '#records/teams'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { CON_LAI, linkId, readPlanning, PLANNING_SHEET, sheetRows } from '#sanluong/planning/core/planning-sheet'
import { today } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import { makeGardens, unitId, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Lays projects over the lots of the sample teams and turns them into planning records. Lots are
 * chosen by their position in a team's list, which gives workbook rows with the area taken; what
 * the projects leave over becomes a remainder row. The rows then pass through the sheet format and
 * its reader, so the records get the shape that reading a workbook gives. Both steps build the
 * gardens for the same day, so that the codes in the rows can be matched with the known lots.
 */
const others = [
  ['KCN Dorvan mở rộng', '2028', 14],
  ['Điện MT Bàu Sen', '2029', 8],
  ['KDC Suối Đá', '2030-2032', 7],
  ['Đường vành đai phía Nam', '2027', 5],
  ['Cụm CN Đồi Gió', '2031', 9],
  ['NN UDCNC Hồ Trầm', 'Sau 2033', 10],
  ['Nghĩa trang Đồng Xanh', '', 3],
] as const

/** The rows of the workbook from which an import would make the same records. */
export function roadmapRows(day: string): PlanningLink[] {
  const { lots } = makeGardens(wholeCompany, day)
  const chance = dice(35)
  const rows: PlanningLink[] = []
  for (const [order, team] of sampleTeams.entries()) {
    const own = lots.filter(({ idphongban }) => idphongban === unitId(team))
    const plans: [string, string, typeof own, whole: boolean][] = [0, 1].map((part) => {
      // The team at order 0 gives positions 20 to 28 and 90 to 98, the next one 23 to 31 and 93 to
      // 101. A list that is too short gives a shorter or empty slice, not an error.
      const first = 20 + part * 70 + order * 3
      return [`Dự án tái canh ${teams[team]} ${part + 1}`, String(2027 + part * 2), own.slice(first, first + 9), true]
    })
    let from = 120 - order
    // For order 0 the entries at 2 and 5 drop out. Half the count, rounded up, is the number of
    // lots, and `from` moves on by it so that these runs do not overlap one another: 120 to 126,
    // then 127 to 130.
    for (const [name, years, count] of others.filter((_, at) => (at + order) % 3 !== 2)) {
      plans.push([name, years, own.slice(from, from + Math.ceil(count / 2)), false])
      from += Math.ceil(count / 2)
    }
    // Area taken so far by lot code, summed over the projects and not rounded; the remainder rows
    // below depend on it.
    const taken = new Map<string, number>()
    const part = (lot: (typeof own)[number], duAn: string, namBanGiaoRaw: string, area: number) =>
      rows.push({
        // Some codes lack the planting year, as in the workbooks of the department.
        maLo: rows.length % 97 === 5 ? lot.idvc_danhmuc_lo.slice(0, -4) : lot.idvc_danhmuc_lo,
        tenLo: lot.ten_lo,
        doi: team,
        duAn,
        namBanGiaoRaw,
        dienTich: round(area, 2),
        namTrong: lot.namTrong ?? '',
        giong: lot.giong,
        hangDat: lot.hangDat,
        xa: `Xã ${teams[team]}`,
        huyen: 'Huyện Dorvan',
        xaMoi: `Phường ${teams[team]}`,
      })
    for (const [name, years, some, whole] of plans)
      for (const lot of some) {
        // A partial project takes 0.3 to 0.8 of the lot: a roll of 0.4 gives 0.5, so 5 of 10 ha.
        const area = Number(lot.dienTich) * (whole ? 1 : round(0.3 + chance() * 0.5, 1))
        taken.set(lot.idvc_danhmuc_lo, (taken.get(lot.idvc_danhmuc_lo) ?? 0) + area)
        if (!whole && chance() < 0.2) {
          part(lot, name, years, area / 2)
          part(lot, name, years, area / 2)
        } else part(lot, name, years, area)
      }
    for (const lot of own) {
      const left = Number(lot.dienTich) - (taken.get(lot.idvc_danhmuc_lo) ?? 0)
      // A lot taken whole leaves nothing and gets no row; the threshold also swallows tiny
      // leftovers of floating-point sums.
      if (left > 0.01) part(lot, CON_LAI, '', left)
    }
  }
  return rows
}

export function sample(): SampleRecords {
  const day = today()
  const known = new Set(makeGardens(wholeCompany, day).lots.map((lot) => lotKeyOf(lot.idvc_danhmuc_lo)))
  const { duAn, links } = readPlanning([{ name: PLANNING_SHEET, rows: sheetRows(roadmapRows(day)) }], lotKeyOf, known)
  const stamp = { nguon: 'lotrinh-2026', updatedAt: `${day}T01:00:00.000Z`, updatedBy: 'admin' }
  // The id moves from the data into the path. Links with the same lot and project share a path,
  // where the later one would replace the earlier.
  return Object.fromEntries([
    ...duAn.map(({ id, ...data }) => [`${PLANNING_PROJECTS}/${id}`, { ...data, ...stamp }]),
    ...links.map(({ _coTrongApp, ...data }) => [
      `${PLANNING_LINKS}/${linkId(data.maLo, data.duAnId!)}`,
      { ...data, ...stamp },
    ]),
  ])
}
