// Samples of block rubber follow their results: waiting, being tested, done.
import { redraw } from '#components/screens'
import { SAMPLES } from '#records/laboratory'
import type { TestRow } from '#records/laboratory-sheets'
import { hasResults } from '#chatluong/verdicts/core/evaluate'
import { loadPublishedLots } from '#chatluong/reports/report-locks'
import { samplesOf } from '#chatluong/sheets/core/gathering'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { lotResults } from '#chatluong/verdicts/core/lot-results'
import { sampleStatus } from '#chatluong/samples/core/sample-book'
import { samples } from '#chatluong/samples/samples'
import { lotStatus, neededResults } from '#chatluong/verdicts/verdict'
import { db, doc, updateDoc } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { bookFollows } from './early-day'
import { svrDay } from './svr'

/** By the sheets of the day as the server has them. What the device alone knows does not tell how far a lot is. */
function renewSampleStatuses() {
  if (!me.writes || !svrDay.whole || bookFollows('SVR')) return
  const own = samplesOf('SVR', samples, svrDay.by, svrDay.date).filter(
    ({ batchPKN, archived }) => batchPKN && !archived,
  )
  const byNumber = new Map(own.map((sample) => [String(sample.batchPKN), sample]))
  const sampleOf = ({ lot }: TestRow) => byNumber.get(String(lot))
  const found = lotResults({
    rows: (indicator) => svrDay.storedRows(indicator).filter(sampleOf),
    sampleOf,
    keyOf: (row) => lotKey(sampleOf(row)!),
    needed: neededResults,
  })
  const verdicts = new Map(found.filter(hasResults).map((lot) => [lot.key!, lotStatus(lot)]))
  const changes = own.flatMap((sample) => {
    const status = sampleStatus(sample, verdicts)
    return status === (sample.status ?? 'pending') ? [] : [{ sample, status, was: sample.status }]
  })
  if (!changes.length) return
  for (const { sample, status, was } of changes) {
    sample.status = status
    if (isUnsentId(sample.id)) continue
    updateDoc.unasked(doc(db, SAMPLES, sample.id), { status }).catch((error: Error) => {
      sample.status = was
      console.warn('Sync SVR sample status error:', error.message)
    })
  }
  changed('samples')
  redraw()
}
// A published lot has its verdict, whatever is asked for since: until it is known which these are, none changes.
onChanged('openDay', () => void loadPublishedLots().then(renewSampleStatuses, () => {}))

publish({ _syncSVRSampleStatuses: renewSampleStatuses })
