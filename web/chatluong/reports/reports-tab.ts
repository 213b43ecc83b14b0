// Quality reports: drawn up, signed twice, published.
import { settingsLoaded } from '#chatluong/settings-loaded'
import { reportsView } from './report-list'
import './report-publication'
import './report-signing'
import './report-automatic'
import { loadQualityReports } from './report-store'
import { publish } from '#utils/modules'

export const view = reportsView
/** Who may draw up reports is one of the settings. */
export const open = () => Promise.all([settingsLoaded(), loadQualityReports()])
publish({ initQualityReportsTab: open })
