// The factory's rights in words: what somebody lacks, and who has it.
import type { FactoryRights } from '#records/factory-rights'
import { rightActions, allows, bookLabels, presets, type TabKey, tabLabels } from './rights'

/** By account. */
export type RightsByAccount = Record<string, FactoryRights>

/** "tabs.mes.e": "quyền sửa Chế biến". */
export function flagInWords(path: string) {
  const [, key = '', flag] = path.split('.')
  const action = rightActions.find(([one]) => one === flag)?.[1].toLowerCase()
  const labels: Record<string, string> = { ...tabLabels, ...bookLabels }
  return action ? `quyền ${action} ${labels[key] ?? key}` : 'vai trò'
}

interface Refused {
  tab: string
  action: string
  stage?: string | null
  /** What is said instead of the action and its tab. */
  message?: string
}

/** "quản đốc", "quản trị nhà máy". */
const rolesWith = (users: RightsByAccount, { tab, action, stage }: Refused) => [
  ...new Set(
    Object.values(users).flatMap((rights) => {
      const role = Object.hasOwn(presets, rights.role ?? '') ? presets[rights.role!]!.label : ''
      return role && allows(rights, tab, action, stage) ? role.toLowerCase() : []
    }),
  ),
  'quản trị nhà máy',
]

const words: Record<string, string> = { view: 'xem', create: 'nhập', edit: 'sửa', delete: 'xóa' }
export function refusalInWords(users: RightsByAccount, refused: Refused) {
  const { tab, action, message } = refused
  const said = message || `Bạn không có quyền ${words[action] ?? action} ở ${tabLabels[tab as TabKey] ?? tab}`
  return `${said}. Nhờ ${rolesWith(users, refused).join(' hoặc ')}.`
}
