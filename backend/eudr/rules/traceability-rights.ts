// What the company's people may do in traceability: the page's own rights, asked again on the server. While access is
// not controlled, everybody who opens the page may do its daily work: plan, pack, draw up and file. What others trust in
// is never open to everybody: the trail of what was filed, signatures, the company's stamp, and what partners wrote.
import type { Data } from '#backend/services'
import { ACCESS_SWITCH, type AccessSwitch } from '#records/channels'
import { STATEMENTS } from '#records/statements'
import type { TabKey } from '#sanxuat/core/rights'
import { isFiled } from '#eudr/settled'
import { permissionsIn } from '#backend/rules/app-rights'
import { mayOnTabs } from '#backend/sanxuat/rules/factory-rights'
import type { Ask } from '#backend/rules/index'
import { isAdmin, mayWrite, opens, staff } from '#backend/rules/people'

const APP = 'eudr'

/** `wanted`: one of these, or any work in an area: "lots:". */
function mayInTraceability(ask: Ask, wanted: readonly string[], record: Data | null) {
  if (isAdmin(ask)) return true
  if (!mayWrite(ask) || !opens(ask, APP)) return false
  return (ask.get(ACCESS_SWITCH) as AccessSwitch | null)?.enabled !== true || isGranted(ask, wanted, record)
}

/** The same by what somebody was given, also while the page lets everybody do all. */
export function isGranted(ask: Ask, wanted: readonly string[], record: Data | null) {
  if (isAdmin(ask)) return true
  if (!mayWrite(ask) || !opens(ask, APP)) return false
  const { scopes, customPermissions } = staff(ask)?.appRolesCache?.[APP] ?? {}
  const factories = scopes?.factories ?? []
  const factory = record?.factory
  if (
    typeof factory === 'string' &&
    factory &&
    factories.length &&
    !['*', factory].some((one) => factories.includes(one))
  )
    return false
  const held = permissionsIn(ask, APP)
  return wanted.some((one) =>
    one.endsWith(':')
      ? held.some((permission) => permission === '*' || (permission.startsWith(one) && !permission.endsWith(':view')))
      : !customPermissions?.denied?.includes(one) &&
        held.some((permission) => ['*', one, `${one.split(':')[0]}:*`].includes(permission)),
  )
}

/** Follows a neighbour's change: a container that is packed changes its lots and its contract. */
const anywhere = ['blending:', 'lots:', 'containers:', 'orders:', 'delivery:', 'dds:']

/** Exact permissions where the page asks for them; else whoever works in the area creates, and its neighbours go on. */
const exact: Record<string, Partial<Record<'create' | 'edit' | 'delete', string[]>>> = {
  delivery: { create: ['delivery:create'], edit: ['delivery:edit'] },
  dds: { create: ['dds:create', 'dds:approve'], edit: ['dds:create', 'dds:approve'], delete: ['dds:approve'] },
}

/** The bin's mark is a deletion, too. */
export function actionOf({ doc, next }: Pick<Ask, 'doc' | 'next'>) {
  const removes = !next || (!!next.deletedAt && !doc?.deletedAt)
  return removes ? 'delete' : doc ? 'edit' : 'create'
}

/** May somebody of the company write this record of an area? The factory's people by the rights of their tabs. */
export function mayTrace(ask: Ask, area: string, ...tabs: TabKey[]) {
  const { doc, next } = ask
  const action = actionOf(ask)
  const usual = { create: [`${area}:`], edit: anywhere, delete: [`${area}:delete`] }
  if (mayInTraceability(ask, exact[area]?.[action] ?? usual[action], doc ?? next)) return true
  return !!tabs.length && (mayOnTabs(ask, action, ...tabs) || (action === 'edit' && mayOnTabs(ask, 'create', ...tabs)))
}

/** For what no permission names: the partners, their deliveries, buyers and papers. Whoever sees a tab finds these, too. */
export const worksInTraceability = (ask: Ask) =>
  mayInTraceability(ask, [...anywhere, ...anywhere.map((area) => `${area}view`)], null)

export const isAuthor = ({ caller, doc }: Pick<Ask, 'caller' | 'doc'>, ...fields: string[]) =>
  !!caller?.email && fields.some((field) => doc?.[field] === caller.email)

/** Approves due-diligence statements, and signs them. */
export const mayApprove = (ask: Ask) => isGranted(ask, ['dds:approve'], null)
/** What was filed with the EU is withdrawn by who made it, until it is signed; else by who may sign, never by everybody. */
export const mayWithdraw = (ask: Ask) =>
  mayApprove(ask) || (ask.doc?.status !== 'approved' && isAuthor(ask, 'createdBy'))
/** The EU's answer is entered by who made the statement, who filed it, or who issues statements. */
export const mayFollowUp = (ask: Ask) => issuesStatements(ask) || isAuthor(ask, 'createdBy', 'updatedBy')

/** Their papers carry the company's stamp. */
export const issuesStatements = (ask: Ask) => isGranted(ask, ['dds:create', 'dds:approve'], null)

/** Was somebody given work in traceability? */
export const isEntrusted = (ask: Ask) => isGranted(ask, anywhere, null)

/** What was attached to a filed statement goes only with those who answer for it. */
export function keepsPapers(ask: Ask, kind: unknown, id: unknown) {
  const statement = kind === 'dds' && id ? ask.get(`${STATEMENTS}/${id as string}`) : null
  return !statement || !isFiled(statement) || mayWithdraw({ ...ask, doc: statement })
}
