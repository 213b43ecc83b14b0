// Asks the server what of a record is settled at this moment.
import { FirestoreService } from './firestore-service'
import type { FindRecords, Settled, SettledRule } from './settled'

type Read = Map<string, Promise<readonly object[]>>

/**
 * Fails when the server does not answer: nobody may change a record by an old list. Who asks for many records at once hands
 * over one map for all: then each question is asked once.
 */
export async function settledNow<Item>(
  rule: SettledRule<Item>,
  record: Item,
  read: Read = new Map(),
): Promise<Settled | undefined> {
  const known = new Map<string, readonly object[]>()
  for (;;) {
    const open = new Map<string, Parameters<FindRecords>>()
    const settled = rule(record, (...question) => {
      const key = JSON.stringify(question)
      if (!known.has(key)) open.set(key, question)
      return known.get(key) ?? []
    })
    if (!open.size) return settled
    // What is found may lead to further questions: from the lot to its containers, from these to their statements.
    await Promise.all(
      [...open].map(async ([key, [collection, ...where]]) => {
        if (!read.has(key)) read.set(key, FirestoreService.getDocs(collection, { where: [where], source: 'server' }))
        known.set(key, await read.get(key)!)
      }),
    )
  }
}

/** Those of many records that are settled, with what holds them. */
export async function settledAmong<Item>(rule: SettledRule<Item>, records: readonly Item[]) {
  const read: Read = new Map()
  const all = await Promise.all(records.map((record) => settledNow(rule, record, read)))
  return records.flatMap((record, at) => (all[at] ? { record, ...all[at] } : []))
}
