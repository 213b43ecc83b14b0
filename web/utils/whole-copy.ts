// A whole collection with a copy on the device, for who keeps his rows himself: a list of its own for each caller.
import type { FollowedName } from '#records/catalogs'
import { auth } from './backend'
import { claimCopies, dropCopy, readCopy, writeCopy } from './catalog-store'
import { db } from './db'
import { keptCollection } from './kept-collection'
import { parseStored } from './stored-json'

interface Row {
  id: string
}
const own = <One extends Row>(rows: readonly One[]) => rows.map((row) => ({ ...row })) // the page may change them

/** What the device keeps of the collection; none where it keeps nothing. */
export const keptRows = async <One extends Row>(name: FollowedName) => own(await keptCollection<One>(name).kept())

/** All documents as the server has them now. Fails when it does not answer, and while it lacks what was written here. */
export async function storedRows<One extends Row>(name: FollowedName): Promise<One[]> {
  const { stored, kept } = keptCollection<One>(name)
  return own((await stored()) ?? (await kept()))
}

export const forgetRows = (name: FollowedName) => keptCollection(name).forget()

const unsentName = (name: FollowedName) => `${name}/unsent`
/** What was written on this device and has not been answered, by document; null for a deletion. */
export async function keptUnsent(name: FollowedName): Promise<Record<string, Record<string, unknown> | null>> {
  await claimCopies(auth.currentUser?.uid ?? '')
  const text = await readCopy(unsentName(name))
  return text ? parseStored(db, text) : {}
}
export const keepUnsent = (name: FollowedName, unsent: ReadonlyMap<string, object | null>) =>
  unsent.size ? writeCopy(unsentName(name), JSON.stringify(Object.fromEntries(unsent))) : dropCopy(unsentName(name))
