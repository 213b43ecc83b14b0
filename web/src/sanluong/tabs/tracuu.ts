// "Tra cứu & Thống kê": lots by any of their fields. The page sets the module up at the first opening.
export { view } from '#sanluong/lot-query/query-tab'
