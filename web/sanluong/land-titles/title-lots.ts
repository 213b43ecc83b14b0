// The lots that a land title covers: chosen by hand, or by where its boundary lies on the map.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { modules } from '#utils/modules'
import { lotsUnder } from './core/title-rules'
import { outlineOf, type TitleDraft, type TitleLot } from './title-draft'

const MAX_CHIPS = 300

/**
 * Searches code, name and team as one lower-case text in which accents count, so "doi" does not
 * find "Đội". A blank search answers every lot.
 */
const matching = ({ lots, lotSearch }: TitleDraft) => {
  const wanted = lotSearch.trim().toLowerCase()
  return wanted
    ? lots.filter(({ code, ten, doiName }) => `${code} ${ten} ${doiName}`.toLowerCase().includes(wanted))
    : lots
}

/**
 * Takes the lot off if its key is there, under whatever writing of the code, and otherwise adds it
 * at the end. The order matters: `placeCheck` measures from the first chosen lot, so taking that
 * one off and choosing it again moves the comparison to the next.
 */
export function pickLot(form: TitleDraft, code: string) {
  const key = lotKeyNow(code)
  if (!form.chosen.delete(key)) form.chosen.set(key, code)
  if (form.dialog) form.dialog.changed = true
  redraw()
}

export function pickAllFiltered(form: TitleDraft) {
  // A blank search matches every lot, and one click would put them all on the title. With a
  // search, matches beyond the chips in view are added too.
  if (!form.lotSearch.trim())
    return showAlert('Gõ từ khoá vào ô tìm trước (vd tên đội, tiền tố mã lô) rồi mới chọn tất cả.')
  add(
    form,
    matching(form).map(({ code }) => code),
  )
}

/**
 * Unlike `pickLot` it takes no lot off; one that is already chosen keeps its place and its writing
 * of the code.
 */
function add(form: TitleDraft, codes: readonly string[]) {
  for (const code of codes) if (!form.chosen.has(lotKeyNow(code))) form.chosen.set(lotKeyNow(code), code)
  if (form.dialog) form.dialog.changed = true
  redraw()
}

export const bold = (text: unknown) => html`<b>${text}</b>`
export const hint = (look: 'info' | 'warning' | 'danger' | 'success', text: unknown) =>
  html`<p class="alert py-2 px-3 mb-2 ${looks[look]}">${text}</p>`
const looks = { info: 'alert-info', warning: 'alert-warning', danger: 'alert-danger', success: 'alert-success' }

/** Chooses the lots of the map that the boundary lies on, beside those that are chosen already. */
export function goiYLo(form: TitleDraft) {
  if (!form.texts.toado.trim()) return showAlert('Dán bảng toạ độ góc thửa vào ô ở trên trước đã.')
  const { pts, ring } = outlineOf(form)
  if (!ring.length) return showAlert(`Mới đọc được ${pts.length} điểm — cần ít nhất 3 điểm góc mới thành ranh thửa.`)
  // The map's module may not be loaded yet; a missing module and an empty map both end in the same
  // request to open the map first.
  const plots = modules.EudrPlots?.getPlots() ?? []
  if (!plots.length) return showAlert('Chưa nạp xong bản đồ vườn cây — mở tab Bản đồ & Lô một lần rồi quay lại.')
  const codes = lotsUnder(ring, plots)
  if (codes.length) add(form, codes)
  // Set after `add` has redrawn, so the redraw at the end is what brings it into view. Finding no
  // lot leaves the earlier choices as they are.
  form.suggestion = codes.length
    ? hint(
        'success',
        html`✓ Ranh thửa chồng lên ${bold(codes.length)} lô — đã tích sẵn: ${codes.join(', ')}.<br />Kiểm lại rồi hãy
          lưu: ranh pháp lý và ranh canh tác không phải lúc nào cũng trùng, lô chỉ dính mép có thể không thuộc sổ này.`,
      )
    : hint(
        'warning',
        html`Ranh thửa này ${bold('không chồng lên lô nào')} trên bản đồ vườn. Thường là do sai
        ${bold('kinh tuyến trục')} hoặc nhầm thứ tự cột X↔Y — sửa hai ô đó rồi bấm lại. Cũng có thể thửa nằm ngoài vùng
        đã số hoá.`,
      )
  redraw()
}

function chip(form: TitleDraft, { code, ten }: TitleLot) {
  const on = form.chosen.has(lotKeyNow(code))
  return html`<button
    type="button"
    class=${on ? 'btn btn-sm btn-primary' : 'btn btn-sm btn-outline-secondary'}
    aria-pressed=${on}
    @click=${() => pickLot(form, code)}
  >
    ${on ? '✓ ' : ''}${code}${ten ? ` (${ten})` : ''}
  </button>`
}

export function lotPicker(form: TitleDraft) {
  const { chosen } = form
  const isChosen = ({ code }: TitleLot) => chosen.has(lotKeyNow(code))
  const others = matching(form).filter((lot) => !isChosen(lot))
  // Chosen lots come first whatever the search, so that they can be seen and taken off; the limit
  // applies to the others alone. With 12 chosen and 340 others, up to 312 chips are drawn and the
  // count reads 300/340.
  const shown = [...form.lots.filter(isChosen), ...others.slice(0, MAX_CHIPS)]
  // Chips are keyed by code, so one that moves to the front on being chosen keeps its element.
  // Enter in the search is stopped before it could submit a form around it.
  return html`<fieldset class="mb-3">
    <legend class="form-label h6 k-req">Các lô thuộc sổ</legend>
    <div class="k-bar mb-2">
      <input
        class="form-control w-auto flex-fill"
        type="search"
        id="sd_loTim"
        placeholder="🔍 Mã lô, tên lô, tên đội…"
        aria-label="Tìm lô"
        .value=${live(form.lotSearch)}
        @input=${({ target }: Event) => {
          form.lotSearch = (target as HTMLInputElement).value
          redraw()
        }}
        @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault()}
      />
      ${button('Chọn tất cả lô khớp', () => pickAllFiltered(form))}
    </div>
    <p class="form-text mt-0 mb-1" id="sd_loCount" role="status">
      ${chosen.size} lô đã
      chọn${others.length > MAX_CHIPS ? ` · đang hiện ${MAX_CHIPS}/${others.length} lô còn lại, gõ để lọc` : ''}
    </p>
    <div class="sd-lots" id="sd_loList">
      ${
        shown.length
          ? repeat(
              shown,
              ({ code }) => code,
              (lot) => chip(form, lot),
            )
          : html`<span class="text-secondary">Không có lô khớp.</span>`
      }
    </div>
  </fieldset>`
}
