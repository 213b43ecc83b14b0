// The assistant's scans of the company's data: what is wrong becomes work for the unit that has to correct it.
import { scanAll, scanToday } from '#backend/assistant/scans'
import { storeFindings } from '#backend/assistant/work'
import type { Backend } from '#backend/services'
import { addDays, timeNow, today } from '#utils/dates'
import { daily } from '#backend/jobs/index'

const scan = (look: typeof scanAll, day: () => string) => async (backend: Backend) => {
  const { kinds, found } = await look(backend, day())
  return storeFindings(backend, kinds, found)
}
/** In the morning it is caught up for the evening before: today's vehicles are still being loaded. */
const lastEvening = () => addDays(today(), timeNow() < '19:30' ? -1 : 0)
daily('assistant scan', '05:20', scan(scanAll, today))
daily('assistant scan of hand-overs', '19:30', scan(scanToday, lastEvening))
