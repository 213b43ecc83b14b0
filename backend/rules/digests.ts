// By its digest an answer from outside is known again in what a page stores of it, without being kept itself.
import { createHash } from 'node:crypto'

export const digest = (bytes: string | Uint8Array) => createHash('sha256').update(bytes).digest('hex')

/** The store does not keep the order of members. */
function inOneOrder(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(inOneOrder).join()}]`
  if (!value || typeof value !== 'object') return JSON.stringify(value ?? null)
  const members = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1))
  return `{${members.map(([name, one]) => `${name}:${inOneOrder(one)}`).join()}}`
}
export const digestOf = (value: unknown) => digest(inOneOrder(value))
