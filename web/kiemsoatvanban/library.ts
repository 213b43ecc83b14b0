// The outside legal library: only its pages are opened, in a window of their own.
import { buildSearchUrl, safeUrl } from '#kiemsoatvanban/core/format'
import { settings } from '#utils/settings'

/** Its start page without an address. An address may be typed without `https://`. */
export function openTVPL(address = '') {
  const typed = address.trim()
  const full = !typed || /^[a-z][a-z\d+.-]*:/i.test(typed) ? typed : `https://${typed}`
  const url = safeUrl(full || settings.legalLibrary)
  if (url !== '#') open(url, '_blank', 'noopener')
}

export const searchOnTVPL = (text: string) => openTVPL(buildSearchUrl(text))
