// "Chấm công": the attendance of tappers.
export { open, view } from '#sanluong/attendance/attendance-tab'
