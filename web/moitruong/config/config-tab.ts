// The tab of settings: a card for each, and the log of changes.
import { failure, redraw } from '#components/screens'
import { page } from '#moitruong/page'
import { limitsCard } from './limits'
import { loadAudit, logCard } from './log'
import { recipientsCard } from './recipients'
import { stationsCard } from './stations'
import { loadConfigData } from './store'

/**
 * The log is not waited for: the cards are drawn at once.
 */
export function renderConfig() {
  void loadAudit()
  redraw()
}
export { renderConfig as open }

/**
 * After a failed reading no card is offered, so nothing can be saved over settings that were never
 * seen. A retry that succeeds draws the tab anew.
 */
export const view = () =>
  page.configFailed
    ? failure('Không đọc được cấu hình đã lưu.', 'Chưa sửa được gì cho tới khi đọc được.', () => {
        void loadConfigData().then(renderConfig)
      })
    : [limitsCard(), stationsCard(), recipientsCard(), logCard()]
