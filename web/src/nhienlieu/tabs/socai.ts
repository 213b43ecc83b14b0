export { open, view } from '#nhienlieu/wallets/ledger'
