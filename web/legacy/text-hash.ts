/** A short fingerprint of a text (base 36) for the older single-page shell. It tells devices, sessions and errors apart; it keeps nothing secret. */
export const textHash = (text: string): string => {
  let hash = 0
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) | 0
  return Math.abs(hash).toString(36)
}
