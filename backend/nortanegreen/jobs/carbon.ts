// Files of the carbon footprint: evidence goes with the last record that lists it, exported files after a day.
import type { Admin } from '#backend/documents/admin'
import { CARBON_EXPORTS, CARBON_FACTORS, CARBON_PERIODS, type CarbonPeriod, KEPT_FACTORS } from '#records/carbon'
import { factorsOf } from '#nortanegreen/engine-input'
import { isLocked } from '#nortanegreen/rights'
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

const DAY = 86_400_000
every('carbon-exports', 30, async ({ files }) => {
  for (const { name, created } of files.list(CARBON_EXPORTS)) if (created < Date.now() - DAY) await files.remove(name)
})
