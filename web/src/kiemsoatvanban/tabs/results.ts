export { view } from '#kiemsoatvanban/results/tab'
