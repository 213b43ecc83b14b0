// The administration of the factory.
export { open, view } from '#sanxuat/administration'
