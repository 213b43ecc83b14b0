// Which stored files a record may name. Pages open a file by its path: one in a folder that is not the record's own could be
// taken away by whoever put it there, and another one stored in its place, long after people have approved or signed it.
import type { Files } from '#backend/files/contract'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { AUDIT_ROUNDS, METHOD_VALIDATIONS, PT_ROUNDS } from '#records/laboratory-assurance'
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
