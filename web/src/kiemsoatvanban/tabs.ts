// The tabs of the document-control page. One is offered as soon as its file lies in `tabs/`; `external` and `internal`
// there are the two halves of the register.
import type { TabFiles } from '#components/page/tab-files'

export const tabs = [
  { key: 'document', label: '📄 Văn bản' },
  { key: 'results', label: '📋 Kết quả' },
  { key: 'database', label: '📚 CSDL' },
  { key: 'history', label: '🕘 Lịch sử' },
]

export const SCREENS: TabFiles = import.meta.glob(['./tabs/*.ts', '!**/*.test.ts'])
export const isBuilt = ({ key }: { key: string }) => `./tabs/${key}.ts` in SCREENS
