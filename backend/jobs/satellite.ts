// Each morning: how green the garden's lots are on new satellite pictures.
import type { Operation } from '#backend/documents/admin'
import { greenness, type WatchedLot } from '#backend/outside/satellite'
import type { Backend } from '#backend/services'
import { gardenPlots } from '#eudr/plots/plot-records'
import { COL } from '#records/garden'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { type LotCondition, CONDITIONS } from '#records/lot-conditions'
import type { Lot } from '#records/lots'
import { CANOPY_STATE, type CanopyState, LOT_CANOPY, type LotCanopy } from '#records/satellite'
import type { Unit } from '#records/units'
import { judge } from '#sanluong/satellite/core/canopy'
import { _loKeyOf, lotId } from '#sanluong/core/lot-key'
import { addDays, today } from '#utils/dates'
import { daily } from './index'

/** Days of pictures that are kept for each lot. */
const KEPT = 365

async function watchGarden({ documents }: Backend) {
  // The document's id comes last, so it wins over a stored field of that name.
  const list = <Stored>(name: string) => documents.list<Stored>(name).map(({ id, data }) => ({ ...data, id }))
  const map = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`)
  // Leaves the state untouched: once there is a map, the days missed until then are still asked
  // for.
  if (!map?.data) return { lots: 0 }
  const lots = list<Lot>(COL.lo)
  const plots = gardenPlots({
    map: JSON.parse(map.data) as GardenMap,
    lots,
    units: list<Unit>(COL.doi),
    points: [],
    overrides: {},
  })
  const watched = new Map<string, WatchedLot>()
  for (const { loCode, code, geometry } of plots) {
    const key = _loKeyOf(loCode || code)
    // Of several plots with one key the first is watched.
    if (key && geometry && !watched.has(key)) watched.set(key, { code: loCode || code, geometry })
  }

  // What the newest inventory says, else the catalog.
  const book = new Map(lots.map((lot) => [_loKeyOf(lot.idvc_danhmuc_lo || lot.id), lot.loaiVuon ?? '']))
  const conditions = list<LotCondition>(CONDITIONS).filter(({ loaiVuon }) => loaiVuon)
  // Sorted from old to new, so the newest overwrites the others. Inventories that name no kind
  // were dropped above, or they would blank the catalog's.
  for (const { loKey, loaiVuon } of conditions.sort((a, b) => (a.asOf < b.asOf ? -1 : 1))) book.set(loKey, loaiVuon!)

  const now = today()
  const seen = documents.get<CanopyState>(CANOPY_STATE)?.denNgay
  const oldest = addDays(now, -KEPT)
  // Goes on the day after the last run: seen up to the 10th, it asks from the 11th. The first run,
  // or one after a gap of more than KEPT days, starts at the oldest day. A second run on the same
  // day would start tomorrow and ends below.
  const from = seen && seen > oldest ? addDays(seen, 1) : oldest
  if (from > now) return { lots: 0 }
  const found = await greenness([...watched.values()], from, now)
  const known = new Map(documents.list<LotCanopy>(LOT_CANOPY).map(({ id, data }) => [id, data]))
  const writes: Operation[] = []
  for (const [key, { code }] of watched) {
    const id = lotId(code)
    // Days from the start of the new span on are dropped, as they are fetched again and would
    // otherwise stand twice; days beyond KEPT fall out.
    const before = (known.get(id)?.obs ?? []).filter(({ d }) => d < from && d > oldest)
    const obs = [...before, ...(found.get(code) ?? [])]
    // Lots without a new picture are judged again, too, as of today.
    const data: LotCanopy = { ma: code, soHienTrang: book.get(key) ?? '', obs, ...judge(obs, now) }
    writes.push({ set: `${LOT_CANOPY}/${id}`, data, merge: true }) // what somebody found in the lot stays
  }
  // Between portions the event loop gets its turn, so that other requests are answered.
  for (let at = 0; at < writes.length; at += 500) {
    documents.commit(writes.slice(at, at + 500))
    await new Promise(setImmediate)
  }
  // Comes last: if fetching or a commit fails, the next run asks for the same days again, and the
  // filter above keeps those already written from doubling.
  documents.set(CANOPY_STATE, { denNgay: now } satisfies CanopyState)
  return { lots: writes.length }
}

daily('veTinhHangNgay', '04:40', watchGarden)
