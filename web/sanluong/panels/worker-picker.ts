// The panel form's field for its tapper: found by name or code, or left empty.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { markField } from '#components/fields/field-marks'
import { drawNow, redraw } from '#components/screens'
import { workerName } from '#sanluong/core/names'
import { WORKERS, type WithId } from '#sanluong/page'
import { hasLeft, type Worker } from '#records/workers'
import { today } from '#utils/dates'
import { byText, unaccented } from '#utils/text'

/**
 * Only the drawing is capped: matching runs over everyone offered, so with 75 matches the list
 * shows 60 buttons and says that 15 more are left.
 */
const MAX_SHOWN = 60

/** Workers of the point, else of the team, else all; nobody who has left. */
export function tappersFor(team: string, point: string): WithId<Worker>[] {
  // One day for the whole pass, so that everybody is judged by the same date.
  const day = today()
  const all = WORKERS.filter((worker) => !hasLeft(worker, day))
  // An empty point or team gives an empty list here instead of matching records with an empty
  // field, and the choice below moves on to the wider one.
  const ofPoint = point ? all.filter(({ idbophan }) => idbophan === point) : []
  const ofTeam = team ? all.filter(({ idphongban }) => idphongban === team) : []
  // The first list with anybody in it wins, so a point without workers falls back to its team.
  // `filter` has made new arrays, so the sort leaves the order of WORKERS alone.
  return [ofPoint, ofTeam, all].find((some) => some.length)?.sort(byText((worker) => worker.ten_nhanvien)) ?? []
}

/**
 * A match anywhere in the name or the code counts: "cn1" finds CN1 and also CN10. Empty text is
 * part of every string and so returns everybody.
 */
function pcCnFilter(workers: readonly WithId<Worker>[], typed: string) {
  const name = unaccented(typed)
  const code = typed.trim().toLowerCase()
  return workers.filter(
    ({ ten_nhanvien, idnhanvien }) =>
      unaccented(ten_nhanvien).includes(name) || idnhanvien.toLowerCase().includes(code),
  )
}

/** What is typed while the list is open. */
let typing: string | undefined
/** Typed and left, and no single worker: it stays in the field, marked, and nobody is chosen. */
let unclear = ''

/**
 * Also the yardstick for "nothing was typed": the field's text is compared with it when the list
 * is drawn and when the field is left, so all of them must build the text here.
 */
const shown = (code: string) => (code ? `${workerName(code) || '?'} (${code})` : '')

/**
 * The open list and the unclear text live in the module and the ids are fixed, so the page can
 * hold one such field at a time. `choose` gets '' for nobody.
 */
export function workerPicker(
  chosen: string,
  offered: () => WithId<Worker>[],
  choose: (worker: string) => void,
  first: boolean,
) {
  // Looked up at each use, as the input is not in the document yet when a form is drawn for the
  // first time.
  const box = () => document.getElementById('f_pc_cn_disp') as HTMLInputElement | null
  if (!box()) unclear = '' // another form
  // `typing` is emptied before the redraw, so a focusout that follows finds the list closed and
  // does not choose a second time.
  const pick = (event: Event, worker: string) => {
    event.preventDefault() // the field keeps the focus
    markField(box()!)
    typing = undefined
    unclear = ''
    choose(worker)
    redraw()
  }
  // Undefined closes the list without choosing: the field then shows the chosen worker again, or
  // the unclear text.
  const type = (text: string | undefined) => {
    typing = text
    redraw()
  }
  // Keys count only while the list is open; those not named here keep their usual effect in the
  // input.
  const press = (event: KeyboardEvent) => {
    if (typing === undefined) return
    // The option lies inside the same wrapper, so this move of the focus is not taken for leaving
    // the field.
    if (event.key === 'ArrowDown') document.querySelector<HTMLElement>('#f_pc_cn_list button')?.focus()
    else if (event.key === 'Enter') {
      // Enter takes the first of several matches, while leaving the field needs exactly one. With
      // no text or no match nobody is chosen, and the key is still stopped.
      const [first] = typing ? pcCnFilter(offered(), typing) : []
      return first ? pick(event, first.idnhanvien) : event.preventDefault()
    } else if (event.key === 'Escape') type(undefined)
    else return
    event.preventDefault()
  }
  // Leaving with the list open settles the text. Unchanged text keeps the worker, empty text
  // clears him, one match is chosen; with none or several the choice is cleared and the text
  // stays, marked. `live` compares with what the input really holds, since typing changes it
  // between drawings.
  return html`<div
    class="position-relative"
    @focusout=${({ relatedTarget, currentTarget }: FocusEvent) => {
      if ((currentTarget as Element).contains(relatedTarget as Node | null) || typing === undefined) return
      const typed = typing.trim()
      unclear = ''
      if (typed !== shown(chosen)) {
        const found = typed ? pcCnFilter(offered(), typed) : []
        choose(found.length === 1 ? found[0]!.idnhanvien : '')
        if (typed && found.length !== 1) unclear = typed
      }
      type(undefined)
      const input = box()
      if (!unclear || !input) return
      input.value = unclear
      const text = `Chưa rõ “${unclear}”: chọn một người trong danh sách. Người mới thêm: tải lại trang; người của điểm khác: chuyển điểm trước.`
      markField(input, { text })
    }}
  >
    <input
      class="form-control"
      id="f_pc_cn_disp"
      role="combobox"
      aria-expanded=${typing !== undefined}
      aria-controls="f_pc_cn_list"
      autocomplete="off"
      ?autofocus=${first}
      placeholder="Gõ tên hoặc mã — để trống nếu chưa có người"
      .value=${live(typing ?? ((!chosen && unclear) || shown(chosen)))}
      @click=${({ target }: Event) => {
        if (typing !== undefined) return
        ;(target as HTMLInputElement).select()
        type(shown(chosen))
        drawNow()
        ;(target as HTMLInputElement).scrollIntoView({ block: 'start' }) // on a phone the list would lie below the edge
      }}
      @input=${({ target }: Event) => type((target as HTMLInputElement).value)}
      @keydown=${press}
    />
    ${typing === undefined ? nothing : options(offered(), typing === shown(chosen) ? '' : typing.trim(), pick)}
  </div>`
}

/**
 * `typed` is '' also for text that was not touched since the click, so opening a filled field
 * offers everybody and the way to clear it.
 */
function options(offered: readonly WithId<Worker>[], typed: string, pick: (event: Event, worker: string) => void) {
  const found = pcCnFilter(offered, typed)
  // The mouse acts on mousedown, before the focus would move; click serves a focused option
  // pressed by keyboard. For the arrows, null means no neighbour and the key is swallowed,
  // undefined means another key, which is let through.
  const option = (code: string, label: unknown) =>
    html`<button
      type="button"
      class="dropdown-item"
      @mousedown=${(event: Event) => pick(event, code)}
      @click=${(event: Event) => pick(event, code)}
      @keydown=${(event: KeyboardEvent) => {
        const { nextElementSibling: next, previousElementSibling: before } = event.currentTarget as HTMLElement
        const to = { ArrowDown: next, ArrowUp: before }[event.key]
        if (to === undefined) return
        event.preventDefault()
        ;(to as HTMLElement | null)?.focus()
      }}
    >
      ${label}
    </button>`
  return html`<div
    class="dropdown-menu show w-100"
    id="f_pc_cn_list"
    style="max-height:15rem;overflow:auto"
    aria-label="Công nhân"
  >
    ${typed ? nothing : option('', html`<span class="text-secondary">— Bỏ chọn (để trống) —</span>`)}
    ${repeat(
      found.slice(0, MAX_SHOWN),
      ({ id }) => id,
      ({ idnhanvien, ten_nhanvien }) => option(idnhanvien, html`<b>${ten_nhanvien || '—'}</b> (${idnhanvien})`),
    )}
    ${found.length ? nothing : html`<div class="px-3 py-1 text-secondary">Không tìm thấy công nhân khớp.</div>`}
    ${
      found.length > MAX_SHOWN
        ? html`<div class="px-3 py-1 text-secondary">
            … còn ${found.length - MAX_SHOWN} người — gõ thêm để thu hẹp.
          </div>`
        : nothing
    }
  </div>`
}
