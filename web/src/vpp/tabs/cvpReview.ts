export { open, view } from '#vpp/approval/office-chief'
