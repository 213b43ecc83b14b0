// For markup that is built as text (print, e-mail, Word). Screens use templates, which escape by themselves.

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Text that is safe inside markup and inside quoted attributes. */
export const escapeHtml = (value: unknown) => String(value ?? '').replace(/[&<>"']/g, (sign) => entities[sign]!)

/** An address for a link or picture: web, mail, telephone, image data, blob and relative ones; `#` for any other. */
export function safeUrl(address: unknown): string {
  const url = String(address ?? '').trim()
  return /^(data:image\/|https?:|mailto:|tel:|blob:|[/.#?])/i.test(url)
    ? url.replace(/"/g, '%22').replace(/'/g, '%27')
    : '#'
}
