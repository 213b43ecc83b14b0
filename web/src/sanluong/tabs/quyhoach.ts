// "Quy hoạch SDĐ": which parts of which lots go to other uses, and when.
export { view } from '#sanluong/planning/planning-tab'
