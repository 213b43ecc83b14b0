// "Danh sách công nhân": the register of all workers.
export { open, view } from '#sanluong/workforce/register-tab'
