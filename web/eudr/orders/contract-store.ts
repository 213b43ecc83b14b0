// Contracts and the catalog of buyers, shared by the whole page.
import { redraw } from '#components/screens'
import { type Buyer, BUYERS, type Order, ORDERS } from '#records/orders'
import { sharedList } from '#eudr/shared-list'
import { FirestoreService } from '#utils/documents/firestore-service'
import { modules } from '#utils/modules'
import { byText } from '#utils/text'

const newest = (one: Order, other: Order) =>
  (one.contractDate ?? '') < (other.contractDate ?? '')
    ? 1
    : (one.contractDate ?? '') > (other.contractDate ?? '')
      ? -1
      : 0
export const orderBook = sharedList<Order>(ORDERS, { order: newest })

// ---- buyers

const MAX_AGE_MS = 300_000
export const buyers: Buyer[] = []
let buyersRead = 0
/** Unread is not the same as none. */
export const areBuyersRead = () => buyersRead > 0

export async function loadBuyers(anew = false): Promise<readonly Buyer[]> {
  if (!anew && buyers.length && Date.now() - buyersRead < MAX_AGE_MS) return buyers
  const own = modules.eudrIsPartner ? (modules.eudrPartnerId ?? '') : ''
  // A partner may only ask for its own.
  const where = own ? ([['tollPartnerId', '==', own]] as const) : []
  const found = (await FirestoreService.getDocs(BUYERS, { where })) as unknown as Buyer[]
  buyers.splice(
    0,
    buyers.length,
    ...found.filter(({ tollPartnerId = '' }) => tollPartnerId === own).sort(byText(({ name }) => name)),
  )
  buyersRead = Date.now()
  redraw()
  return buyers
}

/** Names of buyers that were typed into a contract reach the catalog; what a contract leaves out stays there. */
export async function upsertBuyer(name: string, country: string, eori: string) {
  if (!name) return
  try {
    const known = (await loadBuyers()).find((buyer) => buyer.name === name)
    if (known) {
      const data = { country: country || known.country || '', eori: eori || known.eori || '' }
      if (data.country === (known.country ?? '') && data.eori === (known.eori ?? '')) return
      await FirestoreService.updateDoc(BUYERS, known.id, data)
    } else {
      const tollPartnerId = modules.eudrIsPartner ? modules.eudrPartnerId : ''
      await FirestoreService.createDoc(BUYERS, { name, country, eori, tollPartnerId })
    }
    await loadBuyers(true)
  } catch (error) {
    console.warn('[EUDR] khách hàng:', (error as Error).message)
  }
}
