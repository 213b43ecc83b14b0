// The log of the carbon footprint tells what was changed; evidence goes with the last record that lists it, exported files
// after a day.
import type { Data } from '#backend/contract'
import type { Admin } from '#backend/documents/admin'
import {
  BANG_NAP_KHI_MO,
  CARBON_EXPORTS,
  CARBON_FACTORS,
  CARBON_PERIODS,
  type CarbonLogEntry,
  type CarbonPeriod,
  KEPT_FACTORS,
} from '#records/carbon'
import { factorsOf } from '#nortanegreen/engine-input'
import { isLocked } from '#nortanegreen/rights'
import { logEntry, same, storedJson } from '#nortanegreen/store/entries'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { userName } from '#utils/current-user'
import { daily, every, onWrite, type Written } from '#backend/jobs/index'

const STAMPS = ['id', 'tao_luc', 'sua_luc']
const json = (values: object | null) => values && JSON.stringify(values)

/**
 * Verifiers go by the log. The page writes the entry of a change, with a note; what stood there before and stands there now is
 * the server's word, also where there is no entry.
 */
function tellChange(bang: string, { backend: { documents }, id, above, before, after, judged, by, time }: Written) {
  const names = Object.keys({ ...before, ...after }).filter(
    (name) => !STAMPS.includes(name) && !same(before?.[name], after?.[name]),
  )
  if (!judged || !names.length) return
  const [truoc, sau] = [before, after].map(
    (record) => record && Object.fromEntries(names.map((name) => [name, record[name] ?? null])),
  ) as [Data | null, Data | null]
  // Which period was open on the page when a factor changed, only its entry says.
  const own = above.period ?? (bang === 'du_an' ? id : undefined)
  const periods = own ? [own] : documents.list(CARBON_PERIODS).map((period) => period.id)
  const logs = periods.map((period) => `${CARBON_PERIODS}/${period}/nhat_ky`)
  const entry = logs
    .flatMap((log) => documents.list<CarbonLogEntry>(log, { where: [['ban_ghi_id', '==', id]] }))
    .find(({ data, version }) => data.bang === bang && version === time)
  const hanh_dong = before ? (after ? 'SUA' : 'XOA') : 'THEM'
  if (!entry) {
    const nguoi = by ? userName(documents.get<Personnel>(`${PERSONNEL}/${by}`)) : null
    const [key, made] = logEntry({ bang, id, hanh_dong, truoc, sau, nguoi })
    return void documents.commit(logs.map((log) => ({ set: `${log}/${key}`, data: made })))
  }
  const tells = (text: unknown, values: Data | null) =>
    names.every((name) => same(storedJson(text)[name], values?.[name]))
  if (!tells(entry.data.truoc, truoc) || !tells(entry.data.sau, sau))
    documents.update(entry.path, { hanh_dong, truoc: json(truoc), sau: json(sau) })
}
for (const name of BANG_NAP_KHI_MO)
  onWrite(`${CARBON_PERIODS}/{period}/${name}`, (written) => tellChange(name, written))
onWrite(CARBON_FACTORS, (written) => tellChange('he_so_phat_thai', written as Written))
onWrite(CARBON_PERIODS, (written) => written.before && tellChange('du_an', written as Written))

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
