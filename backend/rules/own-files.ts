// Which stored files a record may name. Pages open a file by its path: one in a folder that is not the record's own could be
// taken away by whoever put it there, and another one stored in its place, long after people have approved or signed it.
import type { Change } from '#backend/documents/contract'
import { fromFields } from '#backend/documents/plain'
import type { Files } from '#backend/files/contract'
import { EQUIPMENT_PLANS } from '#records/equipment-sheets'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { AUDIT_ROUNDS, METHOD_VALIDATIONS, PT_ROUNDS } from '#records/laboratory-assurance'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import {
  CHEMICALS,
  COMMITMENTS,
  COMPLAINTS,
  CONTROL_SAMPLES,
  REVIEWS,
  RISK_ROUNDS,
  SUPPLIERS,
} from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import { pathPart } from '#utils/text'

interface Stored {
  /** The stored file behind an address of this server. */
  file: Files['findByUrl']
}

export interface FilePlace {
  url?: unknown
  path?: unknown
}

export const isSameFile = (one: FilePlace, other: FilePlace) =>
  (one.url || '') === (other.url || '') && (one.path || '') === (other.path || '')

/** Do address and path name one stored file, in one of these folders ("iso/d1/")? None at all is right, too. */
export const isOwnFile = ({ file }: Stored, folders: readonly string[], { url, path }: FilePlace): boolean =>
  url
    ? typeof url === 'string' &&
      typeof path === 'string' &&
      file(url)?.name === path &&
      folders.some((folder) => path.startsWith(folder))
    : !path

/** Is it a photo that the page stored for this very record? */
export function isOwnPhoto({ file }: Stored, address: unknown, folder: string, belongs: (name: string) => boolean) {
  const name = typeof address === 'string' ? (file(address)?.name ?? '') : ''
  return name.startsWith(`${folder}/`) && belongs(name)
}

/** Folders of the laboratory: in each a record has one of its own, named by its id. What a record names there stays. */
export const LABORATORY_FOLDERS: readonly (readonly [folder: string, collection: string])[] = [
  ['qlcl/suppliers', SUPPLIERS],
  ['qlcl/chemicals', CHEMICALS],
  ['qlcl/qcSamples', CONTROL_SAMPLES],
  ['qlcl/confidentiality', COMMITMENTS],
  ['qlcl/riskRecords', RISK_ROUNDS],
  ['qlcl/mgmtReview', REVIEWS],
  ['qlcl/complaintRecords/kn', COMPLAINTS],
  ['qlcl/complaintRecords/kp', ISO_NCRS],
  ['auditRecords', AUDIT_ROUNDS],
  ['hdkpRecords', ISO_NCRS],
  ['mvRecords', METHOD_VALIDATIONS],
  ['ptRecords', PT_ROUNDS],
  ['equipmentRecords', LAB_EQUIPMENT],
]
const ofLaboratory = (collection: string) =>
  LABORATORY_FOLDERS.flatMap(([folder, own]) => (own === collection ? `${folder}/{id}/` : []))

/**
 * Where the files lie that records show as their own, by collection (`*`: any id; `{id}`: the record's, `{equipId}`: what
 * stands in that field). Pages fill `url`, `…Url` and `photos` of these with what the file store answered; links that people
 * type stand in other collections.
 */
const FOLDERS: Record<string, readonly string[]> = {
  ...Object.fromEntries(LABORATORY_FOLDERS.map(([, collection]) => [collection, ofLaboratory(collection)])),
  [EQUIPMENT_RECORDS]: ['qlcl/equipmentRecords/{equipId}/'],
  // A year's list holds its devices with what they show.
  [EQUIPMENT_PLANS]: ['equipmentRecords/'],
  categoryPersonnel: ['avatars/{id}/'],
  eudrDocuments: ['eudr_docs/{refType}/{refId}/'],
  eudrTollPartners: ['eudrTollDocs/{id}/'],
  garden_alerts: ['sanluong/canhbao/'],
  'garden_alerts/*/comments': ['sanluong/canhbao/'],
  isoExternalStandards: ['iso/external/{id}/'],
  qualityReports: ['qualityReports/{id}/'],
  sanluong_bonphan_nk: ['sanluong/bonphan/'],
  sanluong_giamsat: ['sanluong/giamsat/'],
  sanluong_lo_tailieu: ['sanluong/tailieu/{loCode}/'],
  sanluong_nhansu: ['nhansu_photos/{id}/'],
  // A new title's scans are stored before it has an id.
  sanluong_so_dat: ['sanluong/sodat/{id}/', 'sanluong/sodat/moi/'],
  userSignatures: ['userSignatures/{id}/'],
  vpp_products: ['vpp_products/'],
}
const foldersOf = (collection: string) => FOLDERS[collection] ?? (collection.startsWith('qlcl') ? [] : undefined)

/** All files that a record shows, also in its lists: `{ url, duong }`, `{ fileUrl, filePath }`, `photos`. */
function shownIn(value: unknown): FilePlace[] {
  if (!value || typeof value !== 'object') return []
  const row = value as Record<string, unknown>
  return Object.entries(row).flatMap(([name, one]): FilePlace[] => {
    if (name === 'photos' && Array.isArray(one)) return one.map((url: unknown) => ({ url }))
    if (/^(url|duong|path)$/.test(name)) return [row.duong, row.path].map((path) => ({ url: row.url, path }))
    const [, of] = /^(\w+)(?:Url|Path)$/.exec(name) ?? []
    return of ? [{ url: row[`${of}Url`], path: row[`${of}Path`] }] : shownIn(one)
  })
}

/**
 * Does a record show a file that is not its own, and did not before? Whoever presses it would land on a strange server, and
 * whoever removes it would remove that of another record. What only waits on a device (`blob:`) leads nowhere else.
 */
export function showsForeignFile(
  collection: string,
  { path: at, before, after }: Change,
  file: Stored['file'],
): boolean {
  const folders = foldersOf(collection)
  if (!folders || !after) return false
  const record = fromFields(after.fields)
  const id = at.slice(at.lastIndexOf('/') + 1)
  const own = [(part: string) => part, pathPart].flatMap((asWritten) =>
    folders.map((folder) =>
      folder.replace(/\{(\w+)\}/g, (_, name: string) => asWritten(name === 'id' ? id : String(record[name]))),
    ),
  )
  const isOwn = ({ url, path }: FilePlace) =>
    (!path && /^(blob:|data:image\/)/.test(String(url))) ||
    // Signatures have their address under another name than their path.
    (!url && typeof path === 'string' && own.some((folder) => path.startsWith(folder))) ||
    isOwnFile({ file }, own, { url, path: path || (url && file(String(url))?.name) })
  const foreign = shownIn(record).filter((place) => !isOwn(place))
  if (!foreign.length) return false
  const known = before ? shownIn(fromFields(before.fields)) : []
  return foreign.some((place) => !known.some((one) => isSameFile(one, place)))
}
