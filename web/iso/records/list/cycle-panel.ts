// Which records of annexes with a cycle are missing: the number of late ones, and the periods one by one.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { choices } from '#components/choices'
import { empty, redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { openRecordDetail, openRecordModalForAttachment } from '#iso/operations'
import { allDocs, allRecords, isKnown, seesAllRecords } from '#iso/page'
import { type CycleRow, cycleRows } from '#iso/records/core/cycles'
import { showDay, today } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { cachedResult } from '#utils/lists/reckoned'

const more = unroll()

/**
 * Kept in the module, not in the page, so that the choices outlast a redraw. table() writes this
 * number back into the select as text, so a default has to be one of the values offered there: 3,
 * 6, 12 or 24.
 */
let _rcSoKy = 6
let _rcChiThieu = true
/**
 * Follows the details element through its toggle event. cyclePanel() reads it to decide whether
 * the table is built at all.
 */
let open = false

/**
 * Built afresh at each call from the two lists as they stand then. Without an argument it goes six
 * periods back, whatever the select in the table says; rcOverdueCount counts on that default.
 */
const rcBuildRows = (periods = 6) => cycleRows(allDocs, allRecords, periods)
/** Of one department's documents, or of all. */
const rcOverdueCount = (department?: string) =>
  rcBuildRows().filter(({ tre, doc }) => tre && (!department || doc.department === department)).length

/**
 * The badge is drawn with the panel closed too, so its count goes through a cache. today() stands
 * beside the two lists because the date alone can make a period late.
 */
const lateNow = cachedResult([allDocs, allRecords], () => [today()], rcOverdueCount)

/**
 * Takes what the select or a caller by name hands over. '12' becomes 12; '', 'abc' and 0 are falsy
 * after Number() and fall back to 6.
 */
function rcSetSoKy(periods: unknown) {
  _rcSoKy = Number(periods) || 6
  redraw()
}
function rcSetChiThieu(only: boolean) {
  _rcChiThieu = only
  redraw()
}

/**
 * The order of the tests decides: late wins over not yet due, and the records are looked at only
 * when neither flag is set. One record then gives a link with its code that opens it, three give
 * the text 'Đã có 3 hồ sơ'.
 */
function state({ tre, chuaToiHan, records }: CycleRow) {
  if (tre) return html`<span class="k-st bad">Quá hạn</span>`
  if (chuaToiHan) return html`<span class="k-st warn">Chưa tới hạn</span>`
  const [first] = records
  const text = `Đã có ${records.length} hồ sơ`
  return records.length === 1
    ? button(html`✓ ${first!.recordCode}`, () => openRecordDetail(first!.id), { look: 'btn btn-link' })
    : html`<span class="k-st ok">${text}</span>`
}

/**
 * The button to make a record appears only where the period has none and the person may write. It
 * passes the key of the period along with document and annex, so that the dialog knows which
 * period was meant.
 */
const row = (one: CycleRow) =>
  html`<tr>
    <td class="k-wrap"><b>${one.doc.docCode}</b></td>
    <td class="k-wrap k-called" data-label=""><b>${one.att.code}</b> ${one.att.name}</td>
    <td>${one.label}</td>
    <td>${showDay(one.due)}</td>
    <td class="k-lead" data-label="">${state(one)}</td>
    <td class="text-end">
      ${
        one.records.length || !me.writes
          ? nothing
          : button('+ Lập hồ sơ', () => openRecordModalForAttachment(one.doc.id, one.att.id, one.key), {
              look: 'btn btn-link',
            })
      }
    </td>
  </tr>`

function table() {
  // The tick box asks only whether a period has records, not whether it is late: a period that is
  // not due yet and has none stays in the list as well.
  const rows = rcBuildRows(_rcSoKy).filter(({ records }) => !_rcChiThieu || !records.length)
  return html`<div class="k-bar align-items-center p-2 mb-0">
      <label class="d-flex align-items-center gap-2"
        >Số kỳ gần nhất
        <select
          class="form-select w-auto"
          @change=${({ target }: Event) => rcSetSoKy((target as HTMLSelectElement).value)}
        >
          ${choices(['3', '6', '12', '24'], String(_rcSoKy))}
        </select></label
      >
      <label class="form-check mb-0"
        ><input
          type="checkbox"
          class="form-check-input"
          .checked=${_rcChiThieu}
          @change=${({ target }: Event) => rcSetChiThieu((target as HTMLInputElement).checked)}
        /><span class="form-check-label">Chỉ kỳ chưa có hồ sơ</span></label
      >
    </div>
    ${
      seesAllRecords()
        ? nothing
        : html`<p class="text-secondary px-2 mb-2">
            🔒 Bạn không thấy hồ sơ mật của người khác: kỳ chỉ có hồ sơ mật vẫn hiện là chưa có hồ sơ.
          </p>`
    }
    ${
      rows.length
        ? html`<div class="k-scroll" style="max-height:45vh">
            <table class="table k-table k-stack k-led k-named tbl">
              <thead>
                <tr>
                  <th>Tài liệu</th>
                  <th>Biểu mẫu</th>
                  <th>Kỳ</th>
                  <th>Hạn lập</th>
                  <th>Tình trạng</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${more(rows, 6, row, 'kỳ')}
              </tbody>
            </table>
          </div>`
        : empty(_rcChiThieu ? 'Không có kỳ nào thiếu hồ sơ' : 'Chưa có biểu mẫu nào có chu kỳ lập hồ sơ', nothing, '✅')
    }`
}

/**
 * Zero is shown too, in the look for good news, so the header has a badge even when nothing is
 * late.
 */
function lateBadge() {
  const late = lateNow()
  return html`<span class=${late ? 'k-st bad' : 'k-st ok'}>${late} kỳ quá hạn</span>`
}

export function cyclePanel() {
  if (!isKnown('docs', 'records')) return nothing // everything would look late
  // Only an open panel builds its rows; a closed one costs no more than the badge. The redraw
  // after the toggle is what brings the table in or takes it out.
  return html`<details
    class="card mb-3"
    ?open=${open}
    @toggle=${({ target }: Event) => {
      open = (target as HTMLDetailsElement).open
      redraw()
    }}
  >
    <summary class="card-header">📅 Kỳ hạn lập hồ sơ ${drawLater(lateBadge)}</summary>
    ${open ? table() : nothing}
  </details>`
}

publish({ rcBuildRows, rcOverdueCount, rcSetSoKy, rcSetChiThieu, renderRecordCyclePanel: redraw })
