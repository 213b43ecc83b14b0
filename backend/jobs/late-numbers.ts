// A complaint, or nonconforming work, that was written without a line bears the number that was free then. Has a colleague got
// it since, the one that arrives later takes the next.
import type { Data } from '#backend/contract'
import { placeOfNumber, nextNumber } from '#chatluong/registers/complaints/core/complaints-rules'
import { COMPLAINTS } from '#records/laboratory-registers'
import { LOST_NUMBERS, type LostNumbers } from '#records/lost-numbers'
import { ISO_NCRS } from '#records/shared-register'
import { onWrite } from './index'

const follow = (name: string, fieldsOf: (so: string) => Data) =>
  onWrite(name, ({ backend: { documents }, path, before, after, judged }) => {
    const [series, number] = (!before && judged && after && placeOfNumber(after)) || []
    if (!series) return
    const others = documents.list(name, { where: [['so', '>=', series]] }).filter((one) => one.path !== path)
    const isTaken = others.some(({ data }) => {
      const [theirs, last] = placeOfNumber(data) ?? []
      return theirs === series && last === number
    })
    if (!isTaken) return
    const { rows = [] } = documents.get<LostNumbers>(`${LOST_NUMBERS}/${name}`) ?? {}
    const [, prefix, year] = /^(KHN|KPH)-(\d+)/.exec(series)!
    const unit = String(after!.so).slice(series.length).replace(/^\d+/, '')
    const so = nextNumber(prefix as 'KHN' | 'KPH', [...others.map(({ data }) => data), ...rows], Number(year), unit)
    documents.update(path, fieldsOf(so))
  })

follow(COMPLAINTS, (so) => ({ so }))
follow(ISO_NCRS, (so) => ({ so, ncrCode: so }))
