// Who of the company may do what in traceability, at which factories: once access is controlled, what `me` says. Partners are
// limited by their records alone.
import { redraw } from '#components/screens'
import { ACCESS_SWITCH, type AccessSwitch } from '#records/channels'
import { db, doc, getDoc, setDoc } from '#utils/db'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { factoryLimit, isEntrusted } from './entrusted'
import type {} from './page'

/** Undefined until the switch was read: then nobody is held up, as while it is off. */
let controlled: boolean | undefined

/** Whom roles do not bind; auditors look at everything. */
const free = () => !!modules.eudrIsPartner || !controlled || !me.writes || me.isAdmin

export const EudrAccess = {
  /** Before the first check. A failed read leaves the last state in force. */
  async load() {
    try {
      const stored = (await getDoc(doc(db, ACCESS_SWITCH))).data() as AccessSwitch | undefined
      controlled = stored?.enabled === true
    } catch (error) {
      console.warn('[EUDR] access:', (error as Error).message)
    }
  },
  /** Undefined: it could not be read. */
  isControlled: () => controlled,
  /** For administrators: from now on rights count for everybody, or for nobody. */
  async setControlled(enabled: boolean) {
    await setDoc(doc(db, ACCESS_SWITCH), { enabled } satisfies AccessSwitch, { merge: true })
    controlled = enabled
    redraw()
  },
  isAdmin: () => me.isAdmin,

  can: (permission: string) => free() || me.sees(`eudr.${permission}`),

  canAt(permission: string, factory = modules.getEudrFactory?.() || modules.currentEudrFactory) {
    if (!EudrAccess.can(permission)) return false
    const allowed = EudrAccess.allowedFactories()
    return !factory || !allowed || allowed.includes(factory)
  },

  guard(permission: string, factory?: string) {
    if (EudrAccess.canAt(permission, factory)) return true
    notify('Bạn không có quyền thực hiện thao tác này. Liên hệ admin để được cấp quyền.', 'warning')
    return false
  },

  /** For signing and approving, which nobody may who was not given them: the server asks the same, whatever the switch says. */
  isGiven: (permission: string) =>
    EudrAccess.canAt(permission) && (!!modules.eudrIsPartner || me.sees(`eudr.${permission}`)),

  guardGiven(permission: string) {
    if (EudrAccess.isGiven(permission)) return true
    notify('Việc này chỉ dành cho quản trị viên hoặc người được giao quyền duyệt DDS.', 'warning')
    return false
  },

  /** Partners' records and the rules of the channels stay with whom the server knows to have work here, whatever the switch says. */
  isEntrusted: () => isEntrusted(me.sees),

  /**
   * For what writes lots and tanks: they are the factory's. While everybody may do all on this page, the server still asks
   * who was given them, here or on these tabs of the factory.
   */
  keeps(permission: `${'lots' | 'blending'}:${'create' | 'edit' | 'delete'}`, ...tabs: string[]) {
    if (modules.eudrIsPartner || !EudrAccess.canAt(permission)) return false
    const action = permission.split(':')[1]!
    const flags = action === 'edit' ? ['e', 'c'] : [action[0]]
    return me.sees(`eudr.${permission}`) || tabs.some((tab) => flags.some((flag) => me.sees(`factory:${tab}/${flag}`)))
  },

  /** Undefined: all. */
  allowedFactories: () => (free() ? undefined : factoryLimit(me.record)),

  /** The choice offers the allowed factories only; somebody who stands at another one is moved to the first. */
  applyFactorySelect() {
    const allowed = EudrAccess.allowedFactories()
    const select = document.getElementById('eudrFactorySelect') as HTMLSelectElement | null
    for (const option of select?.options ?? [])
      option.hidden = option.disabled = !!allowed && !allowed.includes(option.value)
    if (allowed?.length && !allowed.includes(modules.currentEudrFactory ?? '')) modules.setEudrFactory?.(allowed[0]!)
  },

  applyTabs: redraw,
  /** By the tab's number; the page's table of tabs answers. */
  canViewTab: (_tab: number) => true,

  /** Buttons that carry their permission in `data-perm`. */
  applyButtons(element: Element | null) {
    for (const button of element?.querySelectorAll<HTMLElement>('[data-perm]') ?? [])
      button.hidden = !EudrAccess.canAt(button.dataset.perm!)
  },
}

publish({ EudrAccess })
