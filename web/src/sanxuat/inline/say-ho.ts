// The tanks' side of the drying stage: bales by shift and tank, held against the trolleys that left the ovens.
export { open, view } from '#src/sanxuat/balance/cards'
