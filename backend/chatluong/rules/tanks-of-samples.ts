// From which tank the laboratory has taken a sample of latex. Its own samples know the factory's number, as "12.1", alone.
import { type StorageLot, STORAGE_LOTS } from '#records/latex-workbook'
import type { LatexSample } from '#records/laboratory-samples'
import { tankOfNumber } from '#sanxuat/lots/core/known-by'
import { firstDayOf } from '#sanxuat/lytam/core/stock'
import { codeKey, isDocumentId, spellings } from '#utils/text'
import type { Reader } from '#backend/rules/reader'

export function tankOf({ get, earlier }: Reader, sample: LatexSample | undefined): StorageLot | undefined {
  const { lyTamLoId: id = '', batchNM = '', sampleDate = '' } = sample ?? {}
  if (id) return { ...(isDocumentId(id) && get(`${STORAGE_LOTS}/${id}`)), id } as StorageLot
  const key = codeKey(batchNM)
  // Written "AD900" by some, and "AD 900" by others.
  const written = [...new Set([...spellings(batchNM), key.replace(/^\p{L}+(?=\d)/u, '$& ')])]
  const named = key ? (earlier(STORAGE_LOTS, 'code', 'in', written) as unknown as StorageLot[]) : []
  const own = named.filter(({ code }) => codeKey(code) === key)
  return tankOfNumber(own, sampleDate, (lot) => ({ year: lot.nam, first: firstDayOf(lot) }))
}
