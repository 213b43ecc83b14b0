export { open, view } from '#vpp/letters/tab'
