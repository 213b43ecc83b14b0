// Asks the server what of a record is settled at this moment.
import { FirestoreService } from './firestore-service'
import type { Find, Settled, SettledRule } from './settled'

/** Fails when the server does not answer: nobody may change a record by an old list. */
export async function settledNow<Item>(rule: SettledRule<Item>, record: Item): Promise<Settled | undefined> {
  const read = new Map<string, readonly object[]>()
  for (;;) {
    const open = new Map<string, Parameters<Find>>()
    const settled = rule(record, (...question) => {
      const key = JSON.stringify(question)
      if (!read.has(key)) open.set(key, question)
      return read.get(key) ?? []
    })
    if (!open.size) return settled
    // What is found may lead to further questions: from the lot to its containers, from these to their statements.
    await Promise.all(
      [...open].map(async ([key, [collection, ...where]]) =>
        read.set(key, await FirestoreService.getDocs(collection, { where: [where], source: 'server' })),
      ),
    )
  }
}
