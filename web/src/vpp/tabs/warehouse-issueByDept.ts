export { open, view } from '#vpp/warehouse/by-department'
