// The assistant's scans of the company's data: what is wrong becomes work for the unit that has to correct it.
import { scanAll, scanToday } from '#backend/assistant/scans'
import { daily } from './index'

daily('assistant scan', '05:20', scanAll)
daily('assistant scan of hand-overs', '19:30', scanToday)
