// What the bank answered about its exchange rates. Staff are paid back by them: a payment statement names no others as the
// bank's.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import { khoaTyGia } from '#hosomuasam/statements/core/statement'
import type { RateRecord } from '#records/payment-statements'
import type { Ask, Rules } from './index'
import { changed } from './people'
import { insist } from './refusal'

const BANK_RATES = 'bankRates'

/** The bank may publish several in a day. */
const MOST = 20
const toldIn = (record: Data | null) => (record?.told ?? []) as RateRecord[]

interface Documents {
  get: (path: string) => Data | null
  set: (path: string, data: Data) => void
}
export function keepRate(documents: Documents, day: string, currency: string, rate: RateRecord) {
  const path = `${BANK_RATES}/${khoaTyGia(day, currency)}`
  const told = toldIn(documents.get(path))
  if (!told.some((one) => isDeepStrictEqual(one, rate))) documents.set(path, { told: [...told, rate].slice(-MOST) })
}

export function namesBankRates({ doc, next, get }: Ask) {
  const [before, now] = [doc, next].map((one) => (one?.vcb ?? {}) as Data) as [Data, Data]
  const isTold = (key: string) =>
    /^[\d-]+(_[A-Z]{3})?$/.test(key) &&
    toldIn(get(`${BANK_RATES}/${key}`)).some((rate) => isDeepStrictEqual(rate, now[key]))
  const wrong = changed({ doc: before, next: now }).find((key) => key in now && !isTold(key))
  return insist(!wrong, `Tỷ giá ${wrong} không đúng như ngân hàng công bố: bấm “Tra tỷ giá” rồi lưu lại.`)
}

export const rules: Rules = { [BANK_RATES]: { read: () => false, write: () => false } }
