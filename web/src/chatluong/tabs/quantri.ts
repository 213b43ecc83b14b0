// What the whole laboratory works with: its catalogs, forms and settings, and the trash.
import { subTabs } from '#src/chatluong/frame/sub-tabs'
import { administration } from '#src/chatluong/tabs'

const parts = subTabs(administration, 'qtSub', 'Quản trị', ['quantri', 'qt'])
export const { view } = parts
export const open = (part?: number) => parts.open(part)
