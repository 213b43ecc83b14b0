export { view } from '#nhienlieu/cards/groups'
