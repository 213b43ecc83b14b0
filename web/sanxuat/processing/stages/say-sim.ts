// The drying stage's area with the ovens as they work.
import { html } from 'lit-html'
import { OvenSimulator } from '#sanxuat/drying/oven-simulator'

export const view = () => html`<div id="ovenSimCard"></div>`
export const open = () => OvenSimulator.render('ovenSimCard')
