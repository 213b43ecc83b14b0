export { open, view } from '#vpp/reporting/dashboard'
