// Quality reports: drawn up, signed twice, published.
import { settingsLoaded } from '#src/chatluong/settings-loaded'
import { reportsView } from '#src/chatluong/reports/report-list'
import '#src/chatluong/reports/report-publication'
import '#src/chatluong/reports/report-signing'
import '#src/chatluong/reports/report-automatic'
import { loadQualityReports } from '#src/chatluong/reports/report-store'
import { publish } from '#utils/modules'

export const view = reportsView
/** Who may draw up reports is one of the settings. */
export const open = () => Promise.all([settingsLoaded(), loadQualityReports()])
publish({ initQualityReportsTab: open })
