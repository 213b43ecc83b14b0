// The documents behind the common port: streams, and calls that are answered once.
import { onDisk } from '#backend/disk'
import { LongList, readBody, readJson, sendJson, sendList, SHORT, TooLarge } from '#backend/http'
import type { Service } from '#backend/services'
import { StoreError } from './contract'
import { explain, type Message } from './answers'
import { type Documents, largestRequest, mostValues } from './streams'
import { Channels } from './webchannel'

const stream = /^\/google\.firestore\.v1\.Firestore\/(Listen|Write)\/channel$/
/**
 * The method is what follows the last colon: `/v1/projects/p/databases/d/documents/a/b:commit`
 * gives `projects/p/databases/d`, `a/b` and `commit`. With `documents:commit` the middle group
 * stays undefined.
 */
const single = /^\/v1\/(projects\/[^/]+\/databases\/[^/]+)\/documents(?:\/(.*?))?:(\w+)$/

/** The largest request, with what stands around the writes. */
const largestBody = largestRequest + (1 << 16)

export function serveDocuments(documents: Documents, packed: boolean): Service {
  const channels = new Channels(documents, packed)
  return {
    async handle(request, response, url) {
      const kind = stream.exec(url.pathname)?.[1]
      if (kind) {
        await channels.handle(kind as 'Listen' | 'Write', request, response, url)
        return true
      }
      // Decoded only after the split, so an escaped slash or colon cannot move the borders between
      // the parts. A path that does not match leaves an empty list, and the next check answers
      // false.
      const [, database, parent = '', method] = (single.exec(url.pathname) ?? []).map(
        (part?: string) => part && decodeURIComponent(part),
      )
      if (!database || !method) return false
      try {
        const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[0] ?? null
        const caller = documents.caller(token)
        // Callers that `isKnown` does not accept may send 262,144 at most.
        const sent = await readBody(request, documents.access.isKnown(caller) ? largestBody : 1 << 18)
        // An empty body counts as `{}` and goes on; a literal `null` is refused below. Parsing
        // runs within `atPace`, so its time counts for the caller, too.
        const body = documents.atPace(caller, () => readJson(sent.toString() || '{}', mostValues) as Message | null)
        if (!body) throw new StoreError('INVALID_ARGUMENT', 'The request says nothing')
        const answer = await documents.call(method, database, parent, body, token)
        // A commit is answered only after this wait; if it fails, the caller gets the error
        // instead.
        if (method === 'commit') await onDisk()
        if (answer instanceof LongList || (Array.isArray(answer) && answer.length > SHORT))
          await sendList(response, answer)
        else sendJson(response, 200, answer)
      } catch (problem) {
        let error = problem
        // `explain` gets both as INVALID_ARGUMENT, the caller's mistake.
        if (problem instanceof TooLarge) error = new StoreError('INVALID_ARGUMENT', 'The request is too large')
        if (problem instanceof SyntaxError) error = new StoreError('INVALID_ARGUMENT', 'The request is not JSON')
        const { http, status, message } = explain(error)
        sendJson(response, http, { error: { code: http, status, message } })
      }
      return true
    },
    close() {
      // The channels work on `documents`, so they end first.
      channels.close()
      documents.close()
    },
  }
}
