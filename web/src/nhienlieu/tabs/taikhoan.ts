export { open, view } from '#nhienlieu/accounts/accounts'
