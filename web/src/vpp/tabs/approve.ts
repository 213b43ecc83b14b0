export { open, view } from '#vpp/approval/unit-head'
