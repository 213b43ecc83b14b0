export { open, view } from '#kiemsoatvanban/internal/list'
