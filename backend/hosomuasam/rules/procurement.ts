// Why a purchase is refused. Procurement packages belong to whoever made them, or was given them; administrators and auditors
// see all. What one may know of the packages of others, to see when a need is split, is their index, which only the server writes.
import type { FileAsk, FileRule } from '#backend/files/contract'
import type { Data } from '#backend/services'
import { contractorId } from '#hosomuasam/core/contractors'
import { withAllFields, goiMoi } from '#hosomuasam/core/package'
import { statementIndexId } from '#hosomuasam/core/paid-twice'
import { signersId } from '#hosomuasam/core/people'
import { filesOf, packageSettled, TAKEN_BACK_WITHIN, withLate } from '#hosomuasam/core/settled'
import { C_BK, C_CH, C_CM, C_GOI, C_KN, C_NT, type ProcurementPackage, type SignedCopy } from '#records/procurement'
import { PACKAGE_FIELDS, PAPER_DAY, STATEMENT_FIELDS } from '#records/procurement-fields'
import { faultOf } from '#utils/documents/declared'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { isNameOf } from '#backend/rules/names'
import { type Asker, isAdmin, seesAll } from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'
import { keepsSettled } from '#backend/rules/settled'

const usesPage = ({ may }: Asker) => may('open.hosomuasam')
const uidOf = ({ caller }: Asker) => caller?.uid ?? ''

/** Purchases and statements are saved whole, one version after the other. */
const ofItsMaker: Record<string, (ask: Ask) => boolean> = {
  'nothing is deleted: a mark hides it': ({ next }) => !!next,
  'whoever uses the page saves in his own name': (ask) => {
    const { sua_boi, sua_boi_ten } = ask.next!
    return usesPage(ask) && sua_boi === uidOf(ask) && signs(ask, sua_boi, sua_boi_ten)
  },
  'its maker changes it, or an administrator': (ask) => !ask.doc || isAdmin(ask) || ask.doc.tao_boi === uidOf(ask),
  'it names its maker, or the colleague to whom it was given': (ask) => {
    const { doc, next } = ask
    if (!doc) return signs(ask, next!.tao_boi, next!.tao_boi_ten)
    const isKept = next!.tao_boi === doc.tao_boi && (next!.tao_boi_ten ?? '') === (doc.tao_boi_ten ?? '')
    return isKept || isNameOf(ask, next!.tao_boi, next!.tao_boi_ten)
  },
  // It is in no index, and may be deleted also when it is "paid".
  'one for practice stays one': ({ doc, next }) => !doc || !next!.tap === !doc.tap,
  'it follows the version that is stored': ({ doc, next }) => next!._ver === Number(doc?._ver ?? 0) + 1,
}
const readsOwn = (ask: Ask) => usesPage(ask) && (seesAll(ask) || !ask.doc || ask.doc.tao_boi === uidOf(ask))

/** Others look among the packages of a year whether a need was split. */
const isDated = ({ doc, next }: Ask) =>
  Object.entries((next?.ngay ?? {}) as Data).every(
    ([code, day]) => day === (doc?.ngay as Data | undefined)?.[code] || noFault(faultOf(PAPER_DAY, 'day', day)),
  )

const KEEPS_FILES = 'Gói đã thanh toán xong: phải giữ lại báo giá, hoá đơn và bản đã ký.'
/** The server's own index says since when: the day in the package is its maker's word. */
function mayTakeBack(ask: Ask) {
  const since = ask.get(`${C_CM}/${ask.id}`)?.tra_luc
  const isRecent = !(since instanceof Date) || Date.now() - +since < TAKEN_BACK_WITHIN * 86_400_000
  return insist(
    isRecent || isAdmin(ask),
    `Gói đã thanh toán xong quá ${TAKEN_BACK_WITHIN} ngày: nhờ quản trị viên bỏ dấu.`,
  )
}

/** What has been paid stays, with its papers, and is not hidden, as long as it counts as paid. */
function keepsPaid(ask: Ask) {
  const [doc, next] = [ask.doc, ask.next] as unknown as [ProcurementPackage | null, ProcurementPackage]
  if (!doc?.thanh_toan?.xong) return true
  if (!next.thanh_toan?.xong) return mayTakeBack(ask)
  const files = new Set(filesOf(next))
  // The page stores older packages with the parts that they lack.
  const whole = withAllFields(doc, goiMoi(undefined))
  return (
    keepsSettled({ ...ask, doc: withLate(whole), next: withLate(next) }, packageSettled) &&
    insist(!next.da_xoa || !!next.tap, 'Gói đã thanh toán xong: phải giữ lại hồ sơ.') &&
    insist(
      filesOf(doc).every((path) => files.has(path)),
      KEEPS_FILES,
    )
  )
}

/** Who stored its papers, and who says that the leadership has approved one. */
const namedIn = ({ tep_bg = [], da_ky = {} }: Partial<ProcurementPackage>) => [
  ...tep_bg.map(({ boi }) => boi),
  ...Object.values(da_ky).flatMap((copy) => (copy && copy !== true ? [copy.boi, copy.duyet_eoffice?.boi_ten] : [])),
]
function tellsHimself(ask: Ask) {
  const known = namedIn((ask.doc ?? {}) as Partial<ProcurementPackage>)
  const names = namedIn(ask.next as unknown as ProcurementPackage).filter((name) => name && !known.includes(name))
  return names.every((name) => signs(ask, uidOf(ask), name))
}

const copiesIn = ({ da_ky }: Partial<ProcurementPackage>) =>
  Object.values(da_ky ?? {}).filter((copy): copy is SignedCopy => !!copy && copy !== true)
const pathsOf = ({ tep = [] }: Partial<SignedCopy>) => tep.map(({ path }) => path)
/** In the folder of another package a paper would be free again as soon as that one is. */
function namesOwnFiles(ask: Ask) {
  const known = filesOf((ask.doc ?? {}) as Partial<ProcurementPackage>)
  return filesOf(ask.next as unknown as ProcurementPackage).every(
    (path) => known.includes(path) || path.startsWith(`hsms/${ask.id}/`),
  )
}

const mayKeep = (ask: Asker, path: string) => usesPage(ask) && (isAdmin(ask) || ask.get(path)?.tao_boi === uidOf(ask))

const isEntry = (id: string, next: Data) =>
  (contractorId(next.mst as string) || id) === id && (!/^\d[\d-]*$/.test(id) || contractorId(next.mst as string) === id)

/** A department keeps its own signing defaults, with which its next packages begin; everything else is the administrators'. */
function ofOwnDepartment({ id, may, doc, next }: Ask) {
  const code = ((next ?? doc)?.pb as Partial<ProcurementPackage['pb']> | undefined)?.ma
  const isOwn = !!code && id === signersId(code) && may(`procurement.defaults:${code}`)
  return isOwn && (!next || !!next.nguoi_ky)
}

const keepsPackage = holdsAll<Ask>({
  ...ofItsMaker,
  "it takes no payment statement's place in the index of invoices": ({ id, doc }) =>
    !!doc || !id.endsWith(statementIndexId('')),
  'its papers lie in its own folder': namesOwnFiles,
  'nobody stores a paper in the name of somebody else': tellsHimself,
  'its days can be': isDated,
  'what has been paid stays, with its papers': keepsPaid,
})

export const rules: Rules = {
  [C_GOI]: { read: readsOwn, write: keepsPackage, holds: PACKAGE_FIELDS },
  [C_BK]: { read: readsOwn, write: holdsAll(ofItsMaker), holds: STATEMENT_FIELDS },
  [C_CM]: { read: usesPage, write: () => false },
  [C_KN]: { read: usesPage, write: () => false },
  // Others pay to the account that stands there: the entry names who wrote it last, and stands at its own tax code.
  [C_NT]: {
    read: usesPage,
    write: (ask) =>
      usesPage(ask) &&
      (!ask.next || (ask.next.sua_boi === uidOf(ask) && isEntry(ask.id, ask.next))) &&
      (isAdmin(ask) ||
        ((ask.doc ?? ask.next)?.tao_boi === uidOf(ask) && (!ask.next || ask.next.tao_boi === uidOf(ask)))),
  },
  [C_CH]: {
    read: usesPage,
    write: (ask) => usesPage(ask) && (isAdmin(ask) || ofOwnDepartment(ask)),
  },
}

/** `hsms/PACKAGE/…` and `hsmsbk/STATEMENT/…`: as closed as the record that they belong to. */
const filesIn = (collection: string): FileRule => ({
  read: (ask) => usesPage(ask) && (seesAll(ask) || ask.get(`${collection}/${ask.rest[0]}`)?.tao_boi === uidOf(ask)),
  write: (ask) => mayKeep(ask, `${collection}/${ask.rest[0]}`) && !isHeld(ask),
})

/**
 * A paper that a paid package names is neither written over nor deleted, nor does one come where there was none; nor is a
 * signed copy in which the AI read who signed.
 */
const isHeld = ({ rest, get }: FileAsk) => {
  const pack = get(`${C_GOI}/${rest[0]}`) as ProcurementPackage | null
  const name = ['hsms', ...rest].join('/')
  const read = () => copiesIn(pack!).some((copy) => !!copy.ai && pathsOf(copy).includes(name))
  return !!pack && ((!!pack.thanh_toan?.xong && filesOf(pack).includes(name)) || read())
}

/** Word files that take the place of our own templates. */
const templates: FileRule = { read: usesPage, write: isAdmin }

export const procurementFiles = { hsms: filesIn(C_GOI), hsmsbk: filesIn(C_BK), hsmskhuon: templates }
