// "Lịch nông vụ": the farming calendar. The page sets the module up at the first opening.
export { view } from '#sanluong/farming/screen'
