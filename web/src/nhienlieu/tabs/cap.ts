export { open, view } from '#nhienlieu/wallets/allocation'
