export { open, view } from '#vpp/receipt/tab'
