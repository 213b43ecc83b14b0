// The log of the carbon footprint tells what was changed; evidence goes with the last record that lists it, exported files
// after a day.
import type { Data } from '#backend/contract'
import type { Admin } from '#backend/documents/admin'
import {
  BANG_NAP_KHI_MO,
  CARBON_EXPORTS,
  CARBON_FACTORS,
  CARBON_PERIODS,
  CARBON_ROOTS,
  type CarbonPeriod,
  KEPT_FACTORS,
} from '#records/carbon'
import { factorsOf } from '#nortanegreen/engine-input'
import { isLocked } from '#nortanegreen/rights'
import { logEntry, same, storedJson } from '#nortanegreen/store/entries'
import { nameOfPerson, type Personnel, PERSONNEL } from '#records/personnel'
import { daily, every, gathered, onWrite, type Written } from '#backend/jobs/index'

const STAMPS = ['id', 'tao_luc', 'sua_luc']
const json = (values: object | null) => values && JSON.stringify(values)

/** A record that somebody changed, or a line that he wrote into a log; `bang` names its table. */
interface Told extends Written {
  bang: string
}
const LOG = 'nhat_ky'

/** What stood there before a change and stands there now is the server's word, in each of the `lines` about it. */
function tellChange(documents: Admin, { bang, id, above, before, after, by }: Told, lines: readonly Told[]) {
  const names = Object.keys({ ...before, ...after }).filter(
    (name) => !STAMPS.includes(name) && !same(before?.[name], after?.[name]),
  )
  const [truoc, sau] = [before, after].map(
    (record) => record && Object.fromEntries(names.map((name) => [name, record[name] ?? null])),
  ) as [Data | null, Data | null]
  const hanh_dong = before ? (after ? 'SUA' : 'XOA') : 'THEM'
  if (!lines.length && names.length && bang !== 'doanh_nghiep') {
    // Which period was open on the page when a factor changed, only its line says.
    const own = above.period ?? (bang === 'du_an' ? id : undefined)
    const periods = own ? [own] : documents.list(CARBON_PERIODS).map((period) => period.id)
    const nguoi = by ? nameOfPerson(documents.get<Personnel>(`${PERSONNEL}/${by}`)) : null
    const [key, made] = logEntry({ bang, id, hanh_dong, truoc, sau, nguoi })
    documents.commit(periods.map((period) => ({ set: `${CARBON_PERIODS}/${period}/${LOG}/${key}`, data: made })))
  }
  const tells = (text: unknown, record: Data | null) => {
    const told = storedJson(text)
    const all = [...names, ...Object.keys(told).filter((name) => !STAMPS.includes(name))]
    return all.every((name) => same(told[name], record?.[name]))
  }
  for (const { path, after: line } of lines)
    if (!tells(line!.truoc, before) || !tells(line!.sau, after))
      documents.update(path, { hanh_dong, truoc: json(truoc), sau: json(sau) })
}

/** Verifiers go by the log. The page writes a line together with the change that it tells of, and that of a run after it. */
const keepLog = gathered<Told>(({ documents }, all) => {
  const isRun = ({ after: line }: Told) => line!.bang === 'lan_tinh' && line!.hanh_dong === 'TINH'
  const left = new Set(all.filter((one) => one.bang === LOG && !isRun(one)))
  for (const change of all.filter(({ bang }) => bang !== LOG)) {
    const { bang, id, time } = change
    const lines = [...left].filter(
      (one) => one.time === time && one.after!.bang === bang && one.after!.ban_ghi_id === id,
    )
    tellChange(documents, change, lines)
    for (const line of lines) left.delete(line)
  }
  for (const { path, by } of left) if (by) documents.delete(path) // of a change that never was
})
const tables = [...BANG_NAP_KHI_MO, LOG].map((bang) => [bang, `${CARBON_PERIODS}/{period}/${bang}`])
for (const [bang, collection] of [...tables, ...Object.entries(CARBON_ROOTS)] as [string, string][])
  onWrite(collection, (written) => written.judged && keepLog(written.backend, [{ ...written, bang }]))

onWrite(`${CARBON_PERIODS}/{period}/tep_dinh_kem`, async ({ backend, above, before, after }) => {
  const path = before?.duong_dan
  if (after || !path) return
  const where: [string, '==', string][] = [['duong_dan', '==', path]]
  if (!backend.documents.count(`${CARBON_PERIODS}/${above.period}/tep_dinh_kem`, { where }))
    await backend.files.remove(path)
})

/** A closed period keeps its factors; opened again it goes by the library. */
function keepFactors(documents: Admin, id: string, period: CarbonPeriod | null) {
  const place = `${CARBON_PERIODS}/${id}/${KEPT_FACTORS}`
  const kept = documents.list(place)
  if (!period || !isLocked(period)) return documents.commit(kept.map(({ path }) => ({ delete: path })))
  if (kept.length) return
  const library = documents.list(CARBON_FACTORS).map((one) => ({ ...one.data, id: Number(one.id) }))
  const factors = factorsOf({ du_an: { ...period, id: Number(id) }, he_so_tat_ca: library })
  documents.commit(factors.map((factor) => ({ set: `${place}/${factor.id}`, data: factor })))
}

onWrite(CARBON_PERIODS, ({ backend: { documents }, id, before, after }) => {
  if (isLocked(before) !== isLocked(after)) keepFactors(documents, id, after)
})

// Periods that came closed, from a copy or another edition.
daily('carbon-factors', '01:40', ({ documents }) => {
  for (const { id, data } of documents.list(CARBON_PERIODS)) if (isLocked(data)) keepFactors(documents, id, data)
})

const DAY = 86_400_000
every('carbon-exports', 30, async ({ files }) => {
  for (const { name, created } of files.list(CARBON_EXPORTS)) if (created < Date.now() - DAY) await files.remove(name)
})
