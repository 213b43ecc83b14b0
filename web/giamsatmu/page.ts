// What all parts of the supervision page share: the catalogs, who is here, the dates of its forms, and small helpers.
import { html } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { COL, type CycleStart } from '#records/garden'
import { type ReceptionPoint, type Unit, unitPrefix } from '#records/units'
import { hasLeft, type Worker } from '#records/workers'
import { DEFAULT_CYCLE_START } from '#sanluong/core/constants'
import { formerTeams } from '#sanluong/core/unit-team'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { readFormerPoints, readFormerUnits } from '#utils/map/former-points'
import type {} from '#utils/current-user'
import { thisMonth, today } from '#utils/dates'
import { db, doc } from '#utils/db'
import { onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { keepPresent } from '#utils/page/present'
import { getDocSoon } from '#utils/lists/read-soon'
import { pointLabel } from '#utils/map/reception-points'

export interface Team {
  /** The yearly plan names teams by this. */
  docId: string
  /** Team code. */
  idphongban: string
  ten_doi: string
  /** Earlier names, which older harvest has. */
  tenCu?: string[]
  tenTu?: string
  prefix: string
}
export interface Point {
  idbophan: string
  ten_to: string
  idphongban: string
}
export type GardenWorker = Required<
  Pick<
    Worker,
    'idnhanvien' | 'ten_nhanvien' | 'idphongban' | 'idbophan' | 'ngay_nghi_viec' | 'la_archived' | 'la_daidien'
  >
>

/** Minutes that wait for this person's signature: the count on their tab. */
export const waiting = { toSign: 0 }

// ---- catalogs, read once

export const DOIS: Team[] = []
export const TOS: Point[] = []
export const WORKERS: GardenWorker[] = []
/** Team code → name, and → beginning of its lot codes, in capitals. */
export const doiName: Record<string, string> = {}
export const doiTienTo: Record<string, string> = {}
/** Id of a team's document → team code. */
export const doiId2ma: Record<string, string> = {}
/** First day of the harvest cycle. */
export let cycleStart = DEFAULT_CYCLE_START

/** What could not be read, for the page to say. */
export const catalogs = { failed: false }

const workerById = new Map<string, GardenWorker>()
/** Older catalogs have codes as numbers, and selects only know texts. */
const codeOf = (...codes: (string | number | null | undefined)[]) => String(codes.find(Boolean) ?? '')
const refill = <Row>(list: Row[], rows: Row[]) => list.splice(0, list.length, ...rows)
const rename = (names: Record<string, string>, entries: [string, string][]) => {
  for (const key of Object.keys(names)) delete names[key]
  Object.assign(names, Object.fromEntries(entries))
}

/** Deleted reception points and teams: what was weighed there names them, and findings of their last days. */
export const formerPoints = new Map<string, Point & { deletedAt: string }>()
export const closedTeams: (Pick<Team, 'idphongban' | 'ten_doi' | 'prefix'> & { deletedAt: string })[] = []

/** Never rejects: the page goes on with the catalogs that have come. */
export async function loadMaster() {
  const missing = (what: string) => (error: unknown) => {
    console.warn(what, error)
    return undefined
  }
  try {
    const [units, points, cycle, workers, former, gone] = await Promise.all([
      CatalogCache.list<Unit & { id: string; ten?: string }>(db, COL.doi),
      CatalogCache.list<ReceptionPoint & { id: string; ten?: string }>(db, COL.to),
      getDocSoon(doc(db, COL.config, 'cycle_reset')).catch(missing('cycle')),
      CatalogCache.list<Worker & { id: string }>(db, COL.workers).catch(missing('workers')),
      readFormerPoints(),
      readFormerUnits(),
    ])
    refill(
      DOIS,
      units.map(({ id, idphongban, ten_doi, ten, tenCu, tenTu, ...unit }) => {
        const code = codeOf(idphongban, id)
        return {
          docId: id,
          idphongban: code,
          ten_doi: ten_doi || ten || code,
          tenCu,
          tenTu,
          prefix: unitPrefix(unit),
        }
      }),
    )
    refill(
      TOS,
      points.map(({ id, idbophan, ten_to, ten, idphongban }) => ({
        idbophan: codeOf(idbophan, id),
        ten_to: codeOf(ten_to, ten),
        idphongban: codeOf(idphongban),
      })),
    )
    refill(
      WORKERS,
      (workers ?? []).map((one) => ({
        idnhanvien: codeOf(one.idnhanvien, one.id),
        ten_nhanvien: one.ten_nhanvien ?? '',
        idphongban: codeOf(one.idphongban),
        idbophan: codeOf(one.idbophan),
        ngay_nghi_viec: one.ngay_nghi_viec ?? '',
        la_archived: !!one.la_archived,
        la_daidien: !!one.la_daidien,
      })),
    )
    for (const { idbophan, idphongban, ten_to = '', deletedAt } of former)
      formerPoints.set(idbophan, { idbophan, idphongban, ten_to, deletedAt })
    workerById.clear()
    for (const worker of WORKERS) workerById.set(worker.idnhanvien, worker)
    refill(
      closedTeams,
      formerTeams(gone).map(({ idphongban, ten_doi, prefix = '', deletedAt }) => ({
        idphongban,
        ten_doi: ten_doi || idphongban,
        prefix,
        deletedAt,
      })),
    )
    rename(
      doiName,
      [...closedTeams, ...DOIS].map(({ idphongban, ten_doi }) => [idphongban, ten_doi]),
    )
    rename(
      doiTienTo,
      DOIS.filter(({ prefix }) => prefix.trim()).map(({ idphongban, prefix }) => [
        idphongban,
        prefix.trim().toUpperCase(),
      ]),
    )
    rename(
      doiId2ma,
      DOIS.map(({ docId, idphongban }) => [docId, idphongban]),
    )
    cycleStart = (cycle?.data() as CycleStart | undefined)?.date || DEFAULT_CYCLE_START
    catalogs.failed = false
  } catch (error) {
    console.warn('master', error)
    catalogs.failed = true
  }
  redraw()
}

// ---- dates of the forms, by the ids of their fields

type DateId = 'yFrom' | 'yTo' | 'eNgay' | 'ktNgay' | 'nkNgay' | 'bbNgay' | 'bcThang'
export const dates = {} as Record<DateId, string>
/** The day on which somebody began the finding that stands in the form: midnight does not take it along. */
export const begunOn: { eNgay?: string; ktNgay?: string } = {}
// Findings are of today until another day is chosen, also when the page stays open over midnight.
for (const id of ['eNgay', 'ktNgay'] as const) {
  let chosen = ''
  Object.defineProperty(dates, id, {
    get: () => chosen || begunOn[id] || today(),
    set(day: string) {
      chosen = day === today() ? '' : day
      delete begunOn[id]
    },
  })
}
export function initDates() {
  for (const id of ['yFrom', 'yTo', 'eNgay', 'ktNgay', 'nkNgay', 'bbNgay'] as const) dates[id] = today()
  dates.bcThang = thisMonth()
  redraw()
}
initDates()
// Here, not beside the screens: a tab may be opened for the first time on the next day.
keepPresent(dates, 'nkNgay', today)
keepPresent(dates, 'bcThang', thisMonth)
onChanged('day', redraw)

// ---- names and workers

/** The stored name, which goes into records. */
export const toName = (id: string) =>
  TOS.find(({ idbophan }) => idbophan === id)?.ten_to || formerPoints.get(id)?.ten_to || id || ''
export const toNameHT = (id: string) => pointLabel(toName(id))

/** An account that stands for a group, by the record or its id. */
export const standsForGroup = (worker: string | { idnhanvien?: string; la_daidien?: boolean } | undefined) =>
  !!(
    typeof worker === 'string' ? workerById.get(worker) : (worker && workerById.get(worker.idnhanvien ?? '')) || worker
  )?.la_daidien
export const cnName = (id: string) => workerById.get(id)?.ten_nhanvien || id || ''
export const hasLeftByNow = (id: string) => hasLeft(workerById.get(id) ?? {}, today())

// ---- small things

/** A refusal says so; everything else is named. */
export function saveFailed(error: unknown) {
  console.error(error)
  const refused = /permission.denied|insufficient permissions/i.test(`${(error as { code?: string }).code} ${error}`)
  showToast(refused ? reasonOf(error) : `Lỗi: ${reasonOf(error)}`, 'error')
}
export const showFigure = (value: number | null | undefined, decimals = 0) => showNumber(value, decimals)

/** A figure with its label and a small line, in `kpis`. */
export const figureTile = (value: unknown, label: unknown, colour = '', second: unknown = '') =>
  html`<div class="k-kpi">${label}<b style=${colour ? `color:${colour}` : ''}>${value}</b>${second}</div>`
export const figureTiles = (all: unknown, label = 'Số liệu') =>
  html`<section class="k-kpis kpis" aria-label=${label}>${all}</section>`
