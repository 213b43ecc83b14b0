export { open, view } from '#vpp/approval/executive'
