// Judges all computers anew from their stored inventories.
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { itamGuard } from '#itam/access'
import { judgedFields } from '#itam/core/inventory'
import { page } from '#itam/page'
import { IT_DEVICES, IT_INVENTORY, type Inventory } from '#records/it-assets'
import { db, doc, getDoc, runTransaction } from '#utils/db'
import { publish } from '#utils/modules'
import { config } from './settings'

/**
 * A failed read answers the same as a missing inventory: that computer is passed over and the
 * round goes on.
 */
const inventoryOf = (id: string) =>
  getDoc(doc(db, IT_INVENTORY, id)).then(
    (found) => found.data() as Inventory | undefined,
    () => undefined,
  )

/** One after the other, each with its own fields alone: reports that arrive meanwhile keep theirs. */
export async function rescanLicenses() {
  if (!itamGuard('settings:manage')) return
  let [scanned, updated] = [0, 0]
  try {
    for (const { id } of page.devices) {
      const groups = (await inventoryOf(id))?.groups
      // Counted before the check for groups: ten computers, three of them without, give 10 scanned
      // and 7 updated.
      scanned++
      if (!groups) continue
      const fields = Object.entries(judgedFields(groups, config.main.watchlist))
      // The dotted names replace single fields inside `summary`; writing `summary` as one object
      // would drop its other fields. An update of a deleted device fails and ends the round, while
      // the computers done before it keep their new values.
      await runTransaction(db, async (transaction) => {
        transaction.update(
          doc(db, IT_DEVICES, id),
          Object.fromEntries(fields.map(([name, value]) => [`summary.${name}`, value])),
        )
      })
      updated++
    }
    showToast(`Đã quét lại ${scanned} máy, cập nhật ${updated} máy có inventory. Danh sách sẽ tự làm mới.`, 'success')
  } catch (error) {
    showToast(`Lỗi khi quét: ${reasonOf(error)}`, 'error')
  }
}

publish({ rescanLicenses })
