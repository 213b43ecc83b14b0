// The bank's exchange rates of a day: from the company's access to them, or a table of invented ones.
import type { RateRecord } from '#records/payment-statements'
import { round } from '#utils/numbers'
import { today, weekdayNumber } from '#utils/dates'
import { onlyInSample } from './stand-ins'

/** Dong for one unit, around which the invented rates go up and down. */
const about: Record<string, number> = {
  USD: 26_150,
  EUR: 30_400,
  GBP: 35_100,
  SGD: 20_250,
  AUD: 17_050,
  CNY: 3640,
  THB: 800,
  JPY: 175,
}

/**
 * Null where the bank published none. `RATES_ADDRESS` is asked with `ngay` and `tien_te` by the bearer of `RATES_KEY`,
 * and answers a rate record, or 404; without it the rates are invented and say so: none on Sundays, nor for days to come.
 */
export async function bankRate(currency: string, day: string): Promise<RateRecord | null> {
  const { RATES_ADDRESS, RATES_KEY = '' } = process.env
  if (RATES_ADDRESS) {
    const response = await fetch(`${RATES_ADDRESS}?${new URLSearchParams({ ngay: day, tien_te: currency })}`, {
      headers: { authorization: `Bearer ${RATES_KEY}` },
      signal: AbortSignal.timeout(20_000),
    })
    if (response.status === 404) return null
    if (!response.ok) throw new Error(`ngân hàng trả lời HTTP ${response.status}`)
    return (await response.json()) as RateRecord
  }
  onlyInSample('Bảng tỷ giá của ngân hàng')
  const middle = about[currency]
  if (!middle || day > today() || weekdayNumber(day) === 0) return null
  const days = Date.parse(day) / 86_400_000
  const rate = middle * (1 + 0.006 * Math.sin(days / 9) + 0.002 * Math.sin(days))
  const at = (share: number) => round(rate * share, middle < 1000 ? 2 : 0)
  return { tien_mat: at(0.9989), chuyen_khoan: at(1), ban: at(1.014), mau: true }
}
