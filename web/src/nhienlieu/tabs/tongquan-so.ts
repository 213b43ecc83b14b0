// How the link to the pumps stands, and the period's figures.
import { linkState } from '#nhienlieu/station/link-state'
import { veKPI } from '#nhienlieu/station/figures'

export const view = () => [linkState(), veKPI()]
