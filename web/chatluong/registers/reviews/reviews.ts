// Reviews by the management: what was looked at, what was decided, and the signed minutes that close the record.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { type ManagementReview, type ReviewDecision, REVIEWS_FIELDS } from '#records/laboratory-registers'
import { showDay, today, thisYear } from '#utils/dates'
import { publish } from '#utils/modules'
import { carriedOver, DECISION_GROUPS, DECISION_STATES, emptyDecision, REVIEW_INPUTS } from './core/reviews-rules'
import { peopleNames } from '#chatluong/frame/organisation'
import { reviews as book } from './review-store'
import { type FieldOwner, fileLink, recordHead, registerFields } from '#chatluong/register-frame/register-form'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { registerList } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'

/**
 * Describes the register to the common frame: rights, checks, messages, files and the two views.
 * Both views are function declarations further down, so they can be named here before their place
 * in the text. Other code here reaches the open review through register.row and changes its lists
 * through register.dat.
 */
const register: Register<ManagementReview> = labRegister<ManagementReview>({
  book,
  pane: 'xxPane',
  holds: REVIEWS_FIELDS,
  rights: ['canApprove', 'canManageHR'],
  refusal: 'Cần quyền Phê duyệt hoặc Quản lý NS',
  // The spread supplies dauVao and quyetDinh, so a new review starts with the unfinished decisions
  // of the latest one and with input d already ticked. It reads the rows loaded by now; without an
  // earlier review both come back empty.
  create: () => ({
    nam: thisYear(),
    ngayHop: today(),
    diaDiem: '',
    chuTri: '',
    thuKy: '',
    thanhPhan: [],
    ketLuan: '',
    tepBienBan: [],
    ...carriedOver(book.rows),
  }),
  wholeNumbers: ['nam'],
  // Returns the first problem as text and false when there is none. A year of 0 counts as not
  // entered, and a chair of blanks alone is refused.
  check({ nam, ngayHop, chuTri }) {
    if (!nam) return 'Nhập kỳ (năm)'
    if (!ngayHop) return 'Nhập ngày họp'
    return !chuTri.trim() && 'Nhập người chủ trì'
  },
  saved: ({ nam }) => `Đã lưu cuộc xem xét kỳ ${nam}`,
  deletion: ({ nam }) => ({
    title: 'Xóa cuộc xem xét',
    message: `Xóa hồ sơ xem xét của lãnh đạo kỳ ${nam}?`,
    note: 'Xem xét của lãnh đạo là hồ sơ theo năm. Thiếu một năm giữa dãy sẽ bị hỏi ngay.',
  }),
  files: {
    field: 'tepBienBan',
    folder: 'qlcl/mgmtReview',
    added: 'Đã đóng hồ sơ xem xét',
    removing: {
      title: 'Mở khóa hồ sơ',
      text: 'Gỡ biên bản đã ký ra để sửa lại nội dung?\n\nHồ sơ sẽ trở về trạng thái bản nháp cho tới khi tải bản scan mới lên.',
      yes: 'Gỡ ra',
    },
  },
  followed: () => 'xemxet',
  followsOnlyAdding: true,
  // The signed minutes are the lock: one file closes the review, and taking out the last opens it
  // again. No other field records this state.
  closed: ({ tepBienBan }) => !!tepBienBan?.length,
  // Stored records may lack these fields. The views call length, map and filter on the lists and
  // look up letters in dauVao without a check, so a gap would break the drawing.
  complete(row) {
    row.thanhPhan ??= []
    row.dauVao ??= {}
    row.quyetDinh ??= []
  },
  list,
  detail,
})

/**
 * Defined in the options above, which is what the assertion relies on.
 */
const isLocked = register.options.closed!
/**
 * Asked anew at each drawing, since the lock changes with the files. Without an open review the
 * empty object counts as unlocked, and the right alone decides.
 */
const mayEdit = () => register.may() && !isLocked(register.row ?? {})
/** The fields of a review, closed with its minutes. */
const fields: FieldOwner = {
  // A getter, so that the form sees the review open now; a plain property would keep the value
  // from the loading of the module.
  get row() {
    return register.row
  },
  may: mayEdit,
  dat: (field, value) => register.dat(field, value),
  options: register.options,
}

/**
 * Goes through the known letters and not through the stored keys, so an entry under another letter
 * cannot push the count above the total.
 */
const looked = ({ dauVao = {} }: Partial<ManagementReview>) =>
  REVIEW_INPUTS.filter(([letter]) => dauVao[letter]?.daXet).length
/**
 * Decisions without text, such as a row just added, are left out of the counts in the list and out
 * of the printed minutes.
 */
const decided = ({ quyetDinh = [] }: Partial<ManagementReview>) => quyetDinh.filter(({ noiDung }) => noiDung?.trim())

/**
 * Sorts a copy, which leaves the order of the book alone. The latest meeting comes first, and a
 * review without a date goes to the end because the empty text is smaller than any date.
 */
function list() {
  return registerList(register, {
    title: 'Xem xét của lãnh đạo',
    notice: 'ISO/IEC 17025 §8.9 — ít nhất mỗi 12 tháng một lần.',
    rows: [...book.rows].sort((a, b) => ((a.ngayHop || '') < (b.ngayHop || '') ? 1 : -1)),
    add: 'Cuộc xem xét mới',
    empty: 'Chưa có cuộc xem xét nào',
    followed: { xemxet: 'cuộc xem xét' },
    columns: [
      { label: 'Kỳ', show: ({ nam, ngayHop }) => `Kỳ ${nam || ngayHop?.slice(0, 4) || '…'}` },
      { label: 'Ngày họp', show: ({ ngayHop }) => showDay(ngayHop) },
      { label: 'Chủ trì', show: ({ chuTri }) => chuTri },
      {
        label: 'Nội dung đã xét',
        // The 15 is the number of REVIEW_INPUTS, letters a to o, and has to change together with
        // that table.
        show: (row) => `${looked(row)}/15`,
        number: true,
      },
      {
        label: 'Quyết định hoàn thành',
        // With three decisions, one of them blank and one of the others done, this shows 1/2.
        show: (row) => `${decided(row).filter(({ trangThai }) => trangThai === 'xong').length}/${decided(row).length}`,
        number: true,
      },
      {
        label: 'Biên bản',
        show: (row) =>
          isLocked(row) ? html`<span class="k-st ok">Đã ký, đã khóa</span>` : html`<span class="k-st">Bản nháp</span>`,
      },
    ],
  })
}

/**
 * The fields of the meeting and the conclusion go through fields, so they close with the minutes.
 * The attendees, inputs and decisions ask mayEdit for themselves, while the section of the minutes
 * follows a different rule.
 */
function detail(row: ManagementReview) {
  return html`${recordHead(register, `Xem xét của lãnh đạo kỳ ${row.nam ?? ''}`, button('🖨 In biên bản', print))}
    <div class="card card-body">
      <h3 class="h6">1. Cuộc họp</h3>
      ${registerFields(fields, [
        { name: 'nam', label: 'Kỳ (năm)', kind: 'number', required: true },
        { name: 'ngayHop', label: 'Ngày họp', kind: 'date', required: true },
        { name: 'diaDiem', label: 'Địa điểm' },
        { name: 'chuTri', label: 'Chủ trì', required: true, suggest: peopleNames() },
        { name: 'thuKy', label: 'Thư ký', suggest: peopleNames() },
      ])}
      <h3 class="h6 mt-4">2. Thành phần tham dự</h3>
      <div id="xxThanhPhan">${attendees(row)}</div>
      <h3 class="h6 mt-4">3. Nội dung xem xét (§8.9.2)</h3>
      ${REVIEW_INPUTS.map(([letter, label]) => input(row, letter, label))}
      <h3 class="h6 mt-4">4. Quyết định và hành động (§8.9.3)</h3>
      ${decisions(row)}
      <div class="mt-3">
        ${registerFields(fields, [{ name: 'ketLuan', label: 'Kết luận chung', kind: 'area', width: 'full' }])}
      </div>
      <h3 class="h6 mt-4">5. Biên bản đã ký</h3>
      <div id="xxTep">${minutes(row)}</div>
    </div>`
}

/**
 * Turns a setter of text into a listener. It serves text areas and selects too, as they carry
 * their value in the same property.
 */
const typed = (set: (text: string) => void) => (event: Event) => set((event.target as HTMLInputElement).value)

// ---- attendees

function attendees({ thanhPhan }: ManagementReview) {
  const may = mayEdit()
  const cell = (at: number, field: 'hoTen' | 'chucDanh', label: string) =>
    html`<td style="min-width:11rem">
      <input
        class="form-control"
        aria-label="${label} ${at + 1}"
        list=${field === 'hoTen' ? 'xxDsNv' : nothing}
        ?disabled=${!may}
        .value=${unlessTyped(thanhPhan[at]![field])}
        @change=${typed((text) => datTv(at, field, text))}
      />
    </td>`
  // The suggestions are drawn even without attendees, because the inputs for the person in charge
  // of a decision refer to the same datalist id. Rows are keyed by the person object, not by
  // position, so each input stays with its person when a row above goes.
  return html`<datalist id="xxDsNv">${suggestions(peopleNames())}</datalist> ${
      thanhPhan.length
        ? html`<div class="k-scroll">
            <table class="table table-sm k-table k-edit">
              <thead>
                <tr>
                  <th>TT</th>
                  <th>Họ và tên</th>
                  <th>Chức danh / vai trò</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  thanhPhan,
                  (one) => one,
                  (_one, at) =>
                    html`<tr>
                      <td>${at + 1}</td>
                      ${cell(at, 'hoTen', 'Họ và tên')} ${cell(at, 'chucDanh', 'Chức danh')}
                      <td>
                        ${
                          may
                            ? html`<button
                                type="button"
                                class="btn btn-link text-danger"
                                aria-label="Bỏ thành viên ${at + 1}"
                                @click=${() => xoaTv(at)}
                              >
                                ×
                              </button>`
                            : nothing
                        }
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="text-secondary">chưa nhập thành phần tham dự</p>`
    }
    ${may ? html`<button type="button" class="btn btn-outline-secondary mt-2" @click=${themTv}>+ Thành viên</button>` : nothing}`
}

/**
 * Passes a new list and leaves the old array as it is. The existing person objects are carried
 * over, so their rows keep their inputs.
 */
function themTv() {
  register.dat('thanhPhan', [...(register.row?.thanhPhan ?? []), { hoTen: '', chucDanh: '' }])
}
/**
 * Removes by position. Of Nghiệm and Hiền, index 0 leaves the same object for Hiền, which now
 * stands first.
 */
function xoaTv(at: number) {
  register.dat(
    'thanhPhan',
    register.row?.thanhPhan.filter((_one, nth) => nth !== at),
  )
}
/**
 * Changes the person in place. A fresh object would be a new key for the table and have its row
 * built again, taking the focus with it. Nothing happens when no review is open or the position no
 * longer exists.
 */
function datTv(at: number, field: 'hoTen' | 'chucDanh', text: string) {
  const one = register.row?.thanhPhan[at]
  if (one) one[field] = text
}

// ---- inputs and decisions

function input(row: ManagementReview, letter: string, label: string) {
  const may = mayEdit()
  // A letter that nobody has filled in has no entry, so the defaults stand in for it; a stored
  // entry overrides them.
  const value = { daXet: false, ghi: '', ...row.dauVao[letter] }
  const change = (part: Partial<typeof value>) => {
    // Reads the stored entry at the time of the change and not the value from the drawing, so a
    // tick and a text entered one after the other both stay. Ticking c where the text is "ổn"
    // gives daXet true with that text kept. The outer object is replaced and the other letters are
    // carried over.
    row.dauVao = { ...row.dauVao, [letter]: { daXet: false, ghi: '', ...row.dauVao[letter], ...part } }
    redraw()
  }
  // The height of the text area follows the length of the text, from 1 to 6 rows. On a wide window
  // 200 characters need 200 / 65, rounded up to 4 rows; on a narrow one 200 / 32 gives 7, cut to
  // 6. An empty text gives 0 and falls back to 1.
  return html`<div class="row g-2 py-2 border-bottom align-items-center">
    <div class="col-lg-6">
      <div class="form-check">
        <input
          class="form-check-input"
          type="checkbox"
          id="xx-${letter}"
          ?disabled=${!may}
          .checked=${value.daXet}
          @change=${({ target }: Event) => change({ daXet: (target as HTMLInputElement).checked })}
        />
        <label class="form-check-label" for="xx-${letter}">${letter}) ${label}</label>
      </div>
    </div>
    <div class="col-lg-6">
      <textarea
        class="form-control"
        rows=${Math.min(6, Math.ceil(value.ghi.length / (innerWidth < 768 ? 32 : 65)) || 1)}
        aria-label="Kết quả xem xét ${letter}"
        placeholder=${may ? 'Kết quả xem xét' : ''}
        ?disabled=${!may}
        .value=${unlessTyped(value.ghi)}
        @change=${typed((ghi) => change({ ghi }))}
      ></textarea>
    </div>
  </div>`
}

/**
 * Turns the pairs of a rules table into the objects that choices takes, keeping their order.
 */
const options = (all: readonly (readonly [string, string])[]) => all.map(([value, label]) => ({ value, label }))

function decisions(row: ManagementReview) {
  const may = mayEdit()
  // Changes the decision in place for the same reason as with the attendees: the object is the key
  // of its row. The redraw is asked for here because a plain assignment does not cause one.
  const set = (one: ReviewDecision, part: Partial<ReviewDecision>) => {
    Object.assign(one, part)
    redraw()
  }
  // Stores the code, such as dang, and shows its label; the list, the printing and the carrying
  // over all compare or look up the code.
  const select = (one: ReviewDecision, field: 'loai' | 'trangThai', label: string, all: ReturnType<typeof options>) =>
    html`<select
      class="form-select"
      aria-label=${label}
      ?disabled=${!may}
      @change=${typed((value) => set(one, { [field]: value }))}
    >
      ${choices(all, one[field])}
    </select>`
  const text = (one: ReviewDecision, field: 'noiDung' | 'nguoiThucHien' | 'ghiChu', label: string) =>
    html`<input
      class="form-control"
      aria-label=${label}
      placeholder=${may ? label : ''}
      list=${field === 'nguoiThucHien' ? 'xxDsNv' : nothing}
      ?disabled=${!may}
      .value=${unlessTyped(one[field])}
      @change=${typed((value) => set(one, { [field]: value }))}
    />`
  // A decision is removed by identity and not by position, so the right one goes even if the rows
  // have shifted since the drawing. The number in the label of its button is there for reading
  // aloud.
  return html`${repeat(
    row.quyetDinh,
    (one) => one,
    (one, at) =>
      html`<div class="row g-2 py-2 border-bottom">
        <div class="col-lg-6">${text(one, 'noiDung', 'Nội dung quyết định')}</div>
        <div class="col-6 col-lg-3">${select(one, 'loai', 'Nhóm', options(DECISION_GROUPS))}</div>
        <div class="col-6 col-lg-3">${select(one, 'trangThai', 'Trạng thái', options(DECISION_STATES))}</div>
        <div class="col-6 col-lg-3">${text(one, 'nguoiThucHien', 'Người phụ trách')}</div>
        <div class="col-6 col-lg-3">
          ${dateField({ label: 'Hạn hoàn thành', value: one.hanHoanThanh, disabled: !may, change: (day) => set(one, { hanHoanThanh: day }) })}
        </div>
        <div class="col-10 col-lg-5">${text(one, 'ghiChu', 'Ghi chú')}</div>
        <div class="col-2 col-lg-1">
          ${
            may
              ? html`<button
                  type="button"
                  class="btn btn-link text-danger"
                  aria-label="Bỏ quyết định ${at + 1}"
                  @click=${() =>
                    register.dat(
                      'quyetDinh',
                      row.quyetDinh.filter((other) => other !== one),
                    )}
                >
                  ×
                </button>`
              : nothing
          }
        </div>
      </div>`,
  )}
  ${row.quyetDinh.length ? nothing : html`<p class="text-secondary">chưa có quyết định nào</p>`}
  ${
    may
      ? html`<div class="mt-2">
          ${button('+ Quyết định', () => register.dat('quyetDinh', [...row.quyetDinh, emptyDecision()]))}
        </div>`
      : nothing
  }`
}

// ---- signed minutes

function minutes(row: ManagementReview) {
  // Asks for the right alone and not mayEdit, which is false once the review is locked. With
  // mayEdit the button that takes the minutes out would vanish just when it is needed, and a
  // closed review could not be opened again.
  const may = register.may()
  return html`<p class="form-text mt-0">
      Tải bản scan biên bản có chữ ký lên là hồ sơ <b>đóng lại và khóa không cho sửa</b>. Muốn sửa thì gỡ tệp ra, sửa
      xong tải bản mới lên.
    </p>
    ${
      isLocked(row)
        ? row.tepBienBan.map(
            (file, at) =>
              html`<div>
                ${fileLink(file, '🔏')}
                ${
                  may
                    ? html`<button
                        type="button"
                        class="btn btn-link text-danger"
                        title="Gỡ ra để mở khóa"
                        aria-label="Gỡ ${file.ten} ra để mở khóa"
                        @click=${() => register.xoaTep(at)}
                      >
                        ×
                      </button>`
                    : nothing
                }
              </div>`,
          )
        : html`<p>chưa có biên bản ký</p>
            ${
              may
                ? busyButton('🔏 Tải biên bản đã ký', register.taiTep, {
                    look: 'btn btn-outline-primary',
                    busy: 'Đang tải tệp…',
                  })
                : nothing
            }`
    }`
}

/**
 * Waits for the renewal before it reads the row, so the minutes are printed from the renewed
 * record. Without an open review nothing is printed.
 */
async function print() {
  await register.renew()
  const row = register.row
  if (!row) return
  // One lookup for groups and states. This works because no code occurs in both tables; a code
  // added to one must not exist in the other, or its label would be replaced.
  const labels = Object.fromEntries([...DECISION_GROUPS, ...DECISION_STATES]) as Record<string, string>
  // The inputs are printed in full, including those not looked at, whose tick stays empty. Of the
  // decisions just those with text appear, so their numbers can differ from the positions on the
  // screen.
  printRegister({
    title: 'Biên bản xem xét của lãnh đạo',
    subtitle: `ISO/IEC 17025 §8.9 — Kỳ ${row.nam}`,
    signs: ['Thư ký', 'Chủ trì'],
    body: html`<p>
        <b>Ngày họp:</b> ${showDay(row.ngayHop)} &emsp; <b>Địa điểm:</b> ${row.diaDiem}<br />
        <b>Chủ trì:</b> ${row.chuTri} &emsp; <b>Thư ký:</b> ${row.thuKy}<br />
        <b>Thành phần:</b>
        ${row.thanhPhan.map(({ hoTen, chucDanh }) => [hoTen, chucDanh && `(${chucDanh})`].filter(Boolean).join(' ')).join(', ')}
      </p>
      <h2>Nội dung xem xét</h2>
      ${printTable(REVIEW_INPUTS, [
        { label: '', show: ([letter]) => letter, centred: true },
        { label: 'Nội dung', show: ([, label]) => label },
        { label: 'Đã xét', show: ([letter]) => (row.dauVao[letter]?.daXet ? '✓' : ''), centred: true },
        {
          label: 'Kết quả',
          show: ([letter]) => html`<div style="white-space:pre-line">${row.dauVao[letter]?.ghi}</div>`,
        },
      ])}
      <h2>Quyết định và hành động</h2>
      ${printTable(decided(row), [
        { label: 'TT', show: (_one, at) => at + 1, centred: true },
        { label: 'Nội dung', show: ({ noiDung }) => noiDung },
        { label: 'Nhóm', show: ({ loai }) => labels[loai] },
        { label: 'Phụ trách', show: ({ nguoiThucHien }) => nguoiThucHien },
        { label: 'Hạn', show: ({ hanHoanThanh }) => showDay(hanHoanThanh), centred: true },
        { label: 'Trạng thái', show: ({ trangThai }) => labels[trangThai], centred: true },
      ])}
      <h2>Kết luận</h2>
      <div class="box">${row.ketLuan}</div>`,
  })
}

/**
 * Object.assign adds the three functions to the register itself and returns that same object, so
 * register and QlclXemXet are one and share the open row.
 */
export const QlclXemXet = Object.assign(register, { themTv, xoaTv, datTv })
publish({ QlclXemXet })
