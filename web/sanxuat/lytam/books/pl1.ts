// The deployment sheet: written once a day by the technician, cell by cell, also by two people at the same time.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { dateField } from '#components/fields/date-field'
import { keptForm } from '#components/forms/field-form'
import { narrow } from '#components/page/narrow'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type Assignment, type DeploymentSheet, FAC } from '#records/latex-workbook'
import { tidyTime, printButton, bookHeading, formHeading } from '#sanxuat/lytam/cells'
import {
  wholeSheet,
  cellValue,
  RECEPTION_WORK,
  type Sheet,
  suggestedContent,
  withTyped,
} from '#sanxuat/lytam/deployment'
import { workOf } from '#sanxuat/late-work'
import { saySaved, whenDayKnown } from '#sanxuat/lytam/parts'
import { printForm } from '#sanxuat/lytam/print/paper'
import {
  readDay,
  addToWorkbook,
  mayOrRefuse,
  signedInPerson,
  mayDo,
  refNgay,
  TabLyTam,
  isDayUnread,
} from '#sanxuat/lytam/workbook'
import { addDays, timeOf, showDay } from '#utils/dates'
import { serverTimestamp } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { onChanged } from '#utils/news'

/** What was typed and is not stored yet, by day and cell. It stays while other days and books are looked at. */
const drafts = new Map<string, Map<string, string>>()
// A day keeps its map after everything in it was saved, so the sizes of the maps count and not the
// number of days.
askBeforeLeaving(() => [...drafts.values()].some(({ size }) => size > 0))
/**
 * For a day without a draft this is a new map that is not in `drafts` yet; whoever writes into it
 * has to put it there, as `type` does.
 */
const draftOf = (day = TabLyTam._ngay) => drafts.get(day) ?? new Map<string, string>()
/** What stood in these cells when somebody began to type in them. */
const before = new Map<string, string>()
/**
 * Every way into a cell leads through here: typing, the suggestion and the return of a kept draft.
 * `day` is given when a kept draft comes back, since it belongs to the day it was typed for.
 */
function type(key: string, text: string, day = TabLyTam._ngay) {
  // Taken at the first keystroke only, before the draft holds the cell; later keystrokes must not
  // move it, as saveSheet tells by it whether a colleague changed the cell. Once a save has
  // cleared the cell from the draft, the next typing takes a new value.
  if (!draftOf(day).has(key)) before.set(`${day} ${key}`, cellValue(wholeSheet(stored(), day), key))
  drafts.set(day, draftOf(day).set(key, text))
  keptOf(day).keepSoon()
  redraw()
}

const nameOf = (day: string) => `lytam/pl1/${day}`
/**
 * One kept form for each day, made at first use, so that repeated calls for a day work on the same
 * one.
 */
const kept = new Map<string, ReturnType<typeof keptForm>>()
function keptOf(day: string) {
  const known = kept.get(day)
  if (known) return known
  const own = keptForm({
    name: nameOf(day),
    read: () => Object.fromEntries(draftOf(day)),
    // Cells come back through `type`, so they count as unsaved again and get a value to compare
    // with when they are saved.
    restore: (cells: Record<string, string>) => {
      for (const [key, text] of Object.entries(cells)) type(key, text, day)
    },
  })
  kept.set(day, own)
  return own
}
/** What was typed before a reload, and what the server has refused, stands in its cells again. */
export async function open() {
  const day = TabLyTam._ngay
  // The condition is a function so that it looks at the state when it is called: a draft may have
  // been started or another day opened after open() began.
  await keptOf(day).takeBack(() => draftOf(day).size > 0 || day !== TabLyTam._ngay)
}
// An entry that did not arrive may have to stand in its cells again; that matters at once only
// while this sheet is the open one.
onChanged('outbox', ({ arrived }) => {
  if (!arrived && TabLyTam._buoc === 'pl1') void open()
})

const stored = () => TabLyTam._doc.pl1
/**
 * The first save of a day needs the right to create, each later one the right to edit. While the
 * day is still loading nobody can type.
 */
const editable = () => (TabLyTam._docOk || isDayUnread()) && mayDo(stored() ? 'edit' : 'create', 'pl1')

/** The stored sheet with what was typed over it. */
const shownSheet = () => withDefaults(wholeSheet(stored(), TabLyTam._ngay))
/**
 * The name is only shown, not put into the draft, so merely opening the page leaves nothing
 * unsaved. saveSheet fills it in by itself, and the paper shows it only once it is stored.
 */
const withDefaults = (sheet: Sheet): Sheet =>
  editable() && !sheet.nguoiTK ? { ...sheet, nguoiTK: signedInPerson().ten } : sheet

// ---- the form

const valueOf = (sheet: Sheet, key: string) => draftOf().get(key) ?? cellValue(sheet, key)
/**
 * Stores the raw text at each keystroke, and an emptied cell as an empty string, which still
 * counts as typed and clears the stored value.
 */
const onType =
  (key: string) =>
  ({ target }: Event) =>
    type(key, (target as HTMLInputElement).value)

interface CellLook {
  wide?: boolean
  hint?: string
  lines?: number
}
function cell(sheet: Sheet, key: string, label: string, { wide, hint, lines }: CellLook = {}) {
  const id = `pl1-${key}`
  // `live` compares with what the input really holds, not with the last drawn value. As each
  // keystroke redraws the page, the field is then set only where it differs from the draft.
  const text = live(valueOf(sheet, key))
  return html`<div class=${wide ? 'col-12' : 'col-12 col-md-6'}>
    <label class="form-label" for=${id}
      >${label}${hint ? html` <i class="text-secondary fw-normal">(${hint})</i>` : nothing}</label
    >
    ${
      lines
        ? html`<textarea
            class="form-control"
            id=${id}
            rows=${lines}
            ?disabled=${!editable()}
            .value=${text}
            @input=${onType(key)}
          ></textarea>`
        : html`<input
            class="form-control"
            id=${id}
            autocomplete="off"
            ?disabled=${!editable()}
            .value=${text}
            @input=${onType(key)}
          />`
    }
  </div>`
}

const small = (sheet: Sheet, key: string, label: string) =>
  html`<input
    class="form-control form-control-sm"
    data-pc=${key}
    aria-label=${label}
    autocomplete="off"
    ?disabled=${!editable()}
    .value=${live(valueOf(sheet, key))}
    @input=${onType(key)}
  />`

/**
 * While typing, the raw text goes into the draft; on leaving the field tidyTime works on the input
 * and a usable time replaces that text. If it returns nothing, the draft keeps what was typed.
 */
function timeCell(sheet: Sheet, key: string, label: string) {
  return html`<input
    class="form-control form-control-sm"
    aria-label=${label}
    inputmode="numeric"
    maxlength="5"
    placeholder="hh:mm"
    autocomplete="off"
    ?disabled=${!editable()}
    .value=${live(valueOf(sheet, key))}
    @input=${onType(key)}
    @change=${({ target }: Event) => {
      const time = tidyTime(target as HTMLInputElement)
      if (time) type(key, time)
    }}
  />`
}

const HEADS = ['Công việc', 'Người thực hiện', 'Xếp loại']
/** The rows of a table with two assignments in each line: the first half of the list on the left. */
const linesOf = (pc: readonly Assignment[], single = false) => {
  const half = Math.max(Math.ceil(pc.length / 2), 1)
  // In the narrow layout each line has one assignment, and there are as many places as in the wide
  // one, so no cell disappears when the width changes.
  return Array.from({ length: single ? 2 * half : half }, (_, at) => (single ? [at] : [at, at + half]))
}

/** `tag`: `to` or `ca` with the number of the block. */
function assignmentTable(sheet: Sheet, tag: string, pc: readonly Assignment[]) {
  // The keys name block, row and field: to0|2|ng is the person in the third row of the first
  // group. The row is the index in the list, not the line of the table, so a draft fits both
  // layouts.
  const cells = (row: number) =>
    (['cv', 'ng', 'xl'] as const).map(
      (field, at) =>
        html`<td style=${field === 'xl' ? 'width:5.5rem' : narrow.matches ? 'width:40%' : 'min-width:9rem'}>
          ${small(sheet, `${tag}|${row}|${field}`, `${HEADS[at]} ${row + 1}`)}
        </td>`,
    )
  return html`<div class="col-12 k-scroll">
    <table class="table table-sm k-table k-edit m-0">
      <thead>
        <tr>
          ${(narrow.matches ? HEADS : [...HEADS, ...HEADS]).map((head) => html`<th class="text-wrap">${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${linesOf(pc, narrow.matches).map(
          (rows) =>
            html`<tr>
              ${rows.map(cells)}
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
}

const shiftTable = (sheet: Sheet) =>
  html`<div class="col-12 k-scroll">
    <table class="table table-sm k-table k-edit k-stack k-fields m-0">
      <thead>
        <tr>
          <th>Ca</th>
          <th>Từ (giờ)</th>
          <th>Đến (giờ)</th>
          <th>Nội dung triển khai</th>
        </tr>
      </thead>
      <tbody>
        ${sheet.ca.map(
          (_, at) =>
            html`<tr>
              <th scope="row">Ca ${at + 1}</th>
              <td style="width:6rem" data-label="Từ">${timeCell(sheet, `ca${at}|bd`, `Ca ${at + 1}, từ`)}</td>
              <td style="width:6rem" data-label="Đến">${timeCell(sheet, `ca${at}|kt`, `Ca ${at + 1}, đến`)}</td>
              <td class="k-whole" style="min-width:14rem">
                ${small(sheet, `ca${at}|nd`, `Ca ${at + 1}, nội dung triển khai`)}
              </td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`

const shifts = (sheet: Sheet) =>
  html`${formHeading('4. TRIỂN KHAI CA SẢN XUẤT')}
    <div class="col-6 col-md-4">
      <label class="form-label" for="pl1-ngayCa">Ngày</label>
      ${dateField({
        id: 'pl1-ngayCa',
        value: valueOf(sheet, 'ngayCa'),
        disabled: !editable(),
        change: (day) => type('ngayCa', day),
      })}
    </div>
    ${shiftTable(sheet)} ${cell(sheet, 'noiDungCa', 'Nội dung triển khai chung các ca', { wide: true, lines: 3 })}`

/**
 * The name of the last person to save tells whether the sheet exists; without it the day is shown
 * as having none.
 */
function state() {
  const { suaBoi, suaLuc = '' } = stored() ?? {}
  return suaBoi
    ? `Lưu lần cuối: ${suaBoi} ${timeOf(suaLuc)}`
    : html`<b>Ngày ${showDay(TabLyTam._ngay)} chưa lập phiếu.</b>`
}

export function view() {
  // An empty form here would look like a day without a sheet, so it waits until the day is read or
  // is known to be unread.
  if (!TabLyTam._docOk && !isDayUnread()) return html`<p class="text-secondary" role="status">Đang tải…</p>`
  const sheet = shownSheet()
  const open = editable()
  // Looks at the draft of the open day only; unsaved cells of other days show up when their day is
  // opened.
  const waits = draftOf().size > 0
  return html`${bookHeading('📝 Phiếu triển khai sản xuất', 'Phụ lục 1', [
      open
        ? html`<span class="k-bar" data-write
            >${busyButton('✨ Gợi ý nội dung từ sổ', goiYPL1, { look: 'btn btn-outline-secondary' })}
            ${busyButton('Lưu phiếu', luuPL1, { look: 'btn btn-primary' })}</span
          >`
        : nothing,
      printButton('inPL1', '🖨 In phiếu'),
    ])}
    <p class="text-secondary m-0">
      Thủ tục TT-NMVA-01 bước 1: căn cứ kế hoạch / chỉ thị sản xuất của P.KHVT (Ban Quản đốc duyệt),
      <b>Nhân viên kỹ thuật</b> viết phiếu gửi các ca/tổ. QTCN: chu kỳ hoạt động từng máy ly tâm (2 – 4 giờ) ghi rõ
      trong phiếu này. ${state()}
    </p>
    <section class="card">
      <div class="card-body row g-2">
        ${cell(sheet, 'chiThi', 'Theo chỉ thị sản xuất số')} ${cell(sheet, 'nguoiTK', 'Người triển khai')}
        ${sheet.to.map(({ pc }, at) =>
          drawLater(
            () => [
              formHeading(`${at + 1}. TRIỂN KHAI TỔ`),
              cell(sheet, `to${at}|ten`, 'Tổ', { hint: 'tên tổ' }),
              cell(sheet, `to${at}|toTruong`, 'Tổ trưởng (phân công xếp loại)'),
              cell(sheet, `to${at}|noiDung`, 'Nội dung triển khai', { wide: true, lines: 3 }),
              assignmentTable(sheet, `to${at}`, pc),
            ],
            !at,
          ),
        )}
        ${drawLater(() => shifts(sheet))}
        ${sheet.pcCa.map(({ pc }, at) =>
          drawLater(() => [
            cell(sheet, `ca${at}|caTruong`, `Phân công xếp loại — Ca trưởng ca ${at + 1}`, { wide: true }),
            assignmentTable(sheet, `ca${at}`, pc),
          ]),
        )}
      </div>
    </section>
    ${
      open && waits
        ? html`<div class="k-save" data-write>
            Phiếu có thay đổi chưa lưu ${busyButton('Lưu phiếu', luuPL1, { look: 'btn btn-primary k-push' })}
          </div>`
        : nothing
    }`
}

// ---- what its buttons do

interface TypedCells {
  day: string
  /**
   * `was` is the cell as it stood when typing began, `text` what is to be stored.
   */
  typed: { key: string; text: string; was: string }[]
}
/** Only typed cells are laid over the sheet as it is stored now. */
const saveSheet = workOf('pl1', async (transaction, { day, typed }: TypedCells, { stamps, both }) => {
  // Read inside the transaction, so cells that a colleague saved a moment ago are in the sheet and
  // stay, unless this person typed in the same ones.
  const sheet = wholeSheet((await transaction.get(refNgay(day))).data()?.pl1, day)
  // Two states side by side: the stored sheet, and a second one built from it with the typed cells
  // on top. The comparison below needs the first without the typing.
  const [now, mine] = [
    sheet,
    withTyped(
      wholeSheet(sheet, day),
      typed.map(({ key, text }) => [key, text]),
    ),
  ]
  both(
    typed.flatMap(({ key, was }) => {
      // Someone began at “A”, a colleague stored “B”, and now “C” arrives: “C” is written and “B”
      // is reported. Nothing is reported if the stored cell is still “A”, or if both typed the
      // same.
      const [theirs, own] = [now, mine].map((one) => cellValue(one, key))
      return theirs === was || theirs === own ? [] : `“${theirs}” (bạn nhập “${own}”)`
    }),
  )
  // Person and shift date get their defaults only where the sheet leaves them empty. The stamps
  // come last so that they replace those of the previous save.
  const pl1: DeploymentSheet = {
    ...mine,
    nguoiTK: mine.nguoiTK || signedInPerson().ten,
    ngayCa: mine.ngayCa || day,
    ...stamps,
  }
  // The document of the day also holds the other books, such as the machines; merging leaves them
  // as they are.
  transaction.set(
    refNgay(day),
    { factory: FAC, ngay: day, pl1, updatedAt: serverTimestamp(), updatedBy: signedInPerson().uid },
    { merge: true },
  )
})

export async function luuPL1() {
  // Held for the whole save, because the person may go to another day while it runs.
  const day = TabLyTam._ngay
  if (!mayOrRefuse(stored() ? 'edit' : 'create', 'pl1')) return
  // A copy, as typing goes on in the draft itself during the save. Afterwards it shows which cells
  // still hold exactly what was sent.
  const sent = new Map(draftOf(day))
  const typed = [...sent].map(([key, text]) => ({ key, text, was: before.get(`${day} ${key}`) ?? '' }))
  // Goes along with the write: the form's name and cells are the same that keptOf uses for this
  // day, so a refused sheet can be put back into its cells.
  const own = { form: { name: nameOf(day), state: Object.fromEntries(sent) }, says: [...sent.values()] }
  let there
  try {
    there = await saveSheet({ day, typed }, `Phiếu triển khai ngày ${showDay(day)}`, own)
  } catch (error) {
    console.error('[LyTam] pl1', error)
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
    // The draft has not been touched up to here, so after a failure the typed text stays in the
    // cells and can be saved again.
    return
  }
  const draft = draftOf(day)
  for (const [key, text] of sent) if (draft.get(key) === text) draft.delete(key) // else somebody typed on meanwhile
  // Whatever was typed during the save is kept anew without the saved cells; with nothing left,
  // the kept copy goes, or it would come back at the next opening.
  if (draft.size) keptOf(day).keepSoon()
  else keptOf(day).drop()
  redraw()
  saySaved(!!there, `Đã lưu phiếu triển khai ngày ${showDay(day)}`)
}

/**
 * Fills the draft and stores nothing; the person corrects the text and saves it with luuPL1.
 */
export async function goiYPL1() {
  const day = TabLyTam._ngay
  // The book of the previous day, which hides the map of the same name within this function.
  let before
  try {
    before = await readDay(addDays(day, -1))
  } catch (error) {
    showToast(`Lỗi tải sổ: ${reasonOf(error)}`, 'error')
    return
  }
  // The reading took time; on another day by now, the texts would land in the wrong sheet.
  if (day !== TabLyTam._ngay) return
  const sheet = shownSheet()
  const content = suggestedContent(day, { before, today: TabLyTam._doc, lots: TabLyTam._lots })
  // Only blank cells are filled, and spaces alone count as blank. The draft is looked at before
  // the stored sheet, so a cell that was just emptied gets the suggestion too.
  for (const [key, text] of [
    ['noiDungCa', content],
    ['to0|noiDung', RECEPTION_WORK],
  ] as const)
    if (!valueOf(sheet, key).trim()) type(key, text)
  showToast('Đã gợi ý vào các ô đang trống — sửa lại cho đúng thực tế rồi bấm Lưu phiếu', 'success')
}

// ---- the paper

const broken = (text: unknown) =>
  String(text ?? '')
    .split('\n')
    .map((line, at) => [at ? html`<br />` : nothing, line])
const box = (text: unknown) => html`<div class="box">${broken(text)}</div>`

/**
 * Widths of 20, 18 and 8 percent, twice, make 92. The paper has two assignments to a line whatever
 * the screen's width, and a place without an assignment prints as empty cells.
 */
const printedPC = (pc: readonly Assignment[]) =>
  html`<table>
    <thead>
      <tr>
        ${[0, 1].flatMap(() => HEADS.map((head, at) => html`<th style="width:${[20, 18, 8][at]}%">${head}</th>`))}
      </tr>
    </thead>
    <tbody>
      ${linesOf(pc).map(
        (rows) =>
          html`<tr class="write">
            ${rows.map(
              (row) =>
                html`<td>${pc[row]?.cv}</td>
                  <td>${pc[row]?.ng}</td>
                  <td class="c">${pc[row]?.xl}</td>`,
            )}
          </tr>`,
      )}
    </tbody>
  </table>`

const leader = (what: string, name: unknown) => html`<div class="line">Phân công xếp loại <u>${what}</u>: ${name}</div>`

export function inPL1() {
  const day = TabLyTam._ngay
  // The paper shows the stored sheet; typed cells that are not saved yet do not appear on it.
  const sheet = wholeSheet(stored(), day)
  const body = [
    html`<div class="line sides">
      <span>Theo chỉ thị sản xuất số: <b>${sheet.chiThi}</b></span>
      <span>Người triển khai: <b>${sheet.nguoiTK}</b></span>
    </div>`,
    sheet.to.map(({ ten, noiDung, toTruong, pc }, at) => [
      html`<div class="line">${at + 1}. <b>TRIỂN KHAI TỔ</b>${ten ? `: ${ten}` : ''}</div>
        <div class="line">Nội dung triển khai:</div>`,
      box(noiDung),
      leader('Tổ trưởng', toTruong),
      printedPC(pc),
    ]),
    html`<div class="line"><b>4. TRIỂN KHAI CA SẢN XUẤT</b>: (Ngày: ${showDay(sheet.ngayCa)})</div>
      <div class="line">Nội dung triển khai:</div>
      <table>
        <tbody>
          ${sheet.ca.map(
            ({ bd, kt, nd }, at) =>
              html`<tr class="write">
                <td style="width:28%">Ca ${at + 1}: ${bd || '…'} – ${kt || '…'}</td>
                <td>${nd}</td>
              </tr>`,
          )}
        </tbody>
      </table>`,
    box(sheet.noiDungCa),
    sheet.pcCa.map(({ caTruong, pc }) => [leader('Ca trưởng', caTruong), printedPC(pc)]),
  ]
  return printForm('Phụ lục 1', 'PHIẾU TRIỂN KHAI SẢN XUẤT', `Ngày ${showDay(day)}`, body, null, true)
}

// The print is wrapped in whenDayKnown because inPL1 itself does not check whether the day has
// been read.
addToWorkbook({ goiYPL1, luuPL1, inPL1: whenDayKnown(inPL1) })
