// What drivers share: tracks stay as they were driven; of a reported obstacle colleagues say that it is gone.
import { ROAD_REPORTS, ROAD_TROUBLES } from '#records/road-reports'
import { SHARED_ROUTES, TRACKS } from '#records/shared-routes'
import type { Ask, Rules } from './index'
import { changed, isAdmin, mayWrite, staff } from './people'

const read = (ask: Ask) => !!staff(ask)
const isFromCaller = (ask: Ask, field: string) => !!ask.caller && ask.next?.[field] === ask.caller.uid

export const rules: Rules = {
  [SHARED_ROUTES]: {
    holds: TRACKS,
    read,
    write: (ask) => mayWrite(ask) && (ask.doc ? isAdmin(ask) && !ask.next : isFromCaller(ask, 'savedBy')),
  },
  [ROAD_REPORTS]: {
    holds: ROAD_TROUBLES,
    read,
    write(ask) {
      if (!mayWrite(ask)) return false
      if (!ask.next) return isAdmin(ask)
      if (!ask.doc) return isFromCaller(ask, 'by')
      return isFromCaller(ask, 'doneBy') && changed(ask).every((field) => field.startsWith('done'))
    },
  },
}
