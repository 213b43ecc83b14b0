// A finished lot whose day the factory corrects takes along the samples that the laboratory has of it, until a report names them:
// it would be reported, counted and thrown away under the wrong day.
import { reader } from '#backend/rules/reader'
import { takenFrom } from '#backend/rules/sampled-lots'
import { FINISHED_LOTS } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import { liquidationDates } from '#chatluong/samples/core/sample-book'
import { sampleSettled } from '#chatluong/samples/core/settled'
import { lotYear, numberedOn } from '#sanxuat/lots/core/finished-lots'
import { isDay } from '#utils/dates'
import { onChange } from './index'

onChange(FINISHED_LOTS, numberedOn, ({ backend: { documents }, id, before: was, after: is }) => {
  if (!was.batchNM || was.deletedAt || is.deletedAt || was.latexStorage) return
  const [from, to] = [numberedOn(was), numberedOn(is)]
  // Another year has numbers of its own: the laboratory gives them.
  if (!isDay(from) || !isDay(to) || lotYear(was) !== lotYear(is)) return
  const { earlier } = reader(documents)
  for (const sample of takenFrom({ id, earlier }, was)) {
    // Without a day of preparation the results are filed by this one.
    if (sample.sampleDate !== from || !sample.prepDate || sample.prepDate < to) continue
    if (sampleSettled(sample, earlier)?.fields.includes('sampleDate')) continue
    // A day for throwing its samples away that somebody has chosen stays.
    const [old, next] = [liquidationDates(from), liquidationDates(to)]
    const days = (['liquidDate6', 'liquidDate9'] as const).filter((field) => sample[field] === old[field])
    const dates = Object.fromEntries(days.map((field) => [field, next[field]]))
    documents.update(`${SAMPLES}/${sample.id}`, { sampleDate: to, ...dates })
  }
})
