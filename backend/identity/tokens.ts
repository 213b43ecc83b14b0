// Signed tokens (JWT, HS256). The pages' SDK reads what is in them.
import { createHmac, timingSafeEqual } from 'node:crypto'

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
const head = encode({ alg: 'HS256', typ: 'JWT' })
const sign = (text: string, secret: Buffer) => createHmac('sha256', secret).update(text).digest('base64url')

export function makeToken(payload: Record<string, unknown>, secret: Buffer) {
  const text = `${head}.${encode(payload)}`
  return `${text}.${sign(text, secret)}`
}

/** What the token says, or null when it was not signed here. Its age is the caller's affair. */
export function readToken(token: string, secret: Buffer): Record<string, unknown> | null {
  const end = token.lastIndexOf('.')
  if (end < 0 || !token.startsWith(`${head}.`)) return null
  const expected = Buffer.from(sign(token.slice(0, end), secret))
  const given = Buffer.from(token.slice(end + 1))
  if (expected.length !== given.length || !timingSafeEqual(expected, given)) return null
  return JSON.parse(Buffer.from(token.slice(head.length + 1, end), 'base64url').toString()) as Record<string, unknown>
}
