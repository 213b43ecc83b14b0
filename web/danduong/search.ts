// Search and destinations: lots, reception points, company sites and free points, by text, by tap and by link.
import { show } from '#components/screens'
import { navPanelView } from './search/destination'
import './search/links'
import './search/lot-line'
import { startPlaceLayers } from './search/place-layers'
import { startSearchBar } from './search/search-bar'

show('navPanel', navPanelView)
startSearchBar()
startPlaceLayers()
