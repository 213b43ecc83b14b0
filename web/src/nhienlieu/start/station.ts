export { napTomTat as nap } from '#nhienlieu/station/load'
