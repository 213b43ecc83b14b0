export { open, view } from '#kiemsoatvanban/intake/tab'
