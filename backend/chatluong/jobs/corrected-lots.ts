// A finished lot whose day or grade the factory corrects takes along the samples that the laboratory has of it, until a report
// names them: they would be reported, counted and thrown away under the wrong day, and judged by limits that hold no longer.
import { readerFor } from '#backend/rules/reader'
import { regradedAs, regradedWith } from '#backend/chatluong/rules/regraded-lots'
import { samplesOf } from '#backend/chatluong/rules/sampled-lots'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import { liquidationDates } from '#chatluong/samples/core/sample-book'
import { sampleSettled } from '#chatluong/samples/core/settled'
import { lotGrade, lotYear, numberedOn } from '#sanxuat/lots/core/finished-lots'
import { isDay } from '#utils/dates'
import { onChange } from '#backend/jobs/index'

const hasSamples = (was: FinishedLot, is: FinishedLot) =>
  !!was.batchNM && !was.deletedAt && !is.deletedAt && !was.latexStorage

onChange(FINISHED_LOTS, numberedOn, ({ backend: { documents }, id, before, after }) => {
  const [from, to] = [numberedOn(before), numberedOn(after)]
  // Another year has numbers of its own: the laboratory gives them.
  if (!hasSamples(before, after) || !isDay(from) || !isDay(to) || lotYear(before) !== lotYear(after)) return
  const { earlier } = readerFor(documents)
  for (const sample of samplesOf({ id, earlier }, before)) {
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

const gradeOf = (lot: FinishedLot) => gradeKey(lotGrade(lot))
onChange(FINISHED_LOTS, gradeOf, ({ backend: { documents }, id, before, after, judged }) => {
  if (!judged || !hasSamples(before, after)) return
  const from = readerFor(documents)
  for (const sample of regradedWith({ ...from, id }, before)) {
    const next = regradedAs(from, sample, after)
    if (next) documents.update(`${SAMPLES}/${sample.id}`, next)
  }
})
