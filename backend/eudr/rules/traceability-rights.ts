// What the company's people may do in traceability: the page's own rights, asked again on the server. While access is
// not controlled, everybody who opens the page may do its daily work: plan, pack, draw up and file. Signatures, the company's
// stamp and what partners wrote are only for those who were given work here.
import type { Data } from '#backend/services'
import { factoryLimit, isEntrusted as isGivenWork, EUDR_WORK } from '#eudr/entrusted'
import { isFiled } from '#eudr/settled'
import { ACCESS_SWITCH, type AccessSwitch } from '#records/channels'
import { STATEMENTS } from '#records/statements'
import type { Ask } from '#backend/rules/index'
import { type Asker, isAdmin, mayWrite, staff } from '#backend/rules/people'

/** Was somebody given one of these ("lots:edit"), at the factory of this record? */
export function isGranted(ask: Asker, wanted: readonly string[], record: Data | null = null) {
  const isThere = !record?.factory || (factoryLimit(staff(ask))?.includes(String(record.factory)) ?? true)
  return mayWrite(ask) && (isAdmin(ask) || isThere) && wanted.some((one) => ask.may(`eudr.${one}`))
}

const isFree = (ask: Ask) => ask.may('open.eudr') && (ask.get(ACCESS_SWITCH) as AccessSwitch | null)?.enabled !== true

/** The bin's mark is a deletion, too. */
export function actionOf({ doc, next }: Pick<Ask, 'doc' | 'next'>) {
  const removes = !next || (!!next.deletedAt && !doc?.deletedAt)
  return removes ? 'delete' : doc ? 'edit' : 'create'
}

/** Whoever has work here edits: a container that is packed changes its lots and its contract. */
function wantedFor(area: string, action: ReturnType<typeof actionOf>) {
  if (area === 'dds') return action === 'delete' ? ['dds:approve'] : ['dds:create', 'dds:approve']
  if (area === 'delivery' || action === 'delete') return [`${area}:${action}`]
  return action === 'edit' ? EUDR_WORK : EUDR_WORK.filter((one) => one.startsWith(`${area}:`))
}

/** May somebody of the company write this record of an area? */
export const mayTrace = (ask: Ask, area: 'containers' | 'orders' | 'delivery' | 'dds') =>
  isFree(ask) || isGranted(ask, wantedFor(area, actionOf(ask)), ask.doc ?? ask.next)

const VIEWS = [...new Set(EUDR_WORK.map((one) => one.replace(/:.*/, ':view')))]
/** For what no permission names: the partners, their deliveries, buyers and papers. Whoever sees a tab finds these, too. */
export const worksInTraceability = (ask: Ask) => isFree(ask) || isGranted(ask, [...EUDR_WORK, ...VIEWS])

/** Was somebody given work in traceability? */
export const isEntrusted = (ask: Ask) => isGivenWork(ask.may)
/** Approves due-diligence statements, and signs them. */
export const mayApprove = (ask: Asker) => isGranted(ask, ['dds:approve'])
/** Their papers carry the company's stamp. */
export const issuesStatements = (ask: Ask) => isGranted(ask, ['dds:create', 'dds:approve'])

/** What was filed with the EU is withdrawn by who filed it, until it is signed; else by who may sign. */
export const mayWithdraw = (ask: Asker & Pick<Ask, 'doc'>) =>
  mayApprove(ask) || (ask.doc?.status !== 'approved' && !!ask.caller?.email && ask.doc?.createdBy === ask.caller.email)

/** What was attached to a filed statement goes only with those who may withdraw it. */
export function keepsPapers(ask: Asker, kind: unknown, id: unknown) {
  const statement = kind === 'dds' && id ? ask.get(`${STATEMENTS}/${id as string}`) : null
  return !statement || !isFiled(statement) || mayWithdraw({ ...ask, doc: statement })
}
