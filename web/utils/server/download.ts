// Files read by their address, and the watch over whatever moves bytes: on a network that has died the browser waits for
// minutes, a reader for ever.
import { doubtNetwork, noAnswerError } from '#utils/network'

/** What stands still this long on a dead network has failed. */
const STANDSTILL_MS = 25_000
/** A network that answers a small question so soon is not busy with the file, ms. */
const PROMPT_MS = 1000

interface Standing {
  /** The server does not answer. */
  dead: () => void
  /** It does, but this connection is gone without a word, as behind a router with a new address. */
  anew: () => void
  /** A time after which a standstill counts as the end. */
  until?: number
}

/** Hears by `moves` of each step forward, and by `end` that nobody waits any longer. */
export function watchMoving({ dead, anew, until = Infinity }: Standing) {
  let patience = STANDSTILL_MS
  let timer: ReturnType<typeof setTimeout> | undefined
  let moved = 0
  let isOver = false
  function wait() {
    clearTimeout(timer)
    if (!isOver) timer = setTimeout(() => void stands(), patience)
  }
  async function stands() {
    const before = moved
    if (Date.now() > until || !(await doubtNetwork(STANDSTILL_MS))) return isOver || dead()
    const since = Date.now()
    await doubtNetwork()
    if (moved === before && !isOver && Date.now() - since < PROMPT_MS) {
      patience *= 2
      anew()
    }
    wait()
  }
  wait()
  return {
    moves: () => {
      moved++
      wait()
    },
    end: () => {
      isOver = true
      clearTimeout(timer)
    },
  }
}

async function contentOf(answer: Response, moves: () => void) {
  if (!answer.body) return answer.blob()
  const parts: Uint8Array<ArrayBuffer>[] = []
  for (const reader = answer.body.getReader(); ;) {
    const { done, value } = await reader.read()
    if (done) return new Blob(parts, { type: answer.headers.get('content-type') ?? '' })
    parts.push(value)
    moves()
  }
}

/** The file behind an address, which may be a part of the page. Fails in words that people understand. */
export async function download(address: string): Promise<Blob> {
  let tries = 3
  let control = new AbortController()
  const { moves, end } = watchMoving({
    dead() {
      tries = 0
      control.abort()
    },
    anew: () => control.abort(),
  })
  try {
    while (tries-- > 0) {
      control = new AbortController()
      try {
        const answer = await fetch(address, { signal: control.signal })
        if (!answer.ok) throw new Error(`Không tải được tệp (HTTP ${answer.status})`)
        return await contentOf(answer, moves)
      } catch (error) {
        if (!control.signal.aborted) throw error
      }
    }
    throw noAnswerError()
  } finally {
    end()
  }
}
