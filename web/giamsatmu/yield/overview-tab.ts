// The company's yield as it stands, and below it the teams whose yield declines.
import { html, nothing } from 'lit-html'
import { decline } from './decline'
import { loadOverview, overview, standsOverview } from './overview'

export const view = () => html`${overview()} ${standsOverview() ? decline() : nothing}`
export const open = () => loadOverview()
