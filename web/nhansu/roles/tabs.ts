// The tabs of the role page, each behind the state of what they all show.
import { failure, skeleton, type View } from '#components/screens'
import type { TabFile } from '#components/page/tab-files'
import { matrixTab } from './matrix-tab'
import { loadRecent, overview } from './overview-tab'
import { page, refresh } from './page'
import { peopleTab } from './people-tab'
import { rolesTab } from './roles-tab'
import { settingsTab } from './settings-tab'

const trouble = () =>
  failure('Không nạp được dữ liệu phân quyền.', 'Chưa có gì thay đổi. Kiểm tra mạng rồi thử lại.', () => void refresh())

const tab = (view: View, open?: () => unknown): TabFile => ({
  open,
  // After a failure the earlier rows stay, below the word that they are old.
  view: () => [
    page.state === 'failed' ? trouble() : null,
    page.users.length ? view() : page.state === 'loading' ? skeleton() : null,
  ],
})

export const tabs = {
  overview: tab(overview, loadRecent),
  people: tab(peopleTab),
  roles: tab(rolesTab),
  matrix: tab(matrixTab),
  settings: tab(settingsTab),
}
