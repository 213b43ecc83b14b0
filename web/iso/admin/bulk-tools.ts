// Repairs of what came in from spreadsheets and older versions: departments and owners of many documents at once, and
// records that do not say whether they are confidential.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { searchSelect } from '#components/fields/select'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { completeHistoryEntry } from '#iso/documents/history'
import { mayReassign } from '#iso/documents/reassign'
import { getDeptName, getPersonName, hasOwner } from '#iso/names'
import { allDocs, allRecords, isKnown } from '#iso/page'
import { departmentItems, personItemsOf } from '#iso/pickers/people'
import { ISO_DOCUMENTS, ISO_STEPS, type IsoDocument } from '#records/iso-documents'
import { ISO_RECORDS } from '#records/iso-records'
import { inTransactionsThatGo } from '#utils/documents/batches'
import { collection, db, doc, serverTimestamp } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { unaccented } from '#utils/text'

/** Each document takes two writes. */
const BATCH_SIZE = 200

/**
 * What the department form holds between drawings. The fields write into it, and both the preview
 * and applyBulkDept read it. With free set, documents that already have a department are left out.
 */
const byDept = { code: '', free: true, to: '' }
/**
 * Here department narrows the selection and to is the person who will be assigned. An empty
 * department sets no limit.
 */
const byOwner = { code: '', free: true, department: '', to: '' }

/**
 * Merged documents are neither counted nor changed by the two assignment tools.
 */
const living = () => allDocs.filter(({ status }) => status !== 'merged')
/**
 * The code may stand anywhere in the document's code, and both sides go through unaccented. A
 * blank code is contained in every string, so callers must rule it out themselves or everything
 * matches.
 */
const holds = ({ docCode }: IsoDocument, code: string) => unaccented(docCode).includes(unaccented(code))

const _bulkDeptMatches = () =>
  unaccented(byDept.code) ? living().filter((one) => holds(one, byDept.code) && !(byDept.free && one.department)) : []
/** Never the whole system at one stroke. */
function _bulkOwnerMatches() {
  // A code or a department is enough to select. With a department alone, the blank code lets each
  // of its documents through. The free box goes by hasOwner and not by an empty field, so a
  // document whose recorded owner fails that test still counts as free.
  const { code, free, department } = byOwner
  return unaccented(code) || department
    ? living().filter(
        (one) => (!department || one.department === department) && holds(one, code) && !(free && hasOwner(one)),
      )
    : []
}

/**
 * Names at most five codes: seven matches give five codes and an ellipsis, exactly five give no
 * ellipsis.
 */
const codes = (matches: readonly IsoDocument[]) =>
  matches
    .slice(0, 5)
    .map(({ docCode }) => docCode)
    .join(', ') + (matches.length > 5 ? '…' : '')
/**
 * A blank code shows nothing, whereas a code that matches nothing says 0, so the user can tell the
 * two apart.
 */
function _bulkDeptPreview() {
  const matches = _bulkDeptMatches()
  if (!unaccented(byDept.code)) return ''
  return `${matches.length} tài liệu khớp${matches.length ? `: ${codes(matches)}` : ''}`
}
const CHOOSE = 'Chọn phòng ban hoặc gõ mã để chọn tài liệu'
/**
 * No match shows the prompt to choose, whether nothing was entered or nothing was found.
 */
function _bulkOwnerPreview() {
  const matches = _bulkOwnerMatches()
  return matches.length ? `${matches.length} tài liệu khớp: ${codes(matches)}` : CHOOSE
}

/**
 * The # in the text gives way to the number written. A single failure turns the message into a
 * warning and adds the count of failures.
 */
const told = (written: number, failures: number, what: string) =>
  showToast(
    `${what.replace('#', String(written))}${failures ? `, lỗi ${failures}` : ''}`,
    failures ? 'warning' : 'success',
  )

/** The field and its entry in the history, document by document. */
async function assign(matches: readonly IsoDocument[], field: 'department' | 'owner', to: string) {
  // One choice sets the history step, the wording and the name lookup together, so they cannot
  // disagree about the field.
  const [step, what, nameOf] =
    field === 'owner'
      ? (['reassign_owner', 'người chủ trì', getPersonName] as const)
      : (['reassign_dept', 'phòng ban', getDeptName] as const)
  // Documents that already have the target value get no write and no history entry. The final
  // count can therefore be lower than the one confirmed: of 12 matches with 3 already there, 9 are
  // written.
  const others = matches.filter((one) => one[field] !== to)
  // The place of each history entry is fixed before the writing starts, so a callback that runs
  // again for an item writes the same entry and not a second one.
  const items = others.map((one) => ({ one, place: doc(collection(db, ISO_STEPS)) }))
  const { written, refused } = await inTransactionsThatGo(
    db,
    items,
    (batch, { one, place }) => {
      // The old name comes from the page's copy of the document, with a dash where there was none.
      const comment = `Gán ${what} hàng loạt: ${nameOf(one[field]) || '—'} → ${nameOf(to)}`
      // The change and its history entry go into the same batch, so neither is stored without the
      // other. The document's status is not touched.
      batch.update(doc(db, ISO_DOCUMENTS, one.id), { [field]: to, updatedAt: serverTimestamp(), updatedBy: me.id })
      batch.set(
        place,
        completeHistoryEntry({ documentId: one.id, step, toUid: field === 'owner' ? to : null, comment }),
      )
    },
    { size: BATCH_SIZE },
  )
  // Refused documents are logged one by one with their id, since the message on screen gives only
  // their number.
  for (const { item, error } of refused) console.error('[bulk]', item.one.id, error)
  told(written, refused.length, 'Đã gán # tài liệu')
}

export async function applyBulkDept() {
  if (!mayReassign()) return
  // Matches and target are both taken before the question is asked. What the user confirms is what
  // gets written, even if the form changes while the dialog is open.
  const matches = _bulkDeptMatches()
  const { to } = byDept
  if (!matches.length) return showToast('Nhập mã để chọn tài liệu', 'error')
  if (!to) return showToast('Chọn phòng ban', 'error')
  const question = `Gán ${matches.length} tài liệu vào "${getDeptName(to)}"?\n\nChỉ đổi phòng ban, giữ nguyên trạng thái.`
  if (await showConfirm(question)) await assign(matches, 'department', to)
}

async function applyBulkOwner() {
  if (!mayReassign()) return
  // Selection and new owner are fixed before the question, as in applyBulkDept. The selection is
  // checked first, so an empty form asks for documents before it asks for a person.
  const matches = _bulkOwnerMatches()
  const { to } = byOwner
  if (!matches.length) return showToast(CHOOSE, 'error')
  if (!to) return showToast('Chọn người chủ trì', 'error')
  const question = `Gán "${getPersonName(to)}" làm người chủ trì ${matches.length} tài liệu?\n\nNgười này sẽ được nhắc việc và được quyền mở soát xét các tài liệu đó.`
  if (await showConfirm(question)) await assign(matches, 'owner', to)
}

// ---- confidential records

const undeclared = () => allRecords.filter(({ isConfidential }) => typeof isConfidential !== 'boolean')

/**
 * Needs me.isAdmin, not mayReassign as the other tools do. The list is taken once, so the number
 * in the question is the number attempted. Each record takes a single write, which sets the flag
 * to false.
 */
async function migrateRecordConfidentialFlag() {
  const records = undeclared()
  if (!me.isAdmin || !records.length) return
  if (!(await showConfirm(`Đánh dấu ${records.length} hồ sơ cũ là "hồ sơ thường"?`))) return
  const { written, refused } = await inTransactionsThatGo(db, records, (batch, { id }) =>
    batch.update(doc(db, ISO_RECORDS, id), { isConfidential: false }),
  )
  told(written, refused.length, 'Đã chuẩn hoá # hồ sơ')
}

// ---- screen

const note = (title: string, content: unknown, warns = false) =>
  html`<div class="border rounded p-3 d-grid gap-2 ${warns ? 'border-warning bg-warning-subtle' : ''}">
    <h3 class="h6 m-0">${title}</h3>
    ${content}
  </div>`

/**
 * Takes the state object itself and writes the typed text into it, so the same field serves both
 * tools.
 */
const codeField = (state: { code: string }, placeholder: string) =>
  filterSearch('', 'Mã tài liệu chứa', placeholder, state.code, (value) => (state.code = value))
/**
 * Redraws after each change, because the preview below depends on the box.
 */
const freeBox = (state: { free: boolean }, label: string) =>
  html`<label class="form-check m-0"
    ><input
      class="form-check-input"
      type="checkbox"
      .checked=${state.free}
      @change=${({ target }: Event) => {
        state.free = (target as HTMLInputElement).checked
        redraw()
      }}
    /><span class="form-check-label">${label}</span></label
  >`
/**
 * Serves as the target in one tool and as a filter in the other, hence the caller's own text for
 * the first choice.
 */
const departmentField = (value: string, first: string, choose: (value: string) => void) =>
  filterSelect(
    '',
    'Phòng ban',
    choices(
      departmentItems().map((one) => ({ value: one.value, label: one.text })),
      value,
      first,
    ),
    choose,
  )

function _renderBulkDeptTool() {
  if (!mayReassign()) return nothing
  // Counted over all living documents, whatever the form selects. Any such document gives the box
  // its warning look.
  const without = living().filter(({ department }) => !department).length
  return note(
    'Gán phòng ban hàng loạt',
    html`<p class="m-0">
        Chọn tài liệu theo mã (vd <b>QLCL</b> khớp HD-QLCL-01, TT-QLCL-02…) rồi gán vào một phòng ban. Chỉ đổi phòng ban
        — giữ nguyên trạng thái, có ghi nhật ký.
        ${without ? html`Hiện có <b>${without}</b> tài liệu chưa phân phòng ban.` : 'Mọi tài liệu đều đã có phòng ban.'}
      </p>
      <div class="k-bar align-items-center">
        ${codeField(byDept, 'Mã chứa… (vd QLCL)')} ${freeBox(byDept, 'chỉ tài liệu chưa có phòng ban')}
        ${departmentField(byDept.to, '— Chọn phòng ban —', (value) => (byDept.to = value))}
        ${busyButton('Gán phòng ban', applyBulkDept, { look: 'btn btn-outline-secondary', busy: 'Đang gán...' })}
      </div>
      <small role="status">${_bulkDeptPreview()}</small>`,
    without > 0,
  )
}

function _renderBulkOwnerTool() {
  if (!mayReassign()) return nothing
  const without = living().filter(({ owner }) => !owner).length
  // Documents that name an owner whom hasOwner does not accept. They never overlap with the count
  // above, which has no owner at all. Only this count gives the box its warning look.
  const left = living().filter((one) => one.owner && !hasOwner(one)).length
  return note(
    'Gán người chủ trì hàng loạt',
    html`<p class="m-0">
        Người chủ trì là người chịu trách nhiệm nội dung tài liệu: được nhắc khi tới kỳ lập hồ sơ, và được quyền mở soát
        xét.
        ${
          without
            ? `Hiện có ${without} tài liệu chưa có người chủ trì (chủ yếu bộ tài liệu cũ chờ ban hành lại — không bắt buộc gán).`
            : left
              ? nothing
              : 'Mọi tài liệu đều đã có người chủ trì.'
        }
        ${left ? html`<b>${left} tài liệu có người chủ trì đã nghỉ hoặc không xử lý được, cần giao người khác.</b>` : nothing}
      </p>
      <div class="k-bar align-items-center">
        ${departmentField(byOwner.department, '— Mọi phòng ban —', (value) => (byOwner.department = value))}
        ${codeField(byOwner, 'Mã chứa… (vd HD-QLCL)')} ${freeBox(byOwner, 'chỉ tài liệu chưa có chủ')}
        <div style="width:18rem;max-width:100%">
          ${searchSelect({
            label: 'Người chủ trì',
            items: personItemsOf(),
            placeholder: '— Chọn người chủ trì —',
            value: byOwner.to,
            choose: (value) => (byOwner.to = value),
          })}
        </div>
        ${busyButton('Gán chủ trì', applyBulkOwner, { look: 'btn btn-outline-secondary', busy: 'Đang gán...' })}
      </div>
      <small role="status">${_bulkOwnerPreview()}</small>`,
    left > 0,
  )
}

/**
 * Everybody who sees the screen gets the count, but the button is drawn only for me.isAdmin.
 * Others read which account is needed.
 */
function flags(count: number) {
  const words = '"hồ sơ mật / thường"'
  if (!count) return note('Đã chuẩn hoá', html`<p class="m-0">Mọi hồ sơ đều đã có đánh dấu ${words}.</p>`)
  return note(
    `Cần chuẩn hoá ${count} hồ sơ cũ`,
    html`<p class="m-0">
        Các hồ sơ này chưa có đánh dấu ${words}. Sau khi bật chặn đọc hồ sơ mật, nhân viên sẽ không thấy chúng cho tới
        khi chuẩn hoá. Hồ sơ được đánh dấu là <b>hồ sơ thường</b> (không đổi quyền xem so với hiện nay).
      </p>
      ${
        me.isAdmin
          ? html`<div>
              ${busyButton(`⚙️ Chuẩn hoá ${count} hồ sơ`, migrateRecordConfidentialFlag, { busy: 'Đang chuẩn hoá...' })}
            </div>`
          : html`<small>Cần tài khoản quản trị toàn hệ thống để chạy.</small>`
      }`,
    true,
  )
}

export function renderAdminDataTools() {
  // Until all three lists are known, counts of zero would wrongly announce that everything is in
  // order.
  if (!isKnown('docs', 'records', 'people'))
    return html`<p class="m-0 text-secondary">Đang tải danh sách tài liệu, hồ sơ và nhân sự…</p>`
  const count = undeclared().length
  // Either tool may be nothing, for a user who may not reassign; the flags box is drawn
  // regardless.
  const tools = [_renderBulkDeptTool(), _renderBulkOwnerTool()]
  return html`<div class="d-grid gap-3">${count ? [...tools, flags(count)] : [flags(count), ...tools]}</div>`
}

// Under the name renderAdminDataTools goes redraw, so calling it draws the screen again and does
// not return a template.
publish({ applyBulkDept, applyBulkOwner, migrateRecordConfidentialFlag, renderAdminDataTools: redraw })
