// Evidence files of the carbon footprint: a file goes when the last record that lists it has gone.
import { onWrite } from './index'
import { CARBON_PERIODS, type EvidenceFile } from '#records/carbon'

onWrite(`${CARBON_PERIODS}/{period}/tep_dinh_kem`, async ({ backend, above, before, after }) => {
  const path = (before as EvidenceFile | null)?.duong_dan
  if (after || !path) return
  const where: [string, '==', string][] = [['duong_dan', '==', path]]
  if (!backend.documents.count(`${CARBON_PERIODS}/${above.period}/tep_dinh_kem`, { where }))
    await backend.files.remove(path)
})
