// The weighbridge system Wex: the company's own, or a stand-in whose tickets lie in a collection on this machine.
import type { Backend } from '#backend/services'
import type { HarvestRecord } from '#records/harvest'
import { isDay } from '#utils/dates'
import { readNumber } from '#utils/numbers'
import { onlyInSample } from './stand-ins'

/** Tickets of the stand-in, which the sample season fills. Only the server reads them. */
export const WEX_TICKETS = 'wexTickets'

export type WexTicket = Omit<HarvestRecord, 'month'> & { source: 'WEX' | 'WEX_PURCHASE' }

const texts = ['importDate', 'source', 'wexDvcs', 'soXe', 'soCt', 'donVi', 'maKH'] as const
const numbers = 'muNuoc drc qkMuNuoc muChen qkMuChen muDay qkMuDay muDong qkMuDong tongQKho'.split(
  ' ',
) as readonly (keyof WexTicket)[]

/**
 * All tickets of these days. `WEX_ADDRESS` answers `?from=…&to=…` with a list of tickets as JSON, for the bearer of
 * `WEX_KEY`; without it the stand-in does. Fails rather than give a part: what is missing in the answer may be deleted.
 */
export async function wexTickets({ documents }: Backend, from: string, to: string): Promise<WexTicket[]> {
  const { WEX_ADDRESS, WEX_KEY = '' } = process.env
  let answer: unknown
  if (WEX_ADDRESS) {
    const address = new URL(WEX_ADDRESS)
    address.searchParams.set('from', from)
    address.searchParams.set('to', to)
    const response = await fetch(address, {
      headers: { authorization: `Bearer ${WEX_KEY}` },
      signal: AbortSignal.timeout(300_000),
    })
    if (!response.ok) throw new Error(`Wex: HTTP ${response.status}`)
    answer = await response.json()
  } else {
    onlyInSample('Trạm cân Wex')
    const days: [string, '>=' | '<=', string][] = [
      ['importDate', '>=', from],
      ['importDate', '<=', to],
    ]
    answer = documents.list(WEX_TICKETS, { where: days }).map(({ data }) => data)
  }
  if (!Array.isArray(answer)) throw new Error('Wex: a list is expected')
  return answer.map((sent: Record<string, unknown>) => {
    const { importDate, source } = sent
    if (!isDay(importDate) || importDate < from || importDate > to || !/^WEX(_PURCHASE)?$/.test(String(source)))
      throw new Error(`Wex: unknown ticket ${JSON.stringify(sent).slice(0, 200)}`)
    return {
      ...Object.fromEntries(texts.map((name) => [name, String(sent[name] ?? '')])),
      ...Object.fromEntries(numbers.map((name) => [name, readNumber(sent[name]) ?? 0])),
    } as unknown as WexTicket
  })
}
