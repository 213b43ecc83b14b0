// Records of the laboratory's management system.
import { subTabs } from '#src/chatluong/frame/sub-tabs'
import { system } from '#src/chatluong/tabs'

const parts = subTabs(system, 'htSub', 'Hồ sơ hệ thống', ['hethong', 'ht'])
export const { view } = parts
export const open = (part?: number) => parts.open(part)
