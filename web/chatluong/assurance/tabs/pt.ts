// Proficiency tests: the rounds of outside programmes in which the laboratory takes part, and how it did.
import { isPending } from '#chatluong/assurance/core/corrections-rules'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { chart } from '#components/pictures/chart'
import { type Choice, choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, askOnce } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField, typedNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import type { Attachment } from '#records/attachments'
import { type PtRound, type PtRow, PT_ROUNDS_FIELDS } from '#records/laboratory-assurance'
import { providers, proficiencyRounds } from '#chatluong/assurance/assurance-books'
import { offerAssurance } from '#chatluong/assurance/assurance-module'
import { addCorrection, nextCorrectionNumber } from '#chatluong/assurance/corrections'
import { sheetLink } from '#chatluong/assurance/sheet-link'
import { attachments } from '#chatluong/frame/attachments'
import { assuredIndicator } from '#chatluong/assurance/core/assured'
import {
  belongsTo,
  changeCell,
  groupOf,
  groupIndicators,
  isDouble,
  nextRound,
} from '#chatluong/assurance/core/proficiency'
import { huongDanPhuongPhapHtml } from '#chatluong/catalogs/guides'
import { timCAR } from '#chatluong/assurance/raised-corrections'
import { knowPeople, personChoices, personName } from '#chatluong/frame/organisation'
import { registerFields } from '#chatluong/register-frame/register-form'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { registerList } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'
import { showDay, today, thisYear } from '#utils/dates'

/**
 * A code that is not among the indicators is shown as it stands, so an old round still has
 * something to read in its rows.
 */
const labelOf = (code: string) => assuredIndicator(code)?.label ?? code
/**
 * The name of a round in the list, the chart, the messages and the print. Group SVR, round 2 of
 * 2025 reads "SVR đợt 2/2025"; without a year an ellipsis takes its place.
 */
const nameOf = ({ nam, dot, ...one }: PtRound) => `${groupOf(one)} đợt ${dot}/${nam || '…'}`
/**
 * Figures start as null and not 0, because 0 is a real result: `scores` leaves out a z of null but
 * draws a 0, and `removeIndicator` asks first when a result is there. Each call makes its own
 * `hoSo` array, so no two rows share a list of files.
 */
const emptyRow = (ma: string): PtRow => ({
  ma,
  nguoiThucHien: '',
  kqPhong: null,
  giaTriGan: null,
  sd: null,
  z: null,
  kyHieu: null,
  hoSo: [],
  ghiChu: '',
})

/**
 * `as const` keeps the field names as literal types. `files` takes its permitted fields from them,
 * so a new entry must name a field of the round that holds attachments.
 */
const documents = [
  ['tepDangKy', 'Đăng ký tham gia'],
  ['tepPhanCong', 'Phân công, hướng dẫn'],
  ['tepBaoCao', 'Báo cáo của nhà cung cấp'],
  ['tepKhac', 'Giấy tờ khác'],
] as const

/**
 * Holds the state the functions below share: `row` is the round being edited, `open` its id, empty
 * until a new round is first saved. The controls change `row` and redraw; `luu` is what stores it.
 * `list` and `detail` can be named here, ahead of their code, because function declarations are
 * hoisted.
 */
export const proficiencyRegister: Register<PtRound> = labRegister<PtRound>({
  book: proficiencyRounds,
  pane: 'ptPane',
  holds: PT_ROUNDS_FIELDS,
  rights: ['canInput', 'canApprove', 'canManageHR'],
  refusal: 'Không đủ quyền',
  create() {
    const nam = thisYear()
    // The number is counted from the year alone here. `changeGroup` counts it again for a round
    // not yet saved, once the group is known.
    return {
      nam,
      dot: nextRound(proficiencyRounds.rows, { nam }),
      nhom: 'SVR',
      chuongTrinh: '',
      nhaCungCap: '',
      tuNgay: '',
      denNgay: '',
      chiTieu: [],
      createdBy: me.name,
    }
  },
  wholeNumbers: ['nam', 'dot'],
  ofYear: (round) => ({ dot: nextRound(proficiencyRounds.rows, round) }),
  // A returned text is the reason for refusing, undefined lets the round pass. An empty or 0 year
  // or number is refused first, since the search for a double needs both. The name of the last
  // editor is set only after both tests.
  check(row) {
    if (!row.nam || !row.dot) return 'Nhập năm và đợt'
    if (isDouble(proficiencyRounds.rows, row)) return `Đã có hồ sơ ${nameOf(row)}`
    row.updatedBy = me.name
    return undefined
  },
  saved: () => 'Đã lưu hồ sơ đợt PT',
  deletion: (row) => ({ title: 'Xóa đợt', message: nameOf(row) }),
  // The same key as in `followed` of the list below, where it gets its wording.
  followed: () => 'pt',
  followsOnlyAdding: true,
  staysOpen: true,
  list,
  detail,
})

/**
 * Must have an entry for every symbol offered in `resultRow`: `symbol` reads it with `!`, so a new
 * symbol without one would pass the type check and get no proper class.
 */
const looks: Record<string, string> = { Đạt: 'k-st ok', '1*': 'k-st warn', '2*': 'k-st bad' }
const symbol = ({ kyHieu }: PtRow) => (kyHieu ? html`<span class=${looks[kyHieu]!}>${kyHieu}</span>` : '—')

function list() {
  return html`${registerList(proficiencyRegister, {
    title: 'Thử nghiệm thành thạo',
    notice: 'ISO/IEC 17025 §7.7.2 — so sánh liên phòng.',
    form: 'QA-PT',
    rows: proficiencyRegister.ds().filter(({ deleted }) => !deleted),
    add: 'Đợt mới',
    empty: 'Chưa có đợt thử nghiệm thành thạo nào',
    followed: { pt: 'đợt thử nghiệm thành thạo' },
    columns: [
      { label: 'Đợt', show: nameOf },
      { label: 'Chương trình', show: ({ chuongTrinh }) => chuongTrinh, wrap: true },
      { label: 'Nhà cung cấp', show: ({ nhaCungCap }) => nhaCungCap, wrap: true },
      { label: 'Thời gian', show: ({ tuNgay, denNgay }) => [tuNgay, denNgay].filter(Boolean).map(showDay).join(' – ') },
      {
        label: 'Kết quả',
        show: ({ chiTieu }) =>
          html`${chiTieu.map((row) => html`<span class="me-2 text-nowrap">${labelOf(row.ma)} ${symbol(row)}</span>`)}`,
        wrap: true,
      },
    ],
  })}
  ${scores()}`
}

/** The z-scores of the last rounds, indicator by indicator. */
function scores() {
  // The filter already gives a new array, so `reverse`, which works in place, cannot turn the rows
  // of the book. Labels and points are both taken from `past` and so stay in the same order.
  const past = [...proficiencyRounds.rows].filter(({ deleted }) => !deleted).reverse()
  // Only indicators with at least one score get a line. A z of 0 counts, as the test is for null.
  const keys = [...new Set(past.flatMap(({ chiTieu }) => chiTieu.filter(({ z }) => z !== null).map(({ ma }) => ma)))]
  if (!keys.length) return nothing
  // Equal ends make a level line. Four are drawn, at 2 and -2 in one colour and at 3 and -3 in
  // another, so a score of 2.4 lies visibly between the two limits.
  const bound = (value: number, color: string) => ({
    type: 'line' as const,
    yMin: value,
    yMax: value,
    borderColor: color,
    borderDash: [6, 4],
    borderWidth: 1,
  })
  // Every series needs one point for each label, so a round without the indicator gives null.
  // Scores 0.5, none and 1.2 become 0.5, null, 1.2, and `spanGaps` draws the line across the gap.
  // The axis is suggested from -3.5 to 3.5, which keeps the limits at 3 in view when all scores
  // are small, yet lets a larger score widen it.
  return html`<h3 class="h6 mt-4">Z-score qua các đợt</h3>
    ${chart(
      {
        type: 'line',
        data: {
          labels: past.map(nameOf),
          datasets: keys.map((code) => ({
            label: labelOf(code),
            data: past.map(({ chiTieu }) => chiTieu.find((row) => row.ma === code)?.z ?? null),
            spanGaps: true,
          })),
        },
        options: {
          scales: { y: { suggestedMin: -3.5, suggestedMax: 3.5 } },
          plugins: {
            annotation: {
              annotations: [bound(2, '#b26b00'), bound(-2, '#b26b00'), bound(3, '#a61b1b'), bound(-3, '#a61b1b')],
            },
          },
        },
      },
      { label: 'Z-score của các đợt thử nghiệm thành thạo' },
    )}`
}

// ---- the open round

function detail(round: PtRound) {
  // Asked once for each drawing and handed on to rows and files, so that the whole form is either
  // open to changes or not.
  const may = proficiencyRegister.may()
  const group = groupOf(round)
  // The group has its own select and does not go through `registerFields`, because changing it can
  // drop indicators and must pass through `changeGroup`.
  return html`<div class="k-bar align-items-center mb-3">
      <button type="button" class="btn btn-outline-secondary" @click=${proficiencyRegister.leave}>← Danh sách</button>
      <h2 class="h5 m-0">${proficiencyRegister.open ? nameOf(round) : 'Đợt mới'}</h2>
      <div class="d-flex gap-2 k-push">
        <button type="button" class="btn btn-outline-secondary" @click=${printPT}>🖨 In</button>
        ${may ? busyButton('💾 Lưu', saveRound) : nothing}
      </div>
    </div>
    <div class="card card-body">
      <div class="row g-3 mb-3">
        ${selectField(
          'ptNhom',
          'Nhóm chỉ tiêu',
          choices(['SVR', 'Latex'], group),
          (value) => changeGroup(value as 'SVR' | 'Latex'),
          { look: 'col-sm-6 col-lg-4', disabled: !may },
        )}
      </div>
      ${registerFields(proficiencyRegister, [
        { name: 'nam', label: 'Năm', kind: 'number', required: true },
        { name: 'dot', label: 'Đợt', kind: 'number', required: true },
        { name: 'chuongTrinh', label: 'Chương trình' },
        { name: 'nhaCungCap', label: 'Nhà cung cấp', suggest: providerNames() },
        { name: 'tuNgay', label: 'Từ ngày', kind: 'date' },
        { name: 'denNgay', label: 'Đến ngày', kind: 'date' },
      ])}
      <h3 class="h6 mt-4">Chỉ tiêu, phân công và kết quả</h3>
      <div class="k-scroll">
        <table class="table k-table k-edit k-stack align-middle mb-2">
          <thead>
            <tr>
              <th>Chỉ tiêu</th>
              <th>Người thực hiện</th>
              <th class="k-num">KQ phòng</th>
              <th class="k-num">Giá trị ấn định</th>
              <th class="k-num">SD</th>
              <th class="k-num">Z-score</th>
              <th>Ký hiệu</th>
              <th>Ghi chú</th>
              <th>Hồ sơ</th>
              <th></th>
            </tr>
          </thead>
          <tbody>
            ${round.chiTieu.map((row, at) => resultRow(round, row, at, may))}
          </tbody>
        </table>
      </div>
      ${may ? html`<div>${button('+ Thêm chỉ tiêu', addIndicator)}</div>` : nothing}
      <h3 class="h6 mt-4">Giấy tờ của đợt</h3>
      <div class="row g-3">
        ${documents.map(
          ([field, label]) =>
            html`<div class="col-sm-6 col-lg-3">
              <b>${label}</b>
              ${files(round, field, round[field], may)}
            </div>`,
        )}
      </div>
    </div>`
}

/**
 * Suggestions come from the book of providers and from earlier rounds, so a name once typed into a
 * round is offered again without being in the book. Doubles and empty names are dropped.
 */
const providerNames = () =>
  [
    ...new Set([
      ...providers.rows.map(({ ten, name }) => ten || name),
      ...proficiencyRounds.rows.map((one) => one.nhaCungCap),
    ]),
  ].filter((name): name is string => !!name)

/** Files of the round or of one of its rows, which may be moved or replaced while a file is being sent. */
function files(
  round: PtRound,
  field: (typeof documents)[number][0] | 'hoSo',
  list: Attachment[] | undefined,
  may: boolean,
) {
  // Finds the holder by the identity of its list, not by position. If the first row is removed
  // while a file for the third is being sent, that row is now second and is still found. False
  // means that nobody holds this very list any more, because it was replaced meanwhile.
  function put(from: Attachment[] | undefined, to: Attachment[] | undefined) {
    const holders: { [name in typeof field]?: Attachment[] }[] = field === 'hoSo' ? round.chiTieu : [round]
    const holder = holders.find((one) => one[field] === from)
    if (holder) Object.assign(holder, { [field]: to })
    return !!holder
  }
  async function store(next: Attachment[]) {
    // Must come before anything is changed: `luu` works on the round that is open now, and after a
    // switch that would be another one.
    if (proficiencyRegister.row !== round) throw new Error('đợt đã đóng trước khi tệp được lưu')
    // Two files sent from the same drawing both start from the same `list`. The one that finishes
    // second no longer finds it and is refused, where otherwise it would overwrite the first.
    if (!put(list, next)) throw new Error('hồ sơ đã đổi trong lúc tải tệp, hãy thử lại')
    if (await proficiencyRegister.luu(true)) return
    // Takes the change back when the save is refused, so the form does not show a file the stored
    // round lacks. The search is for `next`, which by now is what the holder has.
    put(next, list)
    redraw()
    // An error and not a quiet return, so that the caller does not take the file for stored.
    throw new Error('hồ sơ chưa lưu được')
  }
  if (!may && !list?.length) return html`<div class="text-secondary">chưa có</div>`
  return attachments({
    files: list,
    // The path needs the id of the round, so a new round is saved first. `||` binds before `?`:
    // already open or just saved gives the path, a refused save gives an empty one. `open` is read
    // again after the wait, when the id exists.
    folder: async () =>
      proficiencyRegister.open || (await proficiencyRegister.luu(true)) ? `ptRecords/${proficiencyRegister.open}` : '',
    ...(may && {
      // Without the right, `may` is false and spreading it adds nothing, so neither adding nor
      // removing is offered.
      add: (file: Attachment) => store([...(list ?? []), { ...file, nguoi: me.name }]),
      remove: (file: Attachment) => store((list ?? []).filter((one) => one !== file)),
    }),
    label: '📎 Thêm tệp',
    removing: 'Xóa tệp này khỏi hồ sơ?',
    added: 'Đã tải tệp lên',
  })
}

/** Also one whose number the round could not keep. */
const sheetOf = ({ correctiveActionId, ma }: PtRow) =>
  timCAR(correctiveActionId, 'PT', proficiencyRegister.open || undefined, ma)

/**
 * The controls pass on `at` and not `row`, because `setCell` puts a new object in the place of the
 * old one at each change.
 */
function resultRow(round: PtRound, row: PtRow, at: number, may: boolean) {
  const indicator = assuredIndicator(row.ma)
  const sheet = sheetOf(row)
  const choose = (field: keyof PtRow, label: string, options: readonly (string | Choice)[], first?: string) =>
    html`<select
      class="form-select"
      style="min-width:7.5rem"
      aria-label="${label}, ${labelOf(row.ma)}"
      ?disabled=${!may}
      @change=${({ target }: Event) => setCell(at, field, (target as HTMLSelectElement).value)}
    >
      ${choices(options, row[field] as string, first)}
    </select>`
  // Only the z-score may be negative; the other three fields take no sign.
  const number = (field: 'kqPhong' | 'giaTriGan' | 'sd' | 'z', label: string) =>
    html`<td style="min-width:6.5rem;flex-basis:6.5rem" data-label=${label}>
      ${numberField({
        label: `${label}, ${labelOf(row.ma)}`,
        value: row[field],
        disabled: !may,
        signed: field === 'z',
        change: (value) => setCell(at, field, value),
      })}
    </td>`
  // Only indicators of the round's group are offered, so a row cannot be moved out of its group by
  // this select.
  const own = groupIndicators(groupOf(round)).map(({ key, label }) => ({ value: key, label }))
  // The method kept in the row goes before the present one of the indicator, so an old result
  // still shows the method it was entered under. In the last cell a sheet, once found, is linked
  // whatever the symbol is now; the button to raise one appears only for 2* and only with the
  // right to edit.
  return html`<tr>
    <td>
      ${may ? choose('ma', 'Chỉ tiêu', own) : labelOf(row.ma)}
      <div class="small text-secondary">${row.phuongPhap || indicator?.method} ${huongDanPhuongPhapHtml(row.ma)}</div>
    </td>
    <td class="k-whole">
      ${may ? choose('nguoiThucHien', 'Người thực hiện', personChoices(row.nguoiThucHien), '— chọn KNV —') : personName(row.nguoiThucHien)}
    </td>
    ${number('kqPhong', 'KQ phòng')} ${number('giaTriGan', 'Giá trị ấn định')} ${number('sd', 'SD')}
    ${number('z', 'Z-score')}
    <td data-label="Ký hiệu">${may ? choose('kyHieu', 'Ký hiệu', ['Đạt', '1*', '2*'], '—') : symbol(row)}</td>
    <td data-label="Ghi chú">
      <input
        class="form-control"
        style="min-width:8rem"
        aria-label="Ghi chú, ${labelOf(row.ma)}"
        ?disabled=${!may}
        .value=${unlessTyped(row.ghiChu)}
        @change=${({ target }: Event) => setCell(at, 'ghiChu', (target as HTMLInputElement).value)}
      />
    </td>
    <td data-label="Hồ sơ">${files(round, 'hoSo', row.hoSo, may)}</td>
    <td>
      <div class="d-flex align-items-center gap-1">
        ${
          sheet
            ? html`<div class="d-flex flex-column align-items-start gap-1">
                ${sheetLink(sheet, row.kyHieu !== '2*')}
              </div>`
            : may && row.kyHieu === '2*'
              ? busyButton('Lập phiếu HĐKP', () => raiseCorrection(at), { look: 'btn btn-sm btn-outline-danger' })
              : nothing
        }
        ${
          may
            ? html`<button
                type="button"
                class="btn btn-link text-danger"
                title="Bỏ chỉ tiêu"
                aria-label="Bỏ chỉ tiêu ${labelOf(row.ma)}"
                @click=${() => removeIndicator(at)}
              >
                🗑
              </button>`
            : nothing
        }
      </div>
    </td>
  </tr>`
}

// ---- what its controls do

export const openRound = (id?: string) => proficiencyRegister.mo(id)
const closeRound = () => proficiencyRegister.dong()
/** A laboratory that fails is off by 3 or 5, not by thousands: that is a digit too many. */
const FAR_OFF = 10
async function saveRound() {
  const { row } = proficiencyRegister
  // Counts either sign: -31 is doubted, 5 is not, and exactly 10 still passes. An empty score
  // becomes 0 through `Number` and raises no doubt.
  const far = row?.chiTieu.filter(({ z }) => Math.abs(Number(z)) > FAR_OFF) ?? []
  const doubts = far.map(({ ma, z }) => `${labelOf(ma)}: z-score ${typedNumber(z)}`)
  // False both when no round is open and when the user does not confirm; only otherwise does the
  // result of the save decide.
  return row && (await askOnce(doubts, row)) ? proficiencyRegister.luu() : false
}
const setField = (field: string, value: unknown) => proficiencyRegister.dat(field, value)

/** A bad result does not vanish under its corrective action, nor become that of another indicator. */
function isHeld(row: PtRow) {
  const sheet = sheetOf(row)
  // Only a sheet that is still pending holds its row. Once it is closed, the indicator may be
  // changed or removed. The check also tells the user why, so its callers need no message of their
  // own.
  const held = !!sheet && isPending(sheet)
  if (held)
    showToast(
      `${labelOf(row.ma)} có phiếu ${sheet.carCode} chưa đóng: đóng phiếu rồi mới đổi hay bỏ chỉ tiêu`,
      'warning',
    )
  return held
}

function setCell(at: number, field: keyof PtRow, value: unknown) {
  const row = proficiencyRegister.row?.chiTieu[at]
  // Only a change of the indicator itself is held back; figures, symbol and note can be corrected
  // while the sheet is pending.
  if (row && !(field === 'ma' && isHeld(row))) {
    const changed = changeCell(row, field, value)
    // Entering a result or changing the indicator stamps the present method on the row, or '' for
    // an unknown code. Other changes, such as a note, leave the stored method alone, so a later
    // change of method does not rewrite old results.
    const isMeasured = field === 'kqPhong' || field === 'ma'
    proficiencyRegister.row!.chiTieu[at] = isMeasured
      ? { ...changed, phuongPhap: assuredIndicator(changed.ma)?.method ?? '' }
      : changed
  }
  // Also runs after a refusal, to draw the row again from its unchanged data.
  redraw()
}

async function changeGroup(group: 'SVR' | 'Latex') {
  const round = proficiencyRegister.row
  if (!round || groupOf(round) === group) return
  const dropped = round.chiTieu.filter((row) => !belongsTo(group, row))
  // Comes before the question, as a held row rules out the change whatever the answer. `some`
  // stops at the first one, so the user gets one message and not one for each row.
  if (dropped.some(isHeld)) return redraw()
  const others = dropped.length
  const text = `Đổi sang nhóm ${group} sẽ bỏ ${others} chỉ tiêu không thuộc nhóm này. Tiếp tục?`
  // Asked only when rows would be lost; changing the group of an empty round goes straight
  // through.
  if (others && !(await ask({ title: 'Đổi nhóm chỉ tiêu', text, yes: 'Đổi nhóm' }))) return redraw()
  // Filtered afresh from the round and not worked out from `dropped`, since the rows may have
  // changed while the question was open.
  round.chiTieu = round.chiTieu.filter((row) => belongsTo(group, row))
  round.nhom = group
  // Only a round not yet saved is renumbered; a stored one keeps the number it is known by. `nhom`
  // has to be set before this, because the round itself is what `nextRound` gets.
  if (!proficiencyRegister.open) round.dot = nextRound(proficiencyRounds.rows, round)
  redraw()
}

function addIndicator() {
  const round = proficiencyRegister.row
  if (!round) return
  // Takes the first indicator of the group that the round lacks: with the first and third present,
  // the second is added. No indicator is thus added twice, and when none is left the user is told
  // so.
  const next = groupIndicators(groupOf(round)).find(({ key }) => !round.chiTieu.some(({ ma }) => ma === key))
  if (!next) return showToast(`Đã thêm hết chỉ tiêu nhóm ${groupOf(round)}`, 'warning')
  round.chiTieu = [...round.chiTieu, emptyRow(next.key)]
  redraw()
}

async function removeIndicator(at: number) {
  const round = proficiencyRegister.row
  const row = round?.chiTieu[at]
  if (!round || !row || isHeld(row)) return
  // A measured 0 or a score of 0 counts as filled. A row without result, score and files goes
  // without a question, even if a person or a note was entered.
  const filled = row.kqPhong !== null || row.z !== null || row.hoSo.length
  if (
    filled &&
    !(await ask({
      title: `Bỏ chỉ tiêu ${labelOf(row.ma)}?`,
      text: 'Kết quả và hồ sơ của chỉ tiêu này không còn trong đợt.',
      yes: 'Bỏ chỉ tiêu',
      danger: true,
    }))
  )
    return
  // Removed by identity, because `at` may point to another row after the wait for the answer.
  round.chiTieu = round.chiTieu.filter((one) => one !== row)
  redraw()
}

/** A corrective action for an unsatisfactory result. */
async function raiseCorrection(at: number) {
  const round = proficiencyRegister.row
  const row = round?.chiTieu[at]
  if (!round || !row) return
  // Asked here as well as in the row, since this function is also offered outside the form, and a
  // second call must not raise a second sheet for the same result.
  if (sheetOf(row)) return showToast('Chỉ tiêu này đã có phiếu HĐKP', 'warning')
  // The sheet refers to its round by id, so a new round has to be saved first. If that is refused,
  // no sheet is made.
  if (!proficiencyRegister.open && !(await proficiencyRegister.luu(true))) return
  const { nam, dot, chuongTrinh, nhaCungCap } = round
  // A missing score is written as "?" in the description, so that it cannot be read as 0.
  const z = row.z === null ? '?' : typedNumber(row.z)
  let carCode: string
  try {
    // The sheet is stored first, then its id goes into the row, then the round is saved. If this
    // step fails, the row has no reference to a sheet that does not exist.
    const sheet = await addCorrection({
      carCode: nextCorrectionNumber('yhk', +nam),
      createdDate: today(),
      source: 'PT',
      sourceId: proficiencyRegister.open!,
      indicator: row.ma,
      issueDescription: `PT ký hiệu 2* — chỉ tiêu ${labelOf(row.ma)}, Z-score = ${z} (đợt ${dot}/${nam}, chương trình: ${chuongTrinh}, nhà cung cấp: ${nhaCungCap})`,
      status: 'open',
    })
    // Its cells may have been changed meanwhile.
    Object.assign(round.chiTieu.find(({ ma }) => ma === row.ma) ?? row, { correctiveActionId: sheet.id })
    carCode = sheet.carCode
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  // If this save is refused the sheet exists all the same; `sheetOf` can still find it by the
  // round and the indicator.
  if (await proficiencyRegister.luu(true)) showToast(`Đã lập ${carCode}`, 'success')
}

async function printPT() {
  // The row is read only after this wait, so that the print shows the renewed round and not an
  // object held from before.
  await proficiencyRegister.renew()
  const round = proficiencyRegister.row
  if (!round) return
  const { chuongTrinh, nhaCungCap, tuNgay, denNgay, chiTieu } = round
  // The table below asks for each name on the spot, so the people must be known by then.
  await knowPeople(...chiTieu.map(({ nguoiThucHien }) => nguoiThucHien))
  printRegister({
    title: 'Phiếu theo dõi thử nghiệm thành thạo',
    subtitle: `ISO/IEC 17025 §7.7.2 — ${nameOf(round)}`,
    form: 'QA-PT',
    wide: true,
    signs: ['Người lập', 'Lãnh đạo phòng'],
    body: html`<p>
        <b>Chương trình:</b> ${chuongTrinh} &emsp; <b>Nhà cung cấp:</b> ${nhaCungCap} &emsp; <b>Thời gian:</b>
        ${[tuNgay, denNgay].filter(Boolean).map(showDay).join(' – ')}
      </p>
      ${printTable(chiTieu, [
        { label: 'TT', show: (_row, at) => at + 1, centred: true },
        { label: 'Chỉ tiêu', show: ({ ma }) => labelOf(ma) },
        { label: 'Phương pháp', show: ({ ma, phuongPhap }) => phuongPhap || assuredIndicator(ma)?.method },
        { label: 'Người thực hiện', show: ({ nguoiThucHien }) => personName(nguoiThucHien) },
        { label: 'KQ phòng', show: ({ kqPhong }) => typedNumber(kqPhong), centred: true },
        { label: 'Giá trị ấn định', show: ({ giaTriGan }) => typedNumber(giaTriGan), centred: true },
        { label: 'SD', show: ({ sd }) => typedNumber(sd), centred: true },
        { label: 'Z-score', show: ({ z }) => typedNumber(z), centred: true },
        { label: 'Đánh giá', show: ({ kyHieu }) => kyHieu, centred: true },
        { label: 'Ghi chú', show: ({ ghiChu }) => ghiChu },
      ])}`,
  })
}

/**
 * Only an empty holder, whose id must equal the `pane` of the register. It has to be on the page
 * before `open` has the register draw into it.
 */
export const view = () => html`<div id="ptPane"></div>`
export const open = () => proficiencyRegister.render()

const operations = {
  openRound,
  closeRound,
  saveRound,
  _ptSet: setField,
  _ptSetCell: setCell,
  _ptDoiNhom: changeGroup,
  _ptThemChiTieu: addIndicator,
  _ptXoaChiTieu: removeIndicator,
  _ptTaoCAR: raiseCorrection,
  printPT,
}
offerAssurance(operations)
type Operations = typeof operations
declare module '#chatluong/assurance/assurance-module' {
  interface Assurance extends Operations {}
}
