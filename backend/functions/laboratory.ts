// The laboratory's figures for the next opening of its page.
import { LAB_STATS } from '#records/laboratory-plan'
import { callable, writersOnly } from './registry'
import { countSamples } from './sample-figures'

callable('refreshQualityStats', writersOnly, async ({ backend }) => {
  const figures = await countSamples(backend, undefined)
  backend.documents.set(`${LAB_STATS}/summary`, { ...figures, updatedAt: new Date() })
  return { success: true }
})
