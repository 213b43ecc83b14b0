// What kind a file is. The pages live on the same address, so nothing that somebody stored may act in their name.

/** Browsers show these without running anything that is in them. */
const shown = new Set([
  ...['jpeg', 'jpg', 'png', 'gif', 'webp', 'avif', 'bmp', 'heic', 'heif', 'tiff', 'x-icon'].map(
    (name) => `image/${name}`,
  ),
  ...['mpeg', 'mp3', 'mp4', 'x-m4a', 'aac', 'ogg', 'wav', 'x-wav', 'webm', '3gpp'].map((name) => `audio/${name}`),
  ...['mp4', 'webm', 'ogg', 'quicktime', '3gpp'].map((name) => `video/${name}`),
  'application/pdf',
  'text/plain',
])

/** These are for other programs, or for a place in a page; opened by themselves they stay in a sandbox. */
const kept = new Set([
  'image/svg+xml',
  'text/csv',
  'application/json',
  'application/geo+json',
  'application/zip',
  'application/msword',
  'application/vnd.ms-excel',
  'application/vnd.ms-powerpoint',
  ...['wordprocessingml.document', 'spreadsheetml.sheet', 'presentationml.presentation'].map(
    (name) => `application/vnd.openxmlformats-officedocument.${name}`,
  ),
])

export const UNKNOWN = 'application/octet-stream'

/** One type without its details: of several, a browser may take another one than we did. */
export function typeOf(said: string | undefined): string {
  const [type = ''] = (said ?? '').split(';', 1)
  return /^[a-z]+\/[\w.+-]{1,100}$/i.test(type.trim()) ? type.trim().toLowerCase() : UNKNOWN
}

/** The headers that say what a file is, and what it may do. */
export function headersOf(said: string | undefined): Record<string, string> {
  const type = typeOf(said)
  const known = shown.has(type) || kept.has(type)
  const charset = type.startsWith('text/') && /;\s*charset="?utf-?8"?\s*$/i.test(said ?? '') ? '; charset=utf-8' : ''
  return {
    'content-type': known ? type + charset : UNKNOWN,
    'x-content-type-options': 'nosniff',
    'content-security-policy': shown.has(type)
      ? "frame-ancestors 'self'"
      : "sandbox; default-src 'none'; frame-ancestors 'self'",
  }
}
