// A small upload is one body with two parts: JSON about the file, then its bytes.
import type { IncomingMessage } from 'node:http'

export class BadUpload extends Error {}

export async function openMultipart(request: IncomingMessage) {
  // The closing quote must match the opening one, so a quoted and a bare boundary both give the
  // plain value.
  const boundary = /boundary=("?)([^";]+)\1/.exec(request.headers['content-type'] ?? '')?.[2]
  if (!boundary) throw new BadUpload('No boundary')
  const between = `\r\n--${boundary}\r\n`
  const end = `\r\n--${boundary}--`
  const chunks = (request as AsyncIterable<Buffer>)[Symbol.asyncIterator]()

  let held = Buffer.alloc(0)
  const more = async () => {
    const { value, done } = await chunks.next()
    if (!done) held = Buffer.concat([held, value])
    return !done
  }
  for (;;) {
    // A search that finds nothing gives -1 + 4 = 3, so only a value above 3 is a real position.
    // The loop starts over on the larger buffer until both blank lines are in.
    const json = held.indexOf('\r\n\r\n') + 4
    const next = json > 3 ? held.indexOf(between, json) : -1
    const bytes = next > 0 ? held.indexOf('\r\n\r\n', next + between.length) + 4 : 3
    if (bytes > 3) {
      const about = JSON.parse(held.subarray(json, next).toString()) as Record<string, unknown>
      held = held.subarray(bytes)
      return { about, content: content() }
    }
    // The bytes up to the content must fit in about 64 KiB (65536), which bounds what is held
    // while searching.
    if (held.length > 1 << 16 || !(await more())) throw new BadUpload('Not two parts')
  }

  async function* content() {
    const keep = end.length + 2 // the end may come in two pieces, and a line break after it
    do {
      // `continue` in a do-while still runs the condition, so this fetches the next chunk.
      if (held.length <= keep) continue
      yield held.subarray(0, held.length - keep)
      held = held.subarray(held.length - keep)
    } while (await more())
    // The held-back tail is searched last, so the end mark itself is never yielded as content.
    const at = held.lastIndexOf(end)
    if (at < 0) throw new BadUpload('The upload broke off')
    yield held.subarray(0, at)
  }
}
