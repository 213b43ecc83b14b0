// Who may do what at the factories: the page's own rights, asked again on the server.
import { FACTORY_AUDIT, FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRightsDocument } from '#records/factory-rights'
import { allows, identifiers, isListed, mayChange } from '#sanxuat/core/rights'
import type { Rules } from './index'
import { type Asker, isAdmin, mayWrite, staff } from './people'

const stored = ({ get }: Asker) => get(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`) as FactoryRightsDocument | null

/** Administrators of the company, and those whom the factory names itself. */
export const isFactoryAdmin = (ask: Asker) =>
  isAdmin(ask) ||
  (mayWrite(ask) && isListed(identifiers(stored(ask)?.superAdmins), { ...staff(ask), id: ask.caller?.uid }))

/** As `SxPerm.can`; for rules of what the factory page writes. */
export const mayInFactory = (ask: Asker, tab: string, action: 'create' | 'edit' | 'delete', stage?: string) =>
  isFactoryAdmin(ask) || (mayWrite(ask) && allows(stored(ask)?.users?.[ask.caller!.uid], tab, action, stage))

/** For records that several tabs and stages write: somebody who works at the factories, not only watches. */
export const worksInFactory = (ask: Asker) =>
  isFactoryAdmin(ask) || (mayWrite(ask) && mayChange(stored(ask)?.users?.[ask.caller!.uid]))

export const rules: Rules = {
  [FACTORY_RIGHTS]: { read: (ask) => !!staff(ask), write: isFactoryAdmin },
  // Entries are added under one's own name and never changed.
  [FACTORY_AUDIT]: {
    read: isFactoryAdmin,
    write: (ask) => !ask.doc && ask.next?.userId === ask.caller?.uid && mayWrite(ask),
  },
}
