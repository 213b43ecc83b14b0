// A season as the outside systems would have recorded it: what workers brought to the reception points, what the points
// handed to vehicles (with corrections), and what the factory accepted. The same input gives the same season.
import { WEX_TICKETS } from '#backend/outside/wex'
import { HANDOVERS, type Handover } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import type { Lot } from '#records/lots'
import type { OutsideGarden } from '#records/outside-gardens'
import type { Panel } from '#records/panels'
import { TAPPING_PLANS, type TappingPlan } from '#records/tapping-plans'
import type { Unit } from '#records/units'
import { LOAI, WEIGHINGS, type Loai, type Weighing } from '#records/weighings'
import { addDays, daysFrom } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'

export interface SeasonInput {
  from: string
  /** The last day: one point has no TSC yet; of several teams, one vehicle has no DRC yet. */
  to: string
  teams: Pick<Unit, 'idphongban' | 'ten_doi'>[]
  /** Each is tapped by its worker from its first day to its last; those of one tapping session on one day. */
  panels: Panel[]
  gardens?: Pick<OutsideGarden, 'ma' | 'idphongban' | 'idbophan' | 'lo'>[]
  /** Their trees and certificates. */
  lots?: Pick<Lot, 'idvc_danhmuc_lo' | 'slcc' | 'chung_chi'>[]
}
type Stored<Data> = { id: string; data: Data }
export interface Season {
  /** Of the last days alone. */
  plans: Stored<TappingPlan>[]
  weighings: Stored<Weighing>[]
  handovers: Stored<Handover>[]
  harvest: Stored<HarvestRecord>[]
}

interface Load extends Record<Loai, number> {
  /** The part from controlled sources. */
  cs: Record<Loai, number>
  /** Expected dry rubber of the field latex. */
  dry: number
  /** Field latex whose TSC is known, and its solids. */
  measured: number
  solids: number
}

const PLANNED_DAYS = 31
const reasons = ['Ốm', 'Việc gia đình', 'Đi khám bệnh', '']

/** Trees of a panel that does not say it. */
const USUAL_TREES = 500
const sessions = ['A', 'B', 'C', 'D']
const kg = (value: number) => round(value, 1)
const none = () => ({ nuoc: 0, chen: 0, dong: 0, day: 0 })
const noLoad = (): Load => ({ ...none(), cs: none(), dry: 0, measured: 0, solids: 0 })

function addUp(loads: Load[]) {
  const sum = noLoad()
  for (const load of loads) {
    for (const part of [...LOAI, 'dry', 'measured', 'solids'] as const) sum[part] += load[part]
    for (const kind of LOAI) sum.cs[kind] += load.cs[kind]
  }
  return sum
}

/** What a hand-over tells of a load. */
function handedOver(load: Load): Partial<Handover> {
  const cs = Object.fromEntries(LOAI.map((kind) => [kind, kg(load.cs[kind])]))
  const pefc = Object.fromEntries(LOAI.map((kind) => [kind, kg(load[kind] - load.cs[kind])]))
  const [some, all] = [LOAI.some((kind) => cs[kind]), !LOAI.some((kind) => pefc[kind])]
  return {
    ...Object.fromEntries(LOAI.map((kind) => [kind, kg(load[kind])])),
    ...(load.measured && { nuoc_tsc: round(load.solids / load.measured, 1) }),
    amoniac: kg(load.nuoc * 0.002),
    pefc,
    cs,
    chungChi: all ? 'CS' : some ? 'PEFC+CS' : 'PEFC',
    certified: !some,
  }
}

export function makeSeason({ from, to, teams, panels, gardens = [], lots = [] }: SeasonInput): Season {
  const chance = dice(Number(from.replaceAll('-', '')))
  const lotOf = new Map(lots.map((lot) => [lot.idvc_danhmuc_lo, lot]))
  const season: Season = { plans: [], weighings: [], handovers: [], harvest: [] }
  const assigned = panels.filter(({ idnhanvien, idphongban, idbophan }) => idnhanvien && idphongban && idbophan)
  const bySession = sessions.map((session) => assigned.filter(({ idphiencao }) => idphiencao === session))
  const begins = ({ ngay_hieuluc }: Panel) => String(ngay_hieuluc ?? '')
  const ends = ({ ngay_hethieuluc }: Panel) => String(ngay_hethieuluc ?? '9999')
  const vigours = new Map<string, number>()
  /** Some lots give twice as much as others. */
  function vigour(lot = '') {
    const known = vigours.get(lot) ?? 0.65 + 0.7 * chance()
    vigours.set(lot, known)
    return known
  }

  for (const [number, day] of daysFrom(from, to).entries()) {
    /** Nothing has been handed over that is still to come. */
    const soFar = (time: string) => [`${day}T${time}:00.000Z`, new Date().toISOString()].sort()[0]!
    const at = soFar('04:30')
    const weather = 0.85 + 0.3 * chance()
    const loads = new Map<string, Load & { team: string; garden: string }>()

    function weigh(id: string, data: Omit<Weighing, 'ngay'>, garden = '') {
      season.weighings.push({ id: `${day}-${id}`, data: { ngay: day, ...data, createdAt: at, updatedAt: at } })
      const { idphongban: team = '', idbophan: point = '' } = data
      const key = `${point}|${garden}`
      const load = loads.get(key) ?? { ...noLoad(), team, garden }
      const controlled = lotOf.get(data.idvc_danhmuc_lo ?? '')?.chung_chi === 'CS'
      for (const kind of LOAI) {
        load[kind] += Number(data[kind] ?? 0)
        if (controlled) load.cs[kind] += Number(data[kind] ?? 0)
      }
      const [latex, tsc] = [Number(data.nuoc ?? 0), Number(data.nuoc_tsc ?? 0)]
      load.dry += (latex * (tsc || 31) * 0.9) / 100
      if (tsc) load.measured += latex
      load.solids += latex * tsc
      loads.set(key, load)
    }

    const tapped = bySession[number % 4]!.filter((panel) => begins(panel) <= day && day <= ends(panel))
    const unmeasured = day === to ? tapped[0]?.idbophan : undefined
    for (const [row, panel] of tapped.entries()) {
      const fate = chance()
      const neighbour = tapped[row - 1]
      const colleague = fate < 0.04 && neighbour?.idbophan === panel.idbophan && neighbour?.idnhanvien
      if (day > addDays(to, -PLANNED_DAYS)) {
        const { idnhanvien, ten_congnhan = '', idvc_phancao, idphiencao, idphongban, idbophan } = panel
        const plan: TappingPlan = {
          ngay: day,
          idnhanvien,
          ten_nhanvien: ten_congnhan,
          idvc_phancao,
          idphiencao,
          idphongban,
          idbophan,
          // Some stay away without a word.
          nghi_cao: fate < 0.024 ? 1 : 0,
          ...(fate < 0.024 && { ly_do_nghi: reasons[row % reasons.length] }),
          ...(colleague && {
            idnhanvien_caochoang: JSON.stringify([{ id: colleague, name: neighbour?.ten_congnhan ?? '' }]),
          }),
        }
        season.plans.push({ id: `${day}-${idvc_phancao}`, data: plan })
      }
      if (fate < 0.03) continue // stayed at home
      // Cup lump of the last tapping comes in with the latex of every second one.
      const withLump = Math.floor(number / 4) % 2 === 1
      const gives = ((panel.so_cay_cao || USUAL_TREES) / USUAL_TREES) * vigour(panel.idvc_danhmuc_lo) * weather
      const data: Omit<Weighing, 'ngay'> = {
        idphongban: panel.idphongban,
        idbophan: panel.idbophan,
        idnhanvien: panel.idnhanvien,
        ten_nvns: panel.ten_congnhan ?? '',
        idvc_danhmuc_lo: panel.idvc_danhmuc_lo,
        idvc_phancao: panel.idvc_phancao,
        idphiencao: panel.idphiencao,
        nuoc: kg((60 + 40 * chance()) * gives),
        ...(colleague && { idnhanvien_caochoang: colleague }),
        ...(panel.idbophan !== unmeasured && { nuoc_tsc: kg(27 + 8 * chance()) }),
        ...(withLump && { idvc_phancao_tap: panel.idvc_phancao, idphiencao_tap: panel.idphiencao }),
        ...(withLump && { chen: kg((4 + 8 * chance()) * gives), day: kg(2 * chance()) }),
      }
      weigh(panel.idvc_phancao, data)
      if (fate > 0.998) {
        // Weighed twice, and deleted at the station.
        const id = `${day}-${panel.idvc_phancao}-x`
        season.weighings.push({ id, data: { ngay: day, ...data, deleted: true, createdAt: at, updatedAt: at } })
      }
    }
    for (const { ma = '', idphongban, idbophan, lo } of gardens) {
      for (const [row, lot] of lo.entries()) {
        const worker = { idnhanvien: `VN_${ma}`, nguon: 'vuonngoai', ma_vuon: ma }
        // A quarter of the trees each day; old ones give less.
        const gives = (lotOf.get(lot)?.slcc || 4 * USUAL_TREES) / 4 / USUAL_TREES
        const latex = { nuoc: kg((40 + 30 * chance()) * gives), nuoc_tsc: kg(26 + 6 * chance()) }
        weigh(`${ma}-${row}`, { idphongban, idbophan, idvc_danhmuc_lo: lot, ...worker, ...latex }, ma)
      }
    }

    const points = [...loads].sort(([one], [other]) => (one < other ? -1 : 1))
    let ticket = 0
    const accept = (data: Partial<HarvestRecord>) => {
      const soCt = `${day.slice(2).replaceAll('-', '')}${String(++ticket).padStart(3, '0')}`
      const record = { importDate: day, month: day.slice(0, 7), source: 'WEX' as const, soCt, ...data }
      season.harvest.push({ id: `wex-${soCt}`, data: record })
    }
    /** What the factory finds differs a little from what the points expected. */
    const accepted = (load: Load, measured = true): Partial<HarvestRecord> => {
      const qkMuNuoc = measured ? round(load.dry * (0.96 + 0.06 * chance()), 2) : 0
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
        const trip = own.filter((_, at) => (at < own.length / 2 ? 1 : 2) === tripNo)
        if (!trip.length) continue
        for (const [stop, [key, load]] of trip.entries()) {
          const point = key.split('|')[0]!
          // Now and then a point writes down a vehicle that the factory never sees.
          const misread = number % 15 === 14 && row === number % teams.length && stop === trip.length - 1
          const vehicleNo = misread ? `${10 + row}B` : vehicle
          const whole = handedOver(load)
          const data = { ngay: day, idphongban: team, idbophan: point, vehicleNo, tripNo, ...whole }
          const id = `${day}-${point}-${tripNo}`
          const corrected = chance() < 0.05
          if (corrected)
            season.handovers.push({ id, data: { ...data, nuoc: kg(load.nuoc / 2), version: 1, updatedAt: at } })
          season.handovers.push({
            id: corrected ? `${id}-2` : id,
            data: { ...data, version: corrected ? 2 : 1, updatedAt: soFar('05:10') },
          })
        }
        const load = addUp(trip.map(([, one]) => one))
        const certified = handedOver(load).certified ? '-100P' : ''
        const soXe = `1-${vehicle}${tripNo === 1 ? '' : '-2'}${certified}`
        const waiting = day === to && row > 0 && row === teams.length - 1 && tripNo === (own.length > 1 ? 2 : 1)
        accept({ soXe, donVi: ten_doi, maKH: team, wexDvcs, ...accepted(load, !waiting) })
      }
      for (const [key, load] of points.filter(([, load]) => load.team === team && load.garden)) {
        const [point, garden] = key.split('|')
        const data = { ngay: day, idphongban: team, idbophan: point, vehicleNo: vehicle, tripNo: 1, ma_vuon: garden }
        season.handovers.push({
          id: `${day}-${point}-${garden}`,
          data: { ...data, ...handedOver(load), version: 1, updatedAt: at },
        })
        accept({ soXe: `1-${vehicle}-${garden}`, donVi: ten_doi, maKH: team, wexDvcs, ...accepted(load) })
      }
    }
    // A smallholder sells latex at the gate.
    const bought = { ...noLoad(), nuoc: 300 + 200 * chance() }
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
export const seasonDocuments = ({ plans, weighings, handovers, harvest }: Season): [string, object][] => [
  ...plans.map(({ id, data }): [string, object] => [`${TAPPING_PLANS}/${id}`, data]),
  ...weighings.map(({ id, data }): [string, object] => [`${WEIGHINGS}/${id}`, data]),
  ...handovers.map(({ id, data }): [string, object] => [`${HANDOVERS}/${id}`, data]),
  ...harvest.flatMap(({ id, data }): [string, object][] => [
    [`${HARVEST}/${id}`, data],
    [`${WEX_TICKETS}/${id}`, data],
  ]),
]
