// Bales by shift, held against the trolleys that left the ovens: those of the tanks, on the coagulum line of the compartments.
import * as tanks from '#sanxuat/bales/balance-cards'
import * as compartments from '#sanxuat/compartments/compartment-cards'
import { rollingLines } from '#sanxuat/processing/shift-windows'

const here = () => (rollingLines().length ? tanks : compartments)
export const view = () => here().view()
export const open = () => here().open()
