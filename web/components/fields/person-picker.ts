// One person, or several, found by name and department: `personPicker({ id: 'leader', people, chosen, choose })`.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { toldApart } from '#utils/lists/namesakes'
import { byText, matchesQuery } from '#utils/text'
import { choices } from '#components/choices'
import { redraw, typed } from '#components/screens'

export interface Person {
  uid: string
  ten: string
  /** Names of the position and of the department. */
  chucVu?: string
  phong?: string
  /** Staff number. */
  ma?: string
  /** Has no account, or only looks: `canAct`. */
  cannotAct?: boolean
}

export interface PersonPicker {
  /** Its elements are named after it: search `…Tim`, department `…PB`, list `…Ds`, chosen id `…Sel`, count `…Dem`. */
  id: string
  people: readonly Person[]
  /** An id for one person, a list of ids for several. */
  chosen: string | readonly string[] | null | undefined
  choose: (uid: string, ticked: boolean) => void
  label?: unknown
  /** Offered beside "Mọi phòng ban"; without them those of the people. */
  departments?: readonly string[]
  /** Chosen at first. */
  department?: string
  /** For what is done on a page of the suite: people who cannot do it there are not offered. */
  acts?: boolean
}

const MAX_SHOWN = 200
const about = ({ chucVu, phong }: Person) => [chucVu, phong].filter(Boolean).join(' · ')

export function personPicker(picker: PersonPicker) {
  const { id, chosen, choose, label, department = '', acts } = picker
  const several = Array.isArray(chosen)
  const ids = new Set<string>(several ? chosen : chosen ? [chosen as string] : [])
  const people = acts ? picker.people.filter(({ uid, cannotAct }) => !cannotAct || ids.has(uid)) : picker.people
  const all =
    picker.departments ?? [...new Set(people.map(({ phong }) => phong ?? ''))].filter(Boolean).sort(byText(String))
  const place = (document.getElementById(`${id}PB`) as HTMLSelectElement | null)?.value ?? department
  const search = typed(`${id}Tim`)
  const found = people.filter(({ ten, phong }) => matchesQuery(search, ten) && (!place || phong === place))
  // The chosen one stays in sight, whatever is searched for.
  const one = several ? undefined : people.find(({ uid }) => ids.has(uid))
  const listed = one && !found.includes(one) ? [one, ...found] : found
  const rest = listed.length - MAX_SHOWN
  const shown = toldApart(listed.slice(0, MAX_SHOWN), ({ ten, ma }) => ({ name: ten, code: ma }))

  const row = (person: Person) =>
    html`<label class="list-group-item list-group-item-action d-flex gap-2 py-1" data-uid=${person.uid}>
      <input
        class="form-check-input flex-shrink-0"
        type=${several ? 'checkbox' : 'radio'}
        name=${id}
        value=${person.uid}
        .checked=${live(ids.has(person.uid))}
        @change=${({ target }: Event) => {
          choose(person.uid, (target as HTMLInputElement).checked)
          redraw()
        }}
      />
      <span>${shown(person)}${about(person) && html`<span class="text-secondary"> — ${about(person)}</span>`}</span>
    </label>`

  return html`<fieldset>
    ${label ? html`<legend class="form-label fs-6">${label}</legend>` : nothing}
    <div class="d-flex gap-2 mb-1">
      <input
        class="form-control"
        type="search"
        id="${id}Tim"
        placeholder="🔍 Gõ tên để tìm nhanh…"
        aria-label="Tìm theo tên"
        autocomplete="off"
        @input=${redraw}
      />
      <select class="form-select w-auto" id="${id}PB" aria-label="Phòng ban" style="max-width:45%" @change=${redraw}>
        ${choices(all, place, 'Mọi phòng ban')}
      </select>
    </div>
    <div class="list-group k-scroll border rounded" style="max-height:14rem" id="${id}Ds">
      ${repeat(listed.slice(0, MAX_SHOWN), ({ uid }) => uid, row)}
      ${rest > 0 ? html`<span class="list-group-item text-secondary">… và ${rest} người nữa, gõ tên để tìm</span>` : nothing}
      ${
        listed.length
          ? nothing
          : html`<span class="list-group-item text-secondary"
              >Không tìm thấy ai khớp — thử xóa bớt chữ hoặc chọn “Mọi phòng ban”.</span
            >`
      }
    </div>
    ${several ? nothing : html`<input type="hidden" id="${id}Sel" .value=${one?.uid ?? ''} />`}
    <div class="form-text" id="${id}Dem" role="status">
      ${listed.length} người ·
      ${several ? html`đã chọn <b>${ids.size}</b>` : one ? html`đang chọn: <b>${shown(one)}</b>` : 'chưa chọn ai'}
    </div>
  </fieldset>`
}
