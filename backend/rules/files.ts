// Who may read and write which stored files. Who was given a download address needs no right.
import type { FileAsk, FileRule, FileRules } from '#backend/files/contract'
import { isAdmin, mayWrite, partnerOf, staff } from './people'
import { reportFiles } from './quality-reports'

const MB = 1024 ** 2

const work: FileRule = { read: (ask) => !!staff(ask), write: mayWrite }

const isOwn = ({ caller, rest }: FileAsk) => !!caller && rest[0] === caller.uid

/** One folder per application; what stands below belongs to its records. */
const folders =
  `auditRecords checkin_evidence equipmentRecords eudr_docs face_enrollments giamsatBienBan hdkpRecords hsms hsmsbk iso
  kiemsoatvanban mvRecords nhansu_photos patrol_evidence ptRecords qlcl sanluong vpp_products`.split(/\s+/)

export const fileRules: FileRules = {
  ...Object.fromEntries(folders.map((folder) => [folder, work])),
  _health: { read: (ask) => !!ask.caller, write: () => false },
  avatars: { read: work.read, write: (ask) => mayWrite(ask) && (isOwn(ask) || isAdmin(ask)) },
  eudrTollDocs: { read: (ask) => !!staff(ask) || (!!ask.rest[0] && ask.rest[0] === partnerOf(ask)), write: mayWrite },
  qualityReports: reportFiles,
  // Reports and minutes carry the signatures of others, but only their owner puts one there.
  userSignatures: { read: work.read, write: (ask) => mayWrite(ask) && (isOwn(ask) || isAdmin(ask)), limit: MB },
}
