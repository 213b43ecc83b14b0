// Why a due-diligence statement is refused: what was filed stays as it was, for buyers and authorities.
import { declaredPlots, declaredTwice, netMass } from '#eudr/dds/core/statement'
import { isFiled } from '#eudr/settled'
import { CONTAINERS } from '#records/containers'
import { EUDR_DOCUMENTS } from '#records/eudr-documents'
import { FINISHED_LOTS } from '#records/finished-lots'
import { nameOfPerson } from '#records/personnel'
import { filedPlots, type Statement, STATEMENT_FIELDS, STATEMENTS } from '#records/statements'
import { TOLL_PARTNERS } from '#records/toll'
import { newEntries } from '#backend/rules/added'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues, isJustNow, partnerOf, staff } from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'
import { hasSigned } from '#backend/rules/signatures'
import { isByPartner, isOwn, keepsCompanys, ofBoth } from './partner-records'
import { keepsPapers, mayApprove, mayTrace, mayWithdraw, worksInTraceability } from './traceability-rights'

/** To which status a statement may go from which one. Nobody refuses them any more; older ones were. */
const STEPS: Record<string, string[]> = {
  new: ['draft'],
  draft: ['draft', 'submitted', 'approved'],
  submitted: ['submitted', 'approved'],
  approved: ['approved'],
  rejected: ['rejected', 'approved'],
}
const statusOf = (statement: Ask<Statement>['doc']) => String(statement?.status || 'draft')
/** The EU's numbers and the signature. Whoever is there when these come writes them down. */
const COMES_LATER = /^(status|eu(Reference|Verification)Number|approvedAt|signed(At|By|PdfUrl|PdfTam)|updated(At|By))$/

function staysFiled(ask: Ask<Statement>) {
  const { doc, next } = ask
  if (!next) return !isFiled(doc!) || insist(mayWithdraw(ask), WITHDRAWN)
  const isFree = !doc || statusOf(doc) === 'draft'
  const isStep = STEPS[doc ? statusOf(doc) : 'new']!.includes(statusOf(next))
  return insist(isStep && (isFree || changed(ask).every((name) => COMES_LATER.test(name))), FILED)
}

/** Does this write approve the statement, or put a signature under it? */
const signs = (ask: Ask<Statement>) =>
  !!ask.next &&
  ((ask.next.status === 'approved' && ask.doc?.status !== 'approved') ||
    changed(ask).some((name) => /^(approved|signed)/.test(name)))

function isOwnSignature(ask: Ask<Statement>) {
  if (!signs(ask)) return true
  insist(mayApprove(ask), 'Chỉ quản trị viên hoặc người được giao quyền duyệt DDS mới ký, duyệt được.')
  const { signedBy, signedPdfUrl } = ask.next!
  const isHis = !changed(ask).includes('signedBy') || signedBy === 'unknown' || signedBy === nameOfPerson(staff(ask))
  const isCopy = !signedPdfUrl || !changed(ask).includes('signedPdfUrl')
  return isHis && (isCopy || hasSigned(ask, { collection: STATEMENTS, step: 'approve', copy: String(signedPdfUrl) }))
}

function declaresAll({ doc, next, find, get }: Ask<Statement>) {
  if (!next?.diId || !isFiled(next) || isFiled(doc ?? {})) return true
  noFault(declaredTwice(find(STATEMENTS, 'diId', '==', next.diId)))
  const packed = find(CONTAINERS, 'diId', '==', next.diId).filter((one) => one.containerCode)
  const lotById = (id: string) => ({ ...get(`${FINISHED_LOTS}/${id}`), id })
  const { plotCodes } = declaredPlots(packed, lotById)
  const named = next.plotCodes ?? []
  return insist(
    netMass(packed, lotById) === next.netMassKg &&
      !newEntries(plotCodes, named).length &&
      !newEntries(named, plotCodes).length,
    'Hàng của chỉ thị này vừa thay đổi: tính lại tờ khai rồi nộp.',
  )
}

const keepsStatement = {
  'the day of its filing, approval and signature is the server’s': (ask: Ask<Statement>) =>
    !ask.next ||
    changed(ask).every((name) => !/^(submitted|approved|signed)At$/.test(name) || isJustNow(ask.next![name as never])),
  'it is about a delivery, by which it is compared with the goods; older ones are about a whole contract': ({
    doc,
    next,
  }: Ask<Statement>) => !next || !!next.diId || (!!doc && !doc.diId),
  'what was filed stays as it was filed': staysFiled,
  'a delivery is declared once, with what was packed, to the kilogram and to the garden': declaresAll,
}

const FILED = 'Tờ khai này vừa được nộp hoặc duyệt: nội dung giữ nguyên, chỉ còn ghi được số của EU.'
const WITHDRAWN =
  'Tờ khai đã nộp: chỉ quản trị viên, người được giao quyền duyệt DDS, hoặc người lập khi chưa ký duyệt, mới xóa được.'
const PAPER_OF_FILED =
  'Tờ khai đã nộp giữ tài liệu kèm theo: nhờ người được giao quyền duyệt DDS, hoặc người lập khi chưa ký duyệt, xóa.'

/** The gardens that a statement names are shown to its owner, and the company was given numbers by the EU. */
function filesForItself(ask: Ask<Statement>) {
  const { doc, next } = ask
  insist(!doc || isByPartner(ask), 'Tờ khai này do công ty lập: nhờ công ty sửa, nộp hoặc xóa.')
  if (!next) return insist(doc?.status !== 'approved', 'Công ty đã ký duyệt tờ khai này: nhờ công ty xóa.')
  const { name = '', eori = '' } = ask.get(`${TOLL_PARTNERS}/${partnerOf(ask)}`) ?? {}
  return (
    (!changed(ask).includes('operatorName') || next.operatorName === name) &&
    (!changed(ask).includes('eori') || !next.eori || next.eori === eori)
  )
}

export const rules: Rules = {
  [STATEMENTS]: {
    holds: STATEMENT_FIELDS,
    ...ofBoth(
      holdsAll<Ask<Statement>>({
        'he works on statements': (ask) => mayTrace(ask, 'dds'),
        'whoever approves may do so, and signs himself': isOwnSignature,
        ...keepsStatement,
      }),
      holdsAll<Ask<Statement>>({
        'a partner files for itself, in its own name': filesForItself,
        'the company approves': (ask) => !signs(ask),
        ...keepsStatement,
      }),
      /^updated/, // a partner files for itself
    ),
  },
  // The back end takes them from the garden when the statement is filed.
  [filedPlots('{statement}')]: {
    read: colleagues,
    write: () => false,
    outsiders: { read: (ask) => isOwn(ask, ask.get(`${STATEMENTS}/${ask.above.statement}`)) },
  },
  [EUDR_DOCUMENTS]: ofBoth(
    (ask) => worksInTraceability(ask) && insist(keepsPapers(ask, ask.doc?.refType, ask.doc?.refId), PAPER_OF_FILED),
    keepsCompanys,
  ),
}
