// Technical records of the laboratory: people, devices, assurance of results and the registers beside them.
import { subTabs } from '#src/chatluong/frame/sub-tabs'
import { technical } from '#src/chatluong/tabs'

const parts = subTabs(technical, 'ktSub', 'Hồ sơ kỹ thuật', ['kythuat', 'kt'])
export const { view } = parts
export const open = (part?: number) => parts.open(part)
