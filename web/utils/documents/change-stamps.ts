// Other programs keep the laboratory's large lists and read only what changed. So every write to them carries a stamp, and
// a deletion is told by a number. Import this file first on each page that writes such records.
import { stampedLists, SYNC_EPOCH } from '#records/laboratory'
import { auth } from '#utils/server/backend'
import { addFields, type StoreCall, db, doc, addHook, increment, serverTimestamp, setDoc, type Write } from '#utils/db'

const stamped = new Set(stampedLists)
const listOf = ({ ref }: Write) => ref.parent.path

const writes = new Map<string, number>()
/** How often this page has written to a collection: who reads it meanwhile has read an old state. */
export const writeCountOf = (collection: string) => writes.get(collection) ?? 0

let busy = false
let again = false
/** Tells all devices that documents are gone. What comes while one word is on its way makes one more, not many. */
function tellOfDeletion(why: string) {
  if (busy) {
    again = true
    return
  }
  busy = true
  const word = { n: increment(1), at: serverTimestamp(), by: auth.currentUser?.uid ?? null, why: why.slice(0, 200) }
  void setDoc
    .later(doc(db, SYNC_EPOCH), word, { merge: true })
    .catch((error: unknown) =>
      console.warn(
        '[dấu vết] tăng số hiệu dữ liệu hỏng — các máy khác sẽ chỉ thấy bản ghi bị xoá sau ≤ 7 ngày:',
        error,
      ),
    )
    .then(() => {
      busy = false
      if (!again) return
      again = false
      tellOfDeletion(why)
    })
}

const reasons: Record<string, string> = {
  deleteDoc: 'xoá',
  writeBatch: 'xoá theo lô',
  runTransaction: 'xoá trong giao dịch',
}

function tell({ name, writes: all }: StoreCall) {
  const gone = all.filter((write) => write.kind === 'delete' && stamped.has(listOf(write))).at(-1)
  if (gone) tellOfDeletion(`${reasons[name]} ${gone.ref.path}`)
}

addHook({
  write(write) {
    const list = listOf(write)
    writes.set(list, writeCountOf(list) + 1)
    if (stamped.has(list)) addFields(write, { _syncAt: serverTimestamp() })
  },
  around(call, next) {
    if (call.kind !== 'save') return next()
    return (next() as Promise<unknown>).then((result) => {
      for (const write of call.writes) writes.set(listOf(write), writeCountOf(listOf(write)) + 1)
      tell(call)
      return result
    })
  },
})
