export { open, view } from '#vpp/warehouse/tab'
