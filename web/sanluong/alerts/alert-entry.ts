// How a reported alert is stored, with who gets alerts of its kind: from its form, or later, also from the portal.
import { ALERTS, type AlertEntry, BY_ROUTE, type GardenAlert } from '#records/alerts'
import { type AlertRouting, COL } from '#records/garden'
import { canAct, type Personnel, PERSONNEL } from '#records/personnel'
import { collection, db, doc, getDoc, runTransaction, serverTimestamp } from '#utils/db'
import { entryOf } from '#utils/offline/outbox'

export type AlertReport = Required<
  Pick<
    GardenAlert,
    'lotId' | 'lotName' | 'team' | 'doiId' | 'toId' | 'alertType' | 'note' | 'createdBy' | 'createdByName'
  >
> & {
  id: string
  /** ISO time of the report: while it waits. */
  at: string
  /** Address of the photo, once it is sent. */
  photos?: string[]
}

const ROUTING_KEPT = 60_000
let routing: { map: NonNullable<AlertRouting['map']>; at: number } | undefined

/** A saved routing holds at once on this page. */
export function forgetAlertRouting() {
  routing = undefined
}

/** Fails without a network: the alert waits, and then finds whom it concerns. */
async function routeOf(kind: string) {
  if (!routing || Date.now() - routing.at > ROUTING_KEPT) {
    const { map = {} } = ((await getDoc(doc(db, COL.rights, 'alert_routing'))).data() ?? {}) as AlertRouting
    routing = { map, at: Date.now() }
  }
  let route = routing.map[kind]
  // For somebody who has left it would wait unseen: it stays new, for those in charge of the lot.
  const person = route?.toId && (await getDoc(doc(db, PERSONNEL, route.toId))).data()
  if (route?.toId && !(person && canAct(person as Personnel))) route = { team: route.team }
  return route && (route.team || route.name || route.toId) ? route : undefined
}

export const ifGiven = (before: string, value: string | undefined, after = '') => (value ? before + value + after : '')

async function store({ id, at: _reported, photos = [], ...report }: AlertReport) {
  const route = await routeOf(report.alertType)
  await runTransaction(db, async (transaction) => {
    const place = doc(db, ALERTS, id)
    if ((await transaction.get(place)).exists()) return // an earlier try has stored it
    const now = serverTimestamp()
    transaction.set(place, {
      ...report,
      status: 'active',
      imageUrl: photos[0] ?? '',
      createdAt: now,
      updatedAt: now,
      source: 'app-sanluong',
      ...(route && {
        status: 'assigned',
        assignedTeam: route.team ?? '',
        assignedToId: route.toId ?? '',
        assignedToName: route.name ?? '',
        assignedAt: now,
        assignedBy: BY_ROUTE,
        assignedByName: 'Tự giao (cấu hình)',
        autoAssigned: true,
      }),
    })
    if (!route) return
    const text = `Tự giao theo cấu hình${ifGiven(' cho ', route.name)}${ifGiven(' (', route.team, ')')}`
    const { createdBy: by, createdByName: byName } = report
    const entry = { kind: 'assign', text, imageUrl: '', by, byName, at: now } satisfies Record<
      keyof AlertEntry,
      unknown
    >
    transaction.set(doc(collection(db, ALERTS, id, 'comments')), entry)
  })
}

export const alertEntry = entryOf<AlertReport>('canhbao', store)
