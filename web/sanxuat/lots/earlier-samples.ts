// A lot that is written down late, with today's date: its samples were there before, and their results would not be its own.
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { lotDay } from '#sanxuat/lots/core/finished-lots'
import { isPackedAfter, isSampleOf } from '#sanxuat/lots/core/known-by'
import { numbersOf } from '#sanxuat/lots/core/lot-ranges'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { showDay } from '#utils/dates'

/** Values of one `in`. */
const VALUES_PER_QUERY = 30
/** Nobody waits longer for a question, ms. */
const TIMEOUT_MS = 2000

/** The samples with a number of this lot; none where nobody can tell now. */
async function samplesNumbered(lot: FinishedLot): Promise<SvrSample[]> {
  const late = new Promise<never[]>((done) => setTimeout(done, TIMEOUT_MS, []))
  const named = query(collection(db, SAMPLES), where('batchNM', 'in', numbersOf(lot).slice(0, VALUES_PER_QUERY)))
  const read = getDocsFromServer(named).then(
    ({ docs }) => docs.map((one) => one.data() as SvrSample),
    (error: unknown) => {
      console.warn(`[${FINISHED_LOTS}]`, error)
      return []
    },
  )
  return Promise.race([read, late])
}

/** What to ask before a late lot is saved; '' where nothing speaks against its day, or nobody can tell now. */
export async function sampledEarlier(lot: FinishedLot): Promise<string> {
  const isOfName = isSampleOf({ ...lot, productionDate: '', packDate: '' })
  const sample = (await samplesNumbered(lot)).find(
    (one) => !one.deletedAt && isPackedAfter(lot, one.prepDate) && isOfName(one),
  )
  if (!sample) return ''
  return `Phòng QLCL đã soạn mẫu lô ${sample.batchNM} ngày ${showDay(sample.prepDate)} (P.KN ${sample.batchPKN}), trước ngày ${showDay(lotDay(lot))} của lô này`
}
