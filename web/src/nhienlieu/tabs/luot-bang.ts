export { view } from '#nhienlieu/fills/fills'
