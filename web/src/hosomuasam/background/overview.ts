// All packages at a glance: what the page shows while none is open.
import { packagesOverview } from '#hosomuasam/packages/overview'
import { panes } from '#hosomuasam/page'

panes.overview = packagesOverview
