import { lineIsAway } from './line'
import { getDoc, getDocFromCache, type DocumentReference, type DocumentSnapshot } from './db'

/**
 * Reads a document, but does not let a weak network hold up the page: after the wait the device's copy serves. Without a line
 * it serves at once, or nothing does.
 */
export function getDocSoon<T>(ref: DocumentReference<T>, ms = 2500): Promise<DocumentSnapshot<T>> {
  if (lineIsAway()) return getDocFromCache(ref)
  const answer = getDoc(ref)
  let timer: ReturnType<typeof setTimeout> | undefined
  const copy = new Promise<DocumentSnapshot<T>>((done) => {
    timer = setTimeout(() => getDocFromCache(ref).then(done, () => {}), ms)
  })
  return Promise.race([answer, copy]).finally(() => clearTimeout(timer))
}
