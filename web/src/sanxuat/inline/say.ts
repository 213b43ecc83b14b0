// Above the records of the drying stage: the tables in which the trolleys' ways through the ovens are entered.
import { publish } from '#utils/modules'
import * as campaigns from './campaign/table'
import { campaignLines, mainCampaigns, openCampaigns } from './campaign/block'
import { openNewCampaign } from './campaign/new'
import { saveCampaigns } from './campaign/save'
import { addTrolley } from './campaign/steps'
import { saveDrying } from './drying/save'
import * as drying from './drying/table'

/**
 * Asked anew at every call, so `view` and `open` change from one table to the other as soon as
 * `campaignLines()` gives its first line or loses its last.
 */
const here = () => (campaignLines().length ? campaigns : drying)
export const view = () => here().view()
export const open = () => here().open()

/**
 * Each key is the name under which the function stands on `modules`. `Names` is read off this
 * object, so a key that is added or renamed here changes the interface with it.
 */
const names = {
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
}
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
