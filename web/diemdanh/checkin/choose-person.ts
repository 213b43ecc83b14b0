// A reviewer says who stands in a photo: a dialog with a search over the people of his units.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { personalPhoto } from '#diemdanh/personal-photo'
import { redraw, skeleton } from '#components/screens'
import { searchField } from '#components/fields/search-field'
import type { Checkin, Lookalike } from '#records/checkins'
import { today } from '#utils/dates'
import { reasonOf } from '#utils/reason'
import { findPeople, type Listed } from './core/people'
import { peopleOn } from './manual'

/**
 * The cut comes after findPeople has sorted by closeness, so the best matches are the ones that
 * stay; beyond twenty, the reviewer has to type more of the name.
 */
const MAX_PEOPLE = 20

/** Undefined when he leaves without a choice. */
export function choosePerson({ evidencePhotoUrl: photo, checkinDate = today() }: Checkin) {
  // Stays undefined until the list has arrived, which the body tells apart from a list without
  // matches.
  let people: readonly Listed[] | undefined
  let problem = ''
  let words = ''
  // Nobody waits for this load: the dialog opens at once. Success and failure both end in a
  // redraw, because the body reads `people` and `problem` anew each time it is drawn.
  peopleOn(checkinDate)
    .then(
      (list) => (people = list),
      (error) => (problem = `Không tải được danh sách: ${reasonOf(error)}`),
    )
    .finally(redraw)
  return new Promise<Lookalike | undefined>((answer) => {
    let chosen: Lookalike | undefined
    const dialog = openDialog({
      title: 'Người trong ảnh là ai?',
      guard: false,
      // The one place where the promise is answered. A click on a person must therefore set
      // `chosen` before it closes the dialog, or the choice would be lost as undefined.
      closed: () => answer(chosen),
      body: () => {
        // Spaces around the text do not count: " a " has one letter and searches nothing, "le" has
        // two and does.
        const isAsked = words.trim().length > 1
        // Undefined means not searched yet, and an empty array means nobody matched; only the
        // latter brings up the message that nobody was found.
        const found = people && isAsked ? findPeople(people, words).slice(0, MAX_PEOPLE) : undefined
        return html`${
            photo
              ? html`<img
                  class="d-block mx-auto mb-2 rounded"
                  style="max-height:30vh;max-width:100%"
                  src=${personalPhoto(photo)}
                  alt="Ảnh chụp"
                />`
              : nothing
          }
          ${searchField('personInPhoto', 'Tên hoặc mã NV', words, (text) => (words = text))}
          ${problem ? html`<p class="text-danger mt-2">${problem}</p>` : isAsked && !people ? skeleton() : nothing}
          <div class="list-group mt-2">
            ${found?.map(
              ({ id, name, employeeCode, elsewhere }) =>
                html`<button
                  type="button"
                  class="list-group-item text-start"
                  @click=${() => {
                    chosen = { id, name, employeeCode }
                    dialog.close()
                  }}
                >
                  <b>${name}</b><br /><small>${employeeCode}${elsewhere ? ` • ${elsewhere}` : ''}</small>
                </button>`,
            )}
          </div>
          ${found && !found.length ? html`<p>Không tìm thấy ai.</p>` : nothing}`
      },
    })
  })
}
