// Photos of people open for whoever is signed in and may see them: an address alone shows nothing.
//   html`<img src=${personalPhoto(record.evidencePhotoUrl)} alt="Ảnh chụp" />`
import { nothing } from 'lit-html'
import { until } from 'lit-html/directives/until.js'
import { safeUrl } from '#utils/html'

/** Photos that the page keeps; older ones are fetched anew. */
const MAX_PHOTOS = 60
/** Until a photo that did not come is asked for again, ms. */
const RETRY_MS = 20_000
type Photo = string | typeof nothing
const pictures = new Map<string, Promise<Photo>>()

async function fetchPhoto(address: string) {
  const { fileAt, getBlob } = await import('#utils/server/files')
  return URL.createObjectURL(await getBlob(fileAt(address)))
}

function keptPhoto(address: string) {
  const known = pictures.get(address)
  if (known) return known
  const photo: Promise<Photo> = fetchPhoto(address).catch((error): Photo => {
    console.warn('[photo]', error)
    setTimeout(() => pictures.delete(address), RETRY_MS)
    return nothing
  })
  pictures.set(address, photo)
  if (pictures.size > MAX_PHOTOS) {
    const [[oldest, gone]] = [...pictures] as [[string, Promise<Photo>]]
    pictures.delete(oldest)
    void gone.then((url) => typeof url === 'string' && URL.revokeObjectURL(url))
  }
  return photo
}

const isStored = (address: string) => address.includes('/v0/b/')

/** For `src`. Pictures of the page itself stay as they are. */
export const personalPhoto = (address = '') =>
  isStored(address) ? until(keptPhoto(address), nothing) : safeUrl(address)

/** The same for what wants an address at once; '' where the photo may not be seen. */
export async function photoAddress(address = '') {
  const url = isStored(address) ? await keptPhoto(address) : safeUrl(address)
  return typeof url === 'string' ? url : ''
}
