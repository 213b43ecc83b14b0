export { open, view } from '#vpp/reporting/performance'
