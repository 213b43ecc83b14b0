// The assistant's scans of the company's data: what is wrong becomes work for the unit that has to correct it.
import { scanAll, scanToday } from '#backend/assistant/scans'
import { storeFindings } from '#backend/assistant/work'
import type { Backend } from '#backend/services'
import { today } from '#utils/dates'
import { daily } from './index'

const scan = (look: typeof scanAll) => async (backend: Backend) => {
  const { kinds, found } = await look(backend, today())
  return storeFindings(backend, kinds, found)
}
daily('assistant scan', '05:20', scan(scanAll))
daily('assistant scan of hand-overs', '19:30', scan(scanToday))
