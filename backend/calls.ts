// A call whose answer got lost is made again under the same id: it is done once, and answered twice.
const REMEMBERED = 10 * 60_000
const MOST = 2000
/** Larger answers only tell what is stored: those are looked up again. Characters. */
const LARGEST = 1 << 16

const calls = new Map<string, Promise<unknown>>()

/** What failed is done anew. */
export function callOnce(id: string, run: () => Promise<unknown>): Promise<unknown> {
  const work = calls.get(id)?.catch(run) ?? run()
  const forget = () => {
    if (calls.get(id) === work) calls.delete(id)
  }
  calls.set(id, work)
  if (calls.size > MOST) calls.delete(calls.keys().next().value!)
  setTimeout(forget, REMEMBERED).unref()
  work.then((answer) => (JSON.stringify(answer ?? null).length > LARGEST ? forget() : undefined), forget)
  return work
}
