export { open, view } from '#nhienlieu/wallets/own-tab'
