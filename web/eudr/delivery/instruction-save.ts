// What was typed into the form of a delivery instruction is looked through and stored.
import { askOnce, type Dialog, showConfirm } from '#components/dialog'
import { passesDeclaration } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { CONT_TONS_MAC_DINH, type Instruction, INSTRUCTION_FIELDS, INSTRUCTIONS } from '#records/orders'
import { EudrAccess } from '#eudr/access'
import { EudrChannels } from '#eudr/channels'
import { keptFrom } from '#eudr/containers/container-doubts'
import { containerBook } from '#eudr/containers/container-store'
import { orderBook } from '#eudr/orders/contract-store'
import { hasLeft } from '#eudr/settled'
import { codeIn } from '#utils/documents/declared'
import { FirestoreService } from '#utils/documents/firestore-service'
import { withoutSettled } from '#utils/documents/settled'
import { modules } from '#utils/modules'
import { round } from '#utils/numbers'
import { reasonOf } from '#utils/reason'
import { merge } from '#utils/together/merge'
import { changedFields, tellOfBoth } from '#utils/together/merged-members'
import { beyondStock, doubtsOf, problemOf } from './core/instruction'
import {
  type DeliveryForm,
  orderNow,
  packingPlan,
  readStock,
  offerStock,
  stockNow,
  unitWeight,
} from './instruction-plan'
import { instructionBook } from './instruction-store'

/** It stays in the list, whatever month that shows, until another one is chosen. */
export const justSaved = { id: '' }

/**
 * Containers of this instruction that still hold lots here: those that have left, or are empty,
 * have nothing to give back.
 */
const packedFor = (id: string) =>
  containerBook.rows.filter((one) => one.diId === id && !hasLeft(one) && !!one.lotIds?.length)
/** No other delivery is offered what the containers of one that is called off hold. */
export function stillPacked(id: string): string[] {
  const codes = packedFor(id).map(({ containerCode }) => containerCode)
  return codes.length
    ? [
        `${codes.join(', ')} còn giữ hàng theo chỉ thị này: chuyển sang chỉ thị khác, hoặc xóa container để trả hàng về kho.`,
      ]
    : []
}

/**
 * The fields that stock and container plan rest on. The versions compared in followOthers all pass
 * through here and so have the same keys.
 */
export const typedOf = ({ tons, contTons, factory, product, orderId }: Partial<Instruction>) => ({
  tons,
  contTons,
  factory,
  product,
  orderId,
})

/** The containers are planned from what this person typed and what somebody else has changed meanwhile. */
async function followOthers(mine: DeliveryForm) {
  const { stored, shown } = mine
  // A new instruction has nobody else's changes. Where the refresh doesn't succeed or the row is
  // gone, the form stays as typed.
  const now = stored && (await instructionBook.refresh()) && instructionBook.byId(stored.id)
  if (!now) return
  const theirs = changedFields(typedOf(now), typedOf(stored))
  // Others' changes are laid over what the form showed, not over the stored row. If the form
  // opened with 120 from the contract while 100 was stored, that difference is then not taken for
  // somebody's change.
  const versions = { shown: typedOf(shown!), mine: typedOf(mine), stored: { ...typedOf(shown!), ...theirs } }
  Object.assign(mine, merge(versions, { both: () => {} })) // he is told before it is saved
  // The merge may have brought another factory, and the stock belongs to one factory.
  offerStock()
}

/** As it will be stored. */
function recordOf(mine: DeliveryForm): Omit<Instruction, 'id'> {
  // `mine` must be the open form: contract, stock and plan are read from the shared state of
  // instruction-plan, not from this parameter.
  const { stored, tons = 0 } = mine
  const order = orderNow()
  const { baleTypeId, baleTypeName } = stockNow()
  const isToll = modules.getEudrMode?.() === 'toll'
  const ofPage = isToll ? ({ origin: 'toll', tollPartnerId: modules.getTollPartner?.() } as const) : {}
  const { origin = 'company', tollPartnerId = '' } = order ?? ofPage
  // 40 of a contract's 100 tonnes are stored as a part with a quantity of 40000 kg; with bales of
  // 35 kg the plan counts 1143 of them. isPart later keeps tonsNow from following the contract.
  return {
    diCode: codeIn(INSTRUCTION_FIELDS, 'diCode', mine.diCode ?? '', stored?.diCode),
    orderId: mine.orderId,
    orderCode: order?.orderCode ?? stored?.orderCode ?? '',
    buyerName: order?.buyerName ?? stored?.buyerName ?? '',
    factory: mine.factory,
    product: mine.product ?? '',
    tons,
    isPart: !!order?.tons && tons !== order.tons,
    quantity: round(tons * 1000, 2),
    baleWeight: unitWeight(),
    baleTypeId,
    baleTypeName,
    contTons: mine.contTons || CONT_TONS_MAC_DINH,
    ...packingPlan(),
    deliveryDate: mine.deliveryDate ?? '',
    vessel: mine.vessel?.trim() ?? '',
    port: mine.port?.trim() ?? '',
    approvedBy: mine.approvedBy?.trim() ?? '',
    notes: mine.notes?.trim() ?? '',
    status: mine.status ?? 'new',
    origin: tollPartnerId ? 'toll' : origin,
    tollPartnerId,
    channel: EudrChannels.channelOf(order ?? mine),
  }
}

/** Of the containers that were packed for it. */
function packedDoubts({ id, stored }: DeliveryForm, changes: Partial<Instruction>) {
  const buyer = orderBook.byId(stored?.orderId)?.buyerName
  // A new instruction has no containers under its id yet, so only a stored one can bring up doubts
  // here.
  return [
    ...('orderId' in changes ? packedFor(id).flatMap((one) => keptFrom(buyer, orderNow()?.buyerName, one, one)) : []),
    ...(changes.status === 'cancelled' ? stillPacked(id) : []),
  ]
}

/** What people type; the rest follows from it. */
const TYPED = ['diCode', 'tons', 'contTons', 'deliveryDate', 'vessel', 'port', 'approvedBy', 'notes', 'status']
const ids: Partial<Record<string, string>> = { tons: 'di-tons', contTons: 'di-cont', deliveryDate: 'di-date' }

/** Answers false where the form stays open. */
export async function saveInstruction(mine: DeliveryForm, dialog: Dialog) {
  const { id, stored } = mine
  const stop = (message: string) => {
    dialog.problem = `✕ ${message}`
    showToast(message, 'error')
    return false
  }
  // Must come before recordOf, which reckons plan and bale weight from the merged fields.
  await followOthers(mine)
  if (!mine.stockRead) await readStock(mine) // bale type and container plan come from it, too
  const record = recordOf(mine)
  const problem = problemOf(record) || (mine.stockRead ? '' : 'Chưa đọc được tồn kho. Kiểm tra mạng rồi lưu lại')
  if (problem) return stop(problem)
  // Asked again, now with the factory: opening the form asked without one.
  if (!EudrAccess.guard(stored ? 'delivery:edit' : 'delivery:create', mine.factory)) return false

  // Compared with the copy from the opening, so an update writes only what differs from it and
  // leaves other fields to whoever changed them meanwhile.
  const changes = withoutSettled(changedFields(record, { ...stored }), { ...stored }, mine.settled)
  // Read before the write; the refresh at the end would already show this person's own changes.
  const now = instructionBook.byId(stored?.id)
  const beyond = beyondStock(record, stockNow().kg / 1000)
  // Each question answered with no ends here with false, before anything is written.
  if (beyond && !(await showConfirm(beyond))) return false
  if (!(await passesDeclaration(dialog, INSTRUCTION_FIELDS, changes, (name) => ids[name], record))) return false
  const doubts = doubtsOf(changes, id, instructionBook.rows, orderNow())
  if (!(await askOnce([...doubts, ...packedDoubts(mine, changes)], dialog))) return false

  try {
    if (stored) await FirestoreService.updateDoc(INSTRUCTIONS, id, changes)
    else await FirestoreService.createDoc(INSTRUCTIONS, changes, id)
  } catch (error) {
    return stop(`Lỗi lưu: ${reasonOf(error)}`)
  }

  // The changes also hold derived fields such as quantity and soCont, which nobody typed.
  const typed = Object.fromEntries(Object.entries(changes).filter(([name]) => TYPED.includes(name)))
  if (stored && now) tellOfBoth({ shown: stored, mine: typed, stored: now })
  // Set before the refresh, so the list knows the id when the new rows come.
  justSaved.id = id
  showToast('Đã lưu chỉ thị giao hàng!', 'success')
  await instructionBook.refresh()
}
