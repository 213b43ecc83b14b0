export { open, view } from '#sanxuat/lytam'
