// The gardens of the sample company: teams, reception points, workers, lots, tapping panels, coefficients, who is in
// charge, and a season of latex up to today.
import { sampleTeams } from '#backend/seed/organisation'
import { ASSIGNMENTS } from '#records/assignments'
import type { DrcFactor } from '#records/coefficients'
import { COL, type ManagerMap } from '#records/garden'
import {
  APP_SETTINGS,
  GARDEN_MAP,
  GARDEN_MAP_VERSION,
  type GardenMap,
  mapDocuments,
  mapFeature,
} from '#records/garden-map'
import type { Lot } from '#records/lots'
import type { Panel } from '#records/panels'
import { type AppRights, PERSONNEL } from '#records/personnel'
import { type TeamPrefix, teams } from '#records/teams'
import { OUTSIDE_GARDENS, type OutsideGarden } from '#records/outside-gardens'
import { YEAR_PLANS, type YearPlan } from '#records/plans'
import type { ReceptionPoint, Unit } from '#records/units'
import type { TappingSession, Worker } from '#records/workers'
import { formerLine } from '#sanluong/panels/core/former-line'
import { addDays, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import { confirmations } from '#backend/danduong/seed/drivers'
import type { SampleRecords } from '#backend/seed/index'
import { makeLand } from './land'
import { makeSeason, seasonDocuments } from './season'

/**
 * pointsOfTeam goes by the order of sampleTeams and needs a number for each of them;
 * workersOfPoint is the same for all points.
 */
export interface Size {
  lotsOfTeam: number
  pointsOfTeam: readonly number[]
  workersOfPoint: number
  /** Days of weighings before today, whose latex has come in as well. */
  days: number
}
/**
 * This comes to 1002 lots, 40 reception points and 1200 workers.
 */
export const wholeCompany: Size = { lotsOfTeam: 167, pointsOfTeam: [7, 7, 7, 7, 6, 6], workersOfPoint: 30, days: 62 }
/** So many times the lots, points and workers of the whole company. */
export const companyTimes = (factor: number): Size => ({
  ...wholeCompany,
  lotsOfTeam: wholeCompany.lotsOfTeam * factor,
  pointsOfTeam: wholeCompany.pointsOfTeam.map((points) => points * factor),
})
/** A handful of everything, in the same form. */
export const smallCompany: Size = { lotsOfTeam: 4, pointsOfTeam: [2, 1, 1, 1, 1, 1], workersOfPoint: 3, days: 8 }

const sessions = ['A', 'B', 'C', 'D'] as const
const clones = ['RRIV 209', 'RRIV 106', 'RRIV 124', 'PB 255', 'GT 1', 'RRIC 121']
const surnames = 'Nguyễn Trần Lê Phạm Hoàng Võ Đặng Bùi Đỗ Điểu Thị Hồ Lâm'.split(' ')
const middles = { nam: ['Văn', 'Hữu', 'Đức', 'Minh', 'Quốc'], nữ: ['Thị', 'Ngọc', 'Thị Kim', 'Thị Thu', 'Mỹ'] }
const givens = {
  nam: 'An Bình Cường Dũng Đạt Hải Hùng Khoa Lâm Long Nam Phúc Quân Sơn Tài Thắng Tuấn Vinh'.split(' '),
  nữ: 'Ánh Bích Cúc Dung Hà Hạnh Hoa Hồng Lan Liên Mai Nga Nhung Oanh Phượng Tuyết Vân Yến'.split(' '),
}

/** Gardens that outsiders tap: code, and who. */
const outsiders: Partial<Record<TeamPrefix, [code: string, person: string]>> = {
  SV: ['TLL', 'Trần Văn Bảy'],
  TR: ['VĐ4', 'Lê Thị Tám'],
  QB: ['NB2', 'Phạm Hữu Chín'],
}
/** The year of the shipped maps (`tools/sample-maps`): the lots stay as they were then. */
const SURVEY_YEAR = 2026
/** Outlines that the map's document can hold. */
const MAP_LOTS = 1500

/**
 * Only the first letter is used, so VA becomes DV.PB.V. A new team must begin with a letter that
 * no other has, or two teams would share one id.
 */
export const unitId = (team: TeamPrefix) => `DV.PB.${team[0]}`

/**
 * panels is the catalog, where a panel whose tapper left stands free; work keeps a line with a
 * tapper for each period. The season is made from work, as the free panels name nobody.
 */
export interface Gardens {
  units: Unit[]
  points: ReceptionPoint[]
  workers: Worker[]
  lots: Lot[]
  panels: Panel[]
  /** Who tapped which panel, also until somebody left. */
  work: Panel[]
  outside: OutsideGarden[]
  map: GardenMap
}

/**
 * The day moves dates and birth years but not the number of draws, so codes, names and the map are
 * the same on any day. Lots go by SURVEY_YEAR instead of the current year.
 */
export function makeGardens({ lotsOfTeam, pointsOfTeam, workersOfPoint }: Size, day: string): Gardens {
  // Everything below draws from this one sequence. A draw added, dropped or moved changes all that
  // follows, including the planting years and varieties that the shipped map must match.
  const chance = dice(2026)
  const pick = <One>(list: readonly One[]) => list[Math.floor(chance() * list.length)]!
  const year = Number(day.slice(0, 4))
  const at = `${addDays(day, -200)}T02:00:00.000Z`
  const stamps = { createdAt: at, createdBy: 'admin', updatedAt: at, updatedBy: 'admin' }
  const gardens: Gardens = {
    units: [],
    points: [],
    workers: [],
    lots: [],
    panels: [],
    work: [],
    outside: [],
    map: { type: 'FeatureCollection', features: [] },
  }
  const { lots: land } = makeLand(lotsOfTeam)

  for (const [order, team] of sampleTeams.entries()) {
    const idphongban = unitId(team)
    gardens.units.push({ idphongban, ten_doi: `Đội sản xuất ${teams[team]}`, prefix: team, updatedAt: at })
    const own = land.filter((ground) => ground.team === team)
    const pointCount = pointsOfTeam[order]!
    for (let number = 1; number <= pointCount; number++) {
      const idbophan = `${idphongban}.BP.${number}`
      gardens.points.push({ idbophan, idphongban, ten_to: `Tổ SX ${number}_${teams[team]}`, updatedAt: at })
      const crew: Worker[] = []
      for (let row = 0; row < workersOfPoint; row++) {
        const sex = chance() < 0.55 ? 'nữ' : 'nam'
        const name = [pick(surnames), pick(middles[sex]), pick(givens[sex])].join(' ')
        // Between 22 and 51 years before the year of the sample.
        const born = year - 22 - Math.floor(chance() * 30)
        // Crews are added to gardens.workers only when complete, so the current one is counted as
        // well; this keeps the codes running on across points and teams.
        const count = gardens.workers.length + crew.length + 1
        // Joining is never before the year of the nineteenth birthday. Numbers 6, 73, 140 and so
        // on have left, between 4 and 43 days ago: CN00006 ten days ago, CN00073 thirty-seven.
        crew.push({
          idnhanvien: `CN${String(count).padStart(5, '0')}`,
          ten_nhanvien: name,
          idphongban,
          idbophan,
          loai_cn: 'cn',
          gioi_tinh: sex === 'nam' ? 'Nam' : 'Nữ',
          ngay_sinh: `${born}-${String(1 + Math.floor(chance() * 12)).padStart(2, '0')}-15`,
          ngay_vao_lam: `${Math.max(born + 19, year - 2 - Math.floor(chance() * 15))}-03-01`,
          ...(count % 67 === 6 && { ngay_nghi_viec: addDays(day, -4 - (count % 40)) }),
          chuc_vu: 'Công nhân khai thác',
          ...stamps,
          source: 'import-excel',
        })
      }
      gardens.workers.push(...crew)

      // A reception point has the lots of one stretch of the team's land.
      const [from, to] = [number - 1, number].map((part) => Math.round((part * own.length) / pointCount))
      // Only lots that workers of the company can tap are gathered here; the panels further down
      // are divided among these.
      const tapped: { code: string; name: string; area: number; trees: number }[] = []
      const outsider = number === 1 ? outsiders[team] : undefined
      const given: Lot[] = []
      // Neighbouring points share a rounded bound, so no lot is lost or given twice: 167 lots for
      // 7 points give 0 to 24, then 24 to 48.
      for (const [place, { outline, centre, hectares }] of own.slice(from, to).entries()) {
        const index = from! + place
        // Nine lots to a row: index 0 is 1.1, index 8 is 1.9 and index 9 is 2.1. The index runs
        // through the whole team, so names do not repeat within it.
        const name = `${Math.floor(index / 9) + 1}.${(index % 9) + 1}`
        // Outsiders get the last twelfth of the first point's stretch, rounded up: of 24 lots
        // those with index 22 and 23.
        const isGiven = !!outsider && to! - index <= Math.ceil((to! - from!) / 12)
        // Given lots are of 1997 and make no draw; the others fall between 1999 and 2024.
        const planted = SURVEY_YEAR - (isGiven ? 29 : 2 + Math.floor(chance() * 26))
        // Tapping begins seven years after planting. A lot planted after 2019 has not begun and
        // gets null.
        const begun = planted + 7 <= SURVEY_YEAR ? planted + 7 : null
        // More than 26 years means planted in 1999 or before. That takes in the lots given to
        // outsiders, so the company's own workers never get panels there.
        const felled = begun !== null && SURVEY_YEAR - planted > 26
        const code = `${team}${name}${planted}`
        const giong = pick(clones)
        const landClass = pick(['Ia', 'Ib', 'IIa', 'IIb', 'III'])
        // Between 430 and 520 trees to the hectare, so 10 ha have 4300 to 5200.
        const trees = Math.round(hectares * (430 + 90 * chance()))
        // The group follows the years of tapping: begun in 2021 or later is I, 2014 to 2020 is II,
        // earlier is III. The certificate follows the team's order: PEFC for the first four, for
        // the fifth except at each third index, and CS for the last.
        const lot: Lot = {
          idvc_danhmuc_lo: code,
          ten_lo: name,
          idphongban,
          idbophan,
          chung_chi: order < 4 || (order === 4 && index % 3) ? 'PEFC' : 'CS',
          namTrong: planted,
          dienTich: hectares,
          giong,
          namDKMoCao: planted + 7,
          namCaoThucTe: begun,
          phuongPhapTrong: 'Bầu cắt ngọn',
          cheDoCao: begun ? 'S/2 D4' : '',
          loaiDat: pick(['Đất đỏ bazan', 'Đất xám']),
          hangDat: landClass,
          loaiVuon: felled ? 'TL' : begun ? 'KD' : 'KTCB',
          nhomVuon: begun ? (SURVEY_YEAR - begun < 6 ? 'I' : SURVEY_YEAR - begun < 13 ? 'II' : 'III') : '',
          kcTrong: '6x3',
          matDoHo: 555,
          slcc: begun ? trees : null,
          kinhDo: round(centre.lng, 6),
          viDo: round(centre.lat, 6),
          ...stamps,
          source: 'map',
        }
        gardens.lots.push(lot)
        if (isGiven) given.push(lot)
        // The map writes the code with dashes, as in VA-1.1-2015, where the lot has VA1.12015.
        gardens.map.features.push(
          mapFeature({
            code: `${team}-${name}-${planted}`,
            name,
            team: `${team}-${number}`,
            farm: teams[team],
            to: `Tổ ${number}`,
            area: hectares,
            year: planted,
            tappedSince: begun ?? undefined,
            variety: giong,
            landClass,
            outline,
          }),
        )
        if (begun && !felled) tapped.push({ code, name, area: hectares, trees })
      }
      if (outsider) {
        const [ma, nguoiNhanKhoan] = outsider
        // Its area is the sum of the given lots. Its certificate is taken from the first of them
        // alone.
        gardens.outside.push({
          ma,
          ten: `Vườn thanh lý ${given.map(({ ten_lo }) => ten_lo).join(', ')}`,
          idphongban,
          idbophan,
          lo: given.map((lot) => lot.idvc_danhmuc_lo),
          dienTich: round(
            given.reduce((total, { dienTich }) => total + Number(dienTich), 0),
            4,
          ),
          chungChi: given[0]?.chung_chi === 'CS' ? 'CS' : '100P',
          nguoiNhanKhoan,
          dienThoai: `0900 000 31${order}`,
          maWexKhac: [],
          ghiChu: '',
          active: true,
          createdAt: at,
          updatedAt: at,
          updatedBy: 'admin',
          updatedByName: 'Lê Minh Quản',
        })
      }

      // In each session every worker taps one panel; those of a lot lie side by side.
      const lotOfRow = divide(
        tapped.map(({ trees }) => trees),
        crew.length,
      )
      // A stretch without a lot to tap gets no panels; divide has then returned an empty list, and
      // looking up a lot for a worker would fail.
      for (const session of tapped.length ? sessions : []) {
        // Counts start anew in each session, so three workers on a lot tap A01 to A03 and then B01
        // to B03.
        const counted = new Map<number, number>()
        for (const [row, worker] of crew.entries()) {
          const place = lotOfRow[row]!
          const lot = tapped[place]!
          const ordinal = (counted.get(place) ?? 0) + 1
          counted.set(place, ordinal)
          // A lot is cut into one panel for each of its workers in each session. With three
          // workers that is 12 panels, so 12 ha and 6000 trees give 1 ha and 500 trees apiece.
          const share = lotOfRow.filter((other) => other === place).length * sessions.length
          const panel: Panel = {
            idvc_phancao: `${lot.code}_${session}${String(ordinal).padStart(2, '0')}`,
            ten_phan: `Lô ${lot.name} – phiên ${session} – phần ${ordinal}`,
            idvc_danhmuc_lo: lot.code,
            idphongban,
            idbophan,
            idphiencao: session,
            nhom: 'Phần chính',
            stt_phancao: ordinal,
            dien_tich: round(lot.area / share, 2),
            so_cay_cao: Math.round(lot.trees / share),
            ngay_hieuluc: `${year - 1}-01-01`,
            ngay_hethieuluc: null,
            ...stamps,
            source: 'import-excel',
          }
          const held = { ...panel, idnhanvien: worker.idnhanvien, ten_congnhan: worker.ten_nhanvien }
          const left = worker.ngay_nghi_viec
          // The first of a crew has nobody before him, and the index -1 gives undefined; such a
          // panel keeps its one tapper.
          const former = crew[row - 1]
          // The catalog shows the panel free from the leaving day, while work ends the tapper's
          // period the day before. This branch makes no draw.
          if (left) {
            gardens.panels.push({ ...panel, trongChoPhan: true, freedAt: left, freedReason: 'nghi_viec' })
            gardens.work.push({ ...held, ngay_hethieuluc: addDays(left, -1) })
          } else if (chance() > 0.98 && former && !former.ngay_nghi_viec) {
            // About one panel in fifty changed hands: the neighbour had it until 41 days ago and
            // the present tapper from 40 days ago, so the periods neither overlap nor leave a gap.
            const change = addDays(day, -40)
            const before: Panel = {
              ...panel,
              idnhanvien: former.idnhanvien,
              ten_congnhan: former.ten_nhanvien,
              ngay_hethieuluc: addDays(change, -1),
              ketThucLyDo: 'doi_cong_nhan',
            }
            // Both periods carry the same idvc_phancao. Their different ngay_hieuluc is what keeps
            // them apart as documents.
            const both = [before, { ...held, ngay_hieuluc: change }]
            gardens.panels.push(...both)
            gardens.work.push(...both)
          } else {
            gardens.panels.push(held)
            gardens.work.push(held)
          }
        }
      }
    }
  }
  return gardens
}

/** The lot of each worker, by its place: each lot has one, and the others go where most trees are left for one. */
function divide(trees: number[], workers: number): number[] {
  // With fewer workers than lots the first lots get one each and the rest none: five lots and
  // three workers give 1, 1, 1, 0, 0. The loop below then does not run, so it never divides by
  // zero.
  const crews = trees.map((_, place) => (place < workers ? 1 : 0))
  for (let rest = workers - trees.length; rest > 0 && trees.length; rest--) {
    // Trees for each worker as the crews stand now, worked out again after each one placed. For
    // 6000 and 3000 trees and four workers, the first extra goes to lot 0; then both stand at
    // 3000, and the tie again goes to the first, giving crews of 3 and 1.
    const each = trees.map((count, place) => count / crews[place]!)
    crews[each.indexOf(Math.max(...each))]!++
  }
  // Crews of 3 and 1 become 0, 0, 0, 1, so workers of one lot stand next to each other in the
  // crew.
  return crews.flatMap((count, place) => Array<number>(count).fill(place))
}

/** The gardens with their season as documents by path. */
export function gardenRecords(size: Size, day = today()): SampleRecords {
  const { units, points, workers, lots, panels, work, outside, map } = makeGardens(size, day)
  // The whole company's 1002 outlines fit and the step is 1. Twice the company has 2004, so each
  // second outline stays. Only the map is thinned; the lots are all stored. It must happen before
  // mapDocuments makes the documents.
  const thinned = Math.ceil(map.features.length / MAP_LOTS)
  map.features = map.features.filter((_, row) => row % thinned === 0)
  const at = `${addDays(day, -200)}T02:00:00.000Z`
  const { document, version } = mapDocuments(map, new Date(at))
  const factors: [DrcFactor['loai_mu'], number][] = [
    ['chen', 52],
    ['dong', 45],
    ['day', 60],
  ]
  // Keyed by person, with the list of units each is in charge of; here one leader has one team,
  // and no point has anybody.
  const charge = (map: ManagerMap['map']): ManagerMap => ({ map, updatedAt: at })
  const records: SampleRecords = {
    [`${APP_SETTINGS}/${GARDEN_MAP}`]: document,
    [`${APP_SETTINGS}/${GARDEN_MAP_VERSION}`]: version,
    [`${COL.config}/heso_tsc_drc`]: { value: 0.9, updatedAt: at, updatedBy: 'admin' },
    [`${COL.config}/doi_managers`]: charge({ doitruong: [unitId('VA')] }),
    [`${COL.config}/to_managers`]: charge({}),
  }
  for (const [loai_mu, heso_drc] of factors)
    records[`${COL.heso}/${loai_mu}-chung`] = {
      loai_mu,
      heso_drc,
      idphongban: '',
      ngay_hieuluc: `${day.slice(0, 4)}-01-01`,
      ngay_hethieuluc: null,
      active: true,
      updatedAt: at,
      updatedBy: 'admin',
      source: 'app-sanluong',
    } satisfies DrcFactor
  for (const session of sessions)
    records[`${COL.phiencao}/${session}`] = {
      idphiencao: session,
      ten_phiencao: `Phiên ${session}`,
    } satisfies TappingSession
  for (const unit of units) records[`${COL.doi}/${unit.idphongban}`] = unit
  for (const point of points) records[`${COL.to}/${point.idbophan}`] = point
  for (const worker of workers) records[`${COL.workers}/${worker.idnhanvien}`] = worker
  for (const lot of lots) records[`${COL.lo}/${lot.idvc_danhmuc_lo}`] = lot
  // The periods of one panel are documents of their own.
  for (const panel of panels) records[`${COL.phancao}/${panel.idvc_phancao}-${panel.ngay_hieuluc as string}`] = panel
  // Whoever has left had these panels to the end.
  for (const panel of work) {
    // Periods that ended because the panel changed hands are passed over, and those still running
    // have null, which leaves the panels of workers who left.
    const last = panel.ketThucLyDo ? '' : (panel.ngay_hethieuluc as string | null)
    // The empty list gives an undefined id both when there is no last day and when formerLine
    // returns nothing, so no line is written.
    const [id, line] = (last && formerLine(panel, [], last, 'nghi_viec')) || []
    if (id) records[`${ASSIGNMENTS}/${id}`] = line!
  }
  for (const garden of outside) records[`${OUTSIDE_GARDENS}/${garden.ma}`] = garden
  records[`${YEAR_PLANS}/${day.slice(0, 4)}`] = yearPlan(Number(day.slice(0, 4)), lots, at)

  // The season takes work, not panels, so that workers who have left still have weighings from
  // their last days.
  const season = makeSeason({
    from: addDays(day, -size.days),
    to: day,
    teams: units,
    panels: work,
    gardens: outside,
    lots,
  })
  // Season documents come after the gardens and would replace a record of the same path; the
  // drivers' confirmations follow, as they are made from the season's hand-overs.
  for (const [path, data] of seasonDocuments(season)) records[path] = data
  return Object.assign(records, confirmations(season.handovers))
}

/** A tonne and a half of dry rubber from each hectare, and some latex that is bought. */
function yearPlan(year: number, lots: Lot[], updatedAt: string): YearPlan {
  const teams: YearPlan['doi'] = {}
  for (const { idphongban = '', loaiVuon, dienTich } of lots) {
    // Each team that has a lot gets an entry, even if none of its lots is tapped; its plan then
    // stays at zero.
    const plan = (teams[idphongban] ??= { khNam: 0, khThang: 0 })
    if (loaiVuon === 'KD') plan.khNam! += Number(dienTich) * 1500
  }
  for (const plan of Object.values(teams)) {
    // Rounded to full tonnes: 1234.5 ha give 1,851,750 kg, which becomes 1,852,000, and the month
    // gets a tenth of that, 185,200.
    plan.khNam = Math.round(plan.khNam! / 1000) * 1000
    plan.khThang = Math.round(plan.khNam / 10)
  }
  const tonnes = Object.values(teams).reduce((total, { khNam }) => total + khNam! / 1000, 0)
  // Months count from 0 here, so 1 and 2 are February and March, without purchases. The other ten
  // at 3 tonnes make up the 30 of the year.
  const months = Array.from({ length: 12 }, (_, month) => [`${month + 1}`, month === 1 || month === 2 ? 0 : 3])
  const thuMua = { khNamTan: 30, khThangTan: Object.fromEntries(months), updatedAt, updatedBy: 'admin' }
  return { year, doi: teams, khTapDoan: Math.round(tonnes * 0.97), updatedAt, updatedBy: 'admin', thuMua }
}

/** What the sample people may do with the gardens. */
const rights: Record<string, AppRights> = {
  doitruong: { roles: ['user'], scopes: { teams: [unitId('VA')] } },
  vanphong: { roles: ['viewer'], scopes: { teams: ['*'] } },
}

/**
 * No day is passed on, so the season runs up to today. The rights are stored beside the gardens,
 * under each person's id.
 */
export const sample = (_backend: unknown, small: boolean): SampleRecords => ({
  ...gardenRecords(small ? smallCompany : wholeCompany),
  ...Object.fromEntries(
    Object.entries(rights).map(([uid, sanluong]) => [`${PERSONNEL}/${uid}`, { appRolesCache: { sanluong } }]),
  ),
})
