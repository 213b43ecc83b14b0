export { open, view } from '#vpp/reporting/my-stats'
