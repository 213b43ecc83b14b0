export { open, view } from '#vpp/reporting/trends'
