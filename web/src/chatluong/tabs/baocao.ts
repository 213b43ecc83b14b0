// Quality reports: drawn up, signed twice, published.
import { settingsLoaded } from '#src/chatluong/first-tab'
import { reportsView } from '#src/chatluong/reports/list'
import '#src/chatluong/reports/publication'
import '#src/chatluong/reports/signing'
import '#src/chatluong/reports/automatic'
import { loadQualityReports } from '#src/chatluong/reports/store'
import { publish } from '#utils/modules'

export const view = reportsView
/** Who may draw up reports is one of the settings. */
export const open = () => Promise.all([settingsLoaded(), loadQualityReports()])
publish({ initQualityReportsTab: open })
