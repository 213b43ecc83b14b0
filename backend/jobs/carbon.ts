// Files of the carbon footprint: evidence goes with the last record that lists it, exported files after a day.
import { CARBON_EXPORTS, CARBON_PERIODS, type EvidenceFile } from '#records/carbon'
import { every, onWrite } from './index'

onWrite(`${CARBON_PERIODS}/{period}/tep_dinh_kem`, async ({ backend, above, before, after }) => {
  const path = (before as EvidenceFile | null)?.duong_dan
  if (after || !path) return
  const where: [string, '==', string][] = [['duong_dan', '==', path]]
  if (!backend.documents.count(`${CARBON_PERIODS}/${above.period}/tep_dinh_kem`, { where }))
    await backend.files.remove(path)
})

const DAY = 86_400_000
every('carbon-exports', 30, async ({ files }) => {
  for (const { name, created } of files.list(CARBON_EXPORTS)) if (created < Date.now() - DAY) await files.remove(name)
})
