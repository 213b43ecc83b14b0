// Who may read and write which stored files. Who was given a download address needs no right.
import type { FileAsk, FileRule, FileRules } from '#backend/files/contract'
import { isAdmin, mayWrite, opens, partnerOf, staff } from './people'
import { reportFiles } from './quality-reports'

const MB = 1024 ** 2

const work: FileRule = { read: (ask) => !!staff(ask), write: mayWrite }

const isOwn = ({ caller, rest }: FileAsk) => !!caller && rest[0] === caller.uid

/** What stands below belongs to records that many pages write. */
const folders =
  `checkin_evidence face_enrollments giamsatBienBan iso kiemsoatvanban nhansu_photos patrol_evidence sanluong
  vpp_products`.split(/\s+/)

/** Signed copies, bids, contracts: whoever finds the application in the menu. */
const ofApplication: Record<string, string> = {
  auditRecords: 'chatluong',
  equipmentRecords: 'chatluong',
  hdkpRecords: 'chatluong',
  mvRecords: 'chatluong',
  ptRecords: 'chatluong',
  qlcl: 'chatluong',
  hsms: 'hosomuasam',
  hsmsbk: 'hosomuasam',
  eudr_docs: 'eudr',
}
const writes = (ask: FileAsk, application: string) => mayWrite(ask) && opens(ask, application)

export const fileRules: FileRules = {
  ...Object.fromEntries(folders.map((folder) => [folder, work])),
  ...Object.fromEntries(
    Object.entries(ofApplication).map(([folder, id]) => [folder, { read: work.read, write: (ask) => writes(ask, id) }]),
  ),
  _health: { read: (ask) => !!ask.caller, write: () => false },
  avatars: { read: work.read, write: (ask) => mayWrite(ask) && (isOwn(ask) || isAdmin(ask)) },
  eudrTollDocs: {
    read: (ask) => !!staff(ask) || (!!ask.rest[0] && ask.rest[0] === partnerOf(ask)),
    write: (ask) => writes(ask, 'eudr'),
  },
  qualityReports: reportFiles,
  // Reports and minutes carry the signatures of others, but only their owner puts one there.
  userSignatures: { read: work.read, write: (ask) => mayWrite(ask) && (isOwn(ask) || isAdmin(ask)), limit: MB },
}
