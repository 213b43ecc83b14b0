export { open, view } from '#nhienlieu/cards/columns'
