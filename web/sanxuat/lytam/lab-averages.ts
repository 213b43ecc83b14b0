// Brings the laboratory's averages to where the samples are used: trucks, feed tanks, the day's results, storage lots.
import { reasonOf } from '#utils/reason'
import { db, FieldPath, runTransaction, serverTimestamp, updateDoc } from '#utils/db'
import { whenSaved } from '#utils/when-saved'
import { dmy, toast } from './cells'
import type { LabRun } from '#records/latex-workbook'
import { _ptnTB, dayFields, leftBy, OTHER, sampleOf, split, taken } from './lab-tests'
import { _docNgay, _giuNgay, loById, lotRef, nguoi, refNgay, rowStamps, TabLyTam } from './workbook'

const pairs = (fields: readonly (readonly [string[], unknown])[]) =>
  fields.flatMap(([path, value]) => [new FieldPath(...path), value]) as [FieldPath, unknown, ...unknown[]]

/**
 * Over all runs of the day, whatever the test. `offline`: the device still holds the run, so the averages follow from
 * what it knows.
 */
export async function _apKQ(
  samples: readonly (string | null | undefined)[],
  day = TabLyTam._ngay,
  offline = false,
  gone?: LabRun,
) {
  const keys = [...new Set(samples)].filter((key): key is string => !!key && !key.startsWith(OTHER))
  if (!keys.length) return
  const changesOf = (stored: Parameters<typeof dayFields>[0]) => {
    const fields = dayFields(stored, keys, gone)
    return fields.length ? pairs([...fields, [['updatedAt'], serverTimestamp()], [['updatedBy'], nguoi().uid]]) : null
  }
  let stored
  if (offline) {
    stored = day === TabLyTam._ngay ? TabLyTam._doc : await _docNgay(day)
    const fields = stored ? dayFields(stored, keys, gone) : []
    const values = Object.fromEntries(fields.map(([path, value]) => [path.join('.'), value]))
    if (fields.length) await _giuNgay(day, values, { title: `Kết quả kiểm nghiệm ngày ${dmy(day)}` })
  } else
    stored = await runTransaction(db, async (transaction) => {
      const now = (await transaction.get(refNgay(day))).data()
      const changes = now && changesOf(now)
      if (changes) transaction.update(refNgay(day), ...changes)
      return now
    })
  if (!stored) return
  await toLots(keys, _ptnTB(Object.values(stored.ptn ?? {})), day, gone)
  const kinds = keys.filter((key) => key.startsWith('cl:')).map((key) => split(key)[1])
  const lots = Object.values(stored.tc ?? {}).flatMap(({ loai, loId }) =>
    loId && kinds.includes(loai ?? '') ? loId : [],
  )
  if (lots.length) await TabLyTam._dongBoNhap?.(day, [...new Set(lots)])
}

/** A lot has one result of the factory's laboratory for each day. */
async function toLots(keys: readonly string[], averages: ReturnType<typeof _ptnTB>, day: string, gone?: LabRun) {
  const entry = `ptn_${day.replaceAll('-', '')}`
  let problem = ''
  for (const key of keys) {
    const [kind, id] = split(key)
    const lot = kind === 'lo' ? loById(id) : undefined
    const emptied = gone && sampleOf(gone) === key ? leftBy(gone, averages[key], lot?.kn?.[entry]) : []
    const values = [...taken(kind, averages[key]), ...emptied.map((one) => [one, null] as const)]
    if (!values.length || !lot) continue
    const first = { ngay: day, loaiMau: 'sinhnhat', nguon: 'PTN nhà máy', nguoiTest: 'Phòng KN nhà máy' }
    const fields = { ...(lot.kn?.[entry] ? {} : first), ...Object.fromEntries(values), ...rowStamps() }
    try {
      const changes = pairs(Object.entries(fields).map(([field, value]) => [['kn', entry, field], value]))
      await whenSaved(updateDoc(lotRef(id), ...changes))
    } catch (error) {
      console.error('[LyTam] lab', error)
      problem = reasonOf(error)
    }
  }
  if (problem) toast(`Chưa điền được KQ vào lô: ${problem}`, 'error')
}
