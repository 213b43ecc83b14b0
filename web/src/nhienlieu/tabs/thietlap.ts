export { open, view } from '#nhienlieu/accounts/settings'
