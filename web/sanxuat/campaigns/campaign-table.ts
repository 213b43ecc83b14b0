// The campaign sheet of the coagulum line: its compartments in production, the common oven (`campaign-oven-card`), and the
// trolleys of all campaigns in the order in which they lie in it.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dataset } from '#components/fields/dataset'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { products, type ProcessingLine } from '#records/factories'
import type { LineRecord } from '#records/line-records'
import { DAY_MINUTES, dayOfNumber } from '#sanxuat/core/clock'
import { campaignLabel, campaignSpan } from '#sanxuat/lines/core/line-days'
import { bookRead } from '#sanxuat/lots/lot-book'
import { balanceLine, openBalances } from '#sanxuat/compartments/compartment-rest'
import { closeCompartment } from '#sanxuat/compartments/compartment-close'
import { entryTable } from '#sanxuat/processing/entry-table'
import { openSheets, sheetsKept, sheetsProblem, sheetsRead } from '#sanxuat/processing/day-sheets'
import { loadFinishedLots } from '#sanxuat/lots/factory-lots'
import { processing } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import { saveBar } from '#sanxuat/processing/save-bar'
import { goToDay } from '#sanxuat/processing/day-in-view'
import { showDay, showShortDay } from '#utils/dates'
import { whenSent } from '#utils/network'
import { showNumber } from '#utils/numbers'
import {
  campaignLines,
  campaignDraft,
  mainCampaigns,
  openCampaigns,
  type CampaignRow,
  loadPlans,
  tomorrowAt,
  trolleyRows,
  typed,
} from './campaign-block'
import { openNewCampaign } from './new-campaign'
import { parameterTable } from './campaign-parameters'
import { isChanged, saveCampaigns, troubles } from './campaign-save'
import { addTrolley, chooseTarget, moveTrolley, calculateTimes, removeTrolley, targetOf } from './campaign-steps'
import { SxPerm } from '#sanxuat/perm'
import { deleteLineRecord } from '#sanxuat/processing/record-removal'
import { showStage } from '#sanxuat/processing/stage-in-view'
import { toolButton } from '#sanxuat/processing/table-tool'
import { minuteChip, mayWrite, ovenCard } from './campaign-oven-card'

// ---- compartments in production

function campaignCard(record: LineRecord) {
  // The product falls back in steps: a known one shows its name, an unknown one its code and an
  // empty one a dash. Without a storage compartment the button that closes it is left out.
  const { id, product = '', storageInfo, storageCompartment = '' } = record
  const label = campaignLabel(record)
  // `storageInfo` may be absent, hence the empty object. A weight that is missing or 0 hides the
  // whole figure, a missing `drc` just its own part.
  const { weight, drc } = storageInfo ?? {}
  return html`<section class="card" data-dot=${id}>
    <div class="card-header k-bar align-items-center py-2">
      <b>📦 ${label}</b> <small class="text-secondary">${campaignSpan(record)}</small>
      <span class="badge text-bg-secondary"
        >${products[product as keyof typeof products]?.name ?? (product || '—')} · TCCS 102</span
      >
      ${
        weight
          ? html`<small class="text-secondary"
              >${showNumber(weight, 0)} kg${drc ? ` · DRC ${showNumber(drc, 1)}%` : ''}</small
            >`
          : nothing
      }
      ${
        mayWrite()
          ? html`<span class="k-push d-flex gap-2" data-write>
              ${
                storageCompartment
                  ? toolButton(
                      '_dongNgan',
                      '✓ Đóng ngăn',
                      () => closeCompartment(storageCompartment),
                      'Đã rút hết ngăn → đóng phiếu, không nhận thêm thùng',
                    )
                  : nothing
              }
              ${
                SxPerm.offersDeletion('mes', 'say')
                  ? toolButton('_mtDelDot', 'Xóa phiếu', () => deleteCampaign(id), undefined, 'btn-outline-danger')
                  : nothing
              }
            </span>`
          : nothing
      }
    </div>
    <div class="px-3 pt-2 small text-secondary">Thông số gia công cơ học (băm tinh &amp; xếp hộc)</div>
    ${parameterTable(record, label, !mayWrite())}
    <div class="mt-bal px-3 py-2" data-bin=${storageCompartment}>${balanceLine(storageCompartment)}</div>
  </section>`
}

/**
 * The stage is shown again only after the deletion has gone through; if that rejects, the second
 * call is not reached and the caller gets the error.
 */
export async function deleteCampaign(id: string) {
  await deleteLineRecord(id)
  showStage('say')
}

/** How long a trolley was in the oven. */
function stay({ entry, exit, date }: CampaignRow) {
  const line = (text: string, colour: string, title: string) =>
    html`<div class="px-2 small text-center" style="color:${colour}" title=${title}>${text}</div>`
  // No exit has two meanings. Without an entry the trolley has no times yet and the cell stays
  // empty; with one it counts as still lying in the oven.
  if (exit === null)
    return entry === null
      ? nothing
      : line(
          '⏳ còn trong lò',
          'var(--k-info)',
          'Chưa có thùng mới đẩy ra nên thùng này còn nằm trong lò. Nó ra khi thùng thứ (vị trí này + Số thùng trong lò) vào lò — thường là đầu giờ ngày SX sau.',
        )
  // An exit can stand without an entry, and then there is no stay to reckon.
  if (entry === null) return nothing
  // The entry is in seconds, the exit in minutes, so the entry is cut to its minute first. On day
  // number 0 an entry at 06:00:45 is second 21645, thus minute 360; with an exit at minute 630 the
  // stay is 270 minutes.
  const minutes = exit - Math.floor(entry / 60)
  // Zero counts as wrong, too. Negative stays must not reach the split below: -30 would become -1
  // hour and a rest of -30.
  if (minutes <= 0)
    return line('⚠ ra ≤ vào', 'var(--k-bad)', 'Giờ ra không sau giờ vào — kiểm lại Chu kỳ / Số thùng trong lò.')
  // 270 minutes give 4 and 30. The rest is padded in the text, so that 245 minutes read 4h05 and
  // not 4h5.
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60]
  const day = dayOfNumber(exit / DAY_MINUTES)
  // Day strings are compared as text, which needs year, month and day in this order with leading
  // zeros. `day` is the calendar day of the exit, `date` the production day of the entry: a
  // trolley that enters in the evening before and leaves after midnight is therefore not later.
  const later = day > date
  return line(
    `nằm lò ${hours}h${String(rest).padStart(2, '0')}${later ? ` → ra ${showShortDay(day)}` : ''}`,
    later ? 'var(--k-warn)' : 'var(--k-quiet)',
    `Nằm trong lò ${hours} giờ ${rest} phút${later ? ` — ra lò ngày ${day}` : ' — ra trong ngày'}. Số này = Số thùng trong lò × Chu kỳ ra lò.`,
  )
}

/** A production day begins in the evening before: the day of such an entry stands beside its time. */
const evening = ({ entry, date }: CampaignRow) => {
  // Without an entry the day is the production day itself, so the comparison below fails and no
  // note appears. An entry at 22:00 that lies on the 11th but belongs to the 12th gets the note
  // with the 11th.
  const day = entry === null ? date : dayOfNumber(entry / 60 / DAY_MINUTES)
  return day < date ? html`<div class="px-2 small text-center text-secondary">tối ${showShortDay(day)}</div>` : nothing
}

// ---- trolleys

function trolleyRow(line: string, row: CampaignRow, campaigns: readonly LineRecord[]) {
  const { place, trolleyNo, date, record, stored, owner, carried, timeIn, before, entry, exit, fold } = row
  // Decides what may be changed: the entry, the compartment and the deletion need an own row. The
  // exit is looser, since a trolley of an earlier day may leave today: it can be typed in a row
  // that is not folded, if the trolley has an entry time or the row is own.
  const own = date === processing.date && !carried
  const short = showShortDay(date)
  const locked = `${carried ? 'Thùng của ngăn trước' : `Thùng vào lò ngày ${short}`} — còn nằm trong lò qua ngày. Mở đúng ngày đó mới sửa/xoá được.`
  const write = mayWrite()
  // Rows that are not own name their day as well, so that the spoken labels of equal trolley
  // numbers on different days still differ.
  const name = `thùng ${trolleyNo}${own ? '' : ` ngày ${short}`}`
  // Both chips take minutes, so only the entry is divided by 60. The exit cell is marked as
  // reckoned when `before` differs from the stored exit; a trolley that is not stored yet, or has
  // no exit, compares as ''.
  return html`<tr
    class=${carried ? 'bg-warning-subtle' : own ? '' : 'bg-body-tertiary'}
    ${dataset({ trolley: trolleyNo, date, rec: record?.id, carry: carried ? 1 : null })}
  >
    <th
      scope="row"
      class="k-fix text-start"
      title="Ngày sản xuất ${date}"
      style=${own ? 'color:var(--k-info)' : 'color:var(--k-quiet);font-weight:400'}
    >
      ${short}
    </th>
    <td class="text-center fw-semibold">#${trolleyNo}</td>
    <td>
      ${
        carried
          ? html`<span
              style="color:var(--k-warn)"
              title="Thùng của ngăn trước, vẫn nằm trong lò — chỉ để giữ đúng thứ tự FIFO"
              >↩ ${record ? campaignLabel(record) : 'ngăn trước'}</span
            >`
          : own && write && campaigns.length > 1
            ? html`<select
                class="form-select form-select-sm w-auto"
                aria-label="Ngăn, ${name}"
                @change=${({ target }: Event) => moveTrolley(row, (target as HTMLSelectElement).value)}
              >
                ${campaignOptions(campaigns, owner?.id)}
              </select>`
            : owner && campaignLabel(owner)
      }
    </td>
    ${typed().cell(place, 'in', stored?.timeIn ?? '', {
      kind: 'clock',
      label: `Giờ vào lò, ${name}`,
      readonly: !own || !write,
      hint: own ? undefined : locked,
      below: evening(row),
      data: { entry: stored ? null : place },
    })}
    <td class="text-center">${minuteChip(line, entry === null ? null : Math.floor(entry / 60), date, 'vào')}</td>
    ${typed().cell(place, 'out', before, {
      kind: 'clock',
      label: `Giờ ra lò, ${name}`,
      readonly: !write || !!fold || (!timeIn && !own),
      reckoned: before !== (stored?.timeOut ?? ''),
      below: stay(row),
    })}
    <td class="text-center">${minuteChip(line, exit, date, 'ra')}</td>
    <td class="text-center">
      ${
        own
          ? write
            ? html`<button
                type="button"
                class="btn btn-sm btn-link"
                data-write
                data-action="_mtDelTrolley"
                title="Xóa thùng này"
                aria-label="Xóa ${name}"
                @click=${() => removeTrolley(row)}
              >
                ×
              </button>`
            : nothing
          : html`<span title=${locked}>🔒</span>`
      }
    </td>
  </tr>`
}

/**
 * Serves the select in a trolley's row and the one in the footer, so both show the same labels.
 * The value is the record's id, which the change handlers hand to `moveTrolley` or `chooseTarget`.
 */
export const campaignOptions = (campaigns: readonly LineRecord[], chosen?: string) =>
  choices(
    campaigns.map((record) => ({ value: record.id, label: campaignLabel(record) })),
    chosen ?? '',
  )

/** Folded parts that somebody has opened. */
const unfolded = new Set<string>()

/**
 * Draws only the line that opens and closes a part. The rows under it come from `trolleyCard`,
 * which builds the same key to look into `unfolded`; change the key in both places or the button
 * loses its effect.
 */
function foldRow(line: string, fold: 'left' | 'later', count: number) {
  if (!count) return nothing
  // The key holds no day, so a part that was opened stays open when another day comes into view.
  const key = `${line}|${fold}`
  const open = unfolded.has(key)
  const toggle = () => {
    // `delete` tells whether the key was there: if so the part is now closed, if not it is added
    // and opens. The set is plain data, so the screen follows only through `redraw`.
    if (!unfolded.delete(key)) unfolded.add(key)
    redraw()
  }
  const what = fold === 'left' ? 'thùng đã ra lò các ngày trước' : 'thùng của NGÀY SAU'
  // The span of 8 must match the columns named in `trolleyCard` and the cells of `trolleyRow`.
  return html`<tr>
    <td colspan="8" class="bg-body-tertiary">
      <button type="button" class="btn btn-sm btn-link" aria-expanded=${open} @click=${toggle}>
        ${open ? '▾' : '▸'} ${count} ${what} (bấm để ${open ? 'ẩn' : 'hiện'})
      </button>
    </td>
  </tr>`
}

/**
 * Gets only the rows that are not folded. Of 12 rows with 3 carried and 1 blank own one, 8 count
 * as own; if one of the carried has an exit, 2 are still inside and 1 is out.
 */
function countLine(rows: readonly CampaignRow[]) {
  const carried = rows.filter((row) => row.carried)
  const inside = carried.filter(({ exit }) => exit === null).length
  const out = carried.length - inside
  const own = rows.filter((row) => !row.carried && !row.blank)
  return html`<b>${own.length}</b> thùng
    ${
      carried.length
        ? html`+ <span style="color:var(--k-warn)">${carried.length} thùng ngăn trước</span> (${inside} còn trong
            lò${out ? ` · ${out} đã ra hôm nay` : ''})`
        : nothing
    }`
}

/** Enter in the last entry begins the next trolley. */
const onward = (line: string) => (event: Event) => {
  const field = event.target as HTMLInputElement
  // Four characters are the least for a whole time: 7:30 or 0730 goes on, 730 does not. Leaving
  // here comes before `preventDefault`, so in other cells the event keeps its usual effect.
  if (field.closest('td')?.dataset.col !== 'in' || field.value.length < 4 || field.readOnly) return
  event.preventDefault()
  addTrolley(line, true)
}

function trolleyCard(line: ProcessingLine, rows: readonly CampaignRow[]) {
  const { id } = line
  const campaigns = openCampaigns(id)
  // `filter` keeps the order of `rows`, so each part still shows its trolleys in the order in
  // which they were given.
  const part = (fold: CampaignRow['fold']) => rows.filter((row) => row.fold === fold)
  const [left, day, later] = [part('left'), part(''), part('later')]
  // Keyed by place, so that a row keeps its own elements, and a field its focus, when a new time
  // moves trolleys about. Places must therefore be unique within a list.
  const body = (list: readonly CampaignRow[]) =>
    repeat(
      list,
      ({ place }) => place,
      (row) => trolleyRow(id, row, campaigns),
    )
  // The listener sits on the section and hears the fields inside it through bubbling. The footer
  // needs the right to write and an open campaign; its choice of a target appears from two
  // campaigns on.
  return html`<section class="card sy-block" ${dataset({ gkey: id, dc: id })} @sheetend=${onward(id)}>
    <div class="card-header k-bar align-items-center py-2">
      <b>🛒 Thùng sấy</b>
      <span class="text-secondary">${countLine(day)}</span>
      ${
        mayWrite()
          ? html`<span class="k-push" data-write>
              ${toolButton('_mtSyCalcExit', '⚡ Tính giờ', () => calculateTimes(line), 'Điền giờ vào còn thiếu theo chu kỳ, và tính lại mọi giờ ra')}
            </span>`
          : nothing
      }
    </div>
    ${
      rows.length
        ? entryTable({
            label: `Thùng sấy, ${line.name ?? id}`,
            columns: ['Ngày', 'Thùng', 'Ngăn', 'Vào lò', 'Ca', 'Ra lò', 'Ca', ''],
            rows: html`${foldRow(id, 'left', left.length)} ${unfolded.has(`${id}|left`) ? body(left) : nothing}
            ${body(day)} ${foldRow(id, 'later', later.length)} ${unfolded.has(`${id}|later`) ? body(later) : nothing}`,
            body: `sybody_${id}`,
          })
        : html`<p class="m-3 text-secondary">Chưa có thùng nào vào lò ngày ${showDay(processing.date)}.</p>`
    }
    ${
      mayWrite() && campaigns.length
        ? html`<div class="card-footer k-bar align-items-center" data-write>
            ${
              campaigns.length > 1
                ? html`<select
                    class="form-select form-select-sm w-auto"
                    id="mtAddDot_${id}"
                    aria-label="Thêm thùng vào đợt"
                    @change=${({ target }: Event) => chooseTarget(id, (target as HTMLSelectElement).value)}
                  >
                    ${campaignOptions(campaigns, targetOf(id)?.id)}
                  </select>`
                : nothing
            }
            ${toolButton('_mtAddTrolley', '+ Thêm thùng', () => addTrolley(id), 'Enter ở giờ vào của thùng cuối cũng thêm thùng')}
          </div>`
        : nothing
    }
  </section>`
}

// ---- the sheet

function barBelow(rows: readonly CampaignRow[], tomorrow: string) {
  const { count, wrong } = typed()
  const { removed, rowsRemoved, owners } = campaignDraft()
  // One typed time can shift the exits of other trolleys, and these rows have to be saved, too,
  // though nobody touched them. Rows with a typed entry are left out, as `count` covers that entry
  // already.
  const reckoned = rows.filter(
    (row) => !row.blank && isChanged(row) && typed().value(row.place, 'in', null) === null,
  ).length
  // With 2 typed values, 1 removed trolley row in `rowsRemoved` and 3 reckoned rows, the bar shows
  // 6 changes.
  const changes = count + removed.size + rowsRemoved.size + owners.size + reckoned
  // `ready` hangs on `sheetsKept`, the same condition by which `view` chooses between its two
  // messages after a failed read.
  return saveBar({
    hint: tomorrow
      ? `⚠ Bảng này của ngày ${showShortDay(processing.date)}. Ca đang làm nhập ở bảng ngày ${showShortDay(tomorrow)}.`
      : 'Lò luôn đầy: thùng mới vào đẩy thùng đầu ra. Ngày sản xuất là ngày ca kết thúc.',
    typed,
    troubles: troubles(),
    changes,
    unit: 'thay đổi',
    wrong,
    ready: sheetsKept(),
    label: '💾 Lưu Gia Công & Sấy',
    action: 'saveMuTapGiaCongSay',
    save: saveCampaigns,
  })
}

/**
 * Set by `open` in both directions, so that a later successful read takes the message away. `view`
 * shows it and `readAgain` takes it as a reason to try again.
 */
let plansUnread = false

const nightShift = (day: string) =>
  html`<div class="alert alert-warning m-0 k-bar align-items-center" role="status">
    Ca đang làm thuộc ngày sản xuất ${showDay(day)}.
    <button type="button" class="btn btn-primary" @click=${() => goToDay(day)}>Sang ngày ${showDay(day)} →</button>
  </div>`

function lineView(line: ProcessingLine) {
  const mains = mainCampaigns(line.id)
  // Reckoned once per drawing and given to both the table and the save bar, so that they speak of
  // the same rows.
  const rows = trolleyRows(line)
  const tomorrow = tomorrowAt(line)
  // Trolleys may still be there when no campaign is in production: then their card and the save
  // bar remain, while the oven card goes. Only without both does the empty screen appear.
  return html`<div class="k-bar align-items-center">
      <h3 class="h6 m-0">🧱 Gia công &amp; sấy ngày ${showDay(processing.date)}</h3>
      <span class="text-secondary">${mains.length ? `${mains.length} ngăn đang sản xuất` : ''}</span>
      ${
        mayWrite()
          ? html`<span class="k-push" data-write
              >${toolButton('_mtNewDot', '+ Đợt mới', () => openNewCampaign(line.id), 'Đưa một ngăn lưu trữ vào sản xuất')}</span
            >`
          : nothing
      }
    </div>
    ${tomorrow ? nightShift(tomorrow) : nothing} ${repeat(mains, ({ id }) => id, campaignCard)}
    ${
      mains.length || rows.length
        ? html`${mains.length ? ovenCard(line) : nothing} ${trolleyCard(line, rows)}
          ${mayWrite() ? barBelow(rows, tomorrow) : nothing}`
        : empty(
            'Chưa có ngăn nào đang sản xuất.',
            mayWrite() ? 'Bấm "+ Đợt mới" để đưa một ngăn lưu trữ vào sản xuất.' : nothing,
          )
    }`
}

export function view() {
  if (!processing.date) return nothing
  // Lists that are not loaded show a skeleton as long as they may still come; when `live` is
  // false, nothing is drawn.
  if (!liveLists.records?.loaded) return liveLists.records?.live === false ? nothing : skeleton()
  // Waits only while the sheets are neither read nor failed. After a failure the campaigns are
  // drawn all the same, with the message above them.
  if (!sheetsRead() && !sheetsProblem()) return skeleton()
  return html`<div class="d-grid gap-3">
    ${
      sheetsProblem()
        ? failure(
            `Không nạp được các đợt đang mở (${sheetsProblem()}).`,
            sheetsKept()
              ? `Có thể thiếu thùng mà máy khác vừa nhập; giờ nhập ở đây sẽ được gửi ${whenSent()}.`
              : 'Có thể thiếu thùng; chưa lưu được.',
            () => void open(),
          )
        : nothing
    }
    ${
      plansUnread
        ? failure('Chưa đọc được lịch ca.', 'Giờ vào và giờ ra chưa biết thuộc ca nào.', () => void open())
        : nothing
    }
    ${campaignLines().map(lineView)}
  </div>`
}

export async function open() {
  if (!processing.date) return
  // Started here and awaited below, so that it runs beside the other reads. Its failure is caught
  // and kept in `plansUnread`; otherwise it would reject `Promise.all` and the redraw would be
  // skipped.
  const plans = loadPlans().then(
    () => (plansUnread = false),
    (error: unknown) => {
      console.warn('[campaigns]', error)
      plansUnread = true
    },
  )
  // Not awaited: the balances do not hold up the drawing of the sheet.
  void openBalances()
  // The lots are loaded only while the book is unread; `Promise.all` takes the `undefined` as
  // done.
  await Promise.all([openSheets(), plans, bookRead ? undefined : loadFinishedLots()])
  redraw()
}

/** What could not be read without a network is read when it is back; the database client finds it some seconds later. */
async function readAgain() {
  // Asked anew before and after each wait, because the stage, the lines and both reads can change
  // meanwhile.
  const lacks = () => (plansUnread || !bookRead) && processing.stage === 'say' && campaignLines().length > 0
  // At most five tries with three seconds before each, so 15 seconds of waiting besides the reads
  // themselves.
  for (let tries = 5; tries && lacks(); tries--) {
    await new Promise((done) => setTimeout(done, 3000))
    // In those three seconds somebody may have left the stage or another call may have read what
    // was lacking; then no further read is begun.
    if (lacks()) await open()
  }
}
// Registered once, when the module is loaded, and kept for the life of the page; on other stages
// `lacks` ends the call at once.
addEventListener('online', () => void readAgain())
