// A call whose answer got lost is made again under the same id: it is done once, and answered twice.
const KEPT_MS = 10 * 60_000
const MAX_CALLS = 2000
/** Larger answers only tell what is stored: those are looked up again. Characters. */
const MAX_LENGTH = 1 << 16

const calls = new Map<string, Promise<unknown>>()

/** What failed is done anew. */
export function callOnce(id: string, run: () => Promise<unknown>): Promise<unknown> {
  const work = calls.get(id)?.catch(run) ?? run()
  const forget = () => {
    if (calls.get(id) === work) calls.delete(id)
  }
  calls.set(id, work)
  if (calls.size > MAX_CALLS) calls.delete(calls.keys().next().value!)
  setTimeout(forget, KEPT_MS).unref()
  work.then((answer) => (JSON.stringify(answer ?? null).length > MAX_LENGTH ? forget() : undefined), forget)
  return work
}
