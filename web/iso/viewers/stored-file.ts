// The bytes of a stored file: from a fresh address, because those in records stop working when a file was signed anew.
import { fileAt, getDownloadURL } from '#utils/files'

export interface StoredAt {
  url?: string | null
  path?: string | null
}

const fresh = ({ path }: StoredAt) => getDownloadURL(fileAt(path!))

export async function fetchStored(place: StoredAt): Promise<Blob> {
  const { url, path } = place
  const address = path ? await fresh(place).catch(() => url) : url
  if (!address) throw new Error('Không có địa chỉ tệp')
  let answer = await fetch(address)
  if (!answer.ok && path) answer = await fetch(await fresh(place))
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
  return answer.blob()
}
