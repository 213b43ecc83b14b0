// The tab of the centrifuge workbook.
export { open, view } from './lytam/frame'
