// "Chấm công": the attendance of tappers.
export { open, prepare, view } from '#sanluong/attendance/attendance-tab'
