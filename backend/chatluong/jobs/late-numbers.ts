// A complaint, or nonconforming work, that was written without a network bears the number that was free then. Has a colleague got
// it since, the one that arrives later takes the next.
import type { Data } from '#backend/contract'
import { placeOfNumber, nextRecordNumber } from '#chatluong/registers/complaints/core/complaints-rules'
import { COMPLAINTS } from '#records/laboratory-registers'
import { LOST_NUMBERS, type LostNumbers } from '#records/lost-numbers'
import { ISO_NCRS } from '#records/shared-register'
import { gathered, onWrite } from '#backend/jobs/index'

/** Many may arrive in one commit: each series is read once for all of them. */
function follow(name: string, fieldsOf: (so: string) => Data) {
  const giveNumbers = gathered(({ documents }, ids) => {
    const { rows = [] } = documents.get<LostNumbers>(`${LOST_NUMBERS}/${name}`) ?? {}
    const known = new Map<string, { id: string; data: Data }[]>()
    for (const id of ids) {
      const record = documents.get(`${name}/${id}`)
      const [series = '', number] = (record && placeOfNumber(record)) ?? []
      if (!series) continue
      const all = known.get(series) ?? documents.list(name, { where: [['so', '>=', series]] })
      known.set(series, all)
      const others = all.filter((one) => one.id !== id)
      const isTaken = others.some(({ data }) => {
        const [theirs, last] = placeOfNumber(data) ?? []
        return theirs === series && last === number
      })
      if (!isTaken) continue
      const [, prefix, year] = /^(KHN|KPH)-(\d+)/.exec(series)!
      const unit = String(record!.so).slice(series.length).replace(/^\d+/, '')
      const so = nextRecordNumber(
        prefix as 'KHN' | 'KPH',
        [...others.map(({ data }) => data), ...rows],
        Number(year),
        unit,
      )
      known.set(series, [...others, { id, data: { ...record, so } }])
      documents.update(`${name}/${id}`, fieldsOf(so))
    }
  })
  onWrite(name, ({ backend, id, before, after, judged }) =>
    !before && judged && after && placeOfNumber(after) ? giveNumbers(backend, [id]) : undefined,
  )
}

follow(COMPLAINTS, (so) => ({ so }))
follow(ISO_NCRS, (so) => ({ so, ncrCode: so }))
