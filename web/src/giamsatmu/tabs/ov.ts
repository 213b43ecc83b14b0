/*
 * Draws the overview, followed by the decline while `standsOverview()` holds.
 */
import { html, nothing } from 'lit-html'
import { decline } from '#giamsatmu/yield/decline'
import { loadOverview, overview, standsOverview } from '#giamsatmu/yield/overview'

export const view = () => html`${overview()} ${standsOverview() ? decline() : nothing}`
/**
 * The wrapper passes no arguments on.
 */
export const open = () => loadOverview()
