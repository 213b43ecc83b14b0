// How many records lie in the trash, beside its name. Nobody counts beyond a hundred.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { collection, db, getCountFromServer, limit, query } from '#utils/db'
import { publish } from '#utils/modules'

let count = 0

export const trashBadge = () =>
  count ? html` <span class="badge rounded-pill text-bg-secondary">${count > 99 ? '99+' : count}</span>` : ''

/** What cannot be counted now stays as it was. */
export async function updateTrashBadge() {
  try {
    count = (await getCountFromServer(query(collection(db, TRASH_COLLECTION), limit(100)))).data().count
    redraw()
  } catch (error) {
    console.warn('[thùng rác]', error)
  }
}

publish({ updateTrashBadge })
