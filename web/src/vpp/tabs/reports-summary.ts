export { open, view } from '#vpp/reporting/summary'
