// The company's computers: administrators and the viewers whom they named read them. While roles decide, each viewer
// only those of the departments that he was given, and what he may change is what his roles say.
import { DEVICES_FIELDS, IT_CONFIG, IT_DEVICES, IT_INVENTORY, type ItAccess, type ItDevice } from '#records/it-assets'
import { roleOf } from '#records/personnel'
import { APP, departmentLimit } from '#itam/core/rights'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, isAdmin, staff } from '#backend/rules/people'

const rolesDecide = ({ get }: Ask) => (get(`${IT_CONFIG}/access`) as ItAccess | null)?.enabled === true

const isAuditor = (ask: Ask) => roleOf(staff(ask) ?? {}) === 'auditor'

/** `department` is asked for only where there is a limit: a query may not say it. */
function inReach(ask: Ask, department: () => unknown) {
  if (isAdmin(ask) || isAuditor(ask) || !rolesDecide(ask)) return true
  const limit = departmentLimit(staff(ask)?.appRolesCache?.[APP]?.scopes)
  return !limit || limit.includes(department() as string)
}
const mayRead = (ask: Ask, department: () => unknown) => ask.may('computers.see') && inReach(ask, department)

const may = (ask: Ask, permission: string) => isAdmin(ask) || (rolesDecide(ask) && ask.may(`${APP}.${permission}`))

const departmentOf = (ask: Ask, device: () => string) => () =>
  (ask.get(`${IT_DEVICES}/${device()}`) as ItDevice | null)?.departmentId

const office = ['displayName', 'department', 'departmentId', 'location', 'machineType', 'ownership']
/** What judging the inventories anew writes into the summary. */
const judged = [
  'windowsLicenseType',
  'officeLicenseType',
  'windowsSuspect',
  'officeSuspect',
  'windowsKey',
  'officeKey',
  'crackSignals',
  'crackScore',
  'crackVerdict',
  'lastPatchTs',
  'patchCount',
  'biosYear',
  'watchHits',
  'watchCount',
]

/** Computers come from their agents alone: nobody makes one up, or brings a deleted one back half. */
function writeDevice(ask: Ask) {
  const { doc, next } = ask as { doc: ItDevice | null; next: ItDevice | null }
  if (!doc || !mayRead(ask, () => doc.departmentId)) return false
  if (!next) return may(ask, 'device:delete')
  const fields = changed(ask)
  if (!fields.length) return true // judged anew, or saved by two people, with the same result
  if (fields.every((one) => office.includes(one)))
    return (
      may(ask, 'device:edit') ||
      (may(ask, 'device:assign') && !doc.departmentId && fields.every((one) => one === 'departmentId'))
    )
  const summary = changed({ doc: { ...doc.summary }, next: { ...next.summary } })
  return (
    fields.every((one) => one === 'summary') &&
    summary.every((one) => judged.includes(one)) &&
    may(ask, 'settings:manage')
  )
}

const below = {
  read: (ask: Ask) =>
    mayRead(
      ask,
      departmentOf(ask, () => ask.above.device!),
    ),
  write: () => false,
}

export const rules: Rules = {
  [IT_DEVICES]: { holds: DEVICES_FIELDS, read: (ask) => mayRead(ask, () => ask.doc?.departmentId), write: writeDevice },
  [IT_INVENTORY]: {
    read: (ask) =>
      mayRead(
        ask,
        departmentOf(ask, () => ask.id),
      ),
    write: (ask) =>
      !ask.next &&
      may(ask, 'device:delete') &&
      mayRead(
        ask,
        departmentOf(ask, () => ask.id),
      ),
  },
  [`${IT_INVENTORY}/{device}/changes`]: below,
  [`${IT_INVENTORY}/{device}/history`]: below,
  [IT_CONFIG]: {
    read: (ask) => may(ask, 'settings:manage') || isAuditor(ask) || (ask.may('staff') && ask.id === 'access'),
    write: (ask) =>
      !!ask.next && ((ask.id === 'access' && isAdmin(ask)) || (ask.id === 'main' && may(ask, 'settings:manage'))),
  },
}
