export { open, view } from '#vpp/sessions/tab'
