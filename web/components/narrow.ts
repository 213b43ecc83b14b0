// Is the screen a phone's? `narrow.matches` in a view: it is drawn again when the phone is turned.
import { redraw } from './screens'

export const narrow = matchMedia('(max-width: 767.98px)')
narrow.addEventListener('change', redraw)
