// Addresses of the public trace page, as they stand in QR codes.

export interface Asked {
  code?: string
  /** Document id of a finished lot, and the letter of one of its packages. */
  lot?: string
  pkg?: string
}

export const traceAddress = (code: string) =>
  `${new URL('trace-eudr', location.href).href}?code=${encodeURIComponent(code)}`

export function readQuery(query: URLSearchParams): Asked | undefined {
  const lot = query.get('lot')
  if (lot) return { lot, pkg: query.get('pkg') ?? '' }
  const code = query.get('code')
  return code ? { code } : undefined
}

/** What a QR code holds: an address of the trace, or a bare code. */
export function readPayload(text: string): Asked {
  try {
    return readQuery(new URL(text).searchParams) ?? { code: text }
  } catch {
    return { code: text }
  }
}
