// Files of the carbon footprint: evidence goes with the last record that lists it, exported files after a day.
import type { Admin } from '#backend/documents/admin'
import { runAt } from '#backend/nortanegreen/functions/carbon-files'
import { CARBON_EXPORTS, CARBON_FACTORS, CARBON_PERIODS, type CarbonPeriod, KEPT_FACTORS } from '#records/carbon'
import type { FootprintResult, ProductFootprint } from '#nortanegreen/engine/footprint'
import { factorsOf } from '#nortanegreen/engine-input'
import { isLocked } from '#nortanegreen/rights'
import { showNumber } from '#utils/numbers'
import { daily, every, onWrite } from '#backend/jobs/index'

onWrite(`${CARBON_PERIODS}/{period}/tep_dinh_kem`, async ({ backend, above, before, after }) => {
  const path = before?.duong_dan
  if (after || !path) return
  const where: [string, '==', string][] = [['duong_dan', '==', path]]
  if (!backend.documents.count(`${CARBON_PERIODS}/${above.period}/tep_dinh_kem`, { where }))
    await backend.files.remove(path)
})

/** A closed period keeps its factors; opened again it goes by the library. */
function keepFactors(documents: Admin, id: string, period: CarbonPeriod | null) {
  const place = `${CARBON_PERIODS}/${id}/${KEPT_FACTORS}`
  const kept = documents.list(place)
  if (!period || !isLocked(period)) return documents.commit(kept.map(({ path }) => ({ delete: path })))
  if (kept.length) return
  const library = documents.list(CARBON_FACTORS).map((one) => ({ ...one.data, id: Number(one.id) }))
  const factors = factorsOf({ du_an: { ...period, id: Number(id) }, he_so_tat_ca: library })
  documents.commit(factors.map((factor) => ({ set: `${place}/${factor.id}`, data: factor })))
}

onWrite(CARBON_PERIODS, ({ backend: { documents }, id, before, after }) => {
  if (isLocked(before) !== isLocked(after)) keepFactors(documents, id, after)
})

// Periods that came closed, from a copy or another edition.
daily('carbon-factors', '01:40', ({ documents }) => {
  for (const { id, data } of documents.list(CARBON_PERIODS)) if (isLocked(data)) keepFactors(documents, id, data)
})

const isNear = (saved: unknown, value: number | undefined) =>
  typeof saved === 'number' && value !== undefined && Math.abs(saved - value) <= 1e-9 * Math.max(1, Math.abs(value))

/** What a saved run says of each product; null where that cannot be read. */
function productsIn({ ket_qua_json: json }: { ket_qua_json?: unknown }): Pick<ProductFootprint, 'ma' | 'cfp'>[] | null {
  try {
    const { san_pham = [] } = (typeof json === 'string' ? JSON.parse(json) : (json ?? {})) as Partial<FootprintResult>
    return san_pham.map(({ ma, cfp }) => ({ ma, cfp }))
  } catch {
    return null
  }
}

/** Pages reckon a run and save it: one that the period's own records do not give is told from the others. */
onWrite(`${CARBON_PERIODS}/{period}/lan_tinh`, async ({ backend, above, id, before, after }) => {
  const path = `${CARBON_PERIODS}/${above.period}`
  const period = backend.documents.get<CarbonPeriod>(path)
  const saved = backend.documents.find(`${path}/lan_tinh/${id}`)
  if (before || !after || !period || !saved) return
  const { totals, products, verdict } = await runAt(backend, {
    period: { ...period, id: Number(above.period) },
    version: saved.version,
  })
  const agrees =
    Object.entries(totals).every(([name, value]) => isNear(after[name as keyof typeof after], value)) &&
    productsIn(after)?.every(({ ma, cfp }) => isNear(cfp, products[ma]))
  if (agrees && (!after.ket_luan_qa || after.ket_luan_qa === verdict)) return
  const found = agrees ? `kết luận ${verdict}` : `tính được ${showNumber(totals.cfp_binh_quan, 4)} kgCO₂e/kg`
  const ghi_chu = `Khác số liệu của kỳ lúc lưu: máy chủ ${found}`
  backend.documents.update(`${path}/lan_tinh/${id}`, { ghi_chu })
})

const DAY = 86_400_000
every('carbon-exports', 30, async ({ files }) => {
  for (const { name, created } of files.list(CARBON_EXPORTS)) if (created < Date.now() - DAY) await files.remove(name)
})
