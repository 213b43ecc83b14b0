export { open, view } from '#kiemsoatvanban/register/list'
