export { open, view } from '#kiemsoatvanban/cases/history'
