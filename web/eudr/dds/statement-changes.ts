// Statements are filed, approved and deleted. What speaks against filing is said before.
import { showConfirm } from '#components/dialog'
import { showToast } from '#components/toast'
import { type Statement, STATEMENTS, statementStatus, type StatementStatus } from '#records/statements'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { HIGHEST_LOSS } from '#records/shift-schedules'
import { ensureTanks } from '#eudr/blending/tank-list'
import { tankStore } from '#eudr/blending/tank-store'
import { linesOf } from '#eudr/containers/core/shipped'
import { findByValues } from '#eudr/containers/failed-lots'
import { declaredTwice, changesSinceDraft, filingProblems } from '#eudr/dds/core/statement'
import { beyondTanks } from '#eudr/dds/core/tank-balance'
import { EudrAccess } from '#eudr/access'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { lotBook, lotById } from '#eudr/lots/lot-store'
import { isFiled } from '#eudr/settled'
import { highestLoss } from '#sanxuat/loss'
import { serverTimestamp } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { refuseUnread } from '#utils/together/unread'
import { statementBook, containersNow, declareAnew, statusOf, noServerAnswer } from './statement-store'

/** Who signs or approves. */
export const signerName = () => me.name || 'unknown'

/** An exported paper bears the hand of who may sign it, and never under what a colleague has signed. */
export const standsUnder = ({ signedBy }: Pick<Statement, 'signedBy'>) =>
  EudrAccess.isGiven('dds:approve') && (!signedBy || signedBy === signerName())

const READ = {
  diCode: 'chỉ thị giao hàng',
  orderCode: 'hợp đồng',
  netMassKg: 'khối lượng',
  plotCodes: 'lô vườn nguồn',
  riskLevel: 'mức rủi ro',
  mitigationMeasures: 'biện pháp giảm thiểu',
  operatorName: 'đơn vị khai báo',
  eori: 'EORI',
  euReferenceNumber: 'số tham chiếu EU',
  euVerificationNumber: 'số xác minh EU',
}
/** Who files or signs answers for all that a statement says: fails where that is not what he was shown. */
export const refuseOther = (shown: Statement, stored: object) => refuseUnread(shown, stored, READ)

/** The statement that the person has before him, as it is stored now: pages stay open for days. */
export async function asShown(id: string): Promise<Statement | undefined> {
  const shown = statementBook.byId(id)
  if (!shown) return undefined
  if (!(await statementBook.refresh())) throw new Error(noServerAnswer)
  const now = statementBook.byId(id)
  if (!now) throw new Error('DDS này vừa bị xóa trên máy khác.')
  refuseOther(shown, now)
  return now
}

/**
 * What a draft declares by today's containers, lots and plots: packing goes on after it was made. Undefined: the person
 * does not want to file that.
 */
export async function reckonAnew(draft: Statement): Promise<Partial<Statement> | undefined> {
  if (statusOf(draft) !== 'draft') return {}
  const twice =
    draft.diId && declaredTwice(statementBook.rows.filter(({ id, diId }) => id !== draft.id && diId === draft.diId))
  if (twice) throw new Error(twice)
  const now = await declareAnew(draft)
  const found = now ? changesSinceDraft(draft, now) : []
  const question = `Hàng đã thay đổi từ khi lập ${draft.code}:
${found.map((one) => `• ${one}`).join('\n')}

Khai theo số liệu hiện nay?`
  return found.length && !(await showConfirm(question)) ? undefined : (now ?? {})
}

/** A delivery that was declared takes no more containers: who files it early is told, and whose delivery was called off. */
function aboutDelivery({ diId }: Statement) {
  if (!diId) return ''
  const { soCont: planned = 0, status } = instructionBook.byId(diId) ?? {}
  const packed = containersNow({ diId }).length
  if (status === 'cancelled') return '\n\n⚠ Chỉ thị giao hàng của tờ khai này đã hủy.'
  return packed < planned
    ? `\n\n⚠ Mới đóng ${packed}/${planned} container của chỉ thị. Nộp rồi thì chỉ thị không nhận thêm container.`
    : ''
}

/** Partners do not see the company's tanks. */
async function moreThanLatex(draft: Statement): Promise<string[]> {
  const lots = containersNow(draft).flatMap((one) => linesOf(one, lotById).flatMap(({ lotId }) => lotById(lotId) ?? []))
  const tanks = lots.flatMap(({ blendingRefs = [] }) => blendingRefs)
  if (!tanks.length || modules.eudrIsPartner) return []
  const made = lotBook.rows.filter(({ blendingRefs = [] }) => blendingRefs.some((id) => tanks.includes(id)))
  const [norm, batches] = await Promise.all([
    highestLoss().catch(() => HIGHEST_LOSS),
    findByValues<ProductionBatch>(PRODUCTION_BATCHES, 'sourceTankId', tanks),
    ensureTanks(
      made.flatMap(({ blendingRefs = [] }) => blendingRefs),
      true,
    ),
  ])
  const counted = batches.map(({ id }) => id)
  return [beyondTanks(lots, made, tankStore.getById, norm, counted)].filter(Boolean)
}

const steps: Partial<Record<StatementStatus, string>> = { submitted: 'nộp', approved: 'ký & duyệt' }

export async function setStatus(id: string, status: StatementStatus): Promise<void> {
  if (!(status === 'approved' ? EudrAccess.guardGiven('dds:approve') : EudrAccess.guard('dds:create'))) return
  let draft: Statement | undefined
  let declared: Partial<Statement> | undefined = {}
  let surplus: string[] = []
  try {
    draft = await asShown(id)
    if (draft) declared = await reckonAnew(draft)
    if (draft && declared && status === 'submitted') surplus = await moreThanLatex({ ...draft, ...declared })
  } catch (error) {
    return showToast(`Lỗi: ${(error as Error).message}`, 'error')
  }
  if (!declared) return
  const problems = status === 'submitted' ? [...filingProblems({ ...draft, ...declared }), ...surplus] : []
  const warning = `⚠ CỔNG TUÂN THỦ EUDR — Điều 9

DDS này CHƯA đủ điều kiện để nộp:
${problems.map((problem) => `• ${problem}`).join('\n')}

Nộp DDS thiếu/không tuân thủ có RỦI RO PHÁP LÝ nghiêm trọng. Vẫn nộp?`
  if (problems.length && !(await showConfirm(warning))) return
  const more = draft && status === 'submitted' ? aboutDelivery(draft) : ''
  if (!(await showConfirm(`Xác nhận ${steps[status] ?? status} DDS này?${more}`))) return
  const now = serverTimestamp()
  const fields = {
    ...declared,
    status,
    ...(status === 'submitted' && { submittedAt: now }),
    ...(status === 'approved' && { approvedAt: now, signedAt: now, signedBy: signerName() }),
  }
  try {
    const stored = await FirestoreService.changeDoc(STATEMENTS, id, (statement) => {
      const before = statusOf(statement as Statement)
      // Somebody else was faster: an approved statement must not become a filed one again.
      if (status === 'submitted' && before !== 'draft')
        throw new Error(`DDS này vừa chuyển sang “${statementStatus[before]?.label ?? before}” trên máy khác.`)
      if (draft) refuseOther(draft, statement)
      return fields
    })
    if (!stored) throw new Error('DDS này vừa bị xóa trên máy khác.')
    showToast('Đã cập nhật trạng thái!', 'success')
  } catch (error) {
    // Packing went on while the questions stood there: the server refuses, and the person sees what has changed since.
    if (draft && (await hasMoved({ ...draft, ...declared }))) return setStatus(id, status)
    showToast(`Lỗi: ${(error as Error).message}`, 'error')
  }
  await statementBook.refresh()
}

async function hasMoved(declared: Statement): Promise<boolean> {
  if (statusOf(declared) !== 'draft') return false
  const now = await declareAnew(declared).catch(() => undefined)
  return !!now && !!changesSinceDraft(declared, now).length
}

const filedWarning = ({ code, euReferenceNumber }: Statement) =>
  `${code} đã nộp${euReferenceNumber ? `, số tham chiếu EU ${euReferenceNumber}` : ''}. Xóa thì trang truy xuất của khách hàng không còn tờ khai này, và lô, container, hợp đồng của nó sửa lại được. Chỉ xóa khi đã rút tờ khai ở hệ thống EU.`

export async function removeStatement(id: string) {
  if (!EudrAccess.guard('dds:approve')) return
  const statement = statementBook.byId(id)
  const filed = statement && isFiled(statement) ? `\n\n${filedWarning(statement)}` : ''
  if (!(await showConfirm(`Xóa DDS này?${filed}`))) return
  try {
    await FirestoreService.deleteDoc(STATEMENTS, id)
    showToast('Đã xóa!', 'success')
    await statementBook.refresh()
  } catch (error) {
    showToast(`Lỗi xóa: ${(error as Error).message}`, 'error')
  }
}
