// A season as the outside systems would have recorded it: what workers brought to the reception points, what the points
// handed to vehicles (with corrections), and what the factory accepted. The same input gives the same season.
import { WEX_TICKETS } from '#backend/outside/wex'
import { HANDOVERS, type Handover } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import type { OutsideGarden } from '#records/outside-gardens'
import type { Panel } from '#records/panels'
import type { Unit } from '#records/units'
import { LOAI, WEIGHINGS, type Loai, type Weighing } from '#records/weighings'
import { daysFrom } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from './dice'

/**
 * Plays through a season day by day and returns its weighings, handovers and harvest tickets. Each
 * day `weigh` records what panels and outside gardens bring and adds it up in `loads` by point and
 * garden; the team loop then turns those loads into handovers, and `accept` writes the factory's
 * tickets. The day's weighing must be finished first, since the trips read its totals. All draws
 * come from one sequence seeded with the first day, so their order is part of the result.
 * `seasonDocuments` turns the outcome into documents by path.
 */
export interface SeasonInput {
  from: string
  /** The last day: at one point the TSC is not measured yet. */
  to: string
  teams: Pick<Unit, 'idphongban' | 'ten_doi'>[]
  /** Assigned panels; those of one tapping session are tapped on one day. */
  panels: Panel[]
  gardens?: Pick<OutsideGarden, 'ma' | 'idphongban' | 'idbophan' | 'lo'>[]
}
type Stored<Data> = { id: string; data: Data }
export interface Season {
  weighings: Stored<Weighing>[]
  handovers: Stored<Handover>[]
  harvest: Stored<HarvestRecord>[]
}

const sessions = ['A', 'B', 'C', 'D']
const kg = (value: number) => round(value, 1)

export function makeSeason({ from, to, teams, panels, gardens = [] }: SeasonInput): Season {
  // '2025-05-01' becomes the seed 20250501.
  const chance = dice(Number(from.replaceAll('-', '')))
  const season: Season = { weighings: [], handovers: [], harvest: [] }
  // A panel without a worker, team or point is never weighed, as its load could not be handed
  // over.
  const assigned = panels.filter(({ idnhanvien, idphongban, idbophan }) => idnhanvien && idphongban && idbophan)
  const bySession = sessions.map((session) => assigned.filter(({ idphiencao }) => idphiencao === session))

  for (const [number, day] of daysFrom(from, to).entries()) {
    const at = `${day}T04:30:00.000Z`
    // Totals of one day by `point|garden`. The garden is empty for the company's own latex, so the
    // two kinds stay apart even at one point.
    const loads = new Map<string, Record<Loai, number> & { dry: number; team: string; garden: string }>()

    function weigh(id: string, data: Omit<Weighing, 'ngay'>, garden = '') {
      season.weighings.push({ id: `${day}-${id}`, data: { ngay: day, ...data, createdAt: at, updatedAt: at } })
      const { idphongban: team = '', idbophan: point = '' } = data
      const key = `${point}|${garden}`
      const load = loads.get(key) ?? { nuoc: 0, chen: 0, dong: 0, day: 0, dry: 0, team, garden }
      for (const kind of LOAI) load[kind] += Number(data[kind] ?? 0)
      // Dry rubber is expected at 90 % of the TSC: 30 kg at 30 gives 8.1 kg. Where the TSC is
      // missing or 0, 31 is used, so an unmeasured point still has a dry weight for its ticket.
      load.dry += (Number(data.nuoc ?? 0) * (Number(data.nuoc_tsc) || 31) * 0.9) / 100
      loads.set(key, load)
    }

    // The point of the session's first panel; undefined on all earlier days, when no panel goes
    // without its TSC.
    const unmeasured = day === to ? bySession[number % 4]?.[0]?.idbophan : undefined
    // The sessions take turns: day 0 taps A, day 3 taps D, day 4 A again. `withLump` is true for
    // days 4 to 7, then 12 to 15, so each session alternates.
    for (const panel of bySession[number % 4]!) {
      if (chance() < 0.03) continue // stayed at home
      // Cup lump of the last tapping comes in with the latex of every second one.
      const withLump = Math.floor(number / 4) % 2 === 1
      weigh(panel.idvc_phancao, {
        idphongban: panel.idphongban,
        idbophan: panel.idbophan,
        idnhanvien: panel.idnhanvien,
        ten_nvns: panel.ten_congnhan ?? '',
        idvc_danhmuc_lo: panel.idvc_danhmuc_lo,
        idvc_phancao: panel.idvc_phancao,
        idphiencao: panel.idphiencao,
        nuoc: kg(18 + 22 * chance()),
        ...(panel.idbophan !== unmeasured && { nuoc_tsc: kg(27 + 8 * chance()) }),
        ...(withLump && { idvc_phancao_tap: panel.idvc_phancao, idphiencao_tap: panel.idphiencao }),
        ...(withLump && { chen: kg(2 + 5 * chance()), day: kg(chance()) }),
      })
    }
    for (const { ma = '', idphongban, idbophan, lo } of gardens) {
      for (const [row, lot] of lo.entries()) {
        const worker = { idnhanvien: `VN_${ma}`, nguon: 'vuonngoai', ma_vuon: ma }
        const latex = { nuoc: kg(40 + 30 * chance()), nuoc_tsc: kg(26 + 6 * chance()) }
        weigh(`${ma}-${row}`, { idphongban, idbophan, idvc_danhmuc_lo: lot, ...worker, ...latex }, ma)
      }
    }

    // Sorted by key, so that the split into trips does not depend on which panel was weighed
    // first.
    const points = [...loads].sort(([one], [other]) => (one < other ? -1 : 1))
    let ticket = 0
    // Numbers run on through the day across all teams and begin again at 001 the next: the second
    // ticket of 1 May 2025 is 250501002. `data` is spread last, so the smallholder's `source`
    // replaces WEX.
    const accept = (data: Partial<HarvestRecord>) => {
      const soCt = `${day.slice(2).replaceAll('-', '')}${String(++ticket).padStart(3, '0')}`
      const record = { importDate: day, month: day.slice(0, 7), source: 'WEX' as const, soCt, ...data }
      season.harvest.push({ id: `wex-${soCt}`, data: record })
    }
    /** What the factory finds differs a little from what the points expected. */
    const accepted = (load: Record<Loai, number> & { dry: number }): Partial<HarvestRecord> => {
      // Between 96 and 102 % of the expected dry weight. `drc` is then worked back from it, and is
      // 0 when there is no latex to divide by.
      const qkMuNuoc = round(load.dry * (0.96 + 0.06 * chance()), 2)
      const [qkMuChen, qkMuDay] = [round(load.chen * 0.52, 2), round(load.day * 0.6, 2)]
      return {
        muNuoc: kg(load.nuoc),
        drc: load.nuoc ? round((qkMuNuoc / load.nuoc) * 100, 2) : 0,
        muChen: kg(load.chen),
        muDay: kg(load.day),
        muDong: 0,
        qkMuDong: 0,
        qkMuNuoc,
        qkMuChen,
        qkMuDay,
        tongQKho: round(qkMuNuoc + qkMuChen + qkMuDay, 2),
      }
    }

    for (const [row, { idphongban: team, ten_doi }] of teams.entries()) {
      const wexDvcs = row % 2 ? 'A02' : 'A01'
      const vehicle = `${10 + row}A`
      const own = points.filter(([, load]) => load.team === team && !load.garden)
      // The first half of the points fills the first trip, the others the second.
      for (const tripNo of [1, 2]) {
        // Of three points the first two go with trip 1 and the third with trip 2. A single point
        // fills trip 1, and the empty second trip is skipped.
        const trip = own.filter((_, at) => (at < own.length / 2 ? 1 : 2) === tripNo)
        if (!trip.length) continue
        const sum = { nuoc: 0, chen: 0, dong: 0, day: 0, dry: 0 }
        for (const [key, load] of trip) {
          const point = key.split('|')[0]!
          const fresh = Object.fromEntries(LOAI.map((kind) => [kind, kg(load[kind])]))
          const data = { ngay: day, idphongban: team, idbophan: point, vehicleNo: vehicle, tripNo, certified: true }
          const id = `${day}-${point}-${tripNo}`
          const corrected = chance() < 0.05
          // A correction keeps both versions: version 1 has half the latex, version 2 the full
          // amount under an id ending in `-2`. The ticket counts the load once, through `sum`.
          if (corrected)
            season.handovers.push({
              id,
              data: { ...data, ...fresh, nuoc: kg(load.nuoc / 2), version: 1, updatedAt: at },
            })
          const updatedAt = `${day}T05:10:00.000Z`
          season.handovers.push({
            id: corrected ? `${id}-2` : id,
            data: { ...data, ...fresh, version: corrected ? 2 : 1, updatedAt },
          })
          for (const part of [...LOAI, 'dry'] as const) sum[part] += load[part]
        }
        const soXe = tripNo === 1 ? `1-${vehicle}-100P` : `1-${vehicle}-2-100P`
        accept({ soXe, donVi: ten_doi, maKH: team, wexDvcs, ...accepted(sum) })
      }
      // Latex of an outside garden gets a handover and a ticket of its own, so it is never mixed
      // into the totals of the two trips.
      for (const [key, load] of points.filter(([, load]) => load.team === team && load.garden)) {
        const [point, garden] = key.split('|')
        const data = { ngay: day, idphongban: team, idbophan: point, vehicleNo: vehicle, tripNo: 1, ma_vuon: garden }
        season.handovers.push({
          id: `${day}-${point}-${garden}`,
          data: { ...data, nuoc: kg(load.nuoc), version: 1, updatedAt: at },
        })
        accept({ soXe: `1-${vehicle}-${garden}`, donVi: ten_doi, maKH: team, wexDvcs, ...accepted(load) })
      }
    }
    // A smallholder sells latex at the gate.
    const bought = { nuoc: 300 + 200 * chance(), chen: 0, dong: 0, day: 0, dry: 0 }
    // No weighing stands behind this purchase, so the dry weight that `accepted` needs is set
    // here: 400 kg gives 112 kg.
    bought.dry = bought.nuoc * 0.28
    accept({
      source: 'WEX_PURCHASE',
      soXe: 'N0012',
      donVi: 'Nguyễn Văn Sáu',
      maKH: 'N0012',
      wexDvcs: 'A01',
      ...accepted(bought),
    })
  }
  return season
}

/** The season as documents, [path, data]; the weighbridge's stand-in holds the same tickets, to be imported again. */
export const seasonDocuments = ({ weighings, handovers, harvest }: Season): [string, object][] => [
  ...weighings.map(({ id, data }): [string, object] => [`${WEIGHINGS}/${id}`, data]),
  ...handovers.map(({ id, data }): [string, object] => [`${HANDOVERS}/${id}`, data]),
  ...harvest.flatMap(({ id, data }): [string, object][] => [
    [`${HARVEST}/${id}`, data],
    [`${WEX_TICKETS}/${id}`, data],
  ]),
]
