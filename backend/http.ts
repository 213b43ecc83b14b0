// Reading requests and answering them, for all services.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { gzip } from 'node:zlib'

export class TooLarge extends Error {}

/** The whole body; fails with `TooLarge` above the limit (bytes). For files use the stream itself. */
export async function readBody(request: IncomingMessage, limit = 1 << 20): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  // The request stays open on a failure, so that it can still be answered.
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    if ((size += chunk.length) > limit) throw new TooLarge(`More than ${limit} bytes`)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Bytes from which compressing is quicker than a slow line. */
const LARGE = 50_000

export function sendJson(response: ServerResponse, status: number, value: unknown) {
  const body = Buffer.from(JSON.stringify(value))
  const send = (bytes: Buffer) => {
    response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'content-length': bytes.length })
    response.end(bytes)
  }
  if (body.length < LARGE || !/\bgzip\b/.test(String(response.req.headers['accept-encoding'] ?? ''))) return send(body)
  gzip(body, { level: 1 }, (error, packed) => {
    if (!error) response.setHeader('content-encoding', 'gzip')
    send(error ? body : packed)
  })
}
