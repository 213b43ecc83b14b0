// Due-diligence statements and their papers: what was filed stays as it was, for buyers and authorities.
import { declaredPlots, netMass } from '#eudr/dds/core/statement'
import { operatorOf } from '#eudr/operator'
import { filedFor, isFiled } from '#eudr/settled'
import { EUDR_SETTINGS, type EudrOperator } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { EUDR_DOCUMENTS } from '#records/eudr-documents'
import { FINISHED_LOTS } from '#records/finished-lots'
import { APP_SETTINGS } from '#records/garden-map'
import { INSTRUCTIONS, ORDERS } from '#records/orders'
import { filedPlots, STATEMENT_HELD, STATEMENTS } from '#records/statements'
import { TOLL_PARTNERS } from '#records/toll'
import type { Ask, Rules } from '#backend/rules/index'
import { isByPartner, isOwn, ofBoth } from './partner-records'
import { changed, isJustNow, partnerOf, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { isUnmarked } from '#backend/rules/settled'
import { hasSigned } from '#backend/rules/signatures'
import {
  issuesStatements,
  keepsPapers,
  mayApprove,
  mayFollowUp,
  mayTrace,
  mayWithdraw,
  worksInTraceability,
} from './traceability-rights'

/** The EU's numbers and the signature come after the filing. */
const afterFiling = new Set(
  'status euReferenceNumber euVerificationNumber submittedAt approvedAt signedAt signedBy signedPdfUrl signedPdfTam updatedAt updatedBy'.split(
    ' ',
  ),
)
/** Days that are proofs are the server's, and its paper bears that of its filing for good. */
const isDated = (ask: Ask) =>
  noted(
    changed(ask).every((name) => !/^(submitted|approved|signed)At$/.test(name) || isJustNow(ask.next?.[name])) &&
      !(isFiled(ask.doc ?? {}) && changed(ask).includes('submittedAt')),
    'filed, approved or signed at another time',
  )
const signature = new Set('approvedAt signedAt signedBy signedPdfUrl signedPdfTam'.split(' '))
/** What was declared stays as it was filed: buyers and authorities read it. */
function keepsFiled(ask: Ask) {
  const [before, next] = [ask.doc, ask.next].map((record) => String(record?.status || 'draft'))
  if (!isUnmarked(ask) || (ask.next && !isDated(ask))) return false
  // No page refuses one: buyers would read it, and its goods be free again. Older records keep theirs.
  if (next === 'rejected' && before !== next) return false
  // By its delivery a statement is compared with the goods; older ones were about a whole contract.
  if (!ask.doc) return next === 'draft' && !!ask.next?.diId
  if (!ask.next || before === 'draft') return !ask.next || !ask.doc.diId || !!ask.next.diId
  return (
    next !== 'draft' &&
    (before !== 'approved' || next === before) &&
    changed(ask).every((field) => afterFiling.has(field))
  )
}

/** What is filed about a delivery is what was packed for it, to the kilogram and to the garden. */
function declaresAll({ doc, next, find, after }: Ask) {
  if (!next?.diId || !isFiled(next) || isFiled(doc ?? {})) return true
  insist(!doc?.diId || doc.diId === next.diId, 'Tờ khai vừa được chuyển sang chỉ thị khác: xem lại rồi nộp.')
  const packed = (find(CONTAINERS, 'diId', '==', next.diId) as unknown as Container[]).filter(
    (one) => one.containerCode,
  )
  const lotById = (id: string) => ({ ...after(`${FINISHED_LOTS}/${id}`), id })
  const { plotCodes } = declaredPlots(packed, lotById)
  const named = new Set(next.plotCodes as string[])
  const delivery = after(`${INSTRUCTIONS}/${next.diId as string}`)
  insist(delivery, 'Chỉ thị giao hàng của tờ khai không còn: lập tờ khai theo chỉ thị khác.')
  const { orderId } = delivery!
  const order = orderId ? after(`${ORDERS}/${orderId as string}`) : null
  const owner = order?.tollPartnerId ?? delivery!.tollPartnerId ?? next.tollPartnerId
  return insist(
    (!orderId || orderId === next.orderId) &&
      (owner || '') === (next.tollPartnerId || '') &&
      netMass(packed, lotById) === next.netMassKg &&
      named.size === plotCodes.length &&
      plotCodes.every((code) => named.has(code)),
    'Hàng của chỉ thị này vừa thay đổi: tính lại tờ khai rồi nộp.',
  )
}

/** Whose goods they are, buyers and authorities read in a statement: the company files in its own name. */
function namesOperator({ doc, next, get }: Ask) {
  if (!(next?.operatorName || next?.eori) || !isFiled(next) || isFiled(doc ?? {})) return true
  const { operatorName, eori } = operatorOf(get(`${APP_SETTINGS}/${EUDR_SETTINGS}`) as Partial<EudrOperator> | null)
  return insist(
    next.operatorName === operatorName && (next.eori ?? '') === eori,
    'Đơn vị khai báo khác với cài đặt: mở lại tờ khai, lưu rồi nộp.',
  )
}

/** Nobody signs with another's name, and the signed paper is the one that the signing service gave for this statement. */
function signsOneself(ask: Ask) {
  const { signedBy, signedPdfUrl } = ask.next ?? {}
  const { name, hoTen, username } = staff(ask) ?? {}
  const isHis =
    !signedBy || signedBy === ask.doc?.signedBy || [name, hoTen, username, 'unknown'].includes(signedBy as string)
  if (!isHis || !signedPdfUrl || signedPdfUrl === ask.doc?.signedPdfUrl) return isHis
  return hasSigned(ask, { collection: STATEMENTS, step: 'approve', copy: String(signedPdfUrl) })
}

const WITHDRAWN =
  'Tờ khai đã nộp: chỉ quản trị viên, người được giao quyền duyệt DDS, hoặc người lập khi chưa ký duyệt, mới xóa được.'
const PAPER_OF_FILED =
  'Tờ khai đã nộp giữ tài liệu kèm theo: nhờ người được giao quyền duyệt DDS, hoặc người lập khi chưa ký duyệt, xóa.'
const FILED = 'Tờ khai đã nộp: chỉ người lập, người ghi sau cùng hoặc người được giao quyền DDS mới sửa được.'
const APPROVES = 'Chỉ quản trị viên hoặc người được giao quyền duyệt DDS mới ký, duyệt được.'
/** What was filed is for those who answer for it, and a signature for those who may sign; authors stay as they are. */
function keepsTrail(ask: Ask) {
  const { caller, doc, next } = ask
  if (!next) return !isFiled(doc!) || insist(mayWithdraw(ask), WITHDRAWN)
  const names = changed(ask)
  if (names.includes('createdBy') && (doc || ![caller?.email, 'unknown'].includes(next.createdBy as string)))
    return false
  const signs = (next.status === 'approved' && doc?.status !== 'approved') || names.some((name) => signature.has(name))
  if (signs) return insist(mayApprove(ask), APPROVES)
  const isSecond = next.status === 'submitted' && !isFiled(doc ?? {}) && !!filedFor(next, ask.find).length
  if (isSecond) return insist(issuesStatements(ask), 'Chỉ thị này đã có tờ khai đã nộp.')
  // The EU answers days later, by e-mail: whoever is there types it in.
  const isAnswer = names.every((name) => name.startsWith('updated') || (name.startsWith('eu') && !doc?.[name]))
  return !doc || (doc.status ?? 'draft') === 'draft' || isAnswer || insist(mayFollowUp(ask), FILED)
}

/**
 * A partner files for itself, in its own name and about a delivery of its own: the gardens that a statement names are
 * shown to its owner. What the company approves, it approves itself.
 */
function filesForItself(ask: Ask) {
  const { doc, next } = ask
  if (!next) insist(doc?.status !== 'approved', 'Công ty đã ký duyệt tờ khai này: nhờ công ty xóa.')
  // It stands in the company's name, with the EU's numbers that the company was given.
  insist(!doc || isByPartner(ask), 'Tờ khai này do công ty lập: nhờ công ty sửa, nộp hoặc xóa.')
  if (!next) return true
  const { name = '', eori = '' } = ask.get(`${TOLL_PARTNERS}/${partnerOf(ask)}`) ?? {}
  return (
    (next.status !== 'approved' || doc?.status === 'approved') &&
    !changed(ask).some((field) => signature.has(field)) &&
    (!changed(ask).includes('operatorName') || next.operatorName === name) &&
    (!changed(ask).includes('eori') || !next.eori || next.eori === eori) &&
    (!isFiled(next) || !!next.diId)
  )
}

export const rules: Rules = {
  [STATEMENTS]: {
    holds: STATEMENT_HELD,
    ...ofBoth(
      (ask) =>
        mayTrace(ask, 'dds') &&
        keepsFiled(ask) &&
        signsOneself(ask) &&
        keepsTrail(ask) &&
        namesOperator(ask) &&
        declaresAll(ask),
      (ask) => keepsFiled(ask) && filesForItself(ask) && declaresAll(ask),
      /^updated/, // a partner files for itself
    ),
  },
  // The back end takes them from the garden when the statement is filed.
  [filedPlots('{statement}')]: {
    read: (ask) => !!staff(ask) || isOwn(ask, ask.get(`${STATEMENTS}/${ask.above.statement}`)),
    write: () => false,
  },
  [EUDR_DOCUMENTS]: ofBoth(
    (ask) => worksInTraceability(ask) && insist(keepsPapers(ask, ask.doc?.refType, ask.doc?.refId), PAPER_OF_FILED),
    (ask) => !ask.doc || insist(isByPartner(ask), 'Tài liệu này do công ty đính kèm: nhờ công ty sửa hoặc xóa.'),
  ),
}
