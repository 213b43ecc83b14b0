// The digest of a file's content, by which the same file is found again.

/** SHA-256 in hexadecimal digits. */
export async function sha256(content: Blob) {
  const digest = await crypto.subtle.digest('SHA-256', await content.arrayBuffer())
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
