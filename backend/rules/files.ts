// Who may read and write which stored files. Who was given a download address needs no right.
import type { FileAsk, FileRule } from '#backend/files/contract'
import { CARBON_FILES } from '#records/carbon'
import { REVISION_FILES } from '#records/document-revisions'
import { SNAPSHOTS } from '#records/environment'
import { STANDARD_FILES } from '#records/external-standards'
import { TITLE_SCANS } from '#records/land-titles'
import { SUPPLY_LETTERS } from '#records/supplies'
import { mayEditCatalogs } from '#sanluong/core/rights'
import { carbonFiles } from '#backend/nortanegreen/rules/carbon'
import { attendancePhotos } from '#backend/diemdanh/rules/checkins'
import { revisionFiles } from '#backend/kiemsoatvanban/rules/document-control'
import { usesEnvironment } from '#backend/moitruong/rules/environment'
import { inCharge } from '#backend/sanluong/rules/garden'
import { isoFiles, standardFiles } from '#backend/iso/rules/iso-files'
import { registerFiles } from '#backend/chatluong/rules/lab-registers'
import { lotOf } from '#backend/sanluong/rules/lot-records'
import { gated } from './gate'
import { anyAccount, colleagues, isAdmin, partnerOf, staff } from './people'
import { procurementFiles } from '#backend/hosomuasam/rules/procurement'
import { reportFiles } from '#backend/chatluong/rules/quality-reports'
import { mayStorePdf } from '#backend/giamsatmu/rules/supervision-minutes'
import { productPictures, supplyLetters } from '#backend/vpp/rules/supplies'
import { keepsPapers, mayApprove } from '#backend/eudr/rules/traceability-rights'
import { workerPhotos } from '#backend/sanluong/rules/workforce'

const MB = 1024 ** 2

const isOwn = ({ caller, rest }: FileAsk) => !!caller && rest[0] === caller.uid

const writes = (ask: FileAsk, ids: string) => ids.split(' ').some((id) => ask.may(`open.${id}`))

/** Attachments begin with the time, in ms. */
const isSignedStatement = ({ rest: [kind, , name = ''] }: FileAsk) =>
  kind === 'dds' && name.endsWith('_signed.pdf') && !/^\d{13}_/.test(name)

/** The page gives every photo from the gardens a name of its own. */
const gardenPhotos: FileRule = {
  read: colleagues,
  write: (ask) => (ask.next ? !ask.file && writes(ask, 'sanluong giamsatmu') : isAdmin(ask)),
}

/** Files of a lot, in a folder of its code: kept by whoever may list them there. */
const lotDocuments: FileRule = {
  read: colleagues,
  write: (ask) =>
    !(ask.next && ask.file) &&
    (mayEditCatalogs(staff(ask)) ||
      inCharge(ask, lotOf({ get: ask.get, earlier: (...where) => ask.find(...where) }, ask.rest[0]))),
}

export const fileRules = gated<FileAsk, FileRule>({
  ...attendancePhotos,
  // Each has a name of its own. A statement's signed copy takes the place of the one before: it is who approves' to write.
  eudr_docs: {
    read: colleagues,
    write: (ask) =>
      isSignedStatement(ask)
        ? mayApprove(ask)
        : writes(ask, 'eudr') && (ask.next ? !ask.file : keepsPapers(ask, ask.rest[0], ask.rest[1])),
  },
  [CARBON_FILES]: carbonFiles,
  _health: { read: colleagues, write: () => false, outsiders: anyAccount },
  avatars: {
    read: colleagues,
    write: (ask) => (isOwn(ask) || isAdmin(ask)) && (!ask.next || /^image\/(?!svg)/.test(ask.next.type)),
    limit: MB, // pages send 256 pixels
  },
  [SNAPSHOTS]: { read: usesEnvironment, write: () => false },
  eudrTollDocs: {
    read: colleagues,
    outsiders: { read: (ask) => !!ask.rest[0] && ask.rest[0] === partnerOf(ask) },
    write: (ask) => (ask.next ? !ask.file && writes(ask, 'eudr') : isAdmin(ask)),
  },
  iso: isoFiles,
  [STANDARD_FILES]: standardFiles,
  [REVISION_FILES]: revisionFiles,
  ...procurementFiles,
  ...registerFiles,
  giamsatBienBan: { read: colleagues, write: mayStorePdf },
  nhansu_photos: workerPhotos,
  qualityReports: reportFiles,
  sanluong: gardenPhotos,
  'sanluong/tailieu': lotDocuments,
  [SUPPLY_LETTERS]: supplyLetters,
  vpp_products: productPictures,
  [TITLE_SCANS]: { read: colleagues, write: (ask) => !(ask.next && ask.file) && mayEditCatalogs(staff(ask)) },
  userSignatures: {
    read: (ask) => isAdmin(ask) || isOwn(ask),
    write: (ask) => isOwn(ask) || isAdmin(ask),
    limit: MB,
  },
})
