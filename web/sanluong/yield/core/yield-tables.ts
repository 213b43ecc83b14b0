// The tables that the server keeps of the year's yield, built from a period of the engine at a time.
import type { Lot } from '#records/lots'
import type { LotYieldRecord, PointDay, WorkerDay, WorkerYear } from '#records/yield-tables'
import { LOAI, type Loai } from '#records/weighings'
import { documentId } from '#utils/text'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { panelOfWeighing } from '#sanluong/panels/core/panel-lot'
import {
  allocateToLots,
  allocateToWorkers,
  workerPanelKey,
  type LotIndex,
  type Period,
  type TeamNames,
} from './yield-allocate'
import { kgOf, zeroKg, sumKinds, type FieldRules } from './yield-factors'

/** What the engine takes names, areas and places of lots from. */
export const lotIndexOf = (lots: (Partial<Lot> & { id: string })[]): LotIndex =>
  Object.fromEntries(
    lots.map(({ id, idvc_danhmuc_lo, maCu, ten_lo, dienTich, idphongban, idbophan }) => [
      idvc_danhmuc_lo || id,
      { ten_lo, dienTich, idphongban, idbophan, ...(maCu?.length && { maCu }) },
    ]),
  )

const ofWorker = { nuoc: 'qkNuoc', chen: 'qkChen', dong: 'qkDong', day: 'qkDay' } as const satisfies Record<
  Loai,
  string
>
const ofPoint = { nuoc: 'qt_nuoc', chen: 'qt_chen', dong: 'qt_dong', day: 'qt_day' } as const satisfies Record<
  Loai,
  string
>
const kgFields = ['qk', 'qkNuoc', 'qkChen', 'qkDong', 'qkDay'] as const

/** Sums of the same weights in another order differ in the last figures: that is no change worth writing. */
function settled<Row extends object>(row: Row): Row {
  for (const [name, value] of Object.entries(row))
    if (typeof value === 'number') Object.assign(row, { [name]: Math.round(value * 1e6) / 1e6 })
    else if (value && typeof value === 'object') settled(value as object)
  return row
}

/** The rows of a period's days, by document id. */
export function dayTables(period: Period, teams: TeamNames[], rules: FieldRules) {
  const workerDays = new Map<string, WorkerDay>()
  const points = new Map<string, PointDay & { workers: Set<string>; panels: Set<string> }>()

  function workerDay(ngay: string, pair: string, doiId: string, toId: string) {
    const id = documentId(`${ngay}~~${pair}`)
    let row = workerDays.get(id)
    if (!row) {
      const [idnhanvien = '', phanCaoId = ''] = pair.split('~~')
      const empty = { n: 0, qk: 0, qkNuoc: 0, qkChen: 0, qkDong: 0, qkDay: 0 }
      workerDays.set(id, (row = { ngay, idnhanvien, phanCaoId, doiId, toId, ...empty }))
    }
    return row
  }
  function pointDay(ngay: string, doiId: string, toId: string) {
    const id = documentId(`${ngay}~~${doiId}~~${toId}`)
    let row = points.get(id)
    if (!row) {
      const empty = { dk_qk: 0, qt_qk: 0, qt_nuoc: 0, qt_chen: 0, qt_dong: 0, qt_day: 0 }
      const sets = { workers: new Set<string>(), panels: new Set<string>() }
      row = { ngay, doiId, toId, ...empty, soCN: 0, soPhanCao: 0, soPhieu: 0, ...sets }
      points.set(id, row)
    }
    return row
  }

  for (const one of period.weighings) {
    const { ngay, idphongban = '', idbophan = '', idnhanvien } = one
    const point = pointDay(ngay, idphongban, idbophan)
    point.soPhieu++
    point.dk_qk += sumKinds(rules.fieldQkByLoai(one))
    for (const panel of new Set(LOAI.filter((kind) => kgOf(one[kind]) > 0).map((kind) => panelOfWeighing(one, kind)))) {
      if (!panel) continue
      point.panels.add(panel)
      if (!idnhanvien) continue
      point.workers.add(idnhanvien)
      const row = workerDay(ngay, workerPanelKey(idnhanvien, panel), idphongban, idbophan)
      row.n++
    }
  }
  allocateToWorkers(period, teams, rules, (pair, kind, kg, { day, team, point }) => {
    const row = workerDay(day, pair, team, point)
    row.qk += kg
    row[ofWorker[kind]] += kg
    // What was divided within the whole team belongs to the point where the worker weighs.
    const sums = pointDay(day, team, point || row.toId)
    sums.qt_qk += kg
    sums[ofPoint[kind]] += kg
  })

  const pointDays = new Map<string, PointDay>()
  for (const [id, { workers, panels, ...row }] of points)
    pointDays.set(id, settled({ ...row, soCN: workers.size, soPhanCao: panels.size }))
  for (const row of workerDays.values()) settled(row)
  return { workerDays, pointDays }
}

/** Adds up the year, some days after the other. */
export function yearTables(year: number, lotIndex: LotIndex, teams: TeamNames[]) {
  const lots = new Map<string, LotYieldRecord>()
  const workers = new Map<string, WorkerYear>()
  const teamNames = new Map(teams.map(({ idphongban, ten_doi = '' }) => [idphongban, ten_doi]))
  // Stations and maps write one lot's code in several ways: the catalog's is shown.
  const codes = new Map(Object.keys(lotIndex).map((code) => [lotKeyOf(code), code]))

  return {
    /** Takes days that were not taken yet, and gives their rows. */
    add(period: Period, rules: FieldRules) {
      for (const found of allocateToLots(period, lotIndex, teams, rules).lots) {
        const key = lotKeyOf(found.code)
        if (!key) continue
        let lot = lots.get(documentId(key))
        if (!lot) {
          const code = codes.get(key) ?? found.code
          const { ten_lo = code, idphongban = '', idbophan = '', dienTich } = lotIndex[code] ?? {}
          const place = { idphongban, ten_doi: teamNames.get(idphongban) ?? '', idbophan }
          const empty = { year, qk: 0, byLoai: zeroKg(), n: 0, nangsuat: 0 }
          lots.set(documentId(key), (lot = { code, ten_lo, dienTich: kgOf(dienTich), ...place, ...empty }))
        }
        lot.qk += found.qk
        lot.n += found.n
        for (const kind of LOAI) lot.byLoai[kind] += found.byLoai[kind]
      }

      const days = dayTables(period, teams, rules)
      for (const { ngay: _, ...day } of days.workerDays.values()) {
        const id = documentId(workerPanelKey(day.idnhanvien, day.phanCaoId))
        const row = workers.get(id)
        if (!row) {
          workers.set(id, { year, ...day })
          continue
        }
        row.n += day.n
        for (const name of kgFields) row[name] += day[name]
        Object.assign(row, { doiId: day.doiId, toId: day.toId })
      }
      return days
    },
    /** The rows of the year, by document id. */
    finish() {
      for (const lot of lots.values()) lot.nangsuat = lot.dienTich ? lot.qk / lot.dienTich : 0
      for (const table of [lots, workers]) for (const row of table.values()) settled(row)
      return { lots, workers }
    },
  }
}
