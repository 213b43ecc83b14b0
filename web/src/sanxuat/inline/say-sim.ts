// The drying stage's area with the ovens as they work.
import { html } from 'lit-html'
import { OvenSimulator } from '#src/sanxuat/simulators/oven'

export const view = () => html`<div id="ovenSimCard"></div>`
export const open = () => OvenSimulator.render('ovenSimCard')
