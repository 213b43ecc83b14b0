// Fills that wait for a holder.
export { veChoGan as view } from '#nhienlieu/wallets/pending'
