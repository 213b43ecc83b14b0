// Bales by shift, held against the trolleys that left the ovens: those of the tanks, on the coagulum line of the compartments.
import * as tanks from '#src/sanxuat/balance/cards'
import * as compartments from '#src/sanxuat/compartment/cards'
import { rollingLines } from './windows'

const here = () => (rollingLines().length ? tanks : compartments)
export const view = () => here().view()
export const open = () => here().open()
