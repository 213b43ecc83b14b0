// Stations put weighings right after the month has ended: an attendance sheet that was made follows at night, as pay and yield do.
import { rebuildMonths } from '#backend/sanluong/functions/attendance'
import { ATTENDANCE_MONTHS } from '#records/attendance-months'
import { addMonths, thisMonth } from '#utils/dates'
import { daily } from '#backend/jobs/index'

daily('attendance months', '02:25', async (backend) => {
  const isMade = (month: string) => backend.documents.count(ATTENDANCE_MONTHS, { where: [['thang', '==', month]] }) > 0
  const months = [addMonths(thisMonth(), -1), thisMonth()].filter(isMade)
  if (months.length) await rebuildMonths(backend, months)
})
