// Brings the laboratory's averages to where the samples are used: trucks, feed tanks, the day's results, storage lots.
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { FieldPath, serverTimestamp } from '#utils/db'
import { enteredAt } from './core/lot-tests'
import { showDay } from '#utils/dates'
import type { LabRun } from '#records/latex-workbook'
import { workOf } from '#sanxuat/late-work'
import { sampleAverages, dayFields, leftBy, OTHER_SAMPLE, sampleOf, splitSample, averagesFor } from './lab-tests'
import { loById, lotRef, signedInPerson, refNgay, TabLyTam } from './workbook'

/**
 * Flattens path and value pairs into the alternating arguments of `update`: `['xe', 'a', 'drc']`
 * with 60 becomes a FieldPath of three parts, then 60. Each name stays one part even if it
 * contains a dot.
 */
const pairs = (fields: readonly (readonly [readonly string[], unknown])[]) =>
  fields.flatMap(([path, value]) => [new FieldPath(...path), value]) as [FieldPath, unknown, ...unknown[]]

interface Averages {
  day: string
  keys: readonly string[]
  /** A run that was deleted, or as it was before it was corrected. */
  gone?: LabRun
}

/**
 * The first function writes the averages into the day and answers with lot ids; the second gets
 * these and has the day's fills of those lots counted again.
 */
const intoDay = workOf(
  'tbNgay',
  async (transaction, { day, keys, gone }: Averages) => {
    const stored = (await transaction.get(refNgay(day))).data()
    // A day that is not stored gets no fields, and so no write: `update` would fail on a missing
    // document.
    const fields = stored ? dayFields(stored, keys, gone) : []
    const stamps = [[['updatedAt'], serverTimestamp()] as const, [['updatedBy'], signedInPerson().uid] as const]
    if (fields.length) transaction.update(refNgay(day), ...pairs([...fields, ...stamps]))
    // The sample `cl:HA` gives the kind `HA`; all transfer rows of that kind with a lot then name
    // a lot to recount, even when no field changed.
    const kinds = keys.filter((key) => key.startsWith('cl:')).map((key) => splitSample(key)[1])
    return Object.values(stored?.tc ?? {}).flatMap(({ loai, loId }) => (loId && kinds.includes(loai ?? '') ? loId : []))
  },
  (lots, { day }) => lots.length && TabLyTam._dongBoNhap?.(day, [...new Set(lots)]),
)

/** A lot has one result of the factory's laboratory for each day. */
const intoLot = workOf('tbLo', async (transaction, { day, keys, gone }: Averages, { stamps }) => {
  // Takes one sample per call; further keys would be ignored.
  const [key] = keys as [string]
  const [kind, id] = splitSample(key)
  // The day 2025-03-07 gives `ptn_20250307`, so later runs of that day update the same entry
  // instead of adding one.
  const entry = `ptn_${day.replaceAll('-', '')}`
  // Worked out from the runs stored at that moment, so runs that others saved meanwhile count too.
  const averages = sampleAverages(Object.values((await transaction.get(refNgay(day))).data()?.ptn ?? {}))
  const stored = (await transaction.get(lotRef(id))).data()?.kn?.[entry]
  // Indicators for which the run that is gone was the only source. They are set to null below, but
  // only where its own value still stands.
  const emptied = gone && sampleOf(gone) === key ? leftBy(gone, averages[key], stored) : []
  const values = [...averagesFor(kind, averages[key]), ...emptied.map((one) => [one, null] as const)]
  if (!values.length) return
  const first = { ngay: day, loaiMau: 'sinhnhat', nguon: 'PTN nhà máy', nguoiTest: 'Phòng KN nhà máy' }
  const taoLuc = stored ? enteredAt(stored) : stamps.suaLuc
  // The descriptive fields are written only with a new entry. `taoLuc` comes last, so an entry
  // that exists keeps its time of entry over anything in the stamps.
  const fields = { ...(stored ? {} : first), ...Object.fromEntries(values), ...stamps, taoLuc }
  transaction.update(
    lotRef(id),
    ...pairs(Object.entries(fields).map(([field, value]) => [['kn', entry, field], value])),
  )
})

/** Over all runs of the day, whatever the test. */
export async function applyAverages(
  samples: readonly (string | null | undefined)[],
  day = TabLyTam._ngay,
  gone?: LabRun,
) {
  // Samples with a typed name belong to no place in the workbook and are dropped, as are empty and
  // repeated ones.
  const keys = [...new Set(samples)].filter((key): key is string => !!key && !key.startsWith(OTHER_SAMPLE))
  if (!keys.length) return
  const title = `Kết quả kiểm nghiệm ngày ${showDay(day)}`
  // Not caught here: if the day fails, the caller gets the error and no lot is tried.
  await intoDay({ day, keys, gone }, title)
  let problem = ''
  for (const key of keys) {
    const [kind, id] = splitSample(key)
    // Lots that are not among the loaded ones are passed over without a message.
    if (kind !== 'lo' || !loById(id)) continue
    try {
      await intoLot({ day, keys: [key], gone }, `${title}, lô ${loById(id)!.code}`)
    } catch (error) {
      // One lot that fails does not hold up the others; the message at the end gives the last
      // reason.
      console.error('[LyTam] lab', error)
      problem = reasonOf(error)
    }
  }
  if (problem) showToast(`Chưa điền được KQ vào lô: ${problem}`, 'error')
}
