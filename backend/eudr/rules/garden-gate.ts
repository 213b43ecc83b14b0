// A sales channel may bar lots from containers whose gardens nobody can place, or that stand where forest was cut.
import { isDeepStrictEqual } from 'node:util'
import { plotFinder } from '#backend/eudr/trace/plots'
import type { Documents } from '#backend/eudr/trace/records'
import { profileOf } from '#eudr/channel-profiles'
import { judgeLot } from '#eudr/containers/core/eligible'
import { filedFor, hasLeft } from '#eudr/settled'
import { BLENDING, type BlendingTank } from '#records/blending'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import type { Container } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { APP_SETTINGS, GARDEN_MAP } from '#records/garden-map'
import { INSTRUCTIONS, ORDERS } from '#records/orders'
import type { Ask } from '#backend/rules/index'
import { tracingOf } from './lot-gardens'
import { insist } from '#backend/rules/refusal'

/** Under which contract a container is sold, or which delivery. */
export const saleOf = ({ after }: Ask, { orderId, diId }: Partial<Container>) =>
  (orderId && after(`${ORDERS}/${orderId}`)) || (diId && after(`${INSTRUCTIONS}/${diId}`)) || null

/** The rules under which a container is sold: its contract's, else its delivery's, else its own. */
export const channelRuleOf = (ask: Ask, container: Partial<Container>) =>
  profileOf(ask.get(CHANNELS) as ChannelConfig | null, (saleOf(ask, container) ?? container).channel as string)

type Finder = ReturnType<typeof plotFinder>
/** Many containers are packed in one commit: the garden is read once for it. */
let reading: Finder | undefined
/** The plots that readers find for a code. It reads the whole garden: ask what is cheaper first. */
export function gardenOf({ get, earlier }: Ask): Finder {
  if (reading) return reading
  queueMicrotask(() => (reading = undefined))
  const list = (name: string) => earlier(name, '__name__', '>', '!').map(({ id, ...data }) => ({ id, data }))
  return (reading = plotFinder({ get, list } as unknown as Documents))
}

/**
 * The server counts the silent tanks of a lot, and finds the gardens of a tank, only behind the commit that changes them. A
 * lot that stood there has been counted.
 */
function tracingNow({ get, after }: Ask, id: string, lot: Partial<FinishedLot>) {
  const told = (tank: BlendingTank | null) => [tank?.allocations, tank?.fills, tank?.plotCodes, tank?.noTrace]
  const stood = isDeepStrictEqual(get(`${FINISHED_LOTS}/${id}`), lot)
  const tankNow = (tank: string) => {
    const [was, is] = [get, after].map((read) => read(`${BLENDING}/${tank}`) as BlendingTank | null)
    if (is && !isDeepStrictEqual(told(was!), told(is))) return {}
    return stood ? null : is!
  }
  const { outside, inside } = tracingOf({ ...lot, ...(stood && { topUps: [] }) }, tankNow, after)
  return { outside: Math.max(outside, lot.tracing?.outside ?? 0), inside }
}

/** Asked of what is packed anew, and of everything when it leaves or comes to such a channel. */
export function mayHold(ask: Ask) {
  const { id, doc, next, earlier, after, get } = ask
  const [was, is] = [doc, next] as [Container | null, Container | null]
  if (!is || !channelRuleOf(ask, is).blockNonCompliant) return true
  const lotsOf = ({ lotIds = [], lotEntries = [] }: Container) => [...lotIds, ...lotEntries.map(({ lotId }) => lotId)]
  const leaves = hasLeft(is) && !(was && hasLeft(was))
  const stays = was && !leaves && channelRuleOf(ask, was).blockNonCompliant
  const known = stays ? lotsOf(was) : []
  const packed = [...new Set(lotsOf(is))].filter((lot) => lot && !known.includes(lot))
  // What was declared before was judged by its statement. Without a map nobody could tell.
  if (!packed.length || filedFor({ ...is, id }, earlier).length || !get(`${APP_SETTINGS}/${GARDEN_MAP}`)) return true
  const plotsOf = gardenOf(ask)
  const barred = packed.flatMap((one) => {
    const lot = (after(`${FINISHED_LOTS}/${one}`) ?? {}) as Partial<FinishedLot>
    const { ok } = judgeLot({ ...lot, tracing: tracingNow(ask, one, lot) }, (code) => {
      const pieces = plotsOf(code, lot.tollPartnerId)
      return pieces?.some(({ geometry }) => geometry) ? pieces[0] : undefined
    })
    return ok ? [] : (lot.code ?? one)
  })
  return insist(!barred.length, `Kênh này chặn container có lô chưa đủ điều kiện EUDR: ${barred.join(', ')}.`)
}
