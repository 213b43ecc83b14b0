import { html } from 'lit-html'
import { decline } from '#giamsatmu/yield/decline'
import { loadOverview, overview } from '#giamsatmu/yield/overview'

export const view = () => html`${overview()} ${decline()}`
export const open = () => loadOverview()
