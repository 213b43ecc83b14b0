// What the lists of both kinds of minutes show alike.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import type { FertiliserMinutes, WorkMinutes } from '#records/field-minutes'
import { resultOf } from '#sanluong/visits/core/results'
import { byText } from '#utils/text'
import { isWaiting } from '#utils/offline/outbox'
import { hostPage, mayChangeMinutes, mayWriteMinutes } from './host'

/**
 * Row and filter pieces that the lists of both kinds of minutes draw with. The row pieces take one
 * record and answer a template; the buttons hand its id back to the caller, which does the editing
 * or deleting. The filters write straight into the object passed in, so the caller's list must
 * read that same object.
 */
type Minutes = FertiliserMinutes | WorkMinutes

export const conclusion = (key: string) => {
  const { look, n } = resultOf(key)
  return html`<span class=${look}>${n}</span>`
}

/**
 * Three photos without coordinates read "📷3 📍—"; with coordinates the dash goes.
 */
export const proofOf = ({ photos, gps }: Minutes) =>
  html`📷${photos.length} ${gps ? '📍' : html`<span class="text-secondary" title="Không có toạ độ">📍—</span>`}`

/**
 * The order matters: minutes still waiting on the device show only their state, even to their
 * author. After that both rights are needed, to write minutes at all and to change this one.
 */
export const changeButtons = (one: Minutes, edit: (id: string) => unknown, remove: (id: string) => unknown) =>
  isWaiting(one.id)
    ? html`<span class="k-st warn">Chờ gửi</span>`
    : mayWriteMinutes() && mayChangeMinutes(one)
      ? html`<button
            type="button"
            class="btn btn-link"
            title="Sửa"
            aria-label="Sửa biên bản lô ${one.loCode}"
            @click=${() => edit(one.id)}
          >
            ✎</button
          >${busyButton('🗑', () => remove(one.id), {
            look: 'btn btn-link text-danger',
            busy: '',
            title: `Xoá biên bản lô ${one.loCode}`,
          })}`
      : nothing

/** The select of teams above a list. */
export const teamFilter = (id: string, filter: { team: string }) =>
  filterSelect(
    id,
    'Lọc theo đội',
    choices(
      hostPage
        .getDois()
        .map(({ idphongban = '', ten_doi = '' }) => ({ value: idphongban, label: ten_doi || idphongban }))
        .sort(byText(({ label }) => label)),
      filter.team,
      'Mọi đội',
    ),
    (value) => (filter.team = value),
  )

/**
 * Stores the text as typed; matching is left to the list that reads the filter.
 */
export const searchField = (id: string, filter: { text: string }) =>
  filterSearch(id, 'Tìm biên bản', '🔍 Tìm lô / người lập…', filter.text, (value) => (filter.text = value))
