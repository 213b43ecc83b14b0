// The content of a file as bare base64, without the prefix of a data address.

/** Bytes that become text at once: a multiple of three, so that the parts join without a gap. */
const BATCH_BYTES = 3 * 0x2000

export async function fileToBase64(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const parts: string[] = []
  for (let at = 0; at < bytes.length; at += BATCH_BYTES)
    parts.push(btoa(String.fromCharCode(...bytes.subarray(at, at + BATCH_BYTES))))
  return parts.join('')
}
