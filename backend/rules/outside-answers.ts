// What services outside the company answered, as far as records are trusted for it: staff are paid back by the bank's rates,
// and a letter of the e-office takes the place of the leadership's signature. Pages ask, and store what came of it.
import { isDeepStrictEqual } from 'node:util'
import type { Backend, Data } from '#backend/services'
import { khoaTyGia } from '#hosomuasam/statements/core/statement'
import type { RateRecord } from '#records/payment-statements'
import type { EOfficeDocument, Goi } from '#records/procurement'
import { digestOf } from './digests'
import type { Ask, Rules } from './index'
import { insist } from './refusal'

export const OUTSIDE_ANSWERS = 'outsideAnswers'
const pathOf = (answer: object) => `${OUTSIDE_ANSWERS}/${digestOf(answer)}`

/** What was answered again counts from then on; within a day it need not be written anew. */
function keep({ documents }: Backend, answers: readonly object[]) {
  const at = new Date()
  const isKnown = (path: string) => +((documents.get(path)?.at as Date | undefined) ?? 0) > +at - 86_400_000
  const fresh = [...new Set(answers.map(pathOf))].filter((path) => !isKnown(path))
  if (fresh.length) documents.commit(fresh.map((set) => ({ set, data: { at } })))
}

export const keepRates = (backend: Backend, currency: string, rates: Record<string, RateRecord>) =>
  keep(
    backend,
    Object.entries(rates).map(([day, rate]) => ({ key: khoaTyGia(day, currency), rate })),
  )

export function namesBankRates({ doc, next, get }: Ask) {
  const [before, now] = [doc, next].map((one) => (one?.vcb ?? {}) as Data) as [Data, Data]
  const wrong = Object.entries(now).find(
    ([key, rate]) => !isDeepStrictEqual(rate, before[key]) && !get(pathOf({ key, rate })),
  )
  return insist(!wrong, `Tỷ giá ${wrong?.[0]} không đúng như ngân hàng công bố: bấm “Tra tỷ giá” rồi lưu lại.`)
}

/** Records keep the day without its time. */
const letterOf = ({ trich_yeu, trang_thai, ngay }: Partial<EOfficeDocument>) => ({
  trich_yeu,
  trang_thai,
  ngay: String(ngay ?? '').slice(0, 10),
})
export const keepLetters = (backend: Backend, letters: readonly EOfficeDocument[]) =>
  keep(backend, letters.map(letterOf))

const lettersIn = (pack: Data | null) =>
  Object.values(((pack as Partial<Goi> | null)?.da_ky ?? {}) as Goi['da_ky']).flatMap((copy) =>
    copy && copy !== true ? [copy.eoffice, copy.duyet_eoffice?.vb].flatMap((one) => (one ? letterOf(one) : [])) : [],
  )
export function namesRealLetters({ doc, next, get }: Ask) {
  const known = new Set(lettersIn(doc).map(pathOf))
  const wrong = lettersIn(next).find((letter) => !known.has(pathOf(letter)) && !get(pathOf(letter)))
  return insist(!wrong, `eOffice không có văn bản “${wrong?.trich_yeu}” như đã ghi: tìm lại trên eOffice rồi chọn.`)
}

export const rules: Rules = { [OUTSIDE_ANSWERS]: { read: () => false, write: () => false } }
