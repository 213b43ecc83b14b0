// What somebody may do, as the server says it: pages, access rules and server functions ask with the same words.

/** "people.keep:chat-luong/to-1": whoever holds "people.keep:chat-luong", "people.keep" or "*" holds it, too. */
export type Rights = ReadonlySet<string>
export const ALL = '*'

/** `reading`: auditors see everything, and change nothing. */
export function holds(rights: Rights, right: string, reading = false): boolean {
  if (rights.has(ALL) || rights.has(right) || (reading && rights.has('see'))) return true
  const cut = right.search(/[.:/][^.:/]*$/)
  return cut > 0 && holds(rights, right.slice(0, cut), reading)
}
