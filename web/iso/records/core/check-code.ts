// The check code of a filled-in form. Stored codes are compared with new ones: it must never come out otherwise.

/** The same text for equal data, whatever the order of their keys. */
export function stableText(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (Array.isArray(value)) return `[${value.map(stableText).join(',')}]`
  if (typeof value !== 'object') return String(value)
  const fields = value as Record<string, unknown>
  const keys = Object.keys(fields).sort() // by code units: capitals first
  return `{${keys.map((key) => `${key}:${stableText(fields[key])}`).join(',')}}`
}

/** FNV-1a over the 16-bit units of the text, not over its bytes. */
export function textHash(text: string): string {
  let hash = 0x811c9dc5
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return (hash >>> 0).toString(16).padStart(8, '0')
}

export const checkCode = (data: Record<string, unknown> | undefined) => textHash(stableText(data ?? {}))
