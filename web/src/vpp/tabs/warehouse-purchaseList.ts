export { open, view } from '#vpp/warehouse/purchase-list'
