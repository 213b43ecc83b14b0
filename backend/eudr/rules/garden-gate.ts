// A sales channel may bar lots from containers whose gardens nobody can place, or that stand where forest was cut.
import { plotFinder } from '#backend/eudr/trace/plots'
import type { Documents } from '#backend/eudr/trace/records'
import { profileOf } from '#eudr/channel-profiles'
import { judgeLot } from '#eudr/containers/core/eligible'
import { filedFor, hasLeft } from '#eudr/settled'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import type { Container } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { APP_SETTINGS, GARDEN_MAP } from '#records/garden-map'
import { INSTRUCTIONS, ORDERS } from '#records/orders'
import type { Ask } from '#backend/rules/index'
import { perCommit } from '#backend/rules/per-commit'
import { insist } from '#backend/rules/refusal'

/** Under which contract a container is sold, or which delivery. */
export const saleOf = ({ after }: Ask, { orderId, diId }: Partial<Container>) =>
  (orderId && after(`${ORDERS}/${orderId}`)) || (diId && after(`${INSTRUCTIONS}/${diId}`)) || null

/** The rules under which a container is sold: its contract's, else its delivery's, else its own. */
export const channelRuleOf = (ask: Ask, container: Partial<Container>) =>
  profileOf(ask.get(CHANNELS) as ChannelConfig | null, (saleOf(ask, container) ?? container).channel as string)

const gardens = perCommit<ReturnType<typeof plotFinder>>()
/** The plots that readers find for a code. It reads the whole garden: ask what is cheaper first. */
export function gardenOf({ get, earlier }: Ask) {
  const known = gardens({ earlier })
  const list = (name: string) => earlier(name, '__name__', '>', '!').map(({ id, ...data }) => ({ id, data }))
  const found = known.get('') ?? plotFinder({ get, list } as unknown as Documents)
  known.set('', found)
  return found
}

/** Asked of what is packed anew, and of everything when it leaves or comes to such a channel. */
export function mayHold(ask: Ask<Container>) {
  const { id, doc: was, next: is, earlier, get } = ask
  if (!is || !channelRuleOf(ask, is).blockNonCompliant) return true
  const stays = was && hasLeft(was) === hasLeft(is) && channelRuleOf(ask, was).blockNonCompliant
  const packed = (is.lotIds ?? []).filter((lot) => lot && !(stays && was.lotIds?.includes(lot)))
  // What was declared before was judged by its statement. Without a map nobody could tell.
  if (!packed.length || filedFor({ ...is, id }, earlier).length || !get(`${APP_SETTINGS}/${GARDEN_MAP}`)) return true
  const plotsOf = gardenOf(ask)
  const barred = packed.flatMap((one) => {
    // The server puts right what a page says of its gardens, but only behind the commit.
    const lot: Partial<FinishedLot> = get(`${FINISHED_LOTS}/${one}`) ?? {}
    const { ok } = judgeLot(lot, (code) => plotsOf(code, lot.tollPartnerId)?.find(({ geometry }) => geometry))
    return ok ? [] : (lot.code ?? one)
  })
  return insist(!barred.length, `Kênh này chặn container có lô chưa đủ điều kiện EUDR: ${barred.join(', ')}.`)
}
