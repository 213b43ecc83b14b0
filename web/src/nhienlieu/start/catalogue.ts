export { napBoSung as nap } from '#nhienlieu/catalogue/load'
