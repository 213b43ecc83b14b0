// A complaint, nonconforming work or a corrective action that was written without a network bears the number that was free then.
// Has a colleague got it since, the one that arrives later takes the next.
import type { Data } from '#backend/contract'
import { numberedIn, sheetNumbers } from '#backend/chatluong/rules/lab-registers'
import type { NumberBook } from '#backend/rules/running-numbers'
import { COMPLAINTS } from '#records/laboratory-registers'
import { LOST_NUMBERS, type LostNumbers } from '#records/lost-numbers'
import { ISO_NCRS } from '#records/shared-register'
import { gathered, onWrite } from '#backend/jobs/index'

/** Signed, or moved from an older register, it stands on paper; a request that is opened once more is known by its number. */
const keepsNumber = ({ tepDaKy, migratedFrom, lanMoPhieu }: Data) =>
  !!migratedFrom || (Array.isArray(tepDaKy) && tepDaKy.length > 0) || !['', '1'].includes(String(lanMoPhieu ?? ''))

/** `fields` hold the number. Many may arrive in one commit: each series is read once for all of them. */
function follow({ name, placeOf, ofSeries }: NumberBook, ...fields: [string, ...string[]]) {
  const giveNumbers = gathered(({ documents }, ids) => {
    const { rows = [] } = documents.get<LostNumbers>(`${LOST_NUMBERS}/${name}`) ?? {}
    const known = new Map<string, { id: string; data: Data }[]>()
    for (const id of ids) {
      const record = documents.get(`${name}/${id}`)
      const [series = '', number] = (record && placeOf(record)) ?? []
      if (!series) continue
      const all = known.get(series) ?? documents.list(name, { where: [ofSeries(series)] })
      known.set(series, all)
      const others = all.filter((one) => one.id !== id)
      const numbersOf = (records: Data[]) =>
        records.flatMap((one) => {
          const [theirs, last = 0] = placeOf(one) ?? []
          return theirs === series ? last : []
        })
      const taken = numbersOf(others.map(({ data }) => data))
      if (!taken.includes(number!)) continue
      const next = Math.max(...taken, ...numbersOf(rows)) + 1
      // "HĐKP-2026-004/QLCL": the unit stays.
      const code = String(record![fields[0]]).replace(/(?<=-\d{4}-)\d+/, String(next).padStart(3, '0'))
      const change = Object.fromEntries(fields.map((field) => [field, code]))
      known.set(series, [...others, { id, data: { ...record, ...change } }])
      documents.update(`${name}/${id}`, change)
    }
  })
  onWrite(name, ({ backend, id, before, after, judged }) =>
    !before && judged && after && placeOf(after) && !keepsNumber(after) ? giveNumbers(backend, [id]) : undefined,
  )
}

follow(numberedIn(COMPLAINTS), 'so')
follow(numberedIn(ISO_NCRS), 'so', 'ncrCode')
follow(sheetNumbers, 'carCode', 'ncrCode')
