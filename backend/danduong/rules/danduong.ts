// What drivers share: tracks stay as they were driven; of a reported obstacle colleagues say that it is gone.
import { Pace } from '#backend/pace'
import { ROAD_REPORTS, ROAD_REPORT_FIELDS } from '#records/road-reports'
import { SHARED_ROUTES, SHARED_ROUTE_FIELDS } from '#records/shared-routes'
import { signs } from '#backend/rules/authors'
import { isDriver } from './drivers'
import type { Ask, Rules } from '#backend/rules/index'
import { noteUnless } from '#backend/rules/refusal'
import { changed, colleagues, isAdmin, isJustNow } from '#backend/rules/people'

const isFromCaller = (ask: Ask, field: string) => signs(ask, ask.next?.[field], ask.next?.[`${field}Name`])
/**
 * Of all tracks of one person, in thousands of letters: what a phone brings after weeks without a network, and then as much a
 * day as somebody can drive. Else one could fill what all others load.
 */
const letters = new Pace(2000, 60_000)
const fitsDay = ({ caller, next }: Ask) =>
  noteUnless(letters.take(caller!.uid, JSON.stringify(next).length / 1000), 'more tracks than anybody drives')
/** What a telephone brings after a week without a network; all drivers have all reports. */
const BURST = 100

export const rules: Rules = {
  [SHARED_ROUTES]: {
    holds: SHARED_ROUTE_FIELDS,
    outsiders: isDriver,
    read: colleagues,
    write: (ask) =>
      ask.doc
        ? isAdmin(ask) && !ask.next
        : isFromCaller(ask, 'savedBy') && isJustNow(ask.next!.createdAt) && fitsDay(ask),
  },
  [ROAD_REPORTS]: {
    pace: new Pace(BURST, 5 * 60_000),
    holds: ROAD_REPORT_FIELDS,
    outsiders: isDriver,
    read: colleagues,
    write(ask) {
      if (!ask.next) return isAdmin(ask)
      if (!ask.doc) return isFromCaller(ask, 'by')
      return isFromCaller(ask, 'doneBy') && changed(ask).every((field) => field.startsWith('done'))
    },
  },
}
