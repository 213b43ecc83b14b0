// Who may do what at the factories: the page's own rights, asked again on the server.
import { FACTORY_AUDIT, FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRightsDocument } from '#records/factory-rights'
import { allows, bookLabels, identifiers, isListed, mayChange, type TabKey } from '#sanxuat/core/rights'
import type { Rule, Rules } from './index'
import { type Asker, isAdmin, mayWrite, staff } from './people'

const stored = ({ get }: Asker) => get(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`) as FactoryRightsDocument | null

/** Administrators of the company, and those whom the factory names itself. */
export const isFactoryAdmin = (ask: Asker) =>
  isAdmin(ask) ||
  (mayWrite(ask) && isListed(identifiers(stored(ask)?.superAdmins), { ...staff(ask), id: ask.caller?.uid }))

/** As `SxPerm.can`; for rules of what the factory page writes. */
export const mayInFactory = (ask: Asker, tab: string, action: 'create' | 'edit' | 'delete', stage?: string) =>
  isFactoryAdmin(ask) || (mayWrite(ask) && allows(stored(ask)?.users?.[ask.caller!.uid], tab, action, stage))

/** For what belongs to the whole page: somebody who works at the factories, not only watches. */
export const worksInFactory = (ask: Asker) =>
  isFactoryAdmin(ask) || (mayWrite(ask) && mayChange(stored(ask)?.users?.[ask.caller!.uid]))

/** For records that several tabs write, some people only those of one stage: may the caller do this on any of them? */
export function mayOnTabs(ask: Asker, action: 'create' | 'edit' | 'delete', ...tabs: TabKey[]) {
  const rights = stored(ask)?.users?.[ask.caller?.uid ?? '']
  const stages = Object.keys(rights?.stages ?? {})
  const onTab = (tab: TabKey) =>
    allows(rights, tab, action) ||
    stages.some((stage) => stage in bookLabels === (tab === 'lytam') && allows(rights, tab, action, stage))
  return isFactoryAdmin(ask) || (mayWrite(ask) && tabs.some(onTab))
}

/**
 * Records of the factory's tabs. They go into the bin by a mark: that is a deletion, too; what leaves it, back or for
 * good, is an administrator's. What one tab makes, the next ones go on with: packing notes on the drying sheets what it took.
 */
export const recordOf = (...tabs: TabKey[]): Rule => ({
  read: (ask) => !!staff(ask),
  write: (ask) => {
    const { doc, next } = ask
    if (!next) return isFactoryAdmin(ask)
    if (doc?.deletedAt && !next.deletedAt) return isFactoryAdmin(ask)
    if (next.deletedAt && !doc?.deletedAt) return mayOnTabs(ask, 'delete', ...tabs)
    return mayOnTabs(ask, 'edit', ...tabs) || mayOnTabs(ask, 'create', ...tabs)
  },
})

export const rules: Rules = {
  [FACTORY_RIGHTS]: { read: (ask) => !!staff(ask), write: isFactoryAdmin },
  // Entries are added under one's own name and never changed.
  [FACTORY_AUDIT]: {
    read: isFactoryAdmin,
    write: (ask) => !ask.doc && ask.next?.userId === ask.caller?.uid && mayWrite(ask),
  },
}
