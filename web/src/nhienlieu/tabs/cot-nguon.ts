export { open, view } from '#nhienlieu/catalogue/source'
