// The bytes of a stored file: from a fresh address, because those in records stop working when a file was signed anew.
import { download } from '#utils/server/download'
import { fileAt, getDownloadURL } from '#utils/server/files'
import { isOffline } from '#utils/documents/when-saved'

export interface StoredAt {
  url?: string | null
  path?: string | null
}

/** The SDK tries for two minutes; nobody waits that long before a blank page. */
const TIMEOUT_MS = 8000
const fresh = ({ path }: StoredAt) =>
  Promise.race([
    getDownloadURL(fileAt(path!)),
    new Promise<never>((_, fail) => setTimeout(() => fail(new Error('Kho tệp không trả lời')), TIMEOUT_MS)),
  ])

export async function addressOf(place: StoredAt): Promise<string> {
  const { url, path } = place
  const address = path ? await fresh(place).catch(() => url) : url
  if (!address) throw new Error('Không có địa chỉ tệp')
  return address
}

export async function fetchStored(place: StoredAt): Promise<Blob> {
  const { path } = place
  const address = await addressOf(place)
  return download(address).catch(async (error: unknown) => {
    if (!path || isOffline(error)) throw error
    return download(await fresh(place))
  })
}
