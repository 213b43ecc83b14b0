// The waste-water stations: readings and new alerts are the server's; who opens the page deals with alerts, administrators
// set what all are judged by.
import { isDeepStrictEqual } from 'node:util'
import {
  AUDIT_KEPT,
  type AuditEntry,
  ENV_ALERTS,
  ENV_CONFIG,
  READINGS,
  SNAPSHOTS,
  STATION_STATES,
} from '#records/environment'
import type { Ask, Rules } from '#backend/rules/index'
import { nameOfPerson } from '#records/personnel'
import { type Asker, changed, isAdmin, isJustNow, staff } from '#backend/rules/people'

export const usesEnvironment = ({ may }: Asker) => may('open.moitruong')

function isOwnName(ask: Ask, name: unknown) {
  const person = staff(ask)!
  return [nameOfPerson(person), person.email, ask.caller?.email].includes(name as string)
}

/** Once, in one's own name; what the check found stays as it was. */
function dealsWith(ask: Ask) {
  const { doc, next } = ask
  if (!doc || !next || doc.status !== 'open' || next.status !== 'resolved') return false
  return (
    isOwnName(ask, next.resolvedBy) &&
    isJustNow(next.resolvedAt) &&
    changed(ask).every((name) => ['status', 'resolvedAt', 'resolvedBy', 'resolvedNote'].includes(name))
  )
}

/** One entry more, in nobody else's name, and the older ones as they were. */
function addsEntry(ask: Ask) {
  const [before, after] = [ask.doc, ask.next].map((one) => (one?.entries ?? []) as AuditEntry[])
  return (
    after!.length > 0 &&
    (!after!.at(-1)!.user || isOwnName(ask, after!.at(-1)!.user)) &&
    isDeepStrictEqual(after!.slice(0, -1), before!.slice(-(AUDIT_KEPT - 1)))
  )
}

const nobody = () => false

export const rules: Rules = {
  [READINGS]: { read: usesEnvironment, write: nobody },
  [ENV_ALERTS]: { read: usesEnvironment, write: (ask) => usesEnvironment(ask) && dealsWith(ask) },
  [ENV_CONFIG]: {
    read: usesEnvironment,
    write: (ask) =>
      isAdmin(ask) &&
      !!ask.next &&
      (ask.id === 'auditLog' ? addsEntry(ask) : ['thresholds', 'stations', 'alertRecipients'].includes(ask.id)),
  },
  [STATION_STATES]: { read: nobody, write: nobody },
  [SNAPSHOTS]: { read: nobody, write: nobody },
}
