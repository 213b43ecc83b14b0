export { open, view } from '#vpp/reporting/session-summary'
