// The form of a statement: a delivery instruction is chosen, its gardens are assessed, and the statement says what was found.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { askOnce, type Dialog, openDialog } from '#components/dialog'
import { failure, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { type Article9, type Statement, STATEMENT_FIELDS, STATEMENTS, statementStatus } from '#records/statements'
import { EudrChannels, randomSigns } from '#eudr/channels'
import { EudrDocuments } from '#eudr/documents'
import { inScope } from '#eudr/scope'
import { EudrAccess } from '#eudr/access'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { lotById } from '#eudr/lots/lot-store'
import { orderBook } from '#eudr/orders/contract-store'
import { showDay, today } from '#utils/dates'
import { codeIn } from '#utils/documents/declared'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { tellOfBoth } from '#utils/together/merged-members'
import { showNumber } from '#utils/numbers'
import {
  statementBook,
  containersNow,
  type Declaration,
  declarationOf,
  changesSinceFiled,
  readGoods,
  riskBadge,
  statusOf,
} from './statement-store'

interface StatementForm {
  stored?: Statement
  instruction: string
  reference: string
  verification: string
  mitigation: string
  /** What the chosen instruction would declare; of which instruction, so that an old answer says nothing. */
  found?: Declaration
  problem?: string
  /** The goods are read once for the form, and again after a failure. */
  goods?: Promise<void>
}
let form: StatementForm | undefined

const article9: Record<keyof Article9, string> = {
  geoLocation: 'Tọa độ địa lý của mọi lô nguồn',
  operator: 'Nhà điều hành và số EORI',
  commodity: 'Hàng hóa và mã HS',
  quantity: 'Khối lượng tịnh',
  country: 'Nước sản xuất',
  buyer: 'Người mua',
  deforestationFree: 'Không gây mất rừng',
}

const locked = () => !!form?.stored && statusOf(form.stored) !== 'draft'
const madeFor = (instruction: string) =>
  statementBook.rows.filter(({ id, diId }) => !!instruction && diId === instruction && id !== form?.stored?.id)

/** Of the regulated channel, with their contract; those that have a statement are marked. */
function instructions() {
  const own = form?.stored?.diId
  return instructionBook.rows.flatMap((one) => {
    const order = orderBook.byId(one.orderId)
    if (!order || (one.id !== own && !(inScope(order) && EudrChannels.isEudr(EudrChannels.channelOf(order))))) return []
    const label = [
      one.diCode || one.id,
      order.orderCode || one.orderCode,
      one.buyerName || order.buyerName,
      one.deliveryDate && `giao ${showDay(one.deliveryDate)}`,
      one.product,
      `${containersNow({ diId: one.id }).length} cont`,
    ]
    const marks = [one.status === 'cancelled' && ' — ĐÃ HỦY', madeFor(one.id).length && ' — ĐÃ CÓ DDS'].filter(Boolean)
    return [{ value: one.id, label: label.filter(Boolean).join(' · ') + marks.join('') }]
  })
}

async function examine() {
  const mine = form!
  const { instruction } = mine
  mine.found = undefined
  mine.problem = ''
  const chosen = instructionBook.byId(instruction)
  redraw()
  if (!chosen) return
  try {
    mine.goods ??= readGoods()
    await mine.goods
    const found = await declarationOf(chosen)
    if (mine.instruction === instruction) mine.found = found
  } catch (error) {
    mine.goods = undefined
    if (mine.instruction === instruction) mine.problem = (error as Error).message
  }
  redraw()
}

/** The contract stays as it is from the first draft on. */
function lacksEori(instruction: string) {
  const order = orderBook.byId(instructionBook.byId(instruction)?.orderId)
  return !form?.stored && !!order && !order.buyerEori?.trim()
}

const some = (list: readonly string[]) =>
  list.slice(0, 12).join(', ') + (list.length > 12 ? ` … và ${list.length - 12} lô nữa` : '')

function assessment({ found, problem, instruction }: StatementForm) {
  if (problem) return failure('Chưa đánh giá được rủi ro.', problem, () => void examine())
  if (!instruction) return html`<p class="text-secondary mb-0">Chọn chỉ thị giao hàng để xem đánh giá rủi ro.</p>`
  if (!found)
    return html`<p class="mb-0" role="status">
      <span class="spinner-border spinner-border-sm" aria-hidden="true"></span> Đang kiểm tra lô nguồn…
    </p>`
  const { riskStats = {}, missingPlots = [], plotCodes = [], silentLots, checklist = {}, containerCount = 0 } = found
  const unsaid = [checklist.country ? '' : 'nước sản xuất', found.eori ? '' : 'số EORI của nhà điều hành'].filter(
    Boolean,
  )
  return html`<dl class="k-facts">
      <dt>Mức rủi ro</dt>
      <dd>${riskBadge(found.riskLevel)}</dd>
      <dt>Hàng hóa</dt>
      <dd>${containerCount} container · ${showNumber(found.netMassKg)} kg · ${found.commodity}</dd>
      <dt>Lô vườn nguồn</dt>
      <dd>
        ${plotCodes.length}: ${riskStats.compliant} tuân thủ, ${riskStats.non_compliant} không tuân thủ,
        ${riskStats.pending} cần xác minh
      </dd>
    </dl>
    ${
      containerCount
        ? nothing
        : html`<p class="text-danger mt-2 mb-0">⚠ Chỉ thị này chưa có container: DDS sẽ không khai được lô nguồn.</p>`
    }
    ${
      lacksEori(instruction)
        ? html`<p class="text-danger mt-2 mb-0">
            ⚠ Khách hàng chưa có số EORI. Ghi vào hợp đồng trước: có DDS rồi thì hợp đồng khoá lại.
          </p>`
        : nothing
    }
    ${
      unsaid.length
        ? html`<p class="text-danger mt-2 mb-0">
            ⚠ Chưa có ${unsaid.join(' và ')}:
            ${
              modules.eudrIsPartner
                ? 'nhờ công ty ghi vào hồ sơ đối tác.'
                : 'quản trị viên nhập ở Thiết lập → Cài đặt → Đơn vị vận hành.'
            }
          </p>`
        : nothing
    }
    ${
      missingPlots.length
        ? html`<p class="text-danger mt-2 mb-0">⚠ Không có tọa độ: ${some(missingPlots)}</p>`
        : nothing
    }
    ${
      silentLots.length
        ? html`<p class="text-danger mt-2 mb-0">
            ⚠ Lô thành phẩm chưa khai lô vườn nguồn: ${some(silentLots.map((id) => lotById(id)?.code || id))}
          </p>`
        : nothing
    }
    <h3 class="h6 mt-3">Thông tin theo Điều 9</h3>
    <ul class="list-unstyled row g-1 mb-0">
      ${Object.entries(article9).map(
        ([key, label]) =>
          html`<li class="col-md-6">
            ${
              checklist[key as keyof Article9]
                ? html`<span class="text-success">✓</span>`
                : html`<span class="text-danger" title="Còn thiếu">✕</span>`
            }
            ${label}
          </li>`,
      )}
    </ul>`
}

const text = (key: 'reference' | 'verification', label: string) =>
  html`<div class="col-md-6">
    <label class="form-label" for="dds-${key}">${label}</label>
    <input
      class="form-control"
      id="dds-${key}"
      autocomplete="off"
      ?disabled=${!me.writes}
      .value=${live(form![key])}
      @input=${(event: Event) => (form![key] = (event.target as HTMLInputElement).value)}
    />
  </div>`

/** The containers that the statement covers, and what has become of them since. */
function covered(statement: Statement) {
  const codes = containersNow(statement).map(({ containerCode }) => containerCode)
  const wrong = changesSinceFiled(statement)
  return html`<p class="mb-2">Container của tờ khai: ${codes.join(', ') || '—'}</p>
    ${
      wrong.length
        ? html`<div class="alert alert-danger">⚠ Hàng nay khác với tờ khai đã nộp: ${wrong.join('; ')}.</div>`
        : nothing
    }`
}

function body() {
  if (!form) return nothing
  const mine = form
  const { stored, found } = mine
  const risky = ((found ?? stored)?.riskLevel ?? 'low') !== 'low'
  return html`${
      stored
        ? html`<p>
            <strong>${stored.code}</strong>
            <span class=${statementStatus[statusOf(stored)]?.look ?? 'k-st'}
              >${statementStatus[statusOf(stored)]?.label ?? stored.status}</span
            >
            · hợp đồng ${stored.orderCode}${stored.diId ? '' : ' (cả hợp đồng)'} · khai ${stored.plotCodes?.length ?? 0}
            lô vườn, ${showNumber(stored.netMassKg)} kg, rủi ro ${riskBadge(stored.riskLevel)}
          </p>`
        : nothing
    }
    ${stored && locked() ? covered(stored) : nothing}
    ${
      locked()
        ? html`<div class="alert alert-warning" id="ddsLock">
            🔒 DDS đã nộp hoặc đã duyệt: nội dung khai báo được giữ nguyên. Chỉ còn nhập được số tham chiếu và số xác
            minh của EU.
          </div>`
        : nothing
    }
    ${selectField(
      'dds-instruction',
      'Chỉ thị giao hàng',
      choices(instructions(), mine.instruction, '— Chọn chỉ thị giao hàng —'),
      (value) => {
        mine.instruction = value
        void examine()
      },
      { required: true, disabled: locked() || !me.writes },
    )}
    <div class="border rounded p-3 my-3" id="ddsPreview" ?hidden=${locked() && !mine.instruction}>
      ${assessment(mine)}
    </div>
    ${
      risky
        ? html`<div class="mb-3" id="ddsMitigation">
            <label class="form-label" for="dds-mitigation">Biện pháp giảm thiểu rủi ro</label>
            <textarea
              class="form-control"
              id="dds-mitigation"
              rows="3"
              ?disabled=${locked() || !me.writes}
              .value=${live(mine.mitigation)}
              @input=${(event: Event) => (mine.mitigation = (event.target as HTMLTextAreaElement).value)}
            ></textarea>
          </div>`
        : nothing
    }
    <div class="row g-2 mt-2">
      ${text('reference', 'EU Reference No')} ${text('verification', 'EU Verification No')}
    </div>
    <div class="mt-3" id="ddsDocs" ?hidden=${!stored}></div>`
}

/** "DDS-261223-K7Q" */
const newCode = () => `DDS-${today().slice(2).replaceAll('-', '')}-${randomSigns(3)}`

/** Importers file by these numbers: with those of another statement they would declare other gardens. */
function pasted({ euReferenceNumber, euVerificationNumber }: Partial<Statement>, stored?: Statement): string[] {
  if (!euReferenceNumber || euReferenceNumber === stored?.euReferenceNumber) return []
  const twin = statementBook.rows.find((one) => one.id !== stored?.id && one.euReferenceNumber === euReferenceNumber)
  return [
    twin ? `Số tham chiếu ${euReferenceNumber} đã ghi ở ${twin.code}.` : '',
    euReferenceNumber === euVerificationNumber ? 'Số tham chiếu và số xác minh giống hệt nhau.' : '',
  ].filter(Boolean)
}

async function save(dialog: Dialog) {
  const mine = form!
  const { stored, found } = mine
  if (!EudrAccess.guard('dds:create')) return false
  const stop = (problem: string) => {
    dialog.problem = `✕ ${problem}`
    return false
  }
  const spelt = (field: 'euReferenceNumber' | 'euVerificationNumber', text: string) =>
    codeIn(STATEMENT_FIELDS, field, text, stored?.[field])
  const numbers = {
    euReferenceNumber: spelt('euReferenceNumber', mine.reference),
    euVerificationNumber: spelt('euVerificationNumber', mine.verification),
  }
  if (!(await askOnce(pasted(numbers, stored), mine))) return false
  const { silentLots: _, ...declared } = found ?? { silentLots: [] }
  const typed = { ...numbers, mitigationMeasures: mine.mitigation.trim() }
  if (stored) {
    const change = !locked()
    if (change && mine.instruction && !found) return stop('Chưa đánh giá xong rủi ro của chỉ thị này.')
    // What somebody else has written since the form was opened stays.
    const fresh = Object.fromEntries(
      Object.entries(change ? typed : numbers).filter(
        ([name, text]) => text !== (stored[name as keyof Statement] ?? ''),
      ),
    )
    const now = await FirestoreService.changeDoc(STATEMENTS, stored.id, (statement) => {
      if (change && statusOf(statement as Statement) !== 'draft')
        throw new Error('DDS này vừa được nộp hoặc duyệt trên máy khác. Đóng rồi mở lại.')
      tellOfBoth({ shown: stored, mine: fresh, stored: statement })
      const chosen = mine.instruction !== (stored.diId ?? '') || statement.diId === stored.diId
      return change && chosen ? { ...declared, ...fresh } : fresh
    })
    if (!now) return stop('DDS này vừa bị xóa trên máy khác.')
  } else {
    if (!mine.instruction) return stop('Chưa chọn chỉ thị giao hàng.')
    if (!found) return stop('Chưa đánh giá xong rủi ro của chỉ thị này.')
    await FirestoreService.createDoc(STATEMENTS, {
      code: newCode(),
      status: 'draft',
      ...declared,
      ...typed,
    })
  }
  showToast('Đã lưu DDS!', 'success')
  await statementBook.refresh()
}

export async function openModal(id?: string) {
  if (!id && !EudrAccess.guard('dds:create')) return
  const stored = statementBook.byId(id)
  if (id && !stored) return
  form = {
    stored,
    instruction: stored?.diId ?? '',
    reference: stored?.euReferenceNumber ?? '',
    verification: stored?.euVerificationNumber ?? '',
    mitigation: stored?.mitigationMeasures ?? '',
  }
  openDialog({
    id: 'ddsModal',
    title: stored ? 'Xem DDS' : 'Lập DDS từ Chỉ Thị Giao Hàng',
    size: 'lg',
    body,
    save: me.writes ? { label: '💾 Lưu DDS', run: save } : undefined,
    closed: () => (form = undefined),
  })
  if (stored) void EudrDocuments.renderWidget('ddsDocs', 'dds', stored.id, stored.tollPartnerId)
  void statementBook.latest().then(redraw) // marks the deliveries that others have declared meanwhile
  await examine()
}
