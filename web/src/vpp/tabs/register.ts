export { open, view } from '#vpp/cart/tab'
