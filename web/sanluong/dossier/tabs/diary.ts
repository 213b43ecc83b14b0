// Everything that happened in the lot, newest first: each tab adds what it knows.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { dayOf, showDay } from '#utils/dates'
import type { DossierContext, DossierRecord } from '#sanluong/dossier/record'
import { addDossierTab, type LotEvent, visibleTabs } from '#sanluong/dossier/state'

// Registers the diary and builds it from the `events` of the other visible tabs, which are asked
// all at once, merged and sorted. Since `render` is async, the drawer treats this as a tab that
// reads first: the tabs are not asked again at every redraw. A tab that fails is named above the
// list with a button to try again, and the events of the rest still appear.
addDossierTab({ id: 'nhatky', icon: '🗒️', label: 'Nhật ký', order: 8, render })

/**
 * Text only: "2015" is a year, the number 2015 is not. Tabs that know just a year must hand it
 * over as a string.
 */
const isYear = (day: unknown): day is string => typeof day === 'string' && /^\d{4}$/.test(day)

/** A year alone stands before the days of that year. */
export const newestFirst = (events: readonly LotEvent[]) =>
  events
    .map((event) => ({ ...event, when: isYear(event.day) ? event.day : dayOf(event.day) }))
    .filter(({ when }) => when)
    .sort((one, other) => (one.when < other.when ? 1 : one.when > other.when ? -1 : 0))

async function render(lot: DossierRecord, context: Partial<DossierContext>) {
  // The diary registers no `events` of its own, so it does not call itself here.
  const tabs = visibleTabs().filter(({ events }) => events)
  // The async wrapper turns an error thrown at once into a rejection and also accepts plain
  // arrays. With `Promise.all`, one failure would lose the whole diary.
  const answers = await Promise.allSettled(tabs.map(async ({ events }) => events!(lot, context)))
  // Answers stand in the order of `tabs`, so the index finds the label.
  const missing = tabs.filter((_, at) => answers[at]!.status === 'rejected').map(({ label }) => label)
  // Compared as text, "2024" is smaller than "2024-05-01" and so comes below it in the list, but
  // still above "2023-12-31".
  const events = newestFirst(answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : [])))
  // The notice that nothing was recorded needs both lists to be empty: after a failed read, nobody
  // can tell.
  return html`${
      missing.length
        ? html`<p class="alert alert-warning">
            ⚠ Chưa đọc được: ${missing.join(', ')}.
            <button type="button" class="btn btn-link p-0" data-again data-act="tab" data-tab="nhatky">
              ↻ Thử lại
            </button>
          </p>`
        : nothing
    }
    ${events.length || missing.length ? nothing : empty('Chưa có gì được ghi cho lô này.', nothing, '🗒️')}
    <ol class="sld-diary">
      ${events.map(
        ({ when, icon, text, note, by }) =>
          html`<li>
            <span class="text-secondary">${isYear(when) ? `Năm ${when}` : showDay(when)}</span>
            <span
              >${icon} <b>${text}</b>${by ? html` <small class="text-secondary">${by}</small>` : nothing}
              ${note ? html`<span class="k-lines d-block">${note}</span>` : nothing}</span
            >
          </li>`,
      )}
    </ol>`
}
