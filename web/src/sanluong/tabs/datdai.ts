// "Tổng hợp đất đai": land and garden of the company. The page sets the module up at the first opening.
export { view } from '#sanluong/land-summary/summary-tab'
