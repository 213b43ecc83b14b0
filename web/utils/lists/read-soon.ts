// Single documents that a page's start waits for: a weak network does not hold it up for long.
import { whenOthersRest } from '#utils/page/idle'
import { networkIsAway } from '#utils/network'
import { isOnPage } from '#utils/server/backend'
import { getDoc, getDocFromCache, type DocumentReference, type DocumentSnapshot } from '#utils/db'
import { readDocuments } from './whole-collection'

/**
 * Reads a document, but does not let a weak network hold up the page: after the wait the device's copy serves. Without a network
 * it serves at once, or nothing does.
 */
export function getDocSoon<T>(ref: DocumentReference<T>, ms = 2500): Promise<DocumentSnapshot<T>> {
  if (networkIsAway()) return getDocFromCache(ref)
  const answer = getDoc(ref)
  let timer: ReturnType<typeof setTimeout> | undefined
  const copy = new Promise<DocumentSnapshot<T>>((done) => {
    timer = setTimeout(() => getDocFromCache(ref).then(done, () => {}), ms)
  })
  return Promise.race([answer, copy]).finally(() => clearTimeout(timer))
}

/** A network that has not answered by then may answer nothing at all, ms. */
const TIMEOUT_MS = 1000
/**
 * The same for what a page's start waits for and this device does not write, as rights: a weak phone needs seconds until the SDK
 * has its store and its stream, and the plain interface answers before. The SDK asks all the same, behind what the page's start
 * waits for, or where nothing answers: its copy serves without a network, and its refusals have their reasons.
 */
export async function getDataSoon<Data>(ref: DocumentReference): Promise<Data | undefined> {
  const bySdk = (ms?: number) => getDocSoon(ref, ms).then((found) => found.data() as Data | undefined)
  if (!isOnPage || networkIsAway()) return bySdk()
  let isThere = false
  const direct = readDocuments<Data>([ref]).then(([found]) => {
    isThere = true
    return found
  })
  const late = new Promise<void>((done) => setTimeout(() => isThere || done(), TIMEOUT_MS))
  const kept = Promise.race([direct.then(whenOthersRest), late]).then(
    () => bySdk(1500),
    () => bySdk(),
  )
  return Promise.any([direct, kept]).catch(() => kept)
}
