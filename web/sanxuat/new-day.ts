// On a page that stayed open over night: the way to the new day's books. The night shift goes on with its own.
import { html, nothing } from 'lit-html'
import { showDay, today } from '#utils/dates'

/** `since`: the present day when the day in view was opened. Who comes in the morning should not write into yesterday's. */
export const newDayButton = (shown: string, since: string | undefined, go: () => unknown) =>
  since && shown === since && since !== today()
    ? html`<button type="button" class="btn btn-primary" data-new-day @click=${go}>
        Sang hôm nay, ${showDay(today())} →
      </button>`
    : nothing
