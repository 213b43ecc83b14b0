// A record inside an address: JSON as UTF-8, in the base64 that addresses may hold.

export function toLinkText(value: unknown): string {
  let bytes = ''
  for (const byte of new TextEncoder().encode(JSON.stringify(value))) bytes += String.fromCharCode(byte)
  return btoa(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Fails for what was cut or changed on its way. */
export function fromLinkText(text: string): unknown {
  const bytes = atob(text.replaceAll('-', '+').replaceAll('_', '/'))
  const utf8 = Uint8Array.from(bytes, (byte) => byte.charCodeAt(0))
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(utf8))
}
