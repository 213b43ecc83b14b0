// Above the records of the drying stage: the tables in which the trolleys' ways through the ovens are entered.
import { publish } from '#utils/modules'
import * as campaigns from '#sanxuat/campaigns/campaign-table'
import { campaignLines, mainCampaigns, openCampaigns } from '#sanxuat/campaigns/campaign-block'
import { openNewCampaign } from '#sanxuat/campaigns/new-campaign'
import { saveCampaigns } from '#sanxuat/campaigns/campaign-save'
import { addTrolley } from '#sanxuat/campaigns/campaign-steps'
import { saveDrying } from '#sanxuat/drying/drying-save'
import * as drying from '#sanxuat/drying/drying-table'

/**
 * Asked anew at each call, so view() and open() follow the campaign lines as they are at that
 * moment.
 */
const here = () => (campaignLines().length ? campaigns : drying)
export const view = () => here().view()
export const open = () => here().open()

// These names go straight to one of the two tables and bypass here(): the caller decides whether
// it means drying or campaigns, whatever lines are at work.
publish({
  renderSayInline: drying.view,
  _syInitTables: drying.open,
  saveSayInlineAll: saveDrying,
  renderMuTapGiaCongSay: campaigns.open,
  saveMuTapGiaCongSay: saveCampaigns,
  _mtDots: openCampaigns,
  _mtDotsByBin: mainCampaigns,
  _mtNewDot: openNewCampaign,
  _mtAddTrolley: addTrolley,
  _mtDelDot: campaigns.deleteCampaign,
})
