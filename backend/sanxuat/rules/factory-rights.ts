// Who may do what at the factories: the page's own rights, asked again on the server.
import { FACTORY_AUDIT, FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRightsDocument } from '#records/factory-rights'
import { factoriesOf } from '#records/factories'
import { FACTORY_MANAGERS, FACTORY_SETTINGS, type FactoryManagers } from '#records/shift-schedules'
import {
  allows,
  bookLabels,
  factoriesAtWork,
  listedIdentifiers,
  isListed,
  mayChange,
  stageRights,
  type TabKey,
} from '#sanxuat/core/rights'
import { factoriesOfStore } from '#sanxuat/lots/core/finished-lots'
import { signs } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { type Asker, colleagues, isAdmin, mayWrite, staff } from '#backend/rules/people'
import { insist, noteUnless } from '#backend/rules/refusal'

type About = Asker & Partial<Pick<Ask, 'doc' | 'next' | 'id'>>

const stored = ({ get }: Asker) => get(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`) as FactoryRightsDocument | null

/**
 * Whoever works at a factory writes its records only. Everybody reads those of all. `lots`: a store has one lot book. Plans
 * and heaps lie under their factory's code, as A3_2026-12-24: who took such a place would keep the others out of it.
 */
function worksAt(ask: About, lots: boolean) {
  const uid = ask.caller!.uid
  const named = [ask.doc, ask.next].map((record) => record?.factory ?? record?.factoryId)
  // Without one, or of one that there is not, it would be everybody's, and on nobody's lists.
  const isKnown = typeof named[1] === 'string' && factoriesOf(named[1]).length > 0
  if (ask.next && named[0] !== named[1] && !isKnown && (named[0] || named[1])) return false
  const places = new Set([...named, ask.id?.split('_')[0]])
  const codes = [...places].flatMap((place) => (typeof place === 'string' && place ? [factoriesOf(place)] : []))
  if (!codes.some(({ length }) => length)) return true
  const given = ask.get(`${FACTORY_SETTINGS}/${FACTORY_MANAGERS}`) as FactoryManagers | null
  const mine: readonly string[] = factoriesAtWork(
    stored(ask)?.users?.[uid]?.factories,
    given?.map?.[uid],
    staff(ask)?.appRolesCache?.sanxuat?.scopes?.factories,
  )
  const near = (code: string) => (lots ? factoriesOfStore(code) : [code])
  return codes.every((list) => !list.length || list.flatMap((code) => near(code)).some((code) => mine.includes(code)))
}

/** Does the caller pack where this tank or sheet is? */
export const packsAt = (ask: Asker, record: Ask['doc']) =>
  isFactoryAdmin(ask) || worksAt({ ...ask, id: '', doc: record, next: record }, true)

/** The caller's entry, for a record of his factories. */
function rightsHere(ask: About, lots: boolean) {
  const rights = mayWrite(ask) ? stored(ask)?.users?.[ask.caller!.uid] : undefined
  return rights && worksAt(ask, lots) ? rights : undefined
}

/** Administrators of the company, and those whom the factory names itself: by account, user name or address. */
export const isFactoryAdmin = (ask: Asker) =>
  isAdmin(ask) ||
  (mayWrite(ask) &&
    isListed(listedIdentifiers(stored(ask)?.superAdmins), { ...staff(ask), id: ask.caller?.uid }) &&
    ask.may('factory'))

/** As `SxPerm.can`; for rules of what the factory page writes. */
export const mayInFactory = (ask: About, tab: string, action: 'create' | 'edit' | 'delete', stage?: string) =>
  isFactoryAdmin(ask) || allows(rightsHere(ask, tab === 'donggoi'), tab, action, stage)

/** Every factory lists a record that names none; older ones may stay so. */
export const isPlaced = ({ doc, next }: Pick<Ask, 'doc' | 'next'>) =>
  noteUnless(!next || next.factory || (doc && !doc.factory), 'every factory would list it')

/** For what belongs to the whole page: somebody who works at the factories, not only watches. */
export const worksInFactory = (ask: Asker) =>
  isFactoryAdmin(ask) || (mayWrite(ask) && mayChange(stored(ask)?.users?.[ask.caller!.uid]))

/** For records that several tabs write, some people only those of one stage: may the caller do this on any of them? */
export function mayOnTabs(ask: About, action: 'create' | 'edit' | 'delete', ...tabs: TabKey[]) {
  if (isFactoryAdmin(ask)) return true
  const rights = rightsHere(ask, tabs.includes('donggoi'))
  const stages = Object.keys(stageRights(rights))
  const onTab = (tab: TabKey) =>
    allows(rights, tab, action) ||
    stages.some((stage) => stage in bookLabels === (tab === 'lytam') && allows(rights, tab, action, stage))
  return tabs.some(onTab)
}

/**
 * Records of the factory's tabs. They go into the bin by a mark: that is a deletion, too; what leaves it, back or for
 * good, is an administrator's. What the shifts enter together is asked stage by stage: `./production-records`.
 */
export const recordOf = (...tabs: TabKey[]): Rule => ({
  read: colleagues,
  write: (ask) => {
    const { doc, next } = ask
    if (!next) return isFactoryAdmin(ask)
    if (doc?.deletedAt && !next.deletedAt) return isFactoryAdmin(ask)
    if (next.deletedAt && !doc?.deletedAt) return mayOnTabs(ask, 'delete', ...tabs)
    return mayOnTabs(ask, 'edit', ...tabs) || mayOnTabs(ask, 'create', ...tabs)
  },
})

/**
 * For registers whose pages stamp each write: a record names who made it and who changed it last, and nobody signs for
 * somebody else.
 */
export function isStamped({ caller, doc, next }: Ask) {
  if (!next) return true
  const isMine = (name: unknown) => name === caller?.uid
  const holds = doc
    ? next.createdBy === doc.createdBy && isMine(next.updatedBy)
    : isMine(next.createdBy) && (!next.updatedBy || isMine(next.updatedBy))
  return insist(holds, 'Người ghi không phải là bạn. Tải lại trang rồi ghi lần nữa.')
}

export const rules: Rules = {
  [FACTORY_RIGHTS]: { read: colleagues, write: isFactoryAdmin },
  // Entries are added under one's own name and never changed.
  [FACTORY_AUDIT]: {
    read: isFactoryAdmin,
    write: (ask) => !ask.doc && !!ask.next && signs(ask, ask.next.userId, ask.next.userName),
  },
}
