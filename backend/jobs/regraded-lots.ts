// A lot that gets another grade takes its samples along: the laboratory would test and judge them by limits that hold for it no longer.
import { reader } from '#backend/rules/reader'
import { regradedAs, regradedWith } from '#backend/rules/regraded-lots'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import { lotGrade } from '#sanxuat/lots/core/finished-lots'
import { onChange } from './index'

const gradeOf = (lot: FinishedLot) => gradeKey(lotGrade(lot))
onChange(FINISHED_LOTS, gradeOf, ({ backend: { documents }, id, before: was, after: is, judged }) => {
  if (!judged || !was.batchNM || was.deletedAt || is.deletedAt || was.latexStorage) return
  const from = reader(documents)
  for (const sample of regradedWith({ ...from, id }, was)) {
    const next = regradedAs(from, sample, is)
    if (next) documents.update(`${SAMPLES}/${sample.id}`, next)
  }
})
