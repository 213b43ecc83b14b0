// Who may do what on the factory page: answered from memory, which follows the stored rights.
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRights } from '#records/factory-rights'
import type { FactoryRightsDocument } from '#records/factory-rights'
import type { Personnel } from '#records/personnel'
import type {} from '#utils/current-user'
import { thisMoment } from '#utils/dates'
import { db, deleteField, doc, FieldPath, getDoc, onSnapshot, runTransaction } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { Permissions } from '#utils/account/permissions'
import { getDataSoon } from '#utils/lists/read-soon'
import {
  rightActions,
  allows,
  bookLabels,
  listedIdentifiers,
  isListed,
  mayChange,
  presetTabs,
  type TabKey,
  tabFallback,
} from './core/rights'
import { flagInWords, refusalInWords, type RightsByAccount } from './core/rights-in-words'

/** Tabs of the page by their position. */
const INDEX_TAB: Record<string, TabKey> = {
  0: 'giaonhan',
  1: 'tiepnhan',
  2: 'mes',
  3: 'kho',
  4: 'kcs',
  5: 'donggoi',
  6: 'vuon',
  7: 'quantri',
  8: 'candoi',
  9: 'lytam',
  10: 'vattu',
}
let users: RightsByAccount = {}
let superAdmins: string[] = []
let loaded = false

function take(data: FactoryRightsDocument | undefined) {
  users = { ...data?.users }
  superAdmins = listedIdentifiers(data?.superAdmins)
  SxPerm.unread = false
}

const rightsDocument = () => doc(db, FACTORY_RIGHTS, FACTORY_RIGHTS_ID)

export const SxPerm = {
  INDEX_TAB,
  ACT: rightActions,
  TAB_FALLBACK: tabFallback,
  LT_STAGE_LABELS: bookLabels,
  /** The last read failed: everybody but administrators only watches. */
  unread: false,

  /**
   * Once before the first question. A failed first read leaves everybody watching; with `force` it rejects, so that
   * nobody edits rights that were not read.
   */
  async load(force = false): Promise<RightsByAccount> {
    if (loaded && !force) return users
    try {
      const place = rightsDocument()
      take(force ? (await getDoc(place)).data() : await getDataSoon<FactoryRightsDocument>(place))
    } catch (error) {
      console.warn('[SxPerm]', (error as Error).message)
      if (force) throw error
      SxPerm.unread = true
    } finally {
      loaded = true
    }
    return users
  },

  /** From now on changes hold at the next question; `changed` lets the page show them. Gives the way to stop. */
  follow: (changed: () => unknown) =>
    onSnapshot(
      rightsDocument(),
      (snapshot) => {
        if (snapshot.metadata.fromCache) return
        take(snapshot.data() as FactoryRightsDocument | undefined)
        void changed()
      },
      (error) => console.warn('[SxPerm]', error.message),
    ),

  /**
   * Replaces the person's entry, or removes it; nobody else's is touched. `shown`: the entry as it was when this page began
   * to change it; what another administrator has given or taken since stays.
   */
  async saveUser(id: string, rights?: FactoryRights | null, shown?: FactoryRights) {
    const before = users[id]
    const keep = (value?: FactoryRights | null) => {
      if (value) users[id] = value
      else delete users[id]
    }
    keep(rights)
    const stamps = { updatedAt: thisMoment().toISOString(), updatedBy: me.id }
    try {
      // Pages start without them.
      const [{ mineStays }, { merge }] = await Promise.all([
        import('#utils/together/both-told'),
        import('#utils/together/merge'),
      ])
      let said: string[] = []
      const both = (path: string) => said.push(flagInWords(path))
      const next = await runTransaction(db, async (transaction) => {
        said = []
        const stored = (await transaction.get(rightsDocument())).data() as FactoryRightsDocument | undefined
        if (!stored && !rights) return rights
        const now = stored?.users?.[id] ?? {}
        const merged = rights && shown ? merge({ shown, mine: rights, stored: now }, { both }) : rights
        const mergeFields = [new FieldPath('users', id), ...Object.keys(stamps)]
        transaction.set(rightsDocument(), { users: { [id]: merged ?? deleteField() }, ...stamps }, { mergeFields })
        return merged
      })
      if (next !== rights) keep(next)
      if (said.length) notify(mineStays(said), 'warning')
    } catch (error) {
      if (SxPerm.getUser(id) === (rights ?? undefined)) keep(before) // else a later save has taken its place
      throw error
    }
  },

  /** An auditor sees what an administrator sees, without the controls that write. */
  can: (tab: string, action: string, stage?: string | null) =>
    (me.writes || action === 'view' || action === 'v') &&
    (SxPerm.isAdmin() || allows(SxPerm.getUser(me.id), tab, action, stage)),

  /** The same, and says so when the answer is no, and who can help. */
  guard(tab: string, action: string, stage?: string | null, message?: string) {
    if (SxPerm.can(tab, action, stage)) return true
    notify(refusalInWords(users, { tab, action, stage, message }), 'error')
    return false
  },

  /** Who corrects records sees the button that deletes them, too: pressed, it says who does that. */
  offersDeletion: (tab: string, stage?: string | null) =>
    SxPerm.can(tab, 'delete', stage) || SxPerm.can(tab, 'edit', stage),

  /** Auditors count as administrators on every page: the read-only guard refuses what they would change. */
  isAdmin() {
    const user = me.record
    if (!user) return false
    return (
      String(user.role ?? '').toLowerCase() === 'admin' ||
      user.isAdmin === true ||
      Permissions.isGlobalAdmin() ||
      SxPerm.isSuperAdminUser(user)
    )
  },
  isSuperAdminUser: (person: (Personnel & { id?: string }) | null | undefined) => isListed(superAdmins, person),

  /** May look, and has nothing that they may change. */
  isMonitorOnly: () => !!me.record && !SxPerm.isAdmin() && !mayChange(SxPerm.getUser(me.id)),

  getUser: (id: string): FactoryRights | undefined => (Object.hasOwn(users, id) ? users[id] : undefined),
  canTab: (key: string) => SxPerm.can(key, 'view'),
  firstAllowedTab: () => Number(Object.keys(INDEX_TAB).find((at) => SxPerm.canTab(INDEX_TAB[at]!)) ?? -1),
  presetTabs,
}

publish({ SxPerm })
declare module '#utils/modules' {
  interface Modules {
    SxPerm: typeof SxPerm
  }
}
