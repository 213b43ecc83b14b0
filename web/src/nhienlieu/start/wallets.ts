export { lamMoiVi as nap } from '#nhienlieu/wallets/load'
