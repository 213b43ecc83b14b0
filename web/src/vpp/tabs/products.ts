export { open, view } from '#vpp/products/tab'
