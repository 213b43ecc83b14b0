// One letter of the batch: the paper at the left, what was read from it at the right.
import { numberField } from '#components/fields/number-field'
import { QUANTITY } from '#vpp/cart/quantity'
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { dateField } from '#components/fields/date-field'
import { unlessTyped } from '#components/fields/unless-typed'
import { filterSelect } from '#components/fields/select-field'
import { showDay } from '#utils/dates'
import { AWAITS_ISSUE } from '#vpp/constants'
import { allProducts } from '#vpp/page'
import { departmentNames } from '#vpp/people'
import { vbXacNhan } from './accept'
import { vbThemSP } from './add-product'
import { docNgayVN } from './core/reading'
import {
  isReady,
  type Letter,
  letters,
  type Line,
  vbBo,
  vbBoDong,
  vbChonSP,
  vbDocLai,
  vbDon,
  vbDonVi,
  setLineUnit,
  setReading,
  vbGoiY,
  vbNgoai,
  enterByHand,
  vbSL,
  setLineName,
  addLetterLine,
  waiting,
} from './batch'

/**
 * The letter's state picks the badge, and for 'read' isReady picks between two. States without a
 * case of their own, 'accepted' among them, fall to the default and show as received, so a new
 * state needs its own case here.
 */
function tag(letter: Letter) {
  const look = (kind: string, text: string) => html`<span class=${kind}>${text}</span>`
  switch (letter.state) {
    case 'waiting':
      return look('badge text-bg-light border', '⏳ Chờ đọc')
    case 'reading':
      return look('badge text-bg-light border', '🤖 AI đang đọc…')
    case 'read':
      // Being read is not enough to be confirmed. This is the same isReady test that enables the
      // confirm button in whatWasRead, so the badge and the button change together.
      return isReady(letter)
        ? look('badge text-bg-light border border-success', '✅ Sẵn sàng xác nhận')
        : look('k-st warn', 'Cần xử lý')
    case 'failed':
      return look('badge text-bg-light border border-danger', '❌ Lỗi đọc')
    case 'saving':
      return look('badge text-bg-light border', '💾 Đang lưu…')
    default:
      return look('k-st ok', 'Đã nhận')
  }
}

/**
 * Images scale to the column. Other types go to the browser's own viewer in a frame, where the
 * #view=FitH fragment asks a PDF viewer to fit the width. The frame is hidden below the lg
 * breakpoint, so on a narrow screen the link in the card's header is the way to such a file.
 */
const preview = ({ file, url }: Letter) =>
  file.type.startsWith('image/')
    ? html`<img src=${url} alt="Văn bản" class="w-100 border rounded" />`
    : html`<iframe
        src="${url}#view=FitH"
        title="Văn bản"
        class="w-100 border rounded d-none d-lg-block"
        style="height:min(70vh,34rem)"
      ></iframe>`

/**
 * The flag "on" drives both the colour and aria-pressed, so what is seen and what a screen reader
 * announces agree. Callers that leave it out get a plain, unpressed button.
 */
const chip = (label: unknown, press: () => unknown, on = false) =>
  html`<button
    type="button"
    class=${on ? 'btn btn-sm btn-primary' : 'btn btn-sm btn-outline-secondary'}
    aria-pressed=${on}
    @click=${press}
  >
    ${label}
  </button>`

/**
 * With an id the caller must supply a label element pointing at it; without one the label text
 * becomes both aria-label and placeholder. The trimmed text is put back into the field before it
 * is handed on, so " 5/ĐN " is shown and stored as "5/ĐN".
 */
const textInput = (label: string, value: string, change: (text: string) => void, id?: string) =>
  html`<input
    class="form-control"
    id=${id ?? nothing}
    aria-label=${id ? nothing : label}
    placeholder=${id ? nothing : label}
    maxlength="200"
    .value=${unlessTyped(value)}
    @change=${({ target }: Event) => {
      const field = target as HTMLInputElement
      field.value = field.value.trim()
      change(field.value)
    }}
  />`

/** What the clerk sees on a paper that the AI could not read. */
function byHand({ reading }: Letter, at: number) {
  // The assertion holds only because whatWasRead is the one caller and needs a reading itself. A
  // new caller must make sure that the letter has one.
  const { so_van_ban, ngay_van_ban, nguoi_lap, co_duyet_lanh_dao } = reading!
  // The reading keeps its date as text. The picked day is therefore written with showDay and
  // parsed again by docNgayVN for the date field, and both have to agree on the format.
  const change = (day: string) => setReading(at, { ngay_van_ban: showDay(day) })
  // The id given here must equal the id of the input, or the label loses its field. Ids end in the
  // letter's index, because several cards can stand on one page and ids must stay unique.
  const field = (id: string, label: string, input: unknown) =>
    html`<div class="col-sm-4"><label class="form-label" for=${id}>${label}</label>${input}</div>`
  // The key serves twice: as the start of the element's id and as the name of the property that
  // setReading receives. That is why its type admits just these two text fields of the reading.
  const text = (key: 'so_van_ban' | 'nguoi_lap', label: string, value: string) =>
    field(
      `${key}${at}`,
      label,
      textInput(label, value, (typed) => setReading(at, { [key]: typed }), `${key}${at}`),
    )
  // The checkbox uses live, which compares with the box as it is in the page and not with the last
  // rendered value. A click by the clerk would otherwise leave the box out of step when the
  // reading holds the same value as before.
  return html`<div class="row g-2 mb-2">
      ${text('so_van_ban', 'Số văn bản', so_van_ban)}
      ${field(`vbNgay${at}`, 'Ngày văn bản', dateField({ id: `vbNgay${at}`, value: docNgayVN(ngay_van_ban), past: true, change }))}
      ${text('nguoi_lap', 'Người lập', nguoi_lap)}
    </div>
    <label class="form-check mb-2">
      <input
        type="checkbox"
        class="form-check-input"
        .checked=${live(co_duyet_lanh_dao)}
        @change=${({ target }: Event) => setReading(at, { co_duyet_lanh_dao: (target as HTMLInputElement).checked })}
      />
      Có chữ ký duyệt của Tổng Giám đốc / Phó TGĐ
    </label>`
}

/** Also one that is not offered any more. */
const productOf = ({ productId, foundBy, ten }: Line) =>
  allProducts.find(({ id }) => id === productId)?.name ?? (productId && foundBy !== 'outside' ? ten : '')

/**
 * Here "letter" is the letter's index and "at" the line's index, while in byHand and whatWasRead
 * "at" is the letter's. Both are plain numbers, so swapping them compiles and changes the wrong
 * line.
 */
function lineRow(letter: number, line: Line, at: number) {
  const { ten, dvt, sl, ghiChu, productId, foundBy, suggestions, isDropped } = line
  const outside = foundBy === 'outside'
  // The name is empty while no product is chosen, and that keeps the two chips for goods outside
  // the catalogue on view. The change handler below calls productOf again on this same line
  // object, so a new choice shows at once only if it was written into that object.
  const known = productOf(line)
  // Dropped comes first: a dropped line without a product is struck through, not highlighted. The
  // highlight marks kept lines that still lack a product, the same ones that canhBaoVanBan counts
  // as unmatched.
  const look = isDropped ? 'text-decoration-line-through text-secondary' : productId ? '' : 'table-warning'
  return html`<tr class=${look}>
    <td class="k-wrap">
      ${
        line.isTyped
          ? [
              textInput('Tên hàng', ten, (text) => setLineName(letter, at, text)),
              textInput('ĐVT', dvt, (text) => setLineUnit(letter, at, text)),
            ]
          : html`<strong>${ten}</strong>${dvt ? ` (${dvt})` : ''}`
      }
      ${ghiChu ? html`<div class="text-secondary">${ghiChu}</div>` : nothing}
    </td>
    <td>
      <div style="width:5.5rem">
        ${numberField({
          label: `Số lượng ${ten}`,
          value: sl,
          disabled: isDropped,
          change: (quantity) => vbSL(letter, at, quantity ?? 0),
          ...QUANTITY,
        })}
      </div>
    </td>
    <td style="min-width:16rem">
      <input
        class="form-control form-control-sm"
        list="vbSanPham"
        aria-label="Sản phẩm cho ${ten}"
        placeholder=${outside ? 'Ngoài danh mục' : 'Chọn sản phẩm…'}
        .value=${unlessTyped(known)}
        ?disabled=${isDropped}
        @change=${({ target }: Event) => {
          const field = target as HTMLInputElement
          vbChonSP(letter, at, field.value)
          field.value = productOf(line) // the one before, where there is none of that name
        }}
      />
      <div class="d-flex flex-wrap gap-1 mt-1">
        ${
          isDropped || productId
            ? nothing
            : suggestions.map(({ id, likeness }) =>
                chip(`${allProducts.find((one) => one.id === id)?.name ?? id} ${likeness.toFixed(2)}`, () =>
                  vbGoiY(letter, at, id),
                ),
              )
        }
        ${
          isDropped || known
            ? nothing
            : [
                chip('Ngoài danh mục', () => vbNgoai(letter, at), outside),
                chip('➕ Thêm vào danh mục', () => vbThemSP(letter, at)),
              ]
        }
        ${chip(isDropped ? 'Lấy lại dòng' : 'Bỏ dòng', () => vbBoDong(letter, at))}
      </div>
    </td>
  </tr>`
}

/**
 * The list is built anew on each call from the waiting orders. The entry 'moi' closes it, so there
 * is still something to choose when no order waits.
 */
const orderChoices = () => [
  ...waiting.map(({ id, maDK, department, requesterName, items }) => ({
    value: id,
    label: `${maDK || '—'} · ${department} · ${requesterName} · ${items.length} món`,
  })),
  { value: 'moi', label: 'Không có đơn chờ: tạo đơn mới từ văn bản' },
]

/**
 * Builds the working area from top to bottom: typed fields or read facts, the checks, the
 * department and order selects, the lines, the buttons. It changes nothing itself; each control
 * passes the letter's index to a function that does.
 */
function whatWasRead(letter: Letter, at: number) {
  const { department, orderId, lines, checks } = letter
  // rightSide comes here after ruling out the failed, waiting, reading and accepted states. The
  // assertion relies on a letter in the states left, 'read' and 'saving', having its reading.
  const result = letter.reading!
  // A signer whose signature was not seen stays in the list with "(chưa ký)" after the name, so
  // the clerk can tell a printed name from a signed one.
  const signers = result.nguoi_ky.map(
    ({ chuc_danh, ho_ten, co_chu_ky }) => `${chuc_danh} ${ho_ten}${co_chu_ky ? '' : ' (chưa ký)'}`,
  )
  // A typed letter gets no fact list, because byHand shows its values as editable fields. For the
  // others, rows with empty text are filtered out below, so no heading stands without a value.
  const facts: [string, string][] = letter.isTyped
    ? []
    : [
        ['Mã đăng ký', result.ma_dk],
        ['Số văn bản', result.so_van_ban],
        ['Ngày', result.ngay_van_ban],
        ['Trích yếu', result.trich_yeu],
        ['Kỳ hạn', result.ky_han],
        ['Người lập', result.nguoi_lap],
        ['Người ký', signers.join('; ')],
        ['AI ghi chú', result.ghi_chu_ai],
      ]
  // The letter's own department is added to the known names so that the select can show it even
  // when departmentNames lacks it; the Set removes the double when it does not. The order select
  // loses its "-- Chọn đơn --" entry once an order is chosen.
  return html`${letter.isTyped ? byHand(letter, at) : nothing}
    <dl class="k-facts mb-2">
      ${facts
        .filter(([, text]) => text)
        .map(
          ([name, text]) =>
            html`<dt>${name}</dt>
              <dd>${text}</dd>`,
        )}
    </dl>
    ${checks.map(
      ({ kind, text }) =>
        html`<div class=${kind === 'blocks' ? 'alert alert-danger p-2 mb-1' : 'alert alert-warning p-2 mb-1'}>
          ${kind === 'blocks' ? '⛔' : 'ℹ️'} ${text}
        </div>`,
    )}
    <div class="k-bar my-2">
      ${filterSelect(
        '',
        'Đơn vị',
        choices(
          [...new Set([...departmentNames(), ...(department ? [department] : [])])],
          department,
          '-- Chọn đơn vị --',
        ),
        (value) => vbDonVi(at, value),
      )}
      ${filterSelect('', 'Đơn đăng ký', choices(orderChoices(), orderId, orderId ? undefined : '-- Chọn đơn --'), (value) => vbDon(at, value))}
    </div>
    <div class="k-scroll">
      <table class="table k-table">
        <thead>
          <tr>
            <th>Văn bản ghi</th>
            <th>Số lượng</th>
            <th>Sản phẩm</th>
          </tr>
        </thead>
        <tbody>
          ${lines.map((line, number) => lineRow(at, line, number))}
        </tbody>
      </table>
    </div>
    <div class="k-bar mt-2">
      ${letter.isTyped ? html`<button type="button" class="btn btn-outline-secondary" @click=${() => addLetterLine(at)}>＋ Thêm dòng</button>` : nothing}
      ${busyButton('✅ Xác nhận nhận văn bản', () => vbXacNhan(at), { disabled: !isReady(letter) })}
      <button type="button" class="btn btn-outline-secondary" @click=${() => vbBo(at)}>Bỏ tệp này</button>
    </div>`
}

/**
 * Each early return handles states with nothing to edit. Their order does not matter, since a
 * letter has one state, but the last return takes whatever is left, so a new state without a
 * branch would end up in the editing form.
 */
function rightSide(letter: Letter, at: number) {
  const { state, problem, acceptedInto, department, lines } = letter
  if (state === 'failed')
    return html`<div class="alert alert-danger">${problem}</div>
      <div class="k-bar">
        <button type="button" class="btn btn-primary" @click=${() => vbDocLai(at)}>🔄 Đọc lại</button>
        <button type="button" class="btn btn-outline-secondary" @click=${() => enterByHand(at)}>✍️ Nhập tay</button>
        <button type="button" class="btn btn-outline-secondary" @click=${() => vbBo(at)}>Bỏ tệp này</button>
      </div>`
  // Both states show one message; only the badge from tag tells a letter in the queue from one
  // being read.
  if (state === 'waiting' || state === 'reading')
    return html`<p role="status">
      <span class="spinner-border spinner-border-sm" aria-hidden="true"></span> AI đang đọc văn bản (5–15 giây)…
    </p>`
  if (state === 'accepted')
    return html`<div class="alert alert-success">
      Đã nhận văn bản — đơn <b>${acceptedInto}</b> của ${department} chuyển sang <b>${AWAITS_ISSUE}</b> (${lines.length}
      dòng hàng).
    </div>`
  // A letter being saved also comes here. Its form stays visible, and veThe makes it inert
  // meanwhile.
  return whatWasRead(letter, at)
}

/**
 * The position is looked up by object identity at each render, and the card's handlers keep that
 * number. When letters are removed or reordered the cards must be rendered again, or a button
 * would act on another letter. A copy of a letter would get -1.
 */
export function veThe(letter: Letter) {
  const at = letters.indexOf(letter)
  // Once accepted, the preview goes and the result takes the full width. The header with its link
  // to the file stays in every state.
  return html`<article class="card mb-3" data-letter=${at}>
    <div class="card-header k-bar align-items-center">
      <strong class="text-break">📄 ${letter.fileName}</strong>
      <a href=${letter.url} target="_blank" rel="noopener">Mở tệp ↗</a> <span class="k-push">${tag(letter)}</span>
    </div>
    <div class="card-body row g-3" ?inert=${letter.state === 'saving' /* what is changed now would miss the order */}>
      ${letter.state === 'accepted' ? nothing : html`<div class="col-lg-5">${preview(letter)}</div>`}
      <div class=${letter.state === 'accepted' ? 'col-12' : 'col-lg-7'}>${rightSide(letter, at)}</div>
    </div>
  </article>`
}
