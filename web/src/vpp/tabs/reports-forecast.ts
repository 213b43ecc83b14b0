export { open, view } from '#vpp/reporting/forecast'
