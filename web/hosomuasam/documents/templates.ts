// The Word templates: our own, or the files that the company has put in their place.
import { duLieuVanBan } from '#hosomuasam/core/document-data'
import { goiMoi } from '#hosomuasam/core/package'
import { duLieuTapDuot } from '#hosomuasam/core/practice'
import { C_CH } from '#records/procurement'
import { download } from '#utils/server/download'
import { today } from '#utils/dates'
import { db, deleteField, doc, getDocFromServer, setDoc } from '#utils/db'
import { getBytes, ref, storage, uploadBytes } from '#utils/server/files'
import { me } from '#utils/me'
import { fileName } from '#utils/text'

export interface OwnTemplate {
  ten: string
  path: string
  luc: string
  boi: string
}
/** Document `khuon` of the settings: the company's files by template. */
const record = () => doc(db, C_CH, 'khuon')

let own: Record<string, OwnTemplate> | undefined

/** Read anew before documents are made. */
export const readOwnTemplates = async () =>
  (own = ((await getDocFromServer(record())).data() ?? {}) as Record<string, OwnTemplate>)

const isZip = (bytes: ArrayBuffer) => new Uint8Array(bytes, 0, Math.min(2, bytes.byteLength)).join() === '80,75'

export async function layKhuon(key: string): Promise<ArrayBuffer> {
  const file = (own ?? (await readOwnTemplates()))[key]
  if (file) return getBytes(ref(storage, file.path))
  const bytes = await (await download(`/khuon/hsms/${key}.docx`)).arrayBuffer()
  if (!isZip(bytes)) throw new Error(`không tải được mẫu ${key} — kiểm tra mạng rồi thử lại`)
  return bytes
}

/** A file whose tags are broken is refused here, not when somebody needs the document. Gives the names that no package knows. */
export async function replaceTemplate(key: string, file: File) {
  const bytes = await file.arrayBuffer()
  if (!isZip(bytes)) throw new Error('chỉ nhận file Word (.docx)')
  const { unknownTags } = await import('./fill')
  const day = today()
  const unknown = unknownTags(bytes, duLieuVanBan({ ...goiMoi(undefined, '', day), ...duLieuTapDuot(day) }))
  const path = `hsmskhuon/${key}/${Date.now()}-${fileName(file.name)}`
  await uploadBytes(ref(storage, path), bytes, { contentType: file.type })
  const entry: OwnTemplate = { ten: file.name, path, luc: day, boi: me.name }
  await setDoc(record(), { [key]: entry }, { merge: true })
  await readOwnTemplates()
  return unknown
}

/** Our own template again. The file stays in the store. */
export async function restoreTemplate(key: string) {
  await setDoc(record(), { [key]: deleteField() }, { merge: true })
  await readOwnTemplates()
}
