export { open, view } from '#vpp/reporting/admin-orders'
